#pragma once

#include <orvane/Audio.h>
#include <orvane/EventQueueRegistration.h>

namespace Orvane {
namespace Media {

enum EventType : int {
    EventType_AudioStreamStarted = 0,
    EventType_AudioStreamStopped = 1,
    EventType_AudioDeviceLevelChange = 2,
    EventType_SystemAudioServiceError = 3,
    EventType_RefreshRequested = 4,
    EventType_Cancelled = 5,
    EventType_None = 6,
};

/// What is known of an audio stream after an event; of all of them when `streamId` is 0.
struct AudioSnapshot {
    EventId eventId = 0;
    EventType triggerEvent = EventType_None;
    /// Milliseconds since 1601-01-01 UTC.
    std::uint64_t snapshotTimestamp = 0;
    int streamId = 0;
    bool streamActive = false;
    unsigned int inputDeviceLevel = 0;
    unsigned int outputDeviceLevel = 0;
    bool hasSystemAudioServiceError = false;
    int systemAudioServiceErrorLevel = 0;
};

/// Audio events for readers that poll instead of having a handler.
///
/// A queue that nobody has read for five minutes is deleted, unless it has a callback.
class ORVANE_API AudioEventManager {
public:
    /// Null for null.
    static AudioEventManager* getInterface(Audio* audio);

    /// Begins a queue for events of these types, or of all when there are none, and fills in
    /// `registration`.
    virtual int registerEventQueue(EventQueueRegistration& registration,
                                   const orv::vector<EventType>& eventTypes) = 0;

    /// Takes the next snapshot newer than `lastEventId`; older ones are gone. Waits `timeoutMs`
    /// milliseconds for it, 30 seconds if that is 0, not at all if it is negative.
    virtual int getEvent(const EventQueueId& queueId, EventId lastEventId, AudioSnapshot& snapshot,
                         int timeoutMs) = 0;
    /// The same for all that are there once the first has come. Adds them to `snapshots`; without
    /// a wait, 0 only means that `snapshots` is not empty.
    virtual int getEvents(const EventQueueId& queueId, EventId lastEventId,
                          orv::vector<AudioSnapshot>& snapshots, int timeoutMs) = 0;
    virtual bool hasPendingEvents(const EventQueueId& queueId) = 0;

    /// Gives every queue a snapshot of each stream, of the latest 1000.
    virtual int requestRefresh(const EventQueueId& queueId) = 0;
    /// Ends the waits of its readers too. Always 0.
    virtual int deleteEventQueue(const EventQueueId& queueId) = 0;
    virtual bool isEventQueueValid(const EventQueueId& queueId) = 0;
    /// Gives every queue an empty snapshot, so that waiting readers return.
    virtual int injectCancellationEvent(const EventQueueId& queueId) = 0;

    /// From now on the queue's snapshots go to `callback`, on a thread that only serves such
    /// callbacks. Null ends that. The former callback is out of use when this returns.
    virtual int setEventQueueCallback(const EventQueueId& queueId,
                                      EventQueueCallback<AudioSnapshot> callback,
                                      void* context) = 0;

protected:
    virtual ~AudioEventManager() = default;
};

}  // namespace Media
}  // namespace Orvane
