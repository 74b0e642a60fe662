/*
 * Exercises the store of one room on the file itself: who may change a message, what queries
 * return, and what is left after damage, a full disk, a move to a network file system or an early
 * end. The fixture's open() creates or reopens the room's file in a test folder, message() builds
 * what goes in, and texts() writes the history as one string to compare. Two things reach beyond a
 * single store: `isHomeOnServer`, which steers the statfs() defined here, and the file size limit,
 * which holds for the whole process and so is put back after use.
 */
#include <linux/magic.h>
#include <soci/soci.h>
#include <soci/sqlite3/soci-sqlite3.h>
#include <sys/resource.h>
#include <sys/vfs.h>

#include <csignal>
#include <fstream>

#include "base/LocalFile.h"
#include "services/store/MessageStoreManagerXmppMultiUserImpl.h"
#include "xmpp/Prosody.h"

namespace {

bool isHomeOnServer = false;

}  // namespace

// Has the name and linkage of the C library's function, so the program's calls end here. Each path
// gets the same answer, a local or a network file system.
extern "C" int statfs(const char*, struct statfs* system) noexcept {
    *system = {};
    system->f_type = isHomeOnServer ? NFS_SUPER_MAGIC : EXT4_SUPER_MAGIC;
    return 0;
}

namespace Orvane::MessageStore {
namespace {

constexpr const char* kRoom = "kitchen@rooms.example.test";

MessageInfo message(const char* ID, const char* address, const char* nickname, const char* text,
                    std::uint64_t time = 1) {
    MessageInfo result;
    result.ID = ID;
    result.senderID = address;
    result.senderAlias = nickname;
    result.recipientID = kRoom;
    result.plainText = text;
    result.timestampMillis = time;
    // Follows from the text: "one" gets "s-one", the id by which the tests delete it or react to
    // it.
    result.stanzaID = std::string("s-") + text;
    return result;
}

/// The store's thread is the test's own: a reactor that never starts.
struct MessageStoreTest : testing::Test {
    // Returns null if the file cannot be created. The store refers to `isEnding` rather than
    // copying it, so a test can interrupt one that is already open.
    std::unique_ptr<MessageStoreImpl> open() {
        auto store = std::make_unique<MessageStoreImpl>(&reactor, folder.path(), isEnding);
        return store->create(kRoom) ? std::move(store) : nullptr;
    }
    std::string path() const {
        return folder.path() + "/" + MessageStoreImpl::fileNameForRoom(kRoom);
    }
    static std::string texts(MessageStoreImpl& store) {
        orv::vector<MessageInfo> messages;
        EXPECT_TRUE(store.queryForward(0, messages, 0));
        std::string result;
        for (const MessageInfo& one : messages) {
            result += std::string(one.plainText) + (one.isEdited ? "*" : "") +
                      (one.isDeleted ? "-" : "") + " ";
        }
        return result;
    }

