#pragma once

#include <orvane/EventQueueRegistration.h>
#include <orvane/PeerConnectionManager.h>

namespace Orvane {
namespace PeerConnection {

enum EventType : int {
    EventType_SignalingStateChange = 0,
    EventType_CreateOfferResult = 1,
    EventType_CreateAnswerResult = 2,
    EventType_SetLocalDescriptionResult = 3,
    EventType_SetRemoteDescriptionResult = 4,
    EventType_WebVideoServerReady = 5,
    EventType_MediaInactivity = 6,
    EventType_PlaySoundStarted = 7,
    EventType_PlaySoundComplete = 8,
    EventType_PlaySoundFailure = 9,
    EventType_Error = 10,
    EventType_RefreshRequested = 11,
    EventType_Cancelled = 12,
    EventType_None = 13,
};

/// What is known of a connection after an event.
struct PeerConnectionSnapshot {
    EventId eventId = 0;
    EventType triggerEvent = EventType_None;
    /// Milliseconds since 1601-01-01 UTC.
    std::uint64_t snapshotTimestamp = 0;
    PeerConnectionHandle handle = 0;
    SignalingState signalingState = SignalingState_Stable;
    SessionDescription localDescription;  ///< as they were set last
    SessionDescription remoteDescription;
    SessionDescription resultSdp;                          ///< of an offer or answer that was made
    orv::vector<PeerConnectionMediaInfo> resultMediaInfo;  ///< of a description that was set
    PeerConnectionSettings settings;                       ///< without the password
    bool hasError = false;                                 ///< now or earlier
    orv::string errorText;
    PlaySoundHandle playSoundHandle = 0;
};

/// Events of peer connections for readers that poll instead of having a handler.
///
/// A queue that nobody has read for five minutes is deleted, unless it has a callback.
class ORVANE_API PeerConnectionEventManager {
public:
    /// Null for null.
    static PeerConnectionEventManager* getInterface(PeerConnectionManager* manager);

    /// Begins a queue for events of these types, or of all when there are none, and fills in
    /// `registration`.
    virtual int registerEventQueue(EventQueueRegistration& registration,
                                   const orv::vector<EventType>& eventTypes) = 0;

    /// Takes the next snapshot newer than `lastEventId`; older ones are gone. Waits `timeoutMs`
    /// milliseconds for it, 30 seconds if that is 0, not at all if it is negative.
    virtual int getEvent(const EventQueueId& queueId, EventId lastEventId,
                         PeerConnectionSnapshot& snapshot, int timeoutMs) = 0;
    /// The same for all that are there once the first has come. Adds them to `snapshots`; without
    /// a wait, 0 only means that `snapshots` is not empty.
    virtual int getEvents(const EventQueueId& queueId, EventId lastEventId,
                          orv::vector<PeerConnectionSnapshot>& snapshots, int timeoutMs) = 0;
    virtual bool hasPendingEvents(const EventQueueId& queueId) = 0;

    /// Gives every queue a snapshot of each open connection.
    virtual int requestRefresh(const EventQueueId& queueId) = 0;
    /// Ends the waits of its readers too. Always 0.
    virtual int deleteEventQueue(const EventQueueId& queueId) = 0;
    virtual bool isValidEventQueue(const EventQueueId& queueId) = 0;
    /// Gives every queue an empty snapshot, so that waiting readers return.
    virtual int injectCancellationEvent(const EventQueueId& queueId) = 0;

    /// From now on the queue's snapshots go to `callback`, on a thread that only serves such
    /// callbacks. Null ends that. The former callback is out of use when this returns.
    virtual int setEventQueueCallback(const EventQueueId& queueId,
                                      EventQueueCallback<PeerConnectionSnapshot> callback,
                                      void* context) = 0;

protected:
    virtual ~PeerConnectionEventManager() = default;
};

}  // namespace PeerConnection
}  // namespace Orvane
