/*
 * Keeps the history of one room in an SQLite file. Reads and writes go through `attempt`, which
 * opens the file when needed and turns SQL errors into false, a problem text for `takeProblem` and
 * the flags mIsDamaged and mIsShort. Changes gather in one transaction, begun by `write` and ended
 * by `commitPending`, which queries, `takeProblem` and `close` call first. When a file turns out
 * to be damaged, `beginAnew` sets it aside and copies what is still readable into a new one. Until
 * `create` or `open` has succeeded there is no path, and operations return false.
 */
#include "MessageStoreImpl.h"

#include <linux/magic.h>
#include <openssl/evp.h>
#include <soci/soci.h>
#include <soci/sqlite3/soci-sqlite3.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <map>
#include <nlohmann/json.hpp>
#include <set>

#include "base/LocalFile.h"
#include "base/LogSubsystem.h"

namespace Orvane::MessageStore {
namespace {

using soci::into;
using soci::use;

constexpr int kCommitMs = 100;  // another phone waits as long to write
// Compared with the tries of `awaitTurn`, which sleep at least a millisecond each, so 5000 means
// five seconds or somewhat more.
constexpr int kPatienceMs = 5000;
constexpr int kStepsBetweenLooks = 1000;  ///< of a query, far below a millisecond
// What SQLite keeps beside the main file. They must be moved and removed along with it: a log left
// behind could be applied to the next file of that name.
constexpr const char* kCompanions[] = {"-shm", "-wal", "-journal"};

constexpr const char* kTables[] = {
    "CREATE TABLE IF NOT EXISTS Magic ( version INTEGER, roomID TEXT ); ",
    "CREATE TABLE IF NOT EXISTS Messages (    ID TEXT NOT NULL PRIMARY KEY,    "
    "timestampMillis BIGINT,    senderID TEXT NOT NULL,    senderAlias TEXT NOT NULL,    "
    "recipientID TEXT NOT NULL,    recipientAlias TEXT NOT NULL,    plainText TEXT,    "
    "HTMLText TEXT,    isEdited BOOLEAN NOT NULL DEFAULT 0,    "
    "isDeleted BOOLEAN NOT NULL DEFAULT 0,    isDelivered BOOLEAN NOT NULL DEFAULT 0,    "
    "isRead BOOLEAN NOT NULL DEFAULT 0,    reactions TEXT,    stanzaID TEXT);"};

/// Those that older files lack, in the order of the table.
constexpr std::pair<const char*, const char*> kNewerColumns[] = {
    {"isEdited", "BOOLEAN NOT NULL DEFAULT 0"},
    {"isDeleted", "BOOLEAN NOT NULL DEFAULT 0"},
    {"isDelivered", "BOOLEAN NOT NULL DEFAULT 0"},
    {"isRead", "BOOLEAN NOT NULL DEFAULT 0"},
    {"reactions", "TEXT"},
    {"stanzaID", "TEXT"}};

// For the ranges of time in queries and deletions, and for looking up a stanzaID. `createSchema`
// makes them last, since an older file gets its stanzaID column only there.
constexpr const char* kIndexes[] = {
    "CREATE INDEX IF NOT EXISTS MessagesByTime ON Messages (timestampMillis);",
    "CREATE INDEX IF NOT EXISTS MessagesByStanza ON Messages (stanzaID);"};

// The order is a contract: `read` fetches by position, and `takeOver` copies with the same list. A
// new column needs its place here, in kColumnCount and in `read`.
constexpr const char* kColumns =
    "ID, timestampMillis, senderID, senderAlias, recipientID, recipientAlias, plainText, "
    "HTMLText, isEdited, isDeleted, isDelivered, isRead, reactions, stanzaID";
constexpr std::size_t kColumnCount = 14;

/// Whether a row is of this author. Addresses decide where both are known.
constexpr const char* kIsAuthor =
    "(CASE WHEN senderID <> '' AND :address <> '' THEN senderID = :address "
    "ELSE senderAlias = :nickname END)";

std::string text(const orv::string& value) {
    return std::string(value.view());
}

// Gives 64 lower-case digits, the high half of a byte first: 0x3f becomes "3f".
std::string sha256(std::string_view bytes) {
    std::array<unsigned char, 32> digest{};
    EVP_Digest(bytes.data(), bytes.size(), digest.data(), nullptr, EVP_sha256(), nullptr);
    std::string result;
    for (const unsigned char byte : digest) {
        constexpr const char* kDigits = "0123456789abcdef";
        result += kDigits[byte >> 4];
        result += kDigits[byte & 15];
    }
    return result;
}

/// The database knows no larger number.
long long toSql(std::uint64_t millis) {
    // A plain cast would turn the largest value into -1, and a range up to it would then miss what
    // it should cover.
    return static_cast<long long>(std::min<std::uint64_t>(millis, INT64_MAX));
}

/// How many rows it has changed.
template <typename... Uses>
long long change(soci::session& session, const std::string& sql, const Uses&... uses) {
    soci::statement statement((session.prepare << sql, ..., uses));
    statement.execute(true);
    return statement.get_affected_rows();
}

// ---- Reactions: {"alice":["👍"]} in the file, {"👍":["alice"]} for the application

/// `what` is for the log.
nlohmann::json readReactions(const std::string& stored, const char* what) {
    // Empty, unreadable and non-object text all end as an empty object, so callers can look up and
    // erase participants without a check of their own.
    if (stored.empty()) return nlohmann::json::object();
    try {
        auto reactions = nlohmann::json::parse(stored);
        return reactions.is_object() ? reactions : nlohmann::json::object();
    } catch (const nlohmann::json::parse_error& error) {
        LOG_AT(Debug, LogSubsystem::XMPP_ROSTER,
               "Ignore parsing reactions " << what << " failure: " << error.what());
        return nlohmann::json::object();
    }
}

std::string write(const nlohmann::json& value) {
    // Text that is not valid UTF-8 gets replacement characters. By default `dump` would throw, and
    // `attempt` does not catch that error.
    return value.dump(-1, ' ', false, nlohmann::json::error_handler_t::replace);
}

orv::vector<orv::string> byReaction(const std::string& stored) {
    // Turns the table around: {"alice":["👍"],"bob":["👍"]} becomes the single entry
    // {"👍":["alice","bob"]}. Map and set sort the result and drop duplicates.
    std::map<std::string, std::set<std::string>> participants;
    const nlohmann::json all = readReactions(stored, "data string");
    for (const auto& [participant, reactions] : all.items()) {
        for (const auto& reaction : reactions) {
            if (reaction.is_string()) participants[reaction].insert(participant);
        }
    }
    orv::vector<orv::string> result;
    for (const auto& [reaction, who] : participants) {
        result.push_back(write(nlohmann::json{{reaction, who}}));
    }
    return result;
}

// The numbers are positions in kColumns. NULL gives the default beside it; a column declared with
// another type throws std::bad_cast, which `attempt` takes for damage.
MessageInfo read(const soci::row& row) {
    MessageInfo message;
    message.ID = row.get<std::string>(0, "");
    message.timestampMillis = static_cast<std::uint64_t>(row.get<long long>(1, 0));
    message.senderID = row.get<std::string>(2, "");
    message.senderAlias = row.get<std::string>(3, "");
    message.recipientID = row.get<std::string>(4, "");
    message.recipientAlias = row.get<std::string>(5, "");
    message.plainText = row.get<std::string>(6, "");
    message.HTMLText = row.get<std::string>(7, "");
    message.isEdited = row.get<int>(8, 0) != 0;
    message.isDeleted = row.get<int>(9, 0) != 0;
    message.isDelivered = row.get<int>(10, 0) != 0;
    message.isRead = row.get<int>(11, 0) != 0;
    const auto reactions = row.get<std::string>(12, "");
    if (!reactions.empty()) message.reactions = byReaction(reactions);
    message.stanzaID = row.get<std::string>(13, "");
    return message;
}

/// SQLite's, or 0 when the error is of another kind.
int codeOf(const soci::soci_error& error) {
    const auto* const own = dynamic_cast<const soci::sqlite3_soci_error*>(&error);
    // The low byte is the primary code: SQLITE_IOERR_SHMSIZE, 4874, becomes 10, which is
    // SQLITE_IOERR. So `attempt` need not know the extended codes.
    return own ? own->result() & 0xff : SQLITE_OK;
}

sqlite_api::sqlite3* connectionOf(soci::session& session) {
    return static_cast<soci::sqlite3_session_backend*>(session.get_backend())->conn_;
}

/// Waits while somebody else uses the file. SQLite's own way sleeps through the short moments in
/// which a busy phone does not write.
int awaitTurn(void* patienceMs, int attempts) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // Zero ends the waiting with SQLITE_BUSY. The limit is read through the pointer at each try,
    // so `attempt` and `write` can change it without installing the handler again.
    return attempts < *static_cast<const int*>(patienceMs);
}

/// Whether other machines may use the file, too, as in homes on a server.
bool isOnNetwork(const std::filesystem::path& file) {
    struct statfs system {};
    ::statfs(file.c_str(), &system);
    constexpr std::uint32_t kNetworks[] = {NFS_SUPER_MAGIC,  CIFS_SUPER_MAGIC, SMB2_SUPER_MAGIC,
                                           CEPH_SUPER_MAGIC, AFS_SUPER_MAGIC,  FUSE_SUPER_MAGIC};
    return std::ranges::count(kNetworks, static_cast<std::uint32_t>(system.f_type)) > 0;
}

/// While it lives, the session's statements end with an error once `isCut`.
class Interruptible {
public:
    // SQLite calls `look` about every 1000 steps and breaks off the statement when it returns
    // non-zero. The handler holds the address of `isCut`, which must outlive this object.
    Interruptible(soci::session& session, const std::atomic<bool>& isCut)
        : mConnection(connectionOf(session)) {
        const auto look = [](void* flag) -> int {
            return *static_cast<const std::atomic<bool>*>(flag);
        };
        sqlite_api::sqlite3_progress_handler(mConnection, kStepsBetweenLooks, look,
                                             const_cast<std::atomic<bool>*>(&isCut));
    }
    ~Interruptible() { sqlite_api::sqlite3_progress_handler(mConnection, 0, nullptr, nullptr); }
    Interruptible(const Interruptible&) = delete;
    Interruptible& operator=(const Interruptible&) = delete;

private:
    sqlite_api::sqlite3* const mConnection;
};

/// A message as the file has it.
struct StoredRow {
    // The ROWID. It is copied because queries order messages of equal time by it.
    long long number = 0;
    std::array<std::string, kColumnCount> values;
    std::array<soci::indicator, kColumnCount> isNull{};
};

/// Calls `handle` for each message that can be read, until one cannot be; then returns false.
template <typename Handle>
bool readRows(const std::string& file, bool isForward, StoredRow& row, Handle handle) {
    std::unique_ptr<soci::session> session;
    std::unique_ptr<soci::statement> rows;
    // The number of the latest row, and the sign of success, as an error empties it. An empty
    // table gives false as well; `takeOver` then reads a second time and finds nothing again.
    std::optional<long long> last;
    const auto next = [&] {
        try {
            // The first call opens the file and runs the query, later ones fetch. That way one
            // `catch` covers damage met while opening, preparing and reading.
            if (rows) return rows->fetch();
            session = std::make_unique<soci::session>(soci::sqlite3, file);
            rows = std::make_unique<soci::statement>(*session);
            rows->exchange(into(row.number));
            for (std::size_t i = 0; i < kColumnCount; ++i) {
                rows->exchange(into(row.values[i], row.isNull[i]));
            }
            rows->alloc();
            // NOT INDEXED walks the table itself, since an index may be damaged too. The check for
            // circles below relies on the order by ROWID.
            rows->prepare("SELECT ROWID, " + std::string(kColumns) +
                          " FROM Messages NOT INDEXED ORDER BY ROWID" + (isForward ? "" : " DESC"));
            rows->define_and_bind();
            return rows->execute(true);
        } catch (const soci::soci_error&) {
            last.reset();
            return false;
        }
    };
    while (next()) {
        if (last && (row.number > *last) != isForward) return false;  // pages in a circle
        last = row.number;
        // Outside the `try`: an error in writing the copy must reach `takeOver` and not pass for
        // the end of what is readable.
        handle();
    }
    return last.has_value();
}

}  // namespace

