#pragma once

#include <orvane/MessageStoreManager.h>

#include <atomic>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "reactor/DeadlineTimer.h"

namespace soci {
class session;
}

namespace Orvane::MessageStore {

/// Who did something in a room.
struct Author {
    orv::string address;   ///< "" where the room does not tell
    orv::string nickname;  ///< "": the room itself
};

/// The history of one room, in an SQLite file of its own. On the thread of its reactor.
///
/// Writes are committed together, a moment after the first one or with the next query. All
/// operations return false when the database refuses, and say so in the log. They open the file
/// when it is closed.
class MessageStoreImpl final : private resip::DeadlineTimerHandler {
public:
    /// Queries fail while `isEnding`, those that are under way too. Any thread may set it.
    MessageStoreImpl(resip::Reactor* reactor, std::filesystem::path folder,
                     const std::atomic<bool>& isEnding);
    ~MessageStoreImpl();
    MessageStoreImpl(const MessageStoreImpl&) = delete;
    MessageStoreImpl& operator=(const MessageStoreImpl&) = delete;

    static std::string fileNameForRoom(const std::string& room);

    // ---- One of these first. After a failure the object is of no use.

    /// A file that is a room's history; any other is left as it is. It is closed again.
    bool open(const std::string& fileName);
    /// Finds or makes the room's file. One that is damaged is put aside.
    bool create(const std::string& room);

    const std::string& getRoomID() const { return mRoom; }

    /// Commits what has been written, and closes the file until it is needed.
    void close();
    /// Commits, and says why anything that was written since the last call is not there; or "".
    std::string takeProblem();

    // ---- Writing

    /// `replaces` is the id of the message that this one corrects. Nobody changes what somebody
    /// else has written: what tries to is stored as a message of its own.
    bool storeMessage(const MessageInfo& message, const std::string& replaces);
    /// The room gave the message this id. By its author, or by the room.
    bool markDeleted(const std::string& stanzaID, const Author& by);
    bool markDelivered(const std::string& ID);
    bool markRead(const std::string& ID);
    /// Replaces what `participant` thinks of the message. None takes it back.
    bool updateReactions(const std::string& participant, const std::string& stanzaID,
                         const orv::vector<orv::string>& reactions);
    bool deleteMessagesBefore(std::uint64_t untilMillis);
    bool deleteAllMessages();
    /// Closes and deletes the files.
    bool flushAndDelete();

    // ---- Reading. `messages` then has what was found, the oldest first; a limit of 0 or below is
    // none.

    bool queryForward(std::uint64_t sinceMillis, orv::vector<MessageInfo>& messages, int limit);
    bool queryBackward(std::uint64_t untilMillis, orv::vector<MessageInfo>& messages, int limit);
    bool queryMessageInfo(const std::string& ID, MessageInfo& message);
    bool queryLastMessageInfo(MessageInfo& message);

private:
    struct Insertion;

    void onTimer(unsigned short, void*) override { commitPending(); }

    bool isFolderUsable() const;
    template <typename Work>
    bool connectTo(const std::filesystem::path& path, Work work);
    bool begin();
    bool beginAnew();
    bool takeOver(const std::string& damagedFile);
    bool removeFiles();
    void applyPragmas();
    void createSchema();
    std::string readRoom();

    template <typename Work>
    bool attempt(const char* what, Work work);
    template <typename Work>
    bool write(const char* what, Work work);
    void commitPending();

    bool insert(const std::string& ID, const MessageInfo& message);
    bool correct(const MessageInfo& message, const std::string& replaces);
    template <typename Value>
    bool query(const std::string& condition, const Value& value, int limit,
               orv::vector<MessageInfo>& found);

    const std::filesystem::path mFolder;
    const std::atomic<bool>& mIsEnding;
    std::filesystem::path mPath;  ///< none: there is no file
    std::string mRoom;
    std::unique_ptr<soci::session> mSession;
    std::unique_ptr<Insertion> mInsertion;  ///< prepared: it runs most of all
    bool mIsInTransaction = false;
    bool mIsDamaged = false;
    bool mIsShort = false;  ///< of room on the disk, as it seems
    std::string mProblem;
    int mPatienceMs;  ///< with others who use the file: little, once somebody has kept it for long
    resip::DeadlineTimer mCommitTimer;
};

}  // namespace Orvane::MessageStore
