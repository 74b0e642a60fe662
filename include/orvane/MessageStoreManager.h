#pragma once

#include <orvane/String.h>
#include <orvane/Vector.h>

#include <cstdint>

namespace Orvane {

class Phone;

namespace MessageStore {

struct Settings {
    int storeType = 0;  ///< 0: rooms over XMPP, the only one there is
    /// Where the files lie, one for each room. "": the program's working directory. Whoever signs
    /// in at the same desk with the same folder reads them, too: give each user one of his own.
    orv::string cacheDir;
    /// Leave out rooms that keep their history themselves.
    bool skipPersistentRooms = false;
};

struct MessageInfo {
    orv::string ID;
    orv::string roomID;       ///< stays empty
    orv::string senderID;     ///< his address, where the room tells it
    orv::string senderAlias;  ///< his nickname
    orv::string recipientID;  ///< the room
    orv::string recipientAlias;
    orv::string plainText;
    orv::string HTMLText;               ///< as the sender wrote it: clean it before showing
    std::uint64_t timestampMillis = 0;  ///< since 1970, UTC
    bool isDeleted = false;             ///< its author has taken it back; the texts are still here
    bool isEdited = false;
    bool isDelivered = false;
    bool isRead = false;
    orv::vector<orv::string> reactions;  ///< each is JSON: {"👍":["alice","bob"]}
    orv::string stanzaID;                ///< that the room gave it
};

// `result` is 0 or kFailed.

struct HandlerEvent {
    int result = 0;
    orv::string errorText;
};

struct KreateEvent {
    unsigned int hMessageStore = 0;
    orv::string roomID;  ///< the room's address
};

struct DestroyEvent {
    unsigned int hMessageStore = 0;
    int result = 0;
    orv::string errorText;
};

struct FlushEvent {
    unsigned int hMessageStore = 0;
    int result = 0;
    orv::string errorText;
};

struct HistoryEvent {
    unsigned int hMessageStore = 0;
    int result = 0;
    orv::string errorText;
    orv::vector<MessageInfo> messages;  ///< the oldest first
};

struct MessageInfoEvent {
    unsigned int hMessageStore = 0;
    int result = 0;
    orv::string errorText;
    MessageInfo message;
};

struct LastMessageInfoEvent {
    unsigned int hMessageStore = 0;
    int result = 0;
    orv::string errorText;
    MessageInfo message;
};

struct HistoryLoadedEvent {
    unsigned int hMessageStore = 0;
    int result = 0;
    orv::string errorText;
    unsigned int hAccount = 0;
};

/// The first argument is always 0. What the operations return is ignored.
class ORVANE_API MessageStoreHandler {
public:
    /// This handler is set.
    virtual int onHandler(unsigned int, const HandlerEvent&) { return 0; }
    /// There is history of this room.
    virtual int onCreate(unsigned int, const KreateEvent&) { return 0; }
    virtual int onDestroy(unsigned int, const DestroyEvent&) { return 0; }
    /// The user has entered the room, and what it tells of the past is stored. kFailed, and why,
    /// when some of it could not be.
    virtual int onHistoryLoaded(unsigned int, const HistoryLoadedEvent&) { return 0; }
    virtual int onQueryHistory(unsigned int, const HistoryEvent&) { return 0; }
    virtual int onQueryMessageInfo(unsigned int, const MessageInfoEvent&) { return 0; }
    virtual int onQueryLastMessageInfo(unsigned int, const LastMessageInfoEvent&) { return 0; }
    virtual int onHistoryFlush(unsigned int, const FlushEvent&) { return 0; }
    virtual ~MessageStoreHandler() = default;
};

/// Keeps the history of the chat rooms that a user visits on his disk, to be read at once, also
/// offline.
///
///     store->setHandler(&handler);
///     Settings settings;
///     settings.cacheDir = "/home/alice/.cache/rooms";
///     store->applySettings(settings);                  // onCreate for each room that is known
///     store->queryCachedHistoryBackward(room, now, 50);  // onQueryHistory: the latest 50
///
/// A room's past is stored as the room tells it to whoever enters; what is said afterwards comes
/// with the next visit, as far as the room tells it then: often the last 20 messages. Who has to
/// keep every message keeps what his XmppMultiUserChatHandler hears. Some rooms say how many they
/// tell at most: once they have told as many, older ones are deleted here. A correction counts if
/// it is of the message's own author. Rooms that are entered by the older `create` and `join` are
/// left out.
///
/// Queries take turns. To search a long history, ask for a thousand messages at a time: all of a
/// million take seconds, in which no other room can be read.
///
/// Any thread may call. Calls return 0 at once, and the outcome follows as an event. Events wait
/// for this manager's own `process`: Phone::process does not run them.
class ORVANE_API MessageStoreManager {
public:
    static constexpr int kBlockingModeNonBlocking = -1;
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kAccountModuleDisabled = -1;

    /// Null for a null phone and for one that ends.
    static MessageStoreManager* getInterface(Phone* phone);

    /// Null takes the handler away, which is out of use when this returns.
    virtual int setHandler(MessageStoreHandler* handler) = 0;
    /// Opens what is in the folder. Handles from before are no longer valid. A folder that cannot
    /// be used is reported to the phone's error handler.
    virtual int applySettings(const Settings& settings) = 0;
    /// Deletes the room's file. Its history is stored anew from the next visit on.
    virtual int destroy(const unsigned int& hMessageStore) = 0;

    /// Messages of that time and later, the first `limit` of them; 0: all.
    virtual int queryCachedHistory(const unsigned int& hMessageStore,
                                   unsigned long long sinceMillis, int limit) = 0;
    virtual int queryCachedHistory(const unsigned int& hMessageStore,
                                   unsigned long long sinceMillis) = 0;
    /// Messages before that time, the last `limit` of them. Several may have the same time: for the
    /// page before, ask with the time of the oldest + 1, and leave out those that you have.
    virtual int queryCachedHistoryBackward(const unsigned int& hMessageStore,
                                           unsigned long long untilMillis, int limit) = 0;
    virtual int queryMessageInfo(const unsigned int& hMessageStore,
                                 const orv::string& messageId) = 0;
    virtual int queryLastMessageInfo(const unsigned int& hMessageStore) = 0;
    /// Deletes the room's messages.
    virtual int flushHistory(const unsigned int& hMessageStore) = 0;

    /// Runs the events that wait; before, waits for the first, `timeout` milliseconds at most.
    virtual int process(int timeout) = 0;

protected:
    virtual ~MessageStoreManager() = default;
};

}  // namespace MessageStore
}  // namespace Orvane