/// The statement that stores a message, and the values that it is bound to.
struct MessageStoreImpl::Insertion {
    // Binds the members by name, so one prepared statement serves message after message. When the
    // ID exists, only the texts change, and only for the same author; otherwise no row is
    // affected, and `insert` returns false.
    explicit Insertion(soci::session& session)
        : statement((
              session.prepare
                  << "INSERT INTO Messages (ID, timestampMillis, senderID, senderAlias, "
                     "recipientID, recipientAlias, plainText, HTMLText, isEdited, isDeleted, "
                     "isDelivered, isRead, reactions, stanzaID) VALUES (:ID, :time, :address, "
                     ":nickname, :recipientID, :recipientAlias, :plainText, :HTMLText, 0, 0, 0, "
                     "0, '', :stanzaID) ON CONFLICT(ID) DO UPDATE SET plainText = :plainText, "
                     "HTMLText = :HTMLText WHERE " +
                         std::string(kIsAuthor),
              use(ID, "ID"), use(time, "time"), use(address, "address"), use(nickname, "nickname"),
              use(recipientID, "recipientID"), use(recipientAlias, "recipientAlias"),
              use(plainText, "plainText"), use(HTMLText, "HTMLText"), use(stanzaID, "stanzaID"))) {}

    // Declared before `statement`, whose initializer binds them. It refers to them where they are,
    // so the object must not move.
    std::string ID, address, nickname, recipientID, recipientAlias, plainText, HTMLText, stanzaID;
    long long time = 0;
    soci::statement statement;
};

