#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

#include <cstdint>

namespace Orvane {
namespace RemoteSync {

using SessionHandle = int;
/// One request; its event has the same number as `requestID`.
using RequestHandle = std::int64_t;

// All times are milliseconds since 1970; 0: not known.

/// What a sync server keeps of a call, beside the item itself.
struct ORVANE_API RemoteSyncCallHistory {
    enum CallHistoryType : int {
        CallHistoryType_Unknown = 0,
        CallHistoryType_Dialed = 1,
        CallHistoryType_Answered = 2,
        CallHistoryType_Missed = 3,
        CallHistoryType_Forwarded = 4,
        CallHistoryType_CompletedElsewhere = 5,
        CallHistoryType_Blocked = 6,
        CallHistoryType_Reserved0 = 7,
        CallHistoryType_Reserved1 = 8,
        CallHistoryType_Reserved2 = 9,
        CallHistoryType_Conference = 10,
        CallHistoryType_ConferenceHosted = 11,
    };
    enum CallFeatureUtilization : int {
        CallFeatureUtilization_None = 0,
        CallFeatureUtilization_Video = 1,
        CallFeatureUtilization_LocalMixer = 2,
        CallFeatureUtilization_AudioRecording = 4,
        CallFeatureUtilization_ScreenshareHost = 8,
        CallFeatureUtilization_ScreenshareViewer = 16,
    };

    // Where these stand in RemoteSyncItem::state. The functions below know them, too.
    static constexpr int ITEM_STATE_MASK_CALLHISTORY_TYPE = 0x1e0;
    static constexpr int ITEM_STATE_CALLHISTORY_TYPE_UNKNOWN = 0x0;
    static constexpr int ITEM_STATE_CALLHISTORY_TYPE_DIALED = 0x20;
    static constexpr int ITEM_STATE_CALLHISTORY_TYPE_ANSWERED = 0x40;
    static constexpr int ITEM_STATE_CALLHISTORY_TYPE_MISSED = 0x60;
    static constexpr int ITEM_STATE_CALLHISTORY_TYPE_FORWARDED = 0x80;
    static constexpr int ITEM_STATE_CALLHISTORY_TYPE_COMPLETED_ELSEWHERE = 0xa0;
    static constexpr int ITEM_STATE_CALLHISTORY_TYPE_BLOCKED = 0xc0;
    static constexpr int ITEM_STATE_CALLHISTORY_TYPE_RESERVED_0 = 0xe0;
    static constexpr int ITEM_STATE_CALLHISTORY_TYPE_RESERVED_1 = 0x100;
    static constexpr int ITEM_STATE_CALLHISTORY_TYPE_RESERVED_2 = 0x120;
    static constexpr int ITEM_STATE_CALLHISTORY_TYPE_CONFERENCE = 0x140;
    static constexpr int ITEM_STATE_CALLHISTORY_TYPE_CONFERENCE_HOSTED = 0x160;
    static constexpr int ITEM_STATE_MASK_CALL_UTILIZATION = 0xfe00;
    static constexpr int ITEM_STATE_MASK_FEATURE_UTILIZATION_NONE = 0x0;
    static constexpr int ITEM_STATE_MASK_FEATURE_UTILIZATION_VIDEO = 0x200;
    static constexpr int ITEM_STATE_MASK_FEATURE_UTILIZATION_LOCAL_MIXER = 0x400;
    static constexpr int ITEM_STATE_MASK_FEATURE_UTILIZATION_AUDIO_RECORDING = 0x800;
    static constexpr int ITEM_STATE_MASK_FEATURE_UTILIZATION_SCREENSHARE_HOST = 0x1000;
    static constexpr int ITEM_STATE_MASK_FEATURE_UTILIZATION_SCREENSHARE_VIEWER = 0x2000;

    RemoteSyncCallHistory() = default;
    RemoteSyncCallHistory(orv::string remoteName, orv::string associatedUri,
                          orv::string associatedNumber, int callDuration,
                          orv::string primaryDeviceHash, orv::string primaryDevicePlatform,
                          orv::string primaryDeviceName);

    static CallHistoryType getCallHistoryType(int state);
    /// Puts the type into `state`, in the place of the former one. Calls that came in also get the
    /// inbound bit. Unknown changes nothing.
    static void setCallHistoryTypeBits(CallHistoryType type, int& state);
    /// Of a single feature. True for None.
    static bool hasCallFeatureUtilization(CallFeatureUtilization feature, int state);
    static void setCallFeatureUtilizationBits(CallFeatureUtilization feature, int& state);

