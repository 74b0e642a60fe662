#include "ConferenceSession.h"

#include "media/devices/VideoInterface.h"
#include "sip/message/Redaction.h"

namespace Orvane::ConferenceConnector {

using namespace PeerConnection;
using Device = CloudConferences::Device;

namespace {

/// What others send is seen where `setIncomingVideoRenderTarget` says, and nowhere else.
constexpr int kHiddenUntilPlaced = static_cast<int>(0xDEADBEEF);

/// With a bridge that does not answer an offer.
constexpr std::uint32_t kPatienceMs = 10'000;

Media::VideoInterface* videoOf(PhoneInterface& phone) {
    return dynamic_cast<Media::VideoInterface*>(
        Media::Video::getInterface(Media::MediaManager::getInterface(&phone)));
}

const char* nameOf(MediaDirection direction) {
    constexpr const char* kNames[] = {"none", "sendrecv", "sendonly", "recvonly", "inactive"};
    const auto number = static_cast<unsigned>(direction);
    return number < std::size(kNames) ? kNames[number] : "invalid";
}

bool isSending(MediaDirection direction) {
    return direction == MediaDirection_SendRecv || direction == MediaDirection_SendOnly;
}

}  // namespace

/// Ends a session whose shared screen is gone. It is told on the application's thread, perhaps
/// while the session ends by itself.
class ConferenceSession::ShareWatch final : public Media::ScreenShareHandler,
                                            public std::enable_shared_from_this<ShareWatch> {
public:
    explicit ShareWatch(ConferenceSession& session)
        : mWorker(*session.mConferences.phone().getSdkReactor()), mSession(&session) {}

    /// Worker.
    void forget() { mSession = nullptr; }

private:
    void onScreenShareError() override {
        mWorker.post(resip::makeStaticReadCallback([self = shared_from_this()] {
            LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
                   "ConferenceConnectorImpl::onScreenShareError");
            if (self->mSession) self->mSession->mConferences.endSession(self->mSession->mHandle);
        }));
    }

    resip::Reactor& mWorker;
    ConferenceSession* mSession;  ///< of the worker
};

ConferenceSession::ConferenceSession(CloudConferences& conferences, ConferenceState& conference,
                                     CloudConferenceSessionHandle handle,
                                     const CloudConferenceSessionSettings& settings)
    : mConferences(conferences),
      mConference(conference),
      mHandle(handle),
      mSettings(settings),
      mPeers(dynamic_cast<PeerConnectionManagerInterface&>(
          *PeerConnectionManager::getInterface(&conferences.phone()))),
      mPatience(conferences.phone().getSdkReactor()) {}

void ConferenceSession::setSettings(const CloudConferenceSessionSettings& settings) {
    mSettings = settings;
    mHasNewIdentity = true;
}

void ConferenceSession::setInactivityMonitor(bool isEnabled, int afterMs) {
    mIsMonitored = isEnabled;
    mInactivityMs = afterMs;
}

void ConferenceSession::setPermissions(CloudConferenceParticipantHandle participant,
                                       const ConferenceSessionPermissions& permissions) {
    if (auto* const bridge = mConferences.bridge()) {
        bridge->setParticipantPermissions(participant, {permissions.canCreateConference});
    }
}

void ConferenceSession::pausePlayout(bool isPaused) {
    if (mState == State::New) return;
    isPaused ? mPeers.pauseAudioReceive(mConnection) : mPeers.resumeAudioReceive(mConnection);
}

// ---- The connection