// Touches no file yet. `isEnding` is kept by reference, and once it is true it cuts queries short.
MessageStoreImpl::MessageStoreImpl(resip::Reactor* reactor, std::filesystem::path folder,
                                   const std::atomic<bool>& isEnding)
    : mFolder(std::move(folder)),
      mIsEnding(isEnding),
      mPatienceMs(kPatienceMs),
      mCommitTimer(reactor) {}

MessageStoreImpl::~MessageStoreImpl() {
    close();
}

// ---- Errors

template <typename Work>
bool MessageStoreImpl::attempt(const char* what, Work work) {
    // Opens the file on first use and again after `close`. `connectTo` sets mSession before it
    // calls `attempt`, so `begin` does not lead back here without end.
    if (!mSession && (mPath.empty() || !begin())) return false;
    try {
        return work(*mSession);
    } catch (const soci::soci_error& error) {
        const int code = codeOf(error);
        // Both flags are set anew with each SQL error and describe the latest one. mIsDamaged lets
        // callers try `beginAnew`, mIsShort lets `connectTo` try without sharing.
        mIsDamaged = code == SQLITE_CORRUPT || code == SQLITE_NOTADB;
        mIsShort = code == SQLITE_IOERR;
        // Other rooms wait on this thread, too.
        if (code == SQLITE_BUSY) mPatienceMs = kCommitMs;
        LOG_AT(Warning, LogSubsystem::XMPP_ROSTER,
               "Having a " << (code ? "sqlite3_" : "") << "soci_error " << what << " "
                           << error.get_error_message());  // `what` would show what people wrote
        // The first problem stays until `takeProblem` fetches it; those that follow from it do not
        // cover it.
        if (mProblem.empty()) mProblem = error.get_error_message();
        return false;
    } catch (const std::bad_cast&) {  // the file declares another type for a column
        mIsDamaged = true;
        if (mProblem.empty()) mProblem = "the file is damaged";
        return false;
    }
}

