#pragma once

#include <orvane/PeerConnectionSettings.h>

namespace Orvane {
namespace PeerConnection {

struct SignalingStateChangeEvent {
    SignalingState signalingState = SignalingState_Stable;
};

// They go straight into `setLocalDescription`, and their text to the peer.
struct CreateOfferResult : SessionDescription {};
struct CreateAnswerResult : SessionDescription {};

/// The media that are in use now, as they were configured.
struct SetLocalSessionDescriptionResult {
    orv::vector<PeerConnectionMediaInfo> mediaInfo;
};
struct SetRemoteSessionDescriptionResult {
    orv::vector<PeerConnectionMediaInfo> mediaInfo;
};

struct WebVideoServerReadyEvent {};
struct MediaInactivityEvent {};

struct PlaySoundFailureEvent {
    PlaySoundHandle playSoundHandle = 0;
    orv::string errorText;
};

struct ErrorEvent {
    enum Reason : int {
        Reason_Media,  ///< settings, or a medium, that cannot be used

        // This request has failed
        Reason_Offer,
        Reason_Answer,
        Reason_LocalDescription,
        Reason_RemoteDescription,

        // The connection has
        Reason_NoPath,    ///< ICE found no way to the peer, or its relay has ended
        Reason_NoKeys,    ///< DTLS failed, or the fingerprint is another
        Reason_PeerLeft,  ///< it has closed the connection
    };
    Reason reason = Reason_Media;
    orv::string errorText;
};

/// Hears of peer connections, on the thread that runs `process`. What it returns is ignored.
class PeerConnectionHandler {
public:
    /// Reserved; not called yet.
    virtual int onSignalingStateChange(PeerConnectionHandle connection,
                                       const SignalingStateChangeEvent& event) = 0;
    virtual int onCreateOfferResult(PeerConnectionHandle connection,
                                    const CreateOfferResult& offer) = 0;
    virtual int onCreateAnswerResult(PeerConnectionHandle connection,
                                     const CreateAnswerResult& answer) = 0;
    virtual int onSetLocalSessionDescriptionResult(
        PeerConnectionHandle connection, const SetLocalSessionDescriptionResult& result) = 0;
    virtual int onSetRemoteSessionDescriptionResult(
        PeerConnectionHandle connection, const SetRemoteSessionDescriptionResult& result) = 0;
    virtual int onWebVideoServerReady(PeerConnectionHandle, const WebVideoServerReadyEvent&) {
        return 0;
    }

    /// Nothing has come for a while; again every second until something does.
    virtual int onMediaInactivity(PeerConnectionHandle, const MediaInactivityEvent&) { return 0; }

    // A sound that has started ends with one of the other two, or with the connection.
    virtual int onPlaySoundStarted(PeerConnectionHandle, PlaySoundHandle) { return 0; }
    virtual int onPlaySoundComplete(PeerConnectionHandle, PlaySoundHandle) { return 0; }
    virtual int onPlaySoundFailure(PeerConnectionHandle, const PlaySoundFailureEvent&) { return 0; }

    /// A request has failed, or the connection.
    virtual int onError(PeerConnectionHandle connection, const ErrorEvent& event) = 0;

protected:
    virtual ~PeerConnectionHandler() = default;
};

}  // namespace PeerConnection
}  // namespace Orvane
