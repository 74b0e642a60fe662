#pragma once

#include <orvane/VideoHandler.h>

#include <memory>
#include <optional>

#include "CloudConferences.h"
#include "peer/PeerConnectionManagerInterface.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane::ConferenceConnector {

/// The user's sound and pictures in one conference: a peer connection whose offers go to the
/// bridge. Lives on the worker.
class ConferenceSession final : public EventSyncHandler<PeerConnection::PeerConnectionHandler>,
                                private resip::DeadlineTimerHandler {
public:
    ConferenceSession(CloudConferences& conferences, ConferenceState& conference,
                      CloudConferenceSessionHandle handle,
                      const CloudConferenceSessionSettings& settings);
    ~ConferenceSession() override { hangUp(); }

    CloudConferenceSessionHandle handle() const { return mHandle; }
    ConferenceState& conference() const { return mConference; }
    const CloudConferenceSessionSettings& settings() const { return mSettings; }

    void setSettings(const CloudConferenceSessionSettings& settings);
    void setMedia(const CloudConferenceSessionMediaSettings& media) { mWanted = media; }
    void setInactivityMonitor(bool isEnabled, int afterMs);
    void start();
    void updateMedia();
    void pausePlayout(bool isPaused);
    void setPermissions(CloudConferenceParticipantHandle participant,
                        const ConferenceSessionPermissions& permissions);

    /// The service was lost and is back: begins anew if it had begun.
    void restart();
    /// Closes the connection and releases the devices. The session can start again.
    void hangUp();
    void reportEnd() { report(SessionStatus_NotConnected); }

    bool isAwaitingAnswer() const { return mIsAwaitingAnswer; }
    void onAnswer(const PeerConnection::SessionDescription& answer);
    void onPermissionsChanged();

    bool isUsing(CloudConferences::Device device) const {
        return device == CloudConferences::Device::Camera ? mIsCapturing : mShare != nullptr;
    }

private:
    /// `New` without a connection; `Offering` until the bridge's answer is in force.
    enum class State { New, Offering, Connected, Failed };
    /// As it was configured last, so that a change touches the direction alone.
    struct Medium {
        PeerConnection::MediaStreamHandle stream = 0;  ///< 0: not wanted yet
        PeerConnection::PeerConnectionMediaInfo info;
    };
    class ShareWatch;

    bool isScreenShare() const { return mType == ConferenceType_ScreenShare; }
    MediaDirection videoDirection() const;
    PeerConnection::PeerConnectionSettings connectionSettings() const;
    void configure(Medium& medium, PeerConnection::MediaType type, MediaDirection direction);
    void offer();
    void fail(const orv::string& why);

    void showRemote();
    void sendPictures(bool isSending);
    void report(SessionStatus status);
    void reportMedia(SessionMediaStatus status);

    int onSignalingStateChange(PeerConnectionHandle,
                               const PeerConnection::SignalingStateChangeEvent&) override {
        return 0;
    }
    int onCreateOfferResult(PeerConnectionHandle,
                            const PeerConnection::CreateOfferResult&) override;
    int onCreateAnswerResult(PeerConnectionHandle,
                             const PeerConnection::CreateAnswerResult&) override {
        return 0;
    }
    int onSetLocalSessionDescriptionResult(
        PeerConnectionHandle, const PeerConnection::SetLocalSessionDescriptionResult&) override {
        return 0;
    }
    int onSetRemoteSessionDescriptionResult(
        PeerConnectionHandle, const PeerConnection::SetRemoteSessionDescriptionResult&) override;
    int onError(PeerConnectionHandle, const PeerConnection::ErrorEvent&) override;
    void onTimer(unsigned short, void*) override;

    CloudConferences& mConferences;
    ConferenceState& mConference;
    const CloudConferenceSessionHandle mHandle;
    CloudConferenceSessionSettings mSettings;
    bool mHasNewIdentity = false;
    CloudConferenceSessionMediaSettings mWanted;
    CloudConferenceSessionMediaSettings mOffered;  ///< in the latest offer
    bool mIsMonitored = false;
    int mInactivityMs = -1;

    PeerConnection::PeerConnectionManagerInterface& mPeers;
    State mState = State::New;
    ConferenceType mType = ConferenceType_VideoMix1;  ///< of the conference when it began
    PeerConnectionHandle mConnection = kNone;         ///< the latest
    Medium mAudio;
    Medium mVideo;
    bool mIsAwaitingAnswer = false;
    resip::DeadlineTimer mPatience;  ///< with the bridge
    bool mIsUpdateWanted = false;    ///< once the answer to the present offer is in force
    int mVideoStreamId = -1;         ///< the engine's, for what is received
    bool mIsCapturing = false;
    std::shared_ptr<ShareWatch> mShare;  ///< while the screen is shared
    std::optional<ConferenceSessionStatusChangedEvent> mLastConnected;
};

}  // namespace Orvane::ConferenceConnector