/// Takes part in the transaction that is open, or begins one.
template <typename Work>
bool MessageStoreImpl::write(const char* what, Work work) {
    return attempt(what, [&](soci::session& session) {
        if (!mIsInTransaction) {
            // Takes the write lock at once, so waiting for another writer happens here and not in
            // the middle of the work. If it throws, mIsInTransaction stays false and the next
            // write tries again.
            session << "BEGIN IMMEDIATE";
            mIsInTransaction = true;
            // The lock was to be had, so the full patience returns after an earlier SQLITE_BUSY.
            mPatienceMs = kPatienceMs;
            // Started with the transaction and not again by the writes that join it, so a steady
            // stream of messages does not move the time.
            mCommitTimer.expires_from_now(kCommitMs);
            mCommitTimer.async_wait(this, 1, nullptr);
        }
        return work(session);
    });
}

std::string MessageStoreImpl::takeProblem() {
    // Commits first, so that a failure to commit is part of the answer.
    commitPending();
    return std::exchange(mProblem, {});
}

void MessageStoreImpl::commitPending() {
    mCommitTimer.cancel();
    if (!std::exchange(mIsInTransaction, false)) return;
    const bool isDone = attempt("committing", [](soci::session& session) {
        session << "COMMIT";
        return true;
    });
    // A full disk has ended the transaction already, a busy one has not.
    if (!isDone)
        attempt("taking back", [](soci::session& session) {
            // A transaction left open would make the next BEGIN fail, as SQLite does not nest
            // them.
            session << "ROLLBACK";
            return true;
        });
}

// ---- The file

std::string MessageStoreImpl::fileNameForRoom(const std::string& room) {
    // The length 8 keeps the NUL in the hash; without it the literal would end after 7 characters.
    // Existing files are found by this name, 64 digits and ".CAC", so the recipe has to stay.
    return sha256(std::string("XMPPMUC\0", 8) + room) + ".CAC";
}

bool MessageStoreImpl::isFolderUsable() const {
    std::error_code none;
    return std::filesystem::is_directory(mFolder, none) &&
           ::access(mFolder.c_str(), R_OK | W_OK | X_OK) == 0;
}

