/*
 * Turns the callbacks of peer connections into events that an application fetches from queues. The
 * module registers as an observer of the manager, and its handler methods go through one publish()
 * template: it takes a fresh snapshot of the connection, lets the handler add what its event
 * tells, and passes the result to the base class. Refreshes and cancellations asked for by the
 * application are posted to the SDK reactor and published from there.
 */
#include <orvane/PeerConnectionEventManager.h>

#include "PeerConnectionManagerInterface.h"
#include "phone/events/EventQueueModule.h"

namespace Orvane {
namespace PeerConnection {
namespace {

/// Keeps nothing of the connections: they know themselves.
class PeerConnectionEventImpl final
    : public EventQueueModule<PeerConnectionEventManager, PeerConnectionSnapshot>,
      public PeerConnectionSyncHandler,
      public PeerConnectionHandler {
public:
    PeerConnectionEventImpl(PhoneInterface* phone, PeerConnectionManagerInterface* peers)
        : EventQueueModule(phone, "PeerConnectionEventImpl", LogSubsystem::PEERCONNECTION),
          mPeers(peers) {
        // Undone in the destructor, so that the manager does not keep a pointer to a destroyed
        // observer.
        mPeers->addSdkObserver(this);
    }
    ~PeerConnectionEventImpl() override { mPeers->removeSdkObserver(this); }

    bool hasPendingEvents(const EventQueueId& queueId) override { return holdsEvents(queueId); }
    bool isValidEventQueue(const EventQueueId& queueId) override { return isRegistered(queueId); }

    // The queue id is not used: a refresh publishes the state of all connections, whichever queue
    // asked. The return value says that the work was posted, not that it is done.
    int requestRefresh(const EventQueueId&) override {
        mPeers->sdkReactor()->post(resip::makeStaticReadCallback([this] {
            for (const PeerConnectionHandle connection : mPeers->connections()) {
                // The first argument is a snapshot, so this is the base class's publish(), which
                // the using-declaration below keeps visible beside the overloads of this class.
                publish(mPeers->snapshot(connection), EventType_RefreshRequested);
            }
        }));
        return 0;
    }
    // The id goes into the log but does not select a queue. As with a refresh, 0 means that the
    // event was posted.
    int injectCancellationEvent(const EventQueueId& queueId) override {
        LOG_AT(
            Debug, LogSubsystem::PEERCONNECTION,
            "PeerConnectionEventImpl::injectCancellationEvent() called for queueId: " << queueId);
        mPeers->sdkReactor()->post(
            resip::makeStaticReadCallback([this] { publish({}, EventType_Cancelled); }));
        return 0;
    }

private:
    /// `fill` adds what the event itself tells.
    template <typename Fill>
    int publish(PeerConnectionHandle connection, EventType type, Fill fill) {
        // The order matters: the snapshot shows the connection as it is now, and fill then
        // overwrites the fields that the event knows better. fill runs before this method returns,
        // so the handlers' lambdas may capture their event by reference.
        PeerConnectionSnapshot snapshot = mPeers->snapshot(connection);
        fill(snapshot);
        // Qualified, to name the base class's method and not the overloads here.
        EventQueueModule::publish(std::move(snapshot), type);
        return 0;
    }
    int publish(PeerConnectionHandle connection, EventType type) {
        return publish(connection, type, [](PeerConnectionSnapshot&) {});
    }
    using EventQueueModule::publish;

    // The state from the event replaces the one in the snapshot, so that the reader gets the state
    // this change led to even if the connection has moved on.
    int onSignalingStateChange(PeerConnectionHandle connection,
                               const SignalingStateChangeEvent& event) override {
        return publish(connection, EventType_SignalingStateChange,
                       [&](auto& snapshot) { snapshot.signalingState = event.signalingState; });
    }
    int onCreateOfferResult(PeerConnectionHandle connection,
                            const CreateOfferResult& offer) override {
        return publish(connection, EventType_CreateOfferResult,
                       [&](auto& snapshot) { snapshot.resultSdp = offer; });
    }
    // Offer and answer share the field resultSdp; the event type tells which of the two it holds.
    int onCreateAnswerResult(PeerConnectionHandle connection,
                             const CreateAnswerResult& answer) override {
        return publish(connection, EventType_CreateAnswerResult,
                       [&](auto& snapshot) { snapshot.resultSdp = answer; });
    }
    int onSetLocalSessionDescriptionResult(
        PeerConnectionHandle connection, const SetLocalSessionDescriptionResult& result) override {
        return publish(connection, EventType_SetLocalDescriptionResult,
                       [&](auto& snapshot) { snapshot.resultMediaInfo = result.mediaInfo; });
    }
    // As for the local description, the media list travels in resultMediaInfo, and the type tells
    // the side.
    int onSetRemoteSessionDescriptionResult(
        PeerConnectionHandle connection, const SetRemoteSessionDescriptionResult& result) override {
        return publish(connection, EventType_SetRemoteDescriptionResult,
                       [&](auto& snapshot) { snapshot.resultMediaInfo = result.mediaInfo; });
    }
    // The event itself adds nothing; the reader gets its type and the state of the connection.
    int onWebVideoServerReady(PeerConnectionHandle connection,
                              const WebVideoServerReadyEvent&) override {
        return publish(connection, EventType_WebVideoServerReady);
    }
    int onMediaInactivity(PeerConnectionHandle connection, const MediaInactivityEvent&) override {
        return publish(connection, EventType_MediaInactivity);
    }
    int onPlaySoundStarted(PeerConnectionHandle connection, PlaySoundHandle sound) override {
        return publish(connection, EventType_PlaySoundStarted,
                       [&](auto& snapshot) { snapshot.playSoundHandle = sound; });
    }
    int onPlaySoundComplete(PeerConnectionHandle connection, PlaySoundHandle sound) override {
        return publish(connection, EventType_PlaySoundComplete,
                       [&](auto& snapshot) { snapshot.playSoundHandle = sound; });
    }
    // The error fields may already hold an earlier error of the connection; here they are replaced
    // by that of the sound, and the handle tells which sound it was.
    int onPlaySoundFailure(PeerConnectionHandle connection,
                           const PlaySoundFailureEvent& event) override {
        return publish(connection, EventType_PlaySoundFailure, [&](auto& snapshot) {
            snapshot.playSoundHandle = event.playSoundHandle;
            snapshot.hasError = true;
            snapshot.errorText = event.errorText;
        });
    }
    int onError(PeerConnectionHandle connection, const ErrorEvent& event) override {
        return publish(connection, EventType_Error, [&](auto& snapshot) {
            snapshot.hasError = true;
            snapshot.errorText = event.errorText;
        });
    }

    // Not owned. It must outlive this module, whose destructor still calls it.
    PeerConnectionManagerInterface* const mPeers;
};

}  // namespace

// Returns null if the manager is null or does not implement the internal interface. Otherwise the
// phone keeps the module under the given name, and peers is what a new one is built with.
PeerConnectionEventManager* PeerConnectionEventManager::getInterface(
    PeerConnectionManager* manager) {
    auto* const peers = dynamic_cast<PeerConnectionManagerInterface*>(manager);
    if (!peers) return nullptr;
    return PhoneInterface::getOrCreateModule<PeerConnectionEventImpl>(
        peers->phone(), "PeerConnectionEventManager", peers);
}

}  // namespace PeerConnection
}  // namespace Orvane