    Xmpp::TestFolder folder;
    resip::Reactor reactor{"test"};
    std::atomic<bool> isEnding{false};
};

TEST_F(MessageStoreTest, OnlyAuthorsChangeWhatTheyWrote) {
    const auto store = open();
    ASSERT_TRUE(store);
    const char* const kLong = "0123456789abcdef0123";
    store->storeMessage(message(kLong, "bob@x", "Bob", "one"), "");
    // The id has the room and nickname attached; corrections name it as plain "1".
    store->storeMessage(message("1@kitchen@rooms.example.test/Carol", "", "Carol", "two", 2), "");

    // Eve takes Bob's id, and corrects him and Carol. She has said something, nothing else.
    store->storeMessage(message(kLong, "eve@x", "Bob", "three", 3), "");
    // Both corrections are kept as entries of their own, since Eve wrote neither target: "one" and
    // "two" stay as they were. Her nickname "Bob" does not help, because Bob's message has an
    // address to go by.
    store->storeMessage(message("e1", "eve@x", "Bob", "four", 4), kLong);
    store->storeMessage(message("e2", "eve@x", "Eve", "five", 5), "1");
    EXPECT_FALSE(store->markDeleted("", {"eve@x", "Eve"}));
    store->markDeleted("s-one", {"eve@x", "Bob"});
    EXPECT_EQ(texts(*store), "one two three four five* ");

    // The address counts where there is one: Bob may correct under another nickname, and Eve may
    // delete what she sent as "Bob". Carol has none, so her nickname decides.
    store->storeMessage(message("b1", "bob@x", "Robert", "ONE", 6), kLong);
    store->storeMessage(message("c1", "", "Carol", "TWO", 7), "1");
    store->markDeleted("s-three", {"eve@x", "Eve"});
    store->markDeleted("s-two", {"", ""});  // the room itself
    EXPECT_EQ(texts(*store), "ONE* TWO*- three- four five* ");

    // Those without an id are told apart, and found again in the next replay.
    for (int i = 0; i < 2; ++i) {
        for (const char* text : {"six", "seven"}) {
            // Same nickname, text and time make it the same message, so four calls store two.
            MessageInfo anonymous = message("", "", "Dave", text, 8);
            anonymous.stanzaID = "";
            EXPECT_TRUE(store->storeMessage(anonymous, ""));
        }
    }
    EXPECT_EQ(texts(*store), "ONE* TWO*- three- four five* six seven ");
}

TEST_F(MessageStoreTest, ReadsWhatWasWritten) {
    const auto store = open();
    ASSERT_TRUE(store);
    for (const char* text : {"1", "2", "3", "4"}) {
        // Gives the times 0, 1, 1 and 2 past 5'000'000'000, as the division drops the half. None
        // fits in 32 bits.
        const std::uint64_t time = 5'000'000'000 + std::uint64_t(text[0] - '0') / 2;
        EXPECT_TRUE(store->storeMessage(message(text, "bob@x", "Bob", text, time), ""));
    }
    orv::vector<MessageInfo> latest;
    // The bound is exclusive: "4" has just this time and is left out. Of the three before it the
    // latest two come back, oldest first.
    EXPECT_TRUE(store->queryBackward(5'000'000'002, latest, 2));
    ASSERT_EQ(latest.size(), 2u);
    EXPECT_EQ(latest[0].ID.view(), "2");
    EXPECT_EQ(latest[1].ID.view(), "3");  // as old as the other, and stored later
    EXPECT_EQ(latest[1].timestampMillis, 5'000'000'001u);
    EXPECT_TRUE(store->queryBackward(UINT64_MAX, latest, 2));
    EXPECT_EQ(latest.size(), 2u);

    store->updateReactions("alice", "s-4", {"\xF0\x9F\x91\x8D", "\xFF"});
    store->updateReactions("bob", "s-4", {"\xF0\x9F\x91\x8D"});
    store->updateReactions("carol", "", {"no"});
    store->markDelivered("4");
    store->markRead("4");
    MessageInfo last;
    ASSERT_TRUE(store->queryLastMessageInfo(last));
    EXPECT_TRUE(last.isDelivered && last.isRead);
    ASSERT_EQ(last.reactions.size(), 2u);
    EXPECT_EQ(last.reactions[0].view(), "{\"\xEF\xBF\xBD\":[\"alice\"]}");
    EXPECT_EQ(last.reactions[1].view(), "{\"\xF0\x9F\x91\x8D\":[\"alice\",\"bob\"]}");
    // An empty list takes back all that alice chose. The reaction that only she had goes, the one
    // shared with bob stays.
    store->updateReactions("alice", "s-4", {});
    ASSERT_TRUE(store->queryMessageInfo("4", last));
    EXPECT_EQ(last.reactions.size(), 1u);
    EXPECT_FALSE(store->queryMessageInfo("5", last));

    // As the file is between two uses.
    store->close();
    EXPECT_FALSE(std::filesystem::exists(path() + "-wal"));
    const auto forOthers = std::filesystem::perms::group_all | std::filesystem::perms::others_all;
    EXPECT_EQ(std::filesystem::status(path()).permissions() & forOthers,
              std::filesystem::perms::none);

    // The store is closed, and opens the file again when needed. Messages of exactly this time
    // stay, so only "1" goes.
    EXPECT_TRUE(store->deleteMessagesBefore(5'000'000'001));
    EXPECT_EQ(texts(*store), "2 3 4 ");
    store->close();
    EXPECT_TRUE(store->flushAndDelete());
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
    EXPECT_FALSE(store->storeMessage(last, ""));
}

TEST_F(MessageStoreTest, CutsALongQueryAndNoCommit) {
    const auto store = open();
    ASSERT_TRUE(store);
    for (int i = 0; i < 1000; ++i) {
        store->storeMessage(message(std::to_string(i).c_str(), "", "Bob", "hello"), "");
    }
    // Stops the long query, but close() still has to commit the thousand messages, as the second
    // query shows.
    isEnding = true;
    orv::vector<MessageInfo> messages;
    EXPECT_FALSE(store->queryForward(0, messages, 0));
    store->close();
    isEnding = false;
    messages.clear();
    EXPECT_TRUE(store->queryForward(0, messages, 0));
    EXPECT_EQ(messages.size(), 1000u);
}

TEST_F(MessageStoreTest, HoldsUpNoOtherPhoneWhileARoomIsBusy) {
    resip::Reactor thread{"busy"};
    const auto run = [&](auto work) { thread.execute(resip::makeStaticReadCallback(work)); };
    auto busy = std::make_unique<MessageStoreImpl>(&thread, folder.path(), isEnding);
    const auto other = open();
    ASSERT_TRUE(busy->create(kRoom) && other);
    thread.start();
    std::string seen;
    // Nobody asks `busy` to commit: it has to do so between messages that keep coming every 10 ms
    // or so, or `other` would see nothing in all 1000 turns.
    for (int i = 0; i < 1000 && seen.empty(); ++i) {
        run([&] { busy->storeMessage(message(std::to_string(i).c_str(), "", "Bob", "x"), ""); });
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        seen = texts(*other);
    }
    EXPECT_NE(seen, "");
    run([&] { busy.reset(); });
}

TEST_F(MessageStoreTest, OpensEveryFileThatItCan) {
    {
        // An older layout, without columns for edits, stanza ids or reactions. The scope closes
        // both files before a store opens them.
        soci::session old(soci::sqlite3, path());
        old << "CREATE TABLE Magic ( version INTEGER, roomID TEXT )";
        old << "CREATE TABLE Messages ( ID TEXT NOT NULL PRIMARY KEY, timestampMillis BIGINT, "
               "senderID TEXT NOT NULL, senderAlias TEXT NOT NULL, recipientID TEXT NOT NULL, "
               "recipientAlias TEXT NOT NULL, plainText TEXT, HTMLText TEXT)";
        old << "INSERT INTO Magic VALUES(1, '" + std::string(kRoom) + "')";
        old << "INSERT INTO Messages VALUES('1', 1, '', 'Bob', '', '', 'old', NULL)";
        soci::session other(soci::sqlite3, folder.path() + "/photos.CAC");
        other << "CREATE TABLE Messages ( a )";
    }
    MessageStoreImpl store(&reactor, folder.path(), isEnding);
    ASSERT_TRUE(store.open(MessageStoreImpl::fileNameForRoom(kRoom)));
    EXPECT_EQ(store.getRoomID(), kRoom);
    EXPECT_TRUE(store.storeMessage(message("2", "", "Bob", "new", 2), ""));
    EXPECT_EQ(texts(store), "old new ");

    MessageStoreImpl other(&reactor, folder.path(), isEnding);
    EXPECT_FALSE(other.open("photos.CAC"));
    int tables = 0;
    soci::session(soci::sqlite3, folder.path() + "/photos.CAC")
        << "SELECT count(*) FROM sqlite_master",
        soci::into(tables);
    EXPECT_EQ(tables, 1);
}

/// Each machine has its own idea of what lies there, and they would damage the file.
TEST_F(MessageStoreTest, SharesNoMemoryWithOtherMachines) {
    for (const bool isOnServer : {false, true}) {  // the home was moved there
        isHomeOnServer = isOnServer;
        const auto store = open();
        ASSERT_TRUE(store);
        EXPECT_TRUE(store->storeMessage(message("1", "", "Bob", "one"), ""));
        EXPECT_EQ(texts(*store), "one ");
        // SQLite keeps this file while a database with a write-ahead log is open, and maps it as
        // memory shared between processes. So the look has to come before the store closes.
        EXPECT_EQ(isRegularFile(path() + "-shm"), !isOnServer);
    }
}

TEST_F(MessageStoreTest, KeepsWhatARoomToldThoughItsClockWasSetBack) {
    using namespace XmppMultiUserChat;
    constexpr int kTold = 3;
    constexpr unsigned kVisit = 1;
    const auto old = open();
    // In milliseconds, while the room tells seconds: its "10" is 10'000 here, just as old as
    // "told".
    old->storeMessage(message("0", "", "Bob", "gone", 1'000), "");
    old->storeMessage(message("1", "", "Bob", "told", 10'000), "");
    old->close();

    Settings settings;
    settings.cacheDir = folder.path();
    MessageStoreManagerXmppMultiUserImpl rooms(
        &reactor, settings, [](const auto&) {}, isEnding);
    rooms.start();
    NewRoomEvent visit;
    visit.roomjid = kRoom;
    rooms.onNewRoomHandle(kVisit, visit);
    MultiUserChatRoomStateChangedEvent state;
    state.state.maxHistoryFetch = kTold;
    rooms.onMultiUserChatRoomStateChanged(kVisit, state);
    // The earliest of these sets the limit, not the first. Counting from 20 would drop "told" at
    // 10'000; from 10, only "gone" at 1'000 is older.
    for (const int second : {20, 10, 11}) {
        MultiUserChatNewMessageEvent event;
        event.messageId = event.plain = std::to_string(second);
        event.timestamp = static_cast<std::uint64_t>(second);
        rooms.onMultiUserChatNewMessage(kVisit, event);
    }
    rooms.onMultiUserChatSubjectChanged(kVisit, {});  // the end of what it tells: all is committed
    EXPECT_EQ(texts(*old), "told 10 11 20 ");
}

TEST_F(MessageStoreTest, KeepsWhatCanBeReadOfADamagedFile) {
    constexpr int kMessages = 500;
    const std::string filling(100, 'x');
    {
        const auto store = open();
        ASSERT_TRUE(store);
        for (int i = 0; i < kMessages; ++i) {
            const std::string ID = "id" + std::to_string(i);
            MessageInfo one = message(ID.c_str(), "", "Bob", "text");
            one.HTMLText = ID + filling;  // in no index
            store->storeMessage(one, "");
        }
    }
    std::fstream file(path(), std::ios::in | std::ios::out | std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(file), {});
    constexpr std::size_t kPage = 4096;
    const std::size_t at = bytes.find("id250" + filling);
    ASSERT_NE(at, std::string::npos);
    // Rounds down to the start of the page: 10'000 / 4096 * 4096 is 8192. So one whole page of the
    // table is wiped and its neighbours stay intact.
    file.seekp(static_cast<std::streamoff>(at / kPage * kPage));
    file << std::string(kPage, '\0') << std::flush;

    std::signal(SIGXFSZ, SIG_IGN);
    rlimit none{};
    ::getrlimit(RLIMIT_FSIZE, &none);
    // Too little for a full copy, so the damaged file cannot be put aside. The query must then
    // fail and leave the file as it is; the next one, with room again, repairs it.
    const rlimit little{bytes.size() / 2, none.rlim_max};
    const auto store = open();
    ASSERT_TRUE(store);
    orv::vector<MessageInfo> messages;
    ::setrlimit(RLIMIT_FSIZE, &little);  // no room for another file
    EXPECT_FALSE(store->queryForward(0, messages, 0));
    ::setrlimit(RLIMIT_FSIZE, &none);
    EXPECT_FALSE(std::filesystem::exists(path() + ".damaged1"));
    EXPECT_EQ(fileSize(path()), bytes.size());

    messages.clear();
    EXPECT_TRUE(store->queryForward(0, messages, 0));
    // Each row has more than 100 bytes of filling, so the wiped page held fewer than 41 of them;
    // 50 leaves some margin.
    EXPECT_GT(messages.size(), kMessages - 50u);
    EXPECT_EQ(messages[0].ID, "id0");
    EXPECT_EQ(messages[messages.size() - 1].ID, "id499");
    EXPECT_EQ(fileSize(path() + ".damaged1"), bytes.size());
}

TEST_F(MessageStoreTest, SurvivesDamageAndAFullDisk) {
    folder.write(MessageStoreImpl::fileNameForRoom(kRoom), std::string(10'000, 'x'));
    EXPECT_FALSE(MessageStoreImpl(&reactor, folder.path(), isEnding)
                     .open(MessageStoreImpl::fileNameForRoom(kRoom)));
    const auto store = open();
    ASSERT_TRUE(store);
    EXPECT_EQ(fileSize(path() + ".damaged1"), 10'000u);
    EXPECT_TRUE(store->storeMessage(message("1", "", "Bob", "kept"), ""));
    EXPECT_EQ(texts(*store), "kept ");

    // No file may grow beyond this any more.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit none{};
    ::getrlimit(RLIMIT_FSIZE, &none);
    // A hundred texts of 4096 bytes need 409'600, more than twice the limit.
    const rlimit little{200'000, none.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &little);
    const std::string page(4096, 'x');
    for (int i = 0; i < 100; ++i) {
        store->storeMessage(message(std::to_string(i + 2).c_str(), "", "Bob", page.c_str(), 2), "");
    }
    orv::vector<MessageInfo> messages;
    EXPECT_TRUE(store->queryForward(0, messages, 0));
    // The whole lot is given up, even the first ones, which would have fitted; "kept" was
    // committed before.
    EXPECT_EQ(messages.size(), 1u);
    EXPECT_THAT(store->takeProblem(), testing::HasSubstr("disk"));
    EXPECT_EQ(store->takeProblem(), "");
    store->close();
    // Now no file may grow at all. Reading must get by without that, and has no problem to report.
    const rlimit nothing{0, none.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &nothing);
    EXPECT_EQ(texts(*store), "kept ");
    EXPECT_EQ(store->takeProblem(), "");
    store->close();
    ::setrlimit(RLIMIT_FSIZE, &none);
    // The failure must not stick: the same store writes again once there is room.
    EXPECT_TRUE(store->storeMessage(message("2", "", "Bob", "again", 2), ""));
    EXPECT_EQ(texts(*store), "kept again ");
}

}  // namespace
}  // namespace Orvane::MessageStore