void MessageStoreImpl::applyPragmas() {
    // WAL needs memory that all users of the file share. Machines share none, and damage it.
    const std::string wanted = isOnNetwork(mPath) ? "DELETE" : "WAL";
    // Both settings are read back, because SQLite may keep another journal mode without raising an
    // error. It answers in lower case, hence the comparison without case. `begin` calls this
    // before its transaction, as WAL cannot be switched on or off inside one.
    std::string synchronous, journal;
    *mSession << "PRAGMA synchronous = 1";
    *mSession << "PRAGMA synchronous", into(synchronous);
    *mSession << "PRAGMA journal_mode = " + wanted, into(journal);
    if (::strcasecmp(journal.c_str(), wanted.c_str()) != 0) {
        LOG_AT(Warning, LogSubsystem::XMPP_ROSTER,
               "Could not set journal_mode = " << wanted << ". Fell back to " << journal);
    }
    if (synchronous != "1") {
        LOG_AT(Warning, LogSubsystem::XMPP_ROSTER,
               "Could not set synchronous = 1. Fell back to " << synchronous);
    }
}

void MessageStoreImpl::createSchema() {
    // Tables, then missing columns, then indexes: IF NOT EXISTS leaves an old Messages table as it
    // is, and an index on a stanzaID that is not there yet would fail.
    for (const char* table : kTables) *mSession << table;
    std::set<std::string> columns;
    const soci::rowset<soci::row> rows = mSession->prepare << "PRAGMA table_info(Messages)";
    for (const soci::row& row : rows) columns.insert(row.get<std::string>("name"));
    for (const auto& [name, type] : kNewerColumns) {
        if (columns.contains(name)) continue;
        *mSession << "ALTER TABLE Messages ADD COLUMN " + std::string(name) + " " + type;
    }
    for (const char* index : kIndexes) *mSession << index;
}

std::string MessageStoreImpl::readRoom() {
    // Stays empty when Magic has no row. `begin` then writes the room, and `open` refuses the
    // file.
    std::string room;
    *mSession << "SELECT roomID FROM Magic LIMIT 1;", into(room);
    return room;
}

bool MessageStoreImpl::open(const std::string& fileName) {
    const std::filesystem::path path = localPath(mFolder.string(), fileName);
    if (!mPath.empty() || !isFolderUsable() || !isRegularFile(path)) return false;
    // The room is read out of the file, as a hash for a name does not tell it. A file without a
    // Magic table raises an error and is refused.
    const bool isOurs = connectTo(path, [&](soci::session&) {
        mRoom = readRoom();
        return !mRoom.empty();
    });
    // The check needs no lasting connection. With mPath set, the first `attempt` opens the file
    // again through `begin`, which also adds columns that an older file lacks.
    close();
    if (isOurs) mPath = path;
    return isOurs;
}

bool MessageStoreImpl::create(const std::string& room) {
    if (!mPath.empty() || room.empty() || !isFolderUsable()) return false;
    mRoom = room;
    // Set before `begin`, which works on mPath, and emptied on failure so that `create` or `open`
    // can be called again.
    mPath = localPath(mFolder.string(), fileNameForRoom(mRoom));
    if (begin()) return true;
    if (mIsDamaged && beginAnew()) {
        mProblem.clear();  // nothing of this room's past has been written yet
        return true;
    }
    mPath.clear();
    return false;
}

bool MessageStoreImpl::begin() {
    makeFileFor(0600, mPath);
    return connectTo(mPath, [&](soci::session& session) {
        applyPragmas();
        // Schema and room appear together or not at all: after an error before `commit`, the
        // destructor rolls back.
        soci::transaction transaction(session);
        createSchema();
        if (readRoom().empty()) session << "INSERT INTO Magic VALUES( 1, :roomID );", use(mRoom);
        transaction.commit();
        return true;
    });
}

// Runs `work` as a part of opening, so that a failure in either leaves no session behind. The
// callers see to it that none is open before.
template <typename Work>
bool MessageStoreImpl::connectTo(const std::filesystem::path& path, Work work) {
    const std::string before = mProblem;
    const auto connect = [&](bool isAlone) {
        mSession = std::make_unique<soci::session>();
        const bool isOpen = attempt("opening", [&](soci::session& session) {
            session.open(soci::sqlite3, path.string());
            sqlite_api::sqlite3_busy_handler(connectionOf(session), awaitTurn, &mPatienceMs);
            // SQLite needs no shared memory file when this is set before the first access to a WAL
            // database. Other users are locked out meanwhile.
            if (isAlone) session << "PRAGMA locking_mode = EXCLUSIVE";
            return work(session);
        });
        if (!isOpen) close();
        return isOpen;
    };
    // When the second way succeeds, the flag is still true from the first. By that `query` knows
    // that it has to close the connection.
    mIsShort = false;
    if (connect(false)) return true;
    // Sharing takes another file, for which a full disk has no room. Reading alone does not.
    if (!mIsShort || !connect(true)) return false;
    // The first try has noted its error, but the file is open after all.
    mProblem = before;
    return true;
}

