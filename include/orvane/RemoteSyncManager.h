#pragma once

#include <orvane/RemoteSyncHandler.h>
#include <orvane/WebSocketSettings.h>

namespace Orvane {

class Phone;

namespace RemoteSync {

using WebSocket::WebSocketSettings;

/// What tells this device from the user's others. All of it may stay empty.
struct ClientDeviceInfo {
    orv::string clientDeviceHash;
    orv::string clientDevicePlatform;
    orv::string clientDeviceName;
};

struct RemoteSyncSettings {
    /// With a `webSocketURL` that begins with "ws:" or "http:" everything goes out in clear, the
    /// password too.
    WebSocketSettings wsSettings;
    orv::string password;  ///< "": the session does not log in
    orv::vector<orv::string> accounts;
    ClientDeviceInfo clientDeviceInfo;
};

/// Keeps messages, calls, contacts and reactions the same on all of a user's devices, by way of a
/// sync server. A session is a line to such a server; one that is lost comes back by itself.
///
///     const SessionHandle session = sync->create();
///     sync->setHandler(session, &handler);
///     sync->configureSettings(session, settings);
///     sync->connect(session);  // onConnectionState
///     sync->fetchConversations(session, 0, 0, 20, 0);  // onFetchConversationsComplete
///
/// Any thread. Requests return at once, with the number that their event will have. What was asked
/// before the line broke gets no answer: ask again after ConnectionState_Connected.
class ORVANE_API RemoteSyncManager {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;

    /// Null for a null phone and for one that ends.
    static RemoteSyncManager* getInterface(Phone* phone);

    virtual SessionHandle create() = 0;
    /// Password, accounts and device count from the next login on; another server, from the next
    /// time that the line is dialled. An empty `webSocketURL` leaves the line's settings alone.
    virtual int configureSettings(const SessionHandle& session,
                                  const RemoteSyncSettings& settings) = 0;
    /// Null removes the handler, which is out of use when this returns.
    virtual int setHandler(const SessionHandle& session, RemoteSyncHandler* handler) = 0;
    virtual int connect(const SessionHandle& session) = 0;
    virtual int disconnect(const SessionHandle& session) = 0;
    virtual int destroy(const SessionHandle& session) = 0;

    /// In the place of those of the settings, until the next login.
    virtual RequestHandle setAccounts(const SessionHandle& session,
                                      const orv::vector<orv::string>& accounts) = 0;

    // ---- Items

    /// Gives items to the server: onSyncItemsComplete.
    virtual RequestHandle syncItem(const SessionHandle& session, const RemoteSyncItem& item) = 0;
    virtual RequestHandle syncItems(const SessionHandle& session,
                                    const orv::vector<RemoteSyncItem>& items) = 0;

    /// Of the items with a revision (or creation time) in this range, `count` from the `offset`th
    /// on: onFetchRangeComplete. 0 as a limit, or an empty list or text: no such limit.
    /// The line does not survive an answer above 32 MB: ask for a thousand items at a time.
    virtual RequestHandle fetchRangeRevision(
        const SessionHandle& session, std::int64_t lowestRevision, std::int64_t highestRevision,
        const orv::vector<RemoteSyncItem::ItemType>& itemTypes, const orv::string& conversationID,
        const orv::string& account, bool includeDeleted, int count, int offset, bool ascending) = 0;
    virtual RequestHandle fetchRangeCreatedTime(
        const SessionHandle& session, std::int64_t lowestCreatedTime,
        std::int64_t highestCreatedTime, const orv::vector<RemoteSyncItem::ItemType>& itemTypes,
        const orv::string& conversationID, const orv::string& account, bool includeDeleted,
        int count, int offset, bool ascending) = 0;

    /// onFetchConversationsComplete
    virtual RequestHandle fetchConversations(const SessionHandle& session,
                                             const orv::vector<orv::string>& conversationIDs) = 0;
    virtual RequestHandle fetchConversations(const SessionHandle& session,
                                             std::int64_t lowestClientCreatedTime,
                                             std::int64_t highestClientCreatedTime, int count,
                                             int offset) = 0;

    /// Changes all items of a conversation up to this creation time: onConversationUpdated.
    virtual RequestHandle updateConversation(const SessionHandle& session,
                                             const orv::string& accountID,
                                             const orv::string& conversationID,
                                             std::int64_t highestClientCreatedTime,
                                             bool setItemsRead, bool setItemsDeleted,
                                             bool setItemsUserDeleted) = 0;
    /// onMessageCount
    virtual RequestHandle getMessageCount(
        const SessionHandle& session, const orv::string& accountID,
        const orv::vector<RemoteSyncItem::ItemType>& itemTypes) = 0;
    /// onUpdateItemComplete
    virtual RequestHandle updateItem(const SessionHandle& session, const std::int64_t& serverID,
                                     const orv::string& clientID, const orv::string& originalID,
                                     const orv::string& stableID, bool itemRead, bool itemDeleted,
                                     bool itemEdited, bool itemUserDeleted, int itemState,
                                     int callDuration, std::int64_t deliveryTimestamp,
                                     std::int64_t readTimestamp) = 0;

    // ---- Reactions

    virtual RequestHandle sendReaction(const SessionHandle& session,
                                       const RemoteSyncReaction& reaction) = 0;
    /// onFetchMessagesReactionsComplete
    virtual RequestHandle fetchMessagesReactions(const SessionHandle& session, bool ascending,
                                                 int offset, int count) = 0;

    /// Sets these flags on the items that the lists name; an empty list is not sent:
    /// onUpdateItemsComplete.
    virtual RequestHandle updateItems(const SessionHandle& session,
                                      const orv::vector<orv::string>& accounts,
                                      const orv::vector<RemoteSyncItem::ItemType>& itemTypes,
                                      const orv::vector<orv::string>& conversationIDs,
                                      const orv::vector<std::int64_t>& serverIDs, bool isRead,
                                      bool isDeleted, bool isEdited, bool isUserDeleted,
                                      std::int64_t readTimestamp) = 0;

    /// Calls the handlers of all sessions, as Phone::process does for other managers: the phone's
    /// does not call these. -1 once the phone ends, else 0.
    virtual int process(int timeout) = 0;

protected:
    virtual ~RemoteSyncManager() = default;
};

/// For other modules of the library.
class ORVANE_API RemoteSyncManagerInternal : public RemoteSyncManager {
public:
    static RemoteSyncManagerInternal* getInternalInterface(Phone* phone);

    /// Calls `function(context)` after every event that waits for `process`. Null ends it, and it
    /// is out of use when this returns.
    virtual void setCallbackHook(void (*function)(void*), void* context) = 0;
    /// Hears of all sessions.
    virtual void addSdkObserver(RemoteSyncHandler* observer) = 0;
    /// It is out of use when this returns.
    virtual void removeSdkObserver(RemoteSyncHandler* observer) = 0;
};

}  // namespace RemoteSync
}  // namespace Orvane
