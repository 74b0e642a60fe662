#pragma once

#include <orvane/EventQueueRegistration.h>
#include <orvane/SipConversationManager.h>

namespace Orvane {
namespace SipConversation {

enum EventType : int {
    EventType_NewConversation = 0,
    EventType_ConversationEnded = 1,
    EventType_IncomingTransferRequest = 2,
    EventType_TransferProgress = 3,
    EventType_TransferResponse = 4,
    EventType_IncomingRedirectRequest = 5,
    EventType_IncomingTargetChangeRequest = 6,
    EventType_IncomingHangupRequest = 7,
    EventType_IncomingBroadsoftTalkRequest = 8,
    EventType_IncomingBroadsoftHoldRequest = 9,
    EventType_ConversationStateChangeRequest = 10,
    EventType_ConversationStateChanged = 11,
    EventType_ConversationMediaChangeRequest = 12,
    EventType_ConversationMediaChanged = 13,
    EventType_Error = 14,
    EventType_ConversationAdornment = 15,
    EventType_RefreshRequested = 16,
    EventType_Cancelled = 17,
    EventType_None = 18,
};

/// All that is known of a call after an event.
struct ConversationSnapshot {
    EventId eventId = 0;
    EventType triggerEvent = EventType_None;
    /// Milliseconds since 1601-01-01 UTC.
    std::uint64_t snapshotTimestamp = 0;
    SipConversationHandle handle = 0;
    ConversationState state = ConversationState_None;
    ConversationType type = ConversationType_Incoming;
    orv::string localAddress;
    orv::string localDisplayName;
    orv::string remoteAddress;
    orv::string remoteDisplayName;
    orv::vector<MediaInfo> localMediaInfo;
    orv::vector<MediaInfo> remoteMediaInfo;
    bool localHold = false;
    bool remoteHold = false;
    SipConversationHandle relatedConversation = 0;
    SipConversationHandle replacedConversation = 0;
    SipConversationHandle joinedConversation = 0;
    SipAccountHandle account = 0;
    orv::string sessionId;
    DialogId dialogId;
    bool isAutoAnswer = false;
    bool isCodecsMismatched = false;
    bool isAudioCodecsMismatched = false;
    bool isVideoCodecsMismatched = false;
    AnswerModeSettings answerMode;
    orv::string alertInfoHeader;

    // The peer wants the call to go on with somebody else.
    bool isTransferInProgress = false;
    orv::string transferTargetAddress;
    orv::string transferTargetDisplayName;
    SipConversationHandle transferTargetConversation = 0;

    // The end
    ConversationEndReason endReason = ConversationEndReason_Unknown;
    unsigned int sipResponseCode = 0;
    unsigned int responseTimeMs = 0;
    std::uint64_t terminationTimestamp = 0;  ///< like `snapshotTimestamp`
    orv::string signallingEndEvent;
    orv::string signallingEndReason;
    unsigned int signallingEndWarningCode = 0;
    orv::string signallingEndWarning;
    orv::string callQualityReport;

    // The last error, if there ever was one
    bool hasError = false;
    orv::string errorText;

    orv::string contactHeaderField;
    orv::vector<HistoryInfo> historyInfo;
    orv::string pCalledPartyIdAddress;
    orv::string pCalledPartyIdDisplayname;
    orv::string referredByAddress;
    orv::string referredByDisplayname;
    orv::string diversionAddress;
    orv::string diversionDisplayname;
    orv::string diversionReason;
    orv::vector<orv::string> resourcePriority;
};

/// Call events for readers that poll instead of having a handler.
///
/// A queue that nobody has read for five minutes is deleted, unless it has a callback.
class ORVANE_API SipConversationEventManager {
public:
    /// Null for a null manager.
    static SipConversationEventManager* getInterface(SipConversationManager* manager);

    /// Begins a queue for events of these types, or of all when there are none, and fills in
    /// `registration`.
    virtual int registerEventQueue(EventQueueRegistration& registration,
                                   const orv::vector<EventType>& eventTypes) = 0;

    /// Takes the next snapshot newer than `lastEventId`; older ones are gone. Waits `timeoutMs`
    /// milliseconds for it, 30 seconds if that is 0, not at all if it is negative.
    virtual int getEvent(const EventQueueId& queueId, EventId lastEventId,
                         ConversationSnapshot& snapshot, int timeoutMs) = 0;
    /// The same for all that are there once the first has come. Adds them to `snapshots`; without
    /// a wait, 0 only means that `snapshots` is not empty.
    virtual int getEvents(const EventQueueId& queueId, EventId lastEventId,
                          orv::vector<ConversationSnapshot>& snapshots, int timeoutMs) = 0;
    virtual bool hasEvents(const EventQueueId& queueId) = 0;

    /// Gives every queue a snapshot of each call that has not ended.
    virtual int requestRefresh(const EventQueueId& queueId) = 0;
    /// Ends the waits of its readers too. Always 0.
    virtual int deleteEventQueue(const EventQueueId& queueId) = 0;
    virtual bool isEventQueueRegistered(const EventQueueId& queueId) = 0;
    /// Gives every queue an empty snapshot, so that waiting readers return.
    virtual int injectCancellationEvent(const EventQueueId& queueId) = 0;

    /// From now on the queue's snapshots go to `callback`, on a thread that only serves such
    /// callbacks. Null ends that. The former callback is out of use when this returns.
    virtual int setEventQueueCallback(const EventQueueId& queueId,
                                      EventQueueCallback<ConversationSnapshot> callback,
                                      void* context) = 0;

protected:
    virtual ~SipConversationEventManager() = default;
};

}  // namespace SipConversation
}  // namespace Orvane