void MessageStoreImpl::close() {
    // The order matters: the commit needs the session, and the prepared statement must go before
    // the session it belongs to. mPath stays, so the next `attempt` opens the file again.
    commitPending();
    mInsertion.reset();
    mSession.reset();
}

/// Renames a damaged file, so that nothing is lost, and goes on with what can be read of it.
bool MessageStoreImpl::beginAnew() {
    close();
    // After `close`, whose commit may have failed on the damage and set the flag again.
    mIsDamaged = false;
    std::error_code none;
    // With ".damaged1" taken the next name is ".damaged2", so earlier files are not overwritten.
    int number = 1;
    const auto name = [&] { return mPath.string() + ".damaged" + std::to_string(number); };
    while (std::filesystem::exists(name(), none)) ++number;
    const std::string aside = name();
    const auto rename = [&](const std::string& from, const std::string& to) {
        // The -wal file can hold messages that the main file lacks, so it goes along. Companions
        // that do not exist are passed over through the error code.
        for (const char* companion : kCompanions) {
            std::filesystem::rename(from + companion, to + companion, none);
        }
        std::filesystem::rename(from, to, none);
    };
    LOG_AT(Warning, LogSubsystem::XMPP_ROSTER,
           "The history of " << mRoom << " is damaged and begins anew. Before: " << aside);
    rename(mPath, aside);
    if (begin() && takeOver(aside)) return true;
    // A full disk has no room for another one.
    close();
    // The companions of the new file must go too, or they would stand beside the old one when it
    // gets its name back.
    removeFiles();
    rename(aside, mPath);
    return false;
}

/// False when there is no room for it.
bool MessageStoreImpl::takeOver(const std::string& damagedFile) {
    return attempt("taking over", [&](soci::session& session) {
        StoredRow row;
        // Put together by hand, as the number of values comes from kColumnCount. The uses refer to
        // `row`, which `readRows` fills before each `insert`.
        soci::statement insertion(session);
        std::string places = ":row";
        insertion.exchange(use(row.number));
        for (std::size_t i = 0; i < kColumnCount; ++i) {
            insertion.exchange(use(row.values[i], row.isNull[i]));
            places += ", :value" + std::to_string(i);
        }
        insertion.alloc();
        // IGNORE passes over a message that is there already, so the two readings may overlap.
        insertion.prepare("INSERT OR IGNORE INTO Messages (ROWID, " + std::string(kColumns) +
                          ") VALUES (" + places + ")");
        insertion.define_and_bind();
        const auto insert = [&] { insertion.execute(true); };
        // Begun without `write`, so mIsInTransaction stays false: after an error `close` commits
        // nothing, and SQLite rolls the half copy back.
        session << "BEGIN";
        // What cannot be read lies between the first messages and the last ones.
        if (!readRows(damagedFile, true, row, insert)) readRows(damagedFile, false, row, insert);
        // If 40 to 60 of 100 messages are unreadable, the first reading has brought 1 to 39 and
        // the second 100 down to 61. Even when nothing was readable this commits and succeeds.
        session << "COMMIT";
        return true;
    });
}

bool MessageStoreImpl::removeFiles() {
    std::error_code none;
    for (const char* companion : kCompanions) {
        std::filesystem::remove(mPath.string() + companion, none);
    }
    return std::filesystem::remove(mPath, none);
}

bool MessageStoreImpl::flushAndDelete() {
    if (mPath.empty()) return false;
    // Removal comes after closing, or SQLite would go on with files that have no name any more. If
    // it fails, mPath stays, and the next operation opens the file again.
    close();
    if (!removeFiles()) return false;
    mPath.clear();
    return true;
}

// ---- Messages

bool MessageStoreImpl::insert(const std::string& ID, const MessageInfo& message) {
    if (ID.empty()) return false;
    // Prepared once for a session and dropped by `close`. The session must be open already, so
    // this is called from inside `write`.
    if (!mInsertion) mInsertion = std::make_unique<Insertion>(*mSession);
    Insertion& insertion = *mInsertion;
    insertion.ID = ID;
    insertion.time = static_cast<long long>(message.timestampMillis);
    insertion.address = message.senderID.view();
    insertion.nickname = message.senderAlias.view();
    insertion.recipientID = message.recipientID.view();
    insertion.recipientAlias = message.recipientAlias.view();
    insertion.plainText = message.plainText.view();
    insertion.HTMLText = message.HTMLText.view();
    insertion.stanzaID = message.stanzaID.view();
    insertion.statement.execute(true);
    // Zero rows mean that the ID belongs to a message of another author. For the same author, a
    // repeated ID renews the texts and counts as stored.
    return insertion.statement.get_affected_rows() > 0;
}

