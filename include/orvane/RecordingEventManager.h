#pragma once

#include <orvane/EventQueueRegistration.h>
#include <orvane/RecordingManager.h>

namespace Orvane {
namespace Recording {

enum EventType : int {
    EventType_RecordingStopped = 0,
    EventType_RecorderFilenames = 1,
    EventType_RefreshRequested = 2,
    EventType_Cancelled = 3,
    EventType_None = 4,
};

/// What is known of a recorder after an event.
struct RecorderSnapshot {
    EventId eventId = 0;
    EventType triggerEvent = EventType_None;
    /// Milliseconds since 1601-01-01 UTC.
    std::uint64_t snapshotTimestamp = 0;
    RecorderHandle handle = 0;
    RecordingStoppedEvent stoppedEvent;     ///< the latest
    RecorderFilenamesEvent filenamesEvent;  ///< the latest
};

/// Recording events for readers that poll instead of having a handler.
///
/// A queue that nobody has read for five minutes is deleted, unless it has a callback.
class ORVANE_API RecordingEventManager {
public:
    /// Null for null.
    static RecordingEventManager* getInterface(RecordingManager* manager);

    /// Begins a queue for events of these types, or of all when there are none, and fills in
    /// `registration`.
    virtual int registerEventQueue(EventQueueRegistration& registration,
                                   const orv::vector<EventType>& eventTypes) = 0;

    /// Takes the next snapshot newer than `lastEventId`; older ones are gone. Waits `timeoutMs`
    /// milliseconds for it, 30 seconds if that is 0, not at all if it is negative.
    virtual int getEvent(const EventQueueId& queueId, EventId lastEventId,
                         RecorderSnapshot& snapshot, int timeoutMs) = 0;
    /// The same for all that are there once the first has come. Adds them to `snapshots`; without
    /// a wait, 0 only means that `snapshots` is not empty.
    virtual int getEvents(const EventQueueId& queueId, EventId lastEventId,
                          orv::vector<RecorderSnapshot>& snapshots, int timeoutMs) = 0;
    virtual bool hasPendingEvents(const EventQueueId& queueId) = 0;

    /// Gives every queue a snapshot of each recorder, of the latest 1000.
    virtual int requestRefresh(const EventQueueId& queueId) = 0;
    /// Ends the waits of its readers too. Always 0.
    virtual int deleteEventQueue(const EventQueueId& queueId) = 0;
    virtual bool isEventQueueValid(const EventQueueId& queueId) = 0;
    /// Gives every queue an empty snapshot, so that waiting readers return.
    virtual int injectCancellationEvent(const EventQueueId& queueId) = 0;

    /// From now on the queue's snapshots go to `callback`, on a thread that only serves such
    /// callbacks. Null ends that. The former callback is out of use when this returns.
    virtual int setEventQueueCallback(const EventQueueId& queueId,
                                      EventQueueCallback<RecorderSnapshot> callback,
                                      void* context) = 0;

protected:
    virtual ~RecordingEventManager() = default;
};

}  // namespace Recording
}  // namespace Orvane