void ConferenceSession::start() {
    hangUp();
    if (std::exchange(mHasNewIdentity, false) && mConference.webParticipant != kNone) {
        if (auto* const bridge = mConferences.bridge()) {
            bridge->setWebParticipantIdentity(
                mConference.webParticipant,
                {mSettings.address, mSettings.displayName, mConference.isOwner, {}});
        }
    }
    mConnection = mPeers.createPeerConnection();
    LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
           "ConferenceConnectorImpl::startSession(..): pc = " << mConnection);
    mPeers.addSdkObserver(this, mConnection);
    mState = State::Offering;
    mType = mConference.type;
    report(SessionStatus_Connecting);
    mPeers.setDefaultSettings(mConnection, connectionSettings());
    if (mInactivityMs > 0) mPeers.setMediaInactivityTimeoutMsecs(mConnection, mInactivityMs);
    offer();
    if (mIsMonitored && mInactivityMs > 0) mPeers.startIncomingMediaInactivityMonitor(mConnection);
}

void ConferenceSession::hangUp() {
    sendPictures(false);
    if (mState != State::New) {
        mPeers.removeSyncHandler(this, mConnection);
        mPeers.close(mConnection);
    }
    mState = State::New;
    mAudio = {};
    mVideo = {};
    mIsAwaitingAnswer = mIsUpdateWanted = false;
    mVideoStreamId = -1;
    mLastConnected.reset();
}

void ConferenceSession::restart() {
    if (mState == State::New) return;
    hangUp();
    report(SessionStatus_Reconnecting);
    start();
}

PeerConnectionSettings ConferenceSession::connectionSettings() const {
    const ConferenceBridge::ConferenceInfo& info = mConference.info;
    const ConferenceBridge::NatTraversalServerInfo& relay = info.natTraversalServerInfo;
    PeerConnectionSettings settings;
    settings.sessionName = "orvconf";
    settings.certAor = "ConferenceConnector@orvane.invalid";
    settings.natTraversalMode = NatTraversalMode_ICE;
    if (info.mediaEncryptionMode == 1 || info.mediaEncryptionMode == 2) {
        settings.secureMediaMode = static_cast<SecureMediaMode>(info.mediaEncryptionMode);
        settings.secureMediaRequired = true;
    }
    settings.natTraversalServerHostname = relay.natTraversalServerHostname;
    settings.natTraversalServerUsername = relay.natTraversalServerUsername;
    settings.natTraversalServerPassword = relay.natTraversalServerPassword;
    settings.natTraversalServerPort = relay.natTraversalServerPort;
    settings.natTraversalServerType =
        static_cast<NatTraversalServerType>(relay.natTraversalServerType2);
    settings.mixId = static_cast<int>(mConference.bridgeConference);
    settings.mixContribution = 0;
    if (isScreenShare()) settings.videoCaptureDeviceId = Media::Video::kScreenShareDevice;
    settings.isScreenshare = isScreenShare();
    settings.videoStreamOption = kHiddenUntilPlaced;
    settings.adaptVideoCodecOnRemotePacketLoss = !isScreenShare();
    settings.videoMaxBitrateKbps = info.bitrateConfig.videoMaxBitrateKbps;
    settings.videoTargetBitrateKbps = info.bitrateConfig.videoTargetBitrateKbps;
    settings.videoStartBitrateKbps = info.bitrateConfig.videoStartBitrateKbps;
    settings.videoMinBitrateKbps = info.bitrateConfig.videoMinBitrateKbps;
    settings.rtcpMux = true;
    settings.mediaDscp = mSettings.mediaDscp;
    return settings;
}

// ---- Media

MediaDirection ConferenceSession::videoDirection() const {
    const bool onlyLooks = isScreenShare() && mSettings.role == SessionRole_Viewer;
    return onlyLooks && mWanted.videoDirection != MediaDirection_None ? MediaDirection_RecvOnly
                                                                      : mWanted.videoDirection;
}