/// False when the corrected message is somebody else's.
bool MessageStoreImpl::correct(const MessageInfo& message, const std::string& replaces) {
    // Rooms report short ids with the sender's address behind them; he corrects them without.
    const bool isShort = replaces.size() < 20;
    // For "42" from alice this is "42@", then the room, then "/alice".
    const std::string longer = replaces + "@" + mRoom + "/" + text(message.senderAlias);
    const std::string address = text(message.senderID), nickname = text(message.senderAlias);
    const std::string plainText = text(message.plainText), HTMLText = text(message.HTMLText);
    // Both forms are tried whatever the length, the longer one first. The length only decides
    // under which ID an unknown message is stored.
    for (const std::string& ID : {longer, replaces}) {
        const auto changed =
            change(*mSession,
                   "UPDATE Messages SET plainText = :plainText, HTMLText = :HTMLText, isEdited = 1 "
                   "WHERE ID = :ID AND " +
                       std::string(kIsAuthor),
                   use(plainText, "plainText"), use(HTMLText, "HTMLText"), use(ID, "ID"),
                   use(address, "address"), use(nickname, "nickname"));
        if (changed) return true;
    }
    const std::string& ID = isShort ? longer : replaces;
    // There is nothing to correct, so the correction itself becomes the message, marked as edited.
    // If the ID is another author's, `insert` fails, and `storeMessage` goes on with the message's
    // own ids.
    return insert(ID, message) &&
           change(*mSession, "UPDATE Messages SET isEdited = 1 WHERE ID = :ID", use(ID, "ID")) > 0;
}

bool MessageStoreImpl::storeMessage(const MessageInfo& message, const std::string& replaces) {
    const auto store = [&](soci::session&) {
        if (!replaces.empty() && correct(message, replaces)) return true;
        // Senders choose their ids, if any. The room's are its own; the last resort is the message.
        if (insert(text(message.ID), message) || insert(text(message.stanzaID), message)) {
            return true;
        }
        // The NULs keep the fields apart, so "ab", "c" and "a", "bc" differ. The same message
        // gives the same hash again, so arriving twice it is stored once.
        const std::string separator(1, '\0');
        return insert(sha256(text(message.senderID) + separator + text(message.senderAlias) +
                             separator + std::to_string(message.timestampMillis) + separator +
                             text(message.plainText) + separator + text(message.HTMLText)),
                      message);
    };
    if (write("storing a message", store)) return true;
    // `store` runs again from its start, now on the new file. Failures without damage, such as a
    // full disk, are not tried again.
    return mIsDamaged && beginAnew() && write("storing a message", store);
}

bool MessageStoreImpl::markDeleted(const std::string& stanzaID, const Author& by) {
    if (stanzaID.empty()) return false;
    const std::string address = text(by.address), nickname = text(by.nickname);
    return write("storing a message", [&](soci::session& session) {
        // Without a nickname the stanzaID alone decides. The row keeps its text and is only
        // marked; the result is true even when no row fits.
        if (nickname.empty()) {
            change(session, "UPDATE Messages SET isDeleted = 1 WHERE stanzaID = :stanzaID;",
                   use(stanzaID));
        } else {
            change(session,
                   "UPDATE Messages SET isDeleted = 1 WHERE stanzaID = :stanzaID AND " +
                       std::string(kIsAuthor),
                   use(stanzaID, "stanzaID"), use(address, "address"), use(nickname, "nickname"));
        }
        return true;
    });
}

bool MessageStoreImpl::markDelivered(const std::string& ID) {
    // True means that the statement ran, even when no message has this ID.
    return write("marking a message delivered", [&](soci::session& session) {
        session << "UPDATE Messages SET isDelivered = 1 WHERE ID = :ID;", use(ID);
        return true;
    });
}

bool MessageStoreImpl::markRead(const std::string& ID) {
    return write("marking a message read", [&](soci::session& session) {
        // Storing the same message again keeps this mark, as the conflict clause in Insertion sets
        // the texts alone.
        session << "UPDATE Messages SET isRead = 1 WHERE ID = :ID;", use(ID);
        return true;
    });
}