    orv::string remoteName;
    orv::string associatedUri;
    orv::string associatedNumber;
    int callDuration = 0;
    orv::string primaryDeviceHash;
    orv::string primaryDevicePlatform;
    orv::string primaryDeviceName;
};

struct ORVANE_API RemoteSyncReaction {
    RemoteSyncReaction() = default;
    RemoteSyncReaction(std::int64_t createdTime, std::int64_t rev, orv::string address,
                       std::int64_t serverID, orv::string value);

    std::int64_t createdTime = 0;
    std::int64_t rev = 0;
    orv::string address;        ///< of whoever reacted
    std::int64_t serverID = 0;  ///< of the item
    orv::string value;
};

/// A message, call, contact or whatever else a sync server keeps the same on all of a user's
/// devices.
struct ORVANE_API RemoteSyncItem {
    enum ItemType : int {
        ItemType_Im = 0,
        ItemType_ChatInfo = 1,
        ItemType_Sms = 2,
        ItemType_CallHistory = 3,
        ItemType_Contact = 4,
    };
    enum Source : int {
        Source_Unknown = 0,
        Source_Original = 1,
        Source_Copy = 2,
    };
    enum DeliveryStatus : int {
        DeliveryStatus_Unknown = 0,
        DeliveryStatus_Error = 1,
        DeliveryStatus_Queued = 2,
        DeliveryStatus_Delivered = 3,
        DeliveryStatus_Received = 4,
        DeliveryStatus_Read = 5,
    };

    static constexpr int ITEM_STATE_MASK_INBOUND = 0x1;
    static constexpr int ITEM_STATE_MASK_DELIVERY_STATUS = 0x1e;
    // These stand one bit further left in `state`.
    static constexpr int ITEM_STATE_DELIVERY_STATUS_UNKNOWN = 0;
    static constexpr int ITEM_STATE_DELIVERY_STATUS_ERROR = 1;
    static constexpr int ITEM_STATE_DELIVERY_STATUS_QUEUED = 2;
    static constexpr int ITEM_STATE_DELIVERY_STATUS_DELIVERED = 3;
    static constexpr int ITEM_STATE_DELIVERY_STATUS_RECEIVED = 4;
    static constexpr int ITEM_STATE_DELIVERY_STATUS_READ = 5;

    RemoteSyncItem() = default;
    /// A message.
    RemoteSyncItem(std::int64_t serverID, const orv::string& clientID, const orv::string& account,
                   Source source, const orv::string& from, const orv::string& to,
                   const orv::string& contentType, const orv::string& content,
                   const orv::string& threadID, const orv::string& uid,
                   const orv::string& originalID, const orv::string& stableID, bool isOutbound,
                   bool itemRead, bool itemDeleted, bool itemEdited, bool isDelivered,
                   bool itemUserDeleted, const orv::vector<RemoteSyncReaction>& reactions,
                   std::int64_t createdTime, std::int64_t deliveredTime, std::int64_t readTime);
    RemoteSyncItem(std::int64_t serverID, const orv::string& clientID, const orv::string& account,
                   Source source, const orv::string& from, const orv::string& to,
                   const orv::string& contentType, const orv::string& content,
                   const orv::string& threadID, const orv::string& uid,
                   const orv::string& originalID, const orv::string& stableID, bool isOutbound,
                   bool itemRead, bool itemDeleted, bool itemEdited, bool itemUserDeleted,
                   const orv::vector<RemoteSyncReaction>& reactions, DeliveryStatus status,
                   std::int64_t createdTime, std::int64_t deliveredTime, std::int64_t readTime);
    /// Anything, with its `state` as it is.
    RemoteSyncItem(std::int64_t serverID, const orv::string& clientID, const orv::string& account,
                   Source source, ItemType itemType, const orv::string& from, const orv::string& to,
                   const orv::string& contentType, const orv::string& content,
                   const orv::string& threadID, const orv::string& uid,
                   const orv::string& originalID, const orv::string& stableID, bool itemRead,
                   bool itemDeleted, bool itemEdited, bool itemUserDeleted,
                   const orv::vector<RemoteSyncReaction>& reactions, int state,
                   std::int64_t createdTime, std::int64_t deliveredTime, std::int64_t readTime);
    /// A call.
    RemoteSyncItem(std::int64_t serverID, const orv::string& account, Source source,
                   ItemType itemType, const orv::string& from, const orv::string& to,
                   const orv::string& threadID, const orv::string& uid,
                   const orv::string& originalID, const orv::string& stableID, bool itemRead,
                   bool itemDeleted, bool itemEdited, bool itemUserDeleted,
                   const orv::vector<RemoteSyncReaction>& reactions, int state,
                   std::int64_t createdTime, orv::string remoteName, orv::string associatedUri,
                   orv::string associatedNumber, int callDuration, orv::string primaryDeviceHash,
                   orv::string primaryDevicePlatform, orv::string primaryDeviceName,
                   std::int64_t deliveredTime, std::int64_t readTime);

