#pragma once

#include <orvane/EventQueueRegistration.h>
#include <orvane/SipAccountManager.h>

// A macro in Xlib's headers.
#pragma push_macro("Status")
#undef Status

namespace Orvane {
namespace SipAccount {

enum EventType : int {
    EventType_StatusChanged = 0,
    EventType_Error = 1,
    EventType_Adornment = 2,
    EventType_RefreshRequested = 3,
    EventType_Cancelled = 4,
    EventType_None = 5,
};

/// All that is known of an account after an event.
struct AccountSnapshot {
    EventId eventId = 0;
    EventType triggerEvent = EventType_None;
    /// Milliseconds since 1601-01-01 UTC.
    std::uint64_t snapshotTimestamp = 0;
    SipAccountHandle handle = 0;

    // The last SipAccountStatusChangedEvent
    SipAccountStatusChangedEvent::Status accountStatus =
        SipAccountStatusChangedEvent::Status_Unregistered;
    SipAccountStatusChangedEvent::Reason statusReason = SipAccountStatusChangedEvent::Reason_None;
    std::uint32_t signalingStatusCode = 0;
    std::uint32_t failureRetryAfterSecs = 0;
    orv::string signalingResponseText;
    orv::string accountBindingIpAddress;
    orv::string rinstance;
    SipAccountTransportType transportType = SipAccountTransport_Unknown;
    SipTLSConnectionInfo tlsInfo;
    IpVersion ipVersionInUse = IpVersion_V4;
    orv::string serverIpAddress;
    std::uint32_t serverPort = 0;
    orv::string localIpAddress;
    std::uint32_t localPort = 0;
    orv::string localContactBinding;
    std::uint32_t responseTimeMs = 0;
    orv::string callId;

    /// Not filled in.
    SipAccountSettings settings;

    // The last error, if there ever was one
    bool hasError = false;
    orv::string errorText;

    // Not filled in: see SipAccountAdornmentHandler.
    bool hasAdornment = false;
    std::uint32_t adornmentMessageId = 0;
    orv::string adornmentTarget;
    orv::string adornmentMethod;
    std::uint32_t adornmentResponseCode = 0;
    orv::string adornmentMessage;
};

/// Account events for readers that poll instead of having a handler.
///
/// A queue that nobody has read for five minutes is deleted, unless it has a callback.
class ORVANE_API SipAccountEventManager {
public:
    /// Null for a null manager.
    static SipAccountEventManager* getInterface(SipAccountManager* manager);

    /// Begins a queue for events of these types, or of all when there are none, and fills in
    /// `registration`.
    virtual int registerEventQueue(EventQueueRegistration& registration,
                                   const orv::vector<EventType>& eventTypes) = 0;

    /// Takes the next snapshot newer than `lastEventId`; older ones are gone. Waits `timeoutMs`
    /// milliseconds for it, 30 seconds if that is 0, not at all if it is negative.
    virtual int getEvent(const EventQueueId& queueId, EventId lastEventId,
                         AccountSnapshot& snapshot, int timeoutMs) = 0;
    /// The same for all that are there once the first has come. Adds them to `snapshots`; without
    /// a wait, 0 only means that `snapshots` is not empty.
    virtual int getEvents(const EventQueueId& queueId, EventId lastEventId,
                          orv::vector<AccountSnapshot>& snapshots, int timeoutMs) = 0;
    virtual bool hasEvents(const EventQueueId& queueId) = 0;

    /// Gives every queue a snapshot of each account that has had events.
    virtual int refreshEventQueue(const EventQueueId& queueId) = 0;
    /// Ends the waits of its readers too. Always 0.
    virtual int deleteEventQueue(const EventQueueId& queueId) = 0;
    virtual bool isEventQueueValid(const EventQueueId& queueId) = 0;
    /// Gives every queue an empty snapshot, so that waiting readers return.
    virtual int injectCancellationEvent(const EventQueueId& queueId) = 0;

    /// From now on the queue's snapshots go to `callback`, on a thread that only serves such
    /// callbacks. Null ends that. The former callback is out of use when this returns.
    virtual int setEventQueueCallback(const EventQueueId& queueId,
                                      EventQueueCallback<AccountSnapshot> callback,
                                      void* context) = 0;

protected:
    virtual ~SipAccountEventManager() = default;
};

}  // namespace SipAccount
}  // namespace Orvane

#pragma pop_macro("Status")
