#pragma once

#include <orvane/EventQueueRegistration.h>
#include <orvane/SipMessageWaitingIndicationManager.h>

namespace Orvane {
namespace SipMessageWaitingIndication {

enum EventType : int {
    EventType_NewSubscription = 0,
    EventType_SubscriptionEnded = 1,
    EventType_IncomingMWIStatus = 2,
    EventType_SubscriptionStateChanged = 3,
    EventType_Error = 4,
    EventType_RefreshRequested = 5,
    EventType_Cancelled = 6,
    EventType_None = 7,
};

using MessageWaitingItemSnapshot = MessageWaitingItem;

/// All that is known of a subscription after an event.
struct MWISubscriptionSnapshot {
    EventId eventId = 0;
    EventType triggerEvent = EventType_None;
    /// Milliseconds since 1601-01-01 UTC.
    std::uint64_t snapshotTimestamp = 0;
    SipEventSubscriptionHandle subscriptionHandle = 0;
    SipAccountHandle account = 0;
    SipEvent::SipSubscriptionState subscriptionState = SipEvent::SipSubscriptionState_NotStarted;

    // The last status
    bool hasMessages = false;
    orv::vector<MessageWaitingItemSnapshot> messages;

    SipEvent::SipSubscriptionEndReason endReason = SipEvent::SipSubscriptionEndReason_Unknown;

    // The last error, if there ever was one
    bool hasError = false;
    orv::string errorText;
};

/// Which messages wait, for readers that poll instead of having a handler: see
/// SipAccountEventManager, whose operations these are.
class ORVANE_API SipMessageWaitingIndicationEventManager {
public:
    /// Null for a null manager. Events are remembered from the first call on.
    static SipMessageWaitingIndicationEventManager* getInterface(
        SipMessageWaitingIndicationManager* manager);

    virtual int registerEventQueue(EventQueueRegistration& registration,
                                   const orv::vector<EventType>& eventTypes) = 0;
    virtual int getEvent(const EventQueueId& queueId, EventId lastEventId,
                         MWISubscriptionSnapshot& snapshot, int timeoutMs) = 0;
    virtual int getEvents(const EventQueueId& queueId, EventId lastEventId,
                          orv::vector<MWISubscriptionSnapshot>& snapshots, int timeoutMs) = 0;
    virtual bool hasEvents(const EventQueueId& queueId) = 0;
    /// Gives every queue a snapshot of each subscription that lives.
    virtual int requestRefresh(const EventQueueId& queueId) = 0;
    virtual int deleteEventQueue(const EventQueueId& queueId) = 0;
    virtual bool isEventQueueRegistered(const EventQueueId& queueId) = 0;
    virtual int injectCancellationEvent(const EventQueueId& queueId) = 0;
    virtual int setEventQueueCallback(const EventQueueId& queueId,
                                      EventQueueCallback<MWISubscriptionSnapshot> callback,
                                      void* context) = 0;

protected:
    virtual ~SipMessageWaitingIndicationEventManager() = default;
};

}  // namespace SipMessageWaitingIndication
}  // namespace Orvane
