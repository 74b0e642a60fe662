#pragma once

#include <orvane/EventQueueRegistration.h>
#include <orvane/NetworkChangeManager.h>

namespace Orvane {

enum NetworkChangeEventType : int {
    NetworkChangeEventType_NetworkChanged = 0,
    NetworkChangeEventType_None = 1,
};

struct NetworkChangeSnapshot {
    EventId eventId = 0;
    NetworkChangeEventType triggerEvent = NetworkChangeEventType_None;
    /// Milliseconds since 1601-01-01 UTC.
    std::uint64_t snapshotTimestamp = 0;
    NetworkTransport networkTransport = TransportNone;
    orv::vector<orv::string> interfacesUp;
    orv::vector<orv::string> interfacesDown;
};

/// Network changes for readers that poll instead of having a handler.
///
/// A queue that nobody has read for five minutes is deleted, unless it has a callback.
class ORVANE_API NetworkChangeEventManager {
public:
    /// Null for a null manager.
    static NetworkChangeEventManager* getInterface(NetworkChangeManager* manager);

    /// Begins a queue for events of these types, or of all when there are none, and fills in
    /// `registration`.
    virtual int registerEventQueue(EventQueueRegistration& registration,
                                   const orv::vector<NetworkChangeEventType>& eventTypes) = 0;

    /// Takes the next snapshot newer than `lastEventId`; older ones are gone. Waits `timeoutMs`
    /// milliseconds for it, 30 seconds if that is 0, not at all if it is negative.
    virtual int getEvent(const EventQueueId& queueId, EventId lastEventId,
                         NetworkChangeSnapshot& snapshot, int timeoutMs) = 0;
    /// The same for all that are there once the first has come. Adds them to `snapshots`; without
    /// a wait, 0 only means that `snapshots` is not empty.
    virtual int getEvents(const EventQueueId& queueId, EventId lastEventId,
                          orv::vector<NetworkChangeSnapshot>& snapshots, int timeoutMs) = 0;
    virtual bool hasPendingEvents(const EventQueueId& queueId) = 0;

    /// Ends the waits of its readers too. Always 0.
    virtual int deleteEventQueue(const EventQueueId& queueId) = 0;
    virtual bool isEventQueueRegistered(const EventQueueId& queueId) = 0;

    /// From now on the queue's snapshots go to `callback`, on a thread that only serves such
    /// callbacks. Null ends that. The former callback is out of use when this returns.
    virtual int setEventQueueCallback(const EventQueueId& queueId,
                                      EventQueueCallback<NetworkChangeSnapshot> callback,
                                      void* context) = 0;

protected:
    virtual ~NetworkChangeEventManager() = default;
};

}  // namespace Orvane