bool MessageStoreImpl::updateReactions(const std::string& participant, const std::string& stanzaID,
                                       const orv::vector<orv::string>& reactions) {
    if (stanzaID.empty()) return false;
    return write("updating reactions", [&](soci::session& session) {
        std::string stored;
        // Rows from before the column was added hold NULL, which soci reports as an error unless
        // there is an indicator.
        soci::indicator isThere = soci::i_ok;
        session << "SELECT reactions FROM Messages WHERE stanzaID = :stanzaID;",
            into(stored, isThere), use(stanzaID);
        if (!session.got_data()) return true;
        nlohmann::json next = readReactions(isThere == soci::i_null ? "" : stored, "column");
        // The new list replaces the old one: {"alice":["👍"]} becomes {"alice":["❤"]} when alice
        // now sends "❤", and {} when she sends none. Reading and writing share a transaction, so
        // no other phone gets in between.
        next.erase(participant);
        for (const orv::string& reaction : reactions) next[participant].push_back(text(reaction));
        stored = MessageStore::write(next);
        session << "UPDATE Messages SET reactions = :reactions WHERE stanzaID = :stanzaID;",
            use(stored), use(stanzaID);
        return true;
    });
}

bool MessageStoreImpl::deleteMessagesBefore(std::uint64_t untilMillis) {
    // The limit itself stays: with 1000, a message of 999 goes and one of 1000 remains.
    const long long until = toSql(untilMillis);
    return write("deleting messages", [&](soci::session& session) {
        session << "DELETE FROM Messages WHERE timestampMillis < :untilMillis;", use(until);
        return true;
    });
}

bool MessageStoreImpl::deleteAllMessages() {
    return write("deleting messages", [](soci::session& session) {
        // The file and its room remain; `flushAndDelete` is what removes those.
        session << "DELETE FROM Messages;";
        return true;
    });
}

// ---- Queries

/// Finds what meets `condition`, with `value` in the place of its parameter.
template <typename Value>
bool MessageStoreImpl::query(const std::string& condition, const Value& value, int limit,
                             orv::vector<MessageInfo>& found) {
    // Lets go of the write lock, so a long query does not keep other phones from writing.
    commitPending();
    const auto readAll = [&](soci::session& session) {
        // A second try must not add to what the first had read before it failed.
        found.clear();
        const Interruptible interruptible(session, mIsEnding);
        const std::string end = limit > 0 ? " LIMIT " + std::to_string(limit) + ";" : ";";
        const soci::rowset<soci::row> rows =
            (session.prepare << "SELECT " << kColumns << " FROM Messages" << condition << end,
             use(value));
        for (const soci::row& row : rows) found.push_back(read(row));
        return true;
    };
    // `attempt` notes the damage in mProblem; once the file has begun anew, that note is taken
    // back.
    const std::string before = mProblem;
    bool isDone = attempt("reading messages", readAll);
    if (!isDone && mIsDamaged && beginAnew()) {
        isDone = attempt("reading messages", readAll);
        mProblem = before;
    }
    if (mIsShort) close();  // others may share it again as soon as there is room
    return isDone;
}

bool MessageStoreImpl::queryForward(std::uint64_t sinceMillis, orv::vector<MessageInfo>& messages,
                                    int limit) {
    // The given time is included, and a limit keeps the earliest. Within one millisecond the ROWID
    // decides.
    return query(" WHERE timestampMillis >= :sinceMillis ORDER BY timestampMillis, ROWID",
                 toSql(sinceMillis), limit, messages);
}

bool MessageStoreImpl::queryBackward(std::uint64_t untilMillis, orv::vector<MessageInfo>& messages,
                                     int limit) {
    const bool isDone =
        query(" WHERE timestampMillis < :untilMillis ORDER BY timestampMillis DESC, ROWID DESC",
              toSql(untilMillis), limit, messages);
    // The descending order lets LIMIT keep the latest, and this makes them ascending again. Of the
    // times 1, 2, 3, 4, with 4 as the end and a limit of 2, the query finds 3, 2 and the caller
    // gets 2, 3.
    std::reverse(messages.begin(), messages.end());
    return isDone;
}

bool MessageStoreImpl::queryMessageInfo(const std::string& ID, MessageInfo& message) {
    orv::vector<MessageInfo> found;
    // `message` is left as it was unless one is found.
    if (!query(" WHERE ID = :ID", ID, 1, found) || found.empty()) return false;
    message = std::move(found.front());
    return true;
}

bool MessageStoreImpl::queryLastMessageInfo(MessageInfo& message) {
    orv::vector<MessageInfo> found;
    // The largest time that SQLite can hold, so the limit of 1 leaves the newest message, and
    // among equal times the one with the highest ROWID.
    if (!queryBackward(std::numeric_limits<std::int64_t>::max(), found, 1)) return false;
    if (found.empty()) return false;
    message = found[0];
    return true;
}

}  // namespace Orvane::MessageStore