void ConferenceSession::configure(Medium& medium, MediaType type, MediaDirection direction) {
    const bool isNew = medium.stream == 0;
    if (isNew && direction == MediaDirection_None) return;
    if (isNew) {
        medium.stream = mPeers.createMediaStream();
        medium.info.mediaType = type;
        const int encryption = mConference.info.mediaEncryptionMode;
        if (encryption == 1 || encryption == 2) {
            medium.info.mediaEncryptionOptions.secureMediaRequired = true;
            medium.info.mediaEncryptionOptions.mediaEncryptionMode =
                encryption == 1 ? MediaEncryptionMode_SRTP_SDES_Encrypted
                                : MediaEncryptionMode_SRTP_DTLS_Encrypted;
        }
        if (type == MediaType_Video) medium.info.codecs.push_back({"H264", 90000});
    }
    // Without a word about it, what was agreed on before would stay.
    medium.info.mediaDirection =
        direction == MediaDirection_None ? MediaDirection_Inactive : direction;
    mPeers.configureMedia(mConnection, medium.stream, medium.info);
}

void ConferenceSession::offer() {
    configure(mAudio, MediaType_Audio, mWanted.audioDirection);
    configure(mVideo, MediaType_Video, videoDirection());
    mOffered = mWanted;
    mState = State::Offering;
    mPeers.createOffer(mConnection);
}

void ConferenceSession::updateMedia() {
    if (mState == State::Offering) mIsUpdateWanted = true;
    if (mState == State::Failed) return offer();  // others may still hear what was agreed on before
    if (mState != State::Connected) return;
    LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
           "ConferenceConnectorImpl::updateSessionMedia(): active audio direction: "
               << nameOf(mOffered.audioDirection)
               << " active video direction: " << nameOf(mOffered.videoDirection)
               << " pending audio direction: " << nameOf(mWanted.audioDirection)
               << " pending video direction: " << nameOf(mWanted.videoDirection));
    if (mWanted.audioDirection != mOffered.audioDirection ||
        mWanted.videoDirection != mOffered.videoDirection) {
        return offer();
    }
    mOffered = mWanted;
    showRemote();
    if (mLastConnected) {
        mConferences.fire("onConferenceSessionStatusChanged",
                          &ConferenceConnectorHandler::onConferenceSessionStatusChanged,
                          *mLastConnected);
    }
}

void ConferenceSession::showRemote() {
    if (mVideoStreamId == -1) return;
    auto* const video = videoOf(mConferences.phone());
    if (!video) return;
    video->setIncomingVideoRenderTarget(mVideoStreamId, mWanted.remoteVideoRenderSurface,
                                        mWanted.remoteVideoRenderSurfaceType);
    video->setScreenshareCaptureMaxFramerate(mWanted.screenCaptureMaxFrameRate, false);
}

void ConferenceSession::sendPictures(bool isSending) {
    const Device device = isScreenShare() ? Device::Screen : Device::Camera;
    if (isSending == isUsing(device)) return;
    auto* const video = videoOf(mConferences.phone());
    ConferenceSession* const other = mConferences.otherUser(device, *this);
    if (device == Device::Camera) {
        mIsCapturing = isSending;
        if (video && !other) isSending ? video->startCapture() : video->stopCapture();
    } else if (isSending) {
        mShare = std::make_shared<ShareWatch>(*this);
        if (video) video->startScreenshare(mShare.get());
    } else {
        mShare->forget();
        const auto watch = std::exchange(mShare, nullptr);
        if (!video) return;
        video->stopScreenshare();
        if (other) video->startScreenshare(other->mShare.get());
        // Behind a call that the application may be in.
        video->postCallback(resip::makeStaticReadCallback([watch] {}));
    }
}

// ---- Agreeing with the bridge

int ConferenceSession::onCreateOfferResult(PeerConnectionHandle, const CreateOfferResult& offer) {
    mPeers.setLocalDescription(mConnection, offer);
    mConferences.join(mConference, mSettings);
    LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
           "XXX sendPeerConnectionOffer: " << resip::redactedSdp(offer.sdpString.view()));
    mIsAwaitingAnswer = mConferences.sendOffer(mConference, offer);
    if (!mIsAwaitingAnswer) return 0;
    mPatience.expires_from_now(kPatienceMs);
    mPatience.async_wait(this, 0, nullptr);
    reportMedia(SessionMediaStatus_OfferSent);
    return 0;
}