    static DeliveryStatus getStateDeliveryStatus(int state);
    /// Puts the status into `state`, in the place of the former one. Unknown changes nothing.
    static void setStateDeliveryBits(DeliveryStatus status, int& state);

    std::int64_t serverID = -1;  ///< the server's number for it; -1 while it has none
    orv::string clientID;        ///< given by whoever made it
    orv::string account;
    Source source = static_cast<Source>(-1);        ///< -1: not set
    ItemType itemType = static_cast<ItemType>(-1);  ///< -1: not set
    bool itemRead = false;
    bool itemDeleted = false;
    bool itemEdited = false;
    bool itemUserDeleted = false;
    orv::string originalID;
    orv::string stableID;
    /// Direction, delivery status, type and features of a call: see the functions of this record
    /// and of RemoteSyncCallHistory.
    int state = 0;
    std::int64_t createdTime = 0;
    std::int64_t deliveredTime = 0;
    std::int64_t readTime = 0;
    orv::string from;
    orv::string to;
    orv::string threadID;  ///< the conversation
    orv::string contentType;
    orv::string content;
    orv::string uid;
    RemoteSyncCallHistory callHistory;  ///< only sent and received with ItemType_CallHistory
    orv::vector<RemoteSyncReaction> reactions;
};

/// What the server made of an item that was sent to it.
struct RemoteSyncItemUpdate {
    std::int64_t serverID = -1;
    orv::string clientID;
    orv::string originalID;
    orv::string stableID;
    bool itemRead = false;
    bool itemDeleted = false;
    bool itemEdited = false;
    bool itemUserDeleted = false;
    int state = 0;           ///< as RemoteSyncItem::state
    bool preexists = false;  ///< the server had it already
    std::int64_t createdTime = 0;
    std::int64_t deliveredTime = 0;
    std::int64_t readTime = 0;
    int statusCode = 0;
    int callDuration = 0;
    orv::string primaryDeviceHash;
};

/// A conversation at a glance.
struct RemoteSyncConversationThreadItem {
    RemoteSyncItem latestChatInfo;
    RemoteSyncItem latestMessage;
    int unreadMessages = -1;  ///< -1: the server did not tell
    int totalMessages = -1;
    bool hasLatestMessage = false;  ///< `latestMessage` is filled
    bool hasLatestChatInfo = false;
};

enum ConnectionState : int {
    ConnectionState_Disconnected = 0,
    ConnectionState_Connecting = 1,
    ConnectionState_Connected = 2,
    ConnectionState_Failed = 3,  ///< and it will be tried again
};

struct SetAccountsEvent {
    std::int64_t requestID = 0;
};

/// Items that are new or have changed.
struct NotificationUpdateEvent {
    std::int64_t rev = 0;  ///< of the server's store, by now
    orv::vector<RemoteSyncItem> items;
};

struct MessageReactionsEvent {
    std::int64_t requestID = 0;
    std::int64_t rev = 0;
    std::int64_t created_time = 0;
    std::int64_t server_id = 0;  ///< of the item
    orv::string address;
    orv::string value;
};

struct FetchMessagesReactionsCompleteEvent {
    std::int64_t requestID = 0;
    orv::vector<RemoteSyncReaction> reactions;
    int request_offset = 0;
    int request_maxcount = 0;
};

struct SyncItemsCompleteEvent {
    std::int64_t requestID = 0;
    std::int64_t rev = 0;
    orv::vector<RemoteSyncItemUpdate> items;
};

struct UpdateItemCompleteEvent {
    std::int64_t requestID = 0;
    std::int64_t rev = 0;
    RemoteSyncItemUpdate delta;
};

struct FetchRangeCompleteEvent {
    std::int64_t requestID = 0;
    orv::vector<RemoteSyncItem> items;
    int request_offset = 0;
    int request_count = 0;
};

struct FetchConversationsCompleteEvent {
    std::int64_t requestID = 0;
    orv::vector<RemoteSyncConversationThreadItem> items;
    int request_offset = 0;
    int request_count = 0;
};

struct ConversationUpdatedEvent {
    std::int64_t requestID = 0;
    std::int64_t rev = 0;
    orv::string conversationID;
    std::int64_t highestClientCreatedTime = 0;
    bool setItemsRead = false;
    bool setItemsDeleted = false;
    bool setItemsUserDeleted = false;
};

/// Another device has changed all items that match.
struct ItemsUpdatedEvent {
    bool isRead = false;
    bool isDeleted = false;
    bool isEdited = false;
    bool isUserDeleted = false;
    orv::vector<orv::string> accounts;
    orv::vector<RemoteSyncItem::ItemType> itemTypes;
    orv::vector<orv::string> conversationIDs;
    orv::vector<std::int64_t> serverIDs;
    std::int64_t readTimestamp = 0;
};

struct UpdateItemsCompleteEvent {
    std::int64_t requestID = 0;
    bool isRead = false;
    bool isDeleted = false;
    bool isEdited = false;
    bool isUserDeleted = false;
    orv::vector<orv::string> accounts;
    orv::vector<RemoteSyncItem::ItemType> itemTypes;
    orv::vector<orv::string> conversationIDs;
    orv::vector<std::int64_t> serverIDs;
    std::int64_t readTimestamp = 0;
};

struct MessageCountEvent {
    std::int64_t requestID = 0;
    int unread = 0;
    int total = 0;
    int unreadConversations = 0;
    int totalConversations = 0;
};

struct OnErrorEvent {
    std::int64_t requestID = 0;  ///< -1 for what concerns no request
    orv::string errorCode;       ///< the server's; "" for a request that could not be sent
    orv::string errorMessage;
};

struct OnConnectionStateEvent {
    ConnectionState previousState = ConnectionState_Disconnected;
    ConnectionState currentState = ConnectionState_Disconnected;
};

struct OnTimestampDeltaEvent {
    std::int64_t timestampDelta = 0;  ///< milliseconds by which the server's clock is ahead
};

/// Hears of one session. What its operations return is ignored.
class ORVANE_API RemoteSyncHandler {
public:
    virtual int onSetAccounts(const SessionHandle&, const SetAccountsEvent&) { return 0; }
    virtual int onNotificationUpdate(const SessionHandle&, const NotificationUpdateEvent&) {
        return 0;
    }
    virtual int onMessageReactions(const SessionHandle&, const MessageReactionsEvent&) { return 0; }
    virtual int onFetchMessagesReactionsComplete(const SessionHandle&,
                                                 const FetchMessagesReactionsCompleteEvent&) {
        return 0;
    }
    virtual int onSyncItemsComplete(const SessionHandle&, const SyncItemsCompleteEvent&) {
        return 0;
    }
    virtual int onUpdateItemComplete(const SessionHandle&, const UpdateItemCompleteEvent&) {
        return 0;
    }
    virtual int onFetchRangeComplete(const SessionHandle&, const FetchRangeCompleteEvent&) {
        return 0;
    }
    virtual int onFetchConversationsComplete(const SessionHandle&,
                                             const FetchConversationsCompleteEvent&) {
        return 0;
    }
    virtual int onConversationUpdated(const SessionHandle&, const ConversationUpdatedEvent&) {
        return 0;
    }
    virtual int onUpdateItemsComplete(const SessionHandle&, const UpdateItemsCompleteEvent&) {
        return 0;
    }
    virtual int onItemsUpdated(const SessionHandle&, const ItemsUpdatedEvent&) { return 0; }
    virtual int onMessageCount(const SessionHandle&, const MessageCountEvent&) { return 0; }
    virtual int onError(const SessionHandle&, const OnErrorEvent&) { return 0; }
    virtual int onConnectionState(const SessionHandle&, const OnConnectionStateEvent&) { return 0; }
    virtual int onTimestampDelta(const SessionHandle&, const OnTimestampDeltaEvent&) { return 0; }
    virtual ~RemoteSyncHandler() = default;
};

}  // namespace RemoteSync
}  // namespace Orvane
