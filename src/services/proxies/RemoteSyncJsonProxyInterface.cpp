#include <orvane/RemoteSyncJsonProxy.h>

#include "base/APILogger.h"
#include "services/remote/JsonProxy.h"
#include "services/sync/RemoteSyncRecords.h"

namespace Orvane::RemoteSync {
namespace {

using ItemTypes = orv::vector<RemoteSyncItem::ItemType>;

/// Sends the request with a new handle, which is what the operation returns.
#define REQUEST_NUMBERED(name, ...)                                                 \
    const RequestHandle requestHandle = nextRequestHandle();                        \
    const int result = REQUEST_AS(name, sessionHandle, requestHandle, __VA_ARGS__); \
    return result == 0 ? requestHandle : result

/// RemoteSyncManager on another phone.
class RemoteSyncJsonProxyInterface final
    : public JsonApi::JsonProxy<RemoteSyncJsonProxy, RemoteSyncHandler, SessionHandle> {
public:
    explicit RemoteSyncJsonProxyInterface(PhoneInterface* phone)
        : JsonProxy(phone, "RemoteSyncJsonApi", {.handle = "sessionHandle", .record = "event"}) {
        answer("onCreateResult", "sessionHandle", mCreated);
        EVENT(onSetAccounts);
        EVENT(onNotificationUpdate);
        EVENT(onMessageReactions);
        EVENT(onSyncItemsComplete);
        EVENT(onUpdateItemComplete);
        EVENT(onFetchRangeComplete);
        EVENT(onFetchConversationsComplete);
        EVENT(onConversationUpdated);
        EVENT(onMessageCount);
        EVENT(onError);
        EVENT(onConnectionState);
        EVENT(onTimestampDelta);
        EVENT(onUpdateItemsComplete);
        EVENT(onItemsUpdated);
    }

    SessionHandle create() override { return ASK(mCreated); }
    int configureSettings(const SessionHandle& sessionHandle,
                          const RemoteSyncSettings& settings) override {
        return REQUEST(sessionHandle, settings);
    }
    int setHandler(const SessionHandle& sessionHandle, RemoteSyncHandler* handler) override {
        JsonProxy::setHandler(sessionHandle, handler);
        return REQUEST(sessionHandle);
    }
    void setCallbackHook(void (*hook)(void*), void* context) override {
        JsonProxy::setCallbackHook(nullptr, nullptr);  // the former one would stay
        if (hook) JsonProxy::setCallbackHook(hook, context);
    }
    int connect(const SessionHandle& sessionHandle) override { return REQUEST(sessionHandle); }
    int disconnect(const SessionHandle& sessionHandle) override { return REQUEST(sessionHandle); }
    int destroy(const SessionHandle& sessionHandle) override { return REQUEST(sessionHandle); }

    RequestHandle setAccounts(const SessionHandle& sessionHandle,
                              const orv::vector<orv::string>& accounts) override {
        REQUEST_NUMBERED(setAccounts, accounts);
    }
    RequestHandle syncItem(const SessionHandle& sessionHandle,
                           const RemoteSyncItem& syncItem) override {
        REQUEST_NUMBERED(syncItem, syncItem);
    }
    RequestHandle syncItems(const SessionHandle& sessionHandle,
                            const orv::vector<RemoteSyncItem>& syncItems) override {
        REQUEST_NUMBERED(syncItems, syncItems);
    }
    RequestHandle fetchRangeRevision(const SessionHandle& sessionHandle,
                                     std::int64_t lowestRevision, std::int64_t highestRevision,
                                     const ItemTypes& itemTypes, const orv::string& conversationID,
                                     const orv::string& account, bool includeDeleted, int count,
                                     int offset, bool ascending) override {
        REQUEST_NUMBERED(fetchRangeRevision, lowestRevision, highestRevision, itemTypes,
                         conversationID, account, includeDeleted, count, offset, ascending);
    }
    RequestHandle fetchRangeCreatedTime(const SessionHandle& sessionHandle,
                                        std::int64_t lowestCreatedTime,
                                        std::int64_t highestCreatedTime, const ItemTypes& itemTypes,
                                        const orv::string& conversationID,
                                        const orv::string& account, bool includeDeleted, int count,
                                        int offset, bool ascending) override {
        REQUEST_NUMBERED(fetchRangeCreatedTime, lowestCreatedTime, highestCreatedTime, itemTypes,
                         conversationID, account, includeDeleted, count, offset, ascending);
    }
    RequestHandle fetchConversations(const SessionHandle& sessionHandle,
                                     const orv::vector<orv::string>& conversationIDs) override {
        REQUEST_NUMBERED(fetchConversationsById, conversationIDs);
    }
    RequestHandle fetchConversations(const SessionHandle& sessionHandle,
                                     std::int64_t lowestClientCreatedTime,
                                     std::int64_t highestClientCreatedTime, int count,
                                     int offset) override {
        REQUEST_NUMBERED(fetchConversationsByTime, lowestClientCreatedTime,
                         highestClientCreatedTime, count, offset);
    }
    RequestHandle updateConversation(const SessionHandle& sessionHandle,
                                     const orv::string& accountID,
                                     const orv::string& conversationID,
                                     std::int64_t highestClientCreatedTime, bool setItemsRead,
                                     bool setItemsDeleted, bool setItemsUserDeleted) override {
        REQUEST_NUMBERED(updateConversation, accountID, conversationID, highestClientCreatedTime,
                         setItemsRead, setItemsDeleted, setItemsUserDeleted);
    }
    RequestHandle getMessageCount(const SessionHandle& sessionHandle, const orv::string& accountID,
                                  const ItemTypes& itemTypes) override {
        REQUEST_NUMBERED(getMessageCount, accountID, itemTypes);
    }
    RequestHandle updateItem(const SessionHandle& sessionHandle, const std::int64_t& serverID,
                             const orv::string& clientID, const orv::string& originalID,
                             const orv::string& stableID, bool itemRead, bool itemDeleted,
                             bool itemEdited, bool itemUserDeleted, int itemState, int callDuration,
                             std::int64_t deliveryTimestamp, std::int64_t readTimestamp) override {
        REQUEST_NUMBERED(updateItem, serverID, clientID, originalID, stableID, itemRead,
                         itemDeleted, itemEdited, itemUserDeleted, itemState, callDuration,
                         deliveryTimestamp, readTimestamp);
    }
    RequestHandle sendReaction(const SessionHandle& sessionHandle,
                               const RemoteSyncReaction& reaction) override {
        REQUEST_NUMBERED(sendReaction, reaction);
    }
    RequestHandle fetchMessagesReactions(const SessionHandle& sessionHandle, bool ascending,
                                         int offset, int count) override {
        REQUEST_NUMBERED(fetchMessagesReactions, ascending, offset, count);
    }
    RequestHandle updateItems(const SessionHandle& sessionHandle,
                              const orv::vector<orv::string>& accounts, const ItemTypes& itemTypes,
                              const orv::vector<orv::string>& conversationIDs,
                              const orv::vector<std::int64_t>& serverIDs, bool isRead,
                              bool isDeleted, bool isEdited, bool isUserDeleted,
                              std::int64_t readTimestamp) override {
        REQUEST_NUMBERED(updateItems, accounts, itemTypes, conversationIDs, serverIDs, isRead,
                         isDeleted, isEdited, isUserDeleted, readTimestamp);
    }

private:
    const LogSubsystem& logSubsystem() const override { return LogSubsystem::REMOTE_SYNC; }

    JsonApi::Answers<SessionHandle> mCreated{-1};
};

#undef REQUEST_NUMBERED

}  // namespace

RemoteSyncJsonProxy* RemoteSyncJsonProxy::getInterface(Phone* phone) {
    LOG_API_CALL("orvPhone: %p", static_cast<void*>(phone));
    return PhoneInterface::getOrCreateModule<RemoteSyncJsonProxyInterface>(phone,
                                                                           "RemoteSyncJsonProxy");
}

}  // namespace Orvane::RemoteSync