void ConferenceSession::onAnswer(const SessionDescription& answer) {
    mIsAwaitingAnswer = false;
    mPeers.setRemoteDescription(mConnection, answer);
    reportMedia(SessionMediaStatus_AnswerReceived);
}

int ConferenceSession::onSetRemoteSessionDescriptionResult(
    PeerConnectionHandle, const SetRemoteSessionDescriptionResult& result) {
    LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
           "ConferenceConnectorImpl::onSetRemoteSessionDescriptionResult(" << mConnection << ")");
    mState = State::Connected;
    ConferenceSessionStatusChangedEvent event;
    bool isSendingPictures = false;
    for (const PeerConnectionMediaInfo& medium : result.mediaInfo) {
        if (medium.mediaType == MediaType_Audio) {
            event.audio = {medium.mediaDirection, SessionMediaType_Audio,
                           static_cast<int>(medium.mediaStream)};
        } else if (medium.mediaType == MediaType_Video) {
            mVideoStreamId = medium.mediaStreamId;
            isSendingPictures = isSending(medium.mediaDirection);
            (isScreenShare() ? event.screenshare : event.video) = {
                medium.mediaDirection,
                isScreenShare() ? SessionMediaType_ScreenShare : SessionMediaType_Video, -1};
        }
    }
    showRemote();
    sendPictures(isSendingPictures);
    event.conference = mConference.conference;
    event.session = mHandle;
    event.sessionStatus = SessionStatus_Connected;
    event.canCreateConference = mConference.canCreateConference;
    event.peerConnection = mConnection;
    event.hasFloor = mConference.hasFloor;
    mLastConnected = event;
    mConferences.fire("onConferenceSessionStatusChanged",
                      &ConferenceConnectorHandler::onConferenceSessionStatusChanged, event);
    if (std::exchange(mIsUpdateWanted, false)) updateMedia();
    return 0;
}

int ConferenceSession::onError(PeerConnectionHandle, const PeerConnection::ErrorEvent& error) {
    mIsAwaitingAnswer = false;
    fail(error.errorText);
    return 0;
}

/// What the user wishes meanwhile, to be muted perhaps, must not wait for ever.
/// A late answer counts all the same.
void ConferenceSession::onTimer(unsigned short, void*) {
    if (mIsAwaitingAnswer && mState == State::Offering) fail("the bridge does not answer");
}

void ConferenceSession::fail(const orv::string& why) {
    LOG_AT(Warning, LogSubsystem::CONF_CONNECTOR,
           "ConferenceConnectorImpl::onError(" << mConnection << "): " << why);
    mState = State::Failed;
    report(SessionStatus_ConnectionFailed);
    if (std::exchange(mIsUpdateWanted, false)) updateMedia();
}

// ---- Telling

void ConferenceSession::report(SessionStatus status) {
    ConferenceSessionStatusChangedEvent event;
    event.conference = mConference.conference;
    event.session = mHandle;
    event.sessionStatus = status;
    event.peerConnection = mConnection;
    event.hasFloor = status != SessionStatus_ConnectionFailed && mConference.hasFloor;
    mConferences.fire("onConferenceSessionStatusChanged",
                      &ConferenceConnectorHandler::onConferenceSessionStatusChanged, event);
}

void ConferenceSession::reportMedia(SessionMediaStatus status) {
    mConferences.fire("onConferenceSessionMediaStatusChanged",
                      &ConferenceConnectorHandler::onConferenceSessionMediaStatusChanged,
                      ConferenceSessionMediaStatusChangedEvent{mConference.conference, mHandle,
                                                               mConnection, status});
}

void ConferenceSession::onPermissionsChanged() {
    if (!mLastConnected || mLastConnected->canCreateConference == mConference.canCreateConference) {
        return;
    }
    mLastConnected->canCreateConference = mConference.canCreateConference;
    mConferences.fire("onConferenceSessionStatusChanged",
                      &ConferenceConnectorHandler::onConferenceSessionStatusChanged,
                      *mLastConnected);
}

}  // namespace Orvane::ConferenceConnector
