#pragma once

#include <orvane/EventQueueRegistration.h>
#include <orvane/SipPresenceManager.h>

namespace Orvane {
namespace SipPresence {

enum SipPresenceEventType : int {
    EventType_NewSubscription = 2000,
    EventType_SubscriptionEnded = 2010,
    EventType_IncomingPresenceStatus = 2020,
    EventType_SubscriptionStateChanged = 2030,
    EventType_Error = 2040,
    EventType_RefreshRequested = 2050,
    EventType_Cancelled = 2060,
    EventType_None = 2070,
};

/// All that is known of a subscription after an event.
struct SipPresenceSnapshot {
    EventId eventId = 0;
    SipPresenceEventType triggerEvent = EventType_None;
    /// Milliseconds since 1601-01-01 UTC.
    std::uint64_t snapshotTimestamp = 0;
    SipEventSubscriptionHandle subscriptionHandle = 0;
    SipAccountHandle account = 0;
    SipEvent::SipSubscriptionState subscriptionState = SipEvent::SipSubscriptionState_NotStarted;
    SipEvent::SubscriptionType subscriptionType = SipEvent::SipSubscriptionType_Outgoing;
    orv::string remoteAddress;
    orv::string remoteDisplayName;

    // The last state of the contact
    bool hasPresenceStatus = false;
    CannedStatus cannedStatus = CannedStatus_Other;

    // The end
    SipEvent::SipSubscriptionEndReason endReason = SipEvent::SipSubscriptionEndReason_Unknown;
    unsigned int retryTime = 0;
    unsigned int statusCode = 0;

    // The last error, if there ever was one
    bool hasError = false;
    orv::string errorText;

    // The document of the last state
    bool hasXml = false;
    orv::string xml;
};

/// What contacts do, for readers that poll instead of having a handler: see SipAccountEventManager,
/// whose operations these are.
class ORVANE_API SipPresenceEventManager {
public:
    /// Null for a null manager.
    static SipPresenceEventManager* getInterface(SipPresenceManager* manager);

    /// The first queue learns which subscriptions have ended before.
    virtual int registerEventQueue(EventQueueRegistration& registration,
                                   const orv::vector<SipPresenceEventType>& eventTypes) = 0;
    virtual int getEvent(const EventQueueId& queueId, EventId lastEventId,
                         SipPresenceSnapshot& snapshot, int timeoutMs) = 0;
    virtual int getEvents(const EventQueueId& queueId, EventId lastEventId,
                          orv::vector<SipPresenceSnapshot>& snapshots, int timeoutMs) = 0;
    virtual bool hasEvents(const EventQueueId& queueId) = 0;
    /// Gives every queue a snapshot of each subscription that lives.
    virtual int requestRefresh(const EventQueueId& queueId) = 0;
    virtual int deleteEventQueue(const EventQueueId& queueId) = 0;
    virtual bool isEventQueueRegistered(const EventQueueId& queueId) = 0;
    virtual int injectCancellationEvent(const EventQueueId& queueId) = 0;
    virtual int setEventQueueCallback(const EventQueueId& queueId,
                                      EventQueueCallback<SipPresenceSnapshot> callback,
                                      void* context) = 0;

protected:
    virtual ~SipPresenceEventManager() = default;
};

}  // namespace SipPresence
}  // namespace Orvane
