/*
 * Runs one peer connection: it translates the public settings, media and descriptions into calls
 * on an offer/answer session, and the session's news into events for the application. The media
 * table mMedia is the shared state: configureMedia() fills it, onMediaStreamReady() ties its
 * entries to the session's streams, and the sounds, the inactivity monitor, the statistics and the
 * audio callbacks read it by reference. Media must be configured before an offer can be made. Most
 * results do not come back from the call but through the session's callbacks, while refusals go
 * through fail().
 */
#include "PeerConnectionManagerImpl.h"

#include <orvane/Result.h>

#include "MediaInfoJson.h"
#include "SessionTerms.h"
#include "media/engine/video/ViECodec.h"
#include "media/engine/video/ViERTP_RTCP.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"
#include "sip/message/Redaction.h"

namespace Orvane {
namespace PeerConnection {

using recon::AVOfferAnswerSession;

namespace {

// A length of 0 means the whole string; a length beyond its end is cut to it. With "v=0" and a
// length of 2 the result is "v=". The view is valid as long as the description is.
std::string_view textOf(const SessionDescription& description) {
    const std::string_view text = description.sdpString.view();
    return description.sdpLen == 0 ? text : text.substr(0, description.sdpLen);
}

// Whatever is neither an answer nor a provisional one is treated as an offer.
AVOfferAnswerSession::SdpType toSession(SessionDescriptionType type) {
    switch (type) {
        case SessionDescriptionType_Answer:
            return AVOfferAnswerSession::SdpType::Answer;
        case SessionDescriptionType_Pranswer:
            return AVOfferAnswerSession::SdpType::ProvisionalAnswer;
        default:
            return AVOfferAnswerSession::SdpType::Offer;
    }
}

SignalingState toPublic(AVOfferAnswerSession::SignalingState state) {
    switch (state) {
        case AVOfferAnswerSession::SignalingState::Stable:
            return SignalingState_Stable;
        case AVOfferAnswerSession::SignalingState::HaveLocalOffer:
            return SignalingState_HaveLocalOffer;
        case AVOfferAnswerSession::SignalingState::HaveRemoteOffer:
            return SignalingState_HaveRemoteOffer;
        default:
            return SignalingState_Closed;
    }
}

std::pair<ErrorEvent::Reason, const char*> toPublic(AVOfferAnswerSession::StreamFailure failure) {
    switch (failure) {
        case AVOfferAnswerSession::StreamFailure::NoPath:
            return {ErrorEvent::Reason_NoPath, "There is no path to the peer"};
        case AVOfferAnswerSession::StreamFailure::Bundled:
            return {ErrorEvent::Reason_Media,
                    "The peer sends this medium only bundled with another, which is not supported"};
        default:
            return {ErrorEvent::Reason_NoKeys, "The keys could not be agreed"};
    }
}

// The session knows media by name, the table by handle: handle 7 is named "7", and handleOf()
// turns it back.
resip::Data nameOf(MediaStreamHandle medium) {
    return std::to_string(medium);
}
MediaStreamHandle handleOf(const resip::Data& name) {
    return static_cast<MediaStreamHandle>(std::stoul(name.toString()));  // we have written it
}

}  // namespace

// The stack parameter is moved into mStack, so the members after it are built from mStack and no
// longer from the parameter.
PeerConnectionManagerImpl::PeerConnectionManagerImpl(
    PeerConnectionHandle handle, PeerEvents& events, PhoneInterface& phone,
    std::shared_ptr<webrtc_recon::MediaStackImpl> stack, flowmanager::FlowManager& flows)
    : mHandle(handle),
      mEvents(events),
      mPhone(phone),
      mStack(std::move(stack)),
      mSession(std::make_shared<AVOfferAnswerSession>(
          mStack, flows, *phone.getSdkReactor(),
          static_cast<AVOfferAnswerSession::Listener&>(*this))),
      mSounds(std::make_shared<PeerSounds>(events, handle, mMedia, mStack)),
      mMonitor(events, handle, mMedia),
      mStatistics(handle, mMedia, mStack, *phone.getSdkReactor()),
      mAudio(handle, mMedia, mStack) {
    mSession->applySettings(toSession(mSettings));
    // Held for the whole life of the connection and given back in the destructor.
    mStack->getMixer()->acquireLocalDevice();
}

PeerConnectionManagerImpl::~PeerConnectionManagerImpl() {
    // What uses the engine's channels goes before them.
    mSounds.reset();
    // Called here since the member's own destructor would run after the session has closed. That
    // second end() finds no sink and does nothing.
    mAudio.end();
    mSession->close();
    mStack->getMixer()->releaseLocalDevice();
}

// The text is kept before the event goes out, so a snapshot taken while the event is handled
// already has it.
void PeerConnectionManagerImpl::fail(ErrorEvent::Reason reason, const orv::string& text) {
    mError = text;
    mEvents.fireError(mHandle, reason, text);
}

// Gives the lasting state of the connection; what a single event tells, such as a created offer,
// is added by whoever publishes it. The error text is the one fail() kept last, so it may stem
// from an earlier step.
PeerConnectionSnapshot PeerConnectionManagerImpl::snapshot() const {
    PeerConnectionSnapshot snapshot;
    snapshot.handle = mHandle;
    snapshot.signalingState = toPublic(mSession->state());
    snapshot.localDescription = mLocal;
    snapshot.remoteDescription = mRemote;
    snapshot.settings = mSettings;
    // The snapshot goes to the application's event queues, and the password is not to travel with
    // it.
    snapshot.settings.natTraversalServerPassword = "";
    snapshot.hasError = !mError.empty();
    snapshot.errorText = mError;
    return snapshot;
}

// ---- Settings

void PeerConnectionManagerImpl::setSettings(const PeerConnectionSettings& settings) {
    const auto terms = toSession(settings);
    LOG_AT(Debug, LogSubsystem::PEERCONNECTION,
           "PeerConnectionManagerInterface::setDefaultSettingsImpl(): pc: "
               << mHandle << " ip: " << terms.localInterface
               << " dscpAudio: " << settings.mediaDscp);
    // On a refusal mSettings stays as it was, so it holds settings that the session has accepted.
    if (mSession->applySettings(terms) != 0) {
        return fail(ErrorEvent::Reason_Media, "These settings cannot be used");
    }
    // Must come before the loop, because configure() reads mSettings for the options of each
    // medium.
    mSettings = settings;
    // Their encryption may follow the settings.
    for (const auto& [handle, medium] : mMedia) configure(handle, medium.info);
}

void PeerConnectionManagerImpl::configureMedia(MediaStreamHandle medium,
                                               const PeerConnectionMediaInfo& info) {
    LOG_AT(Debug, LogSubsystem::PEERCONNECTION,
           "configureMediaImpl: pc: " << mHandle << " media: " << info.mediaType << ", " << medium);
    const bool isKnown = info.mediaType == MediaType_Audio || info.mediaType == MediaType_Video;
    // The session is asked first, so a refused medium neither enters the table nor changes its
    // entry there.
    if (!isKnown || !configure(medium, info)) {
        return fail(ErrorEvent::Reason_Media, "No codec for this medium");
    }
    // Creates the entry if the medium is new; otherwise its stream and isUsable are left alone, as
    // only info is replaced.
    PeerConnectionMediaInfo& kept = mMedia[medium].info;
    // The channel is set by onMediaStreamReady() and not by the application, so it is saved across
    // the assignment.
    const int channel = kept.mediaStreamId;
    kept = info;
    kept.mediaStream = medium;
    kept.mediaStreamId = channel;
}

// Hands the medium to the session without touching the table, so that setSettings() can repeat it
// for entries that exist. The two stream types differ in the session's method, which is picked as
// a member pointer. A refusal is logged here; whether it is also reported as an error is up to the
// caller.
bool PeerConnectionManagerImpl::configure(MediaStreamHandle medium,
                                          const PeerConnectionMediaInfo& info) {
    const auto add = info.mediaType == MediaType_Video
                         ? &AVOfferAnswerSession::configureVideoStream
                         : &AVOfferAnswerSession::configureAudioStream;
    const auto options = toSession(info, mSettings, mPhone.sslCipherOptions());
    const bool isDone =
        ((*mSession).*add)(nameOf(medium), PeerConnection::toSession(info.mediaDirection),
                           options) == 0;
    if (!isDone) {
        LOG_AT(Err, LogSubsystem::PEERCONNECTION,
               "failed to configureMedia "
                   << (info.mediaType == MediaType_Video ? "(video)" : "(audio)"));
    }
    return isDone;
}

void PeerConnectionManagerImpl::setCloseAudioDeviceDelay(int ms) {
    // Kept for streams that do not exist yet; onMediaStreamReady() gives it to them.
    mCloseDeviceDelayMs = ms;
    for (const auto& [handle, medium] : mMedia) {
        if (const auto stream = medium.stream.lock()) stream->setCloseAudioDeviceDelay(ms);
    }
}

// ---- Descriptions

void PeerConnectionManagerImpl::createOffer() {
    LOG_AT(Debug, LogSubsystem::PEERCONNECTION,
           "PeerConnectionManagerInterface::createOfferImpl(): pc " << mHandle);
    // 0 means that the session has accepted the request; the offer itself arrives in onSdpReady().
    if (mSession->createOffer() == 0) return;
    fail(ErrorEvent::Reason_Offer, "There is no medium to offer");
}

void PeerConnectionManagerImpl::createAnswer() {
    LOG_AT(Debug, LogSubsystem::PEERCONNECTION,
           "PeerConnectionManagerInterface::createAnswerImpl(): pc " << mHandle);
    // As with an offer, the text arrives in onSdpReady().
    if (mSession->createAnswer() == 0) return;
    fail(ErrorEvent::Reason_Answer, "There is no offer, or no medium of it can be answered");
}

void PeerConnectionManagerImpl::onSdpReady(AVOfferAnswerSession::SdpType type,
                                           const resip::SdpContents& sdp) {
    LOG_AT(Debug, LogSubsystem::PEERCONNECTION, "onSdpReady: " << static_cast<int>(type));
    // Takes the empty result by value and returns it filled, so one lambda serves both result
    // types.
    const auto fill = [&](auto result, SessionDescriptionType its) {
        result.sdpString = sdp.bodyData();
        result.sdpLen = result.sdpString.size();
        result.sdpType = its;
        return result;
    };
    // Any type other than an offer is reported as an answer.
    if (type == AVOfferAnswerSession::SdpType::Offer) {
        mEvents.fire("PeerConnectionHandler::onCreateOfferResult",
                     &PeerConnectionHandler::onCreateOfferResult, mHandle,
                     fill(CreateOfferResult(), SessionDescriptionType_Offer));
    } else {
        mEvents.fire("PeerConnectionHandler::onCreateAnswerResult",
                     &PeerConnectionHandler::onCreateAnswerResult, mHandle,
                     fill(CreateAnswerResult(), SessionDescriptionType_Answer));
    }
}

// Picks the local address that suits a remote offer. It does so only while the application has
// named neither an interface nor a host candidate, and while no stream exists that would already
// be using an address.
void PeerConnectionManagerImpl::reach(const resip::SdpContents& offer) {
    const bool isChosen =
        !mSettings.localInterface.empty() || !mSettings.forcedHostCandidate.empty();
    if (isChosen || !mSession->streams().empty()) return;
    auto terms = toSession(mSettings);
    terms.localInterface = chooseLocalIpAddress(terms, offer);
    // The chosen address goes to the session but not into mSettings, so the application's settings
    // still show that it made no choice.
    mSession->applySettings(terms);
}

// Parses the text, gives it to the session and reports the outcome one of two ways. With a webhook
// the completion queue gets either the error or the media in use; without one, a failure goes
// through fail(), and success is told by onMediaStreamReady().
void PeerConnectionManagerImpl::setDescription(Side side, const SessionDescription& description,
                                               const orv::string& webhook) {
    const bool isLocal = side == Side::Local;
    const std::string_view text = textOf(description);
    LOG_AT(Info, LogSubsystem::PEERCONNECTION,
           "PeerConnectionManagerInterface::"
               << (isLocal ? "setLocalDescription" : "setRemoteDescription")
               << (webhook.empty() ? "(" : "WebhookImpl(") << mHandle
               << (webhook.empty() ? "" : ", webhook=") << webhook << ")\n"
               << resip::redactedSdp(text));
    const char* const what = isLocal ? "setLocalDescription failed" : "setRemoteDescription failed";
    SessionDescription& kept = isLocal ? mLocal : mRemote;
    // The new description is in place before the session sees it, so a snapshot taken during the
    // session's call shows it. The old one is kept to be put back on failure.
    const SessionDescription before =
        std::exchange(kept, {text, static_cast<unsigned int>(text.size()), description.sdpType});
    // Stands if the parser throws before the session has given a result.
    int result = kFailed;
    std::string why, forWebhook = what;
    try {
        const resip::SdpContents sdp{resip::Data(text)};
        // The parser works lazily; this call forces it, so malformed text throws here, before
        // reach() or the session has changed anything.
        sdp.session();  // is there one?
        const auto type = toSession(description.sdpType);
        if (!isLocal && type == AVOfferAnswerSession::SdpType::Offer) reach(sdp);
        result = isLocal ? mSession->setLocalDescription(sdp, type)
                         : mSession->setRemoteDescription(sdp, type);
        // Used for the error event alone; the webhook gets the general text or the parser's
        // message.
        why = mSession->refusal();
    } catch (const std::exception& error) {
        forWebhook = error.what();
        why = "It is malformed: " + forWebhook;
        LOG_AT(Warning, LogSubsystem::PEERCONNECTION,
               (isLocal ? "setLocalDescription" : "setRemoteDescription")
                   << (webhook.empty() ? "" : " (webhook)") << " failed: " << error.what());
    }
    // Covers both a refusal by the session and an exception.
    if (result != 0) kept = before;
    if (!webhook.empty()) {
        CompletionQueue* const queue = CompletionQueue::getInterface(&mPhone);
        if (!queue) {
            LOG_AT(Warning, LogSubsystem::PEERCONNECTION,
                   (isLocal ? "setLocalDescription" : "setRemoteDescription")
                       << "WebhookImpl: CompletionQueue not available");
            return;
        }
        // A failure with a webhook ends here: no error event is fired, and mError stays as it was.
        if (result != 0) return queue->completeWebhookError(webhook, {result, forWebhook});
        return queue->completeWebhook(webhook, 0, "", mediaInfoJson(mediaInUse()));
    }
    if (result == 0) return;
    fail(isLocal ? ErrorEvent::Reason_LocalDescription : ErrorEvent::Reason_RemoteDescription,
         std::string(what) + ". " + why);
}

// The handler spans the whole function, so malformed text and exceptions from the session's method
// both end in a log line. No error event is fired. The method to call is given as a member
// pointer, and name is for the log.
void PeerConnectionManagerImpl::change(const char* name, Receivers change,
                                       const SessionDescription& receivers) try {
    ((*mSession).*change)(resip::SdpContents{resip::Data(textOf(receivers))});
} catch (const std::exception& error) {
    LOG_AT(Warning, LogSubsystem::PEERCONNECTION,
           name << " failed: " << error.what() << ", pc: " << mHandle);
}

// ---- News of the streams

void PeerConnectionManagerImpl::onMediaStreamReady(bool fromLocalDescription,
                                                   bool fromRemoteDescription) {
    // Brings the whole table in line with the session. The order counts: first the entries, then
    // the parts that read them, and the events last, so that an application reacting to a result
    // finds everything connected.
    const auto streams = mSession->streams();
    for (auto& [handle, medium] : mMedia) {
        const auto entry = streams.find(nameOf(handle));
        const auto stream =
            entry == streams.end()
                ? nullptr
                : std::dynamic_pointer_cast<webrtc_recon::RtpStreamImpl>(entry->second);
        if (stream) stream->setCloseAudioDeviceDelay(mCloseDeviceDelayMs);
        // Withdrawn with the stream; it is granted again in onMediaStreamUsable(). A medium that
        // still has a stream keeps its value.
        if (!stream) medium.isUsable = false;
        medium.stream = stream;
        // -1 stands for no channel.
        medium.info.mediaStreamId = stream ? stream->channel() : -1;
    }
    // These hold a reference to mMedia, not a copy, and so need the loop above to be finished.
    mMonitor.onStreams();
    mAudio.onStreams();
    mSounds->onStreams();

    // The two flags are independent; if both are set, the local result is fired first.
    if (fromLocalDescription) {
        mEvents.fire("PeerConnectionHandler::onSetLocalSessionDescriptionResult",
                     &PeerConnectionHandler::onSetLocalSessionDescriptionResult, mHandle,
                     SetLocalSessionDescriptionResult{mediaInUse()});
    }
    if (fromRemoteDescription) {
        mEvents.fire("PeerConnectionHandler::onSetRemoteSessionDescriptionResult",
                     &PeerConnectionHandler::onSetRemoteSessionDescriptionResult, mHandle,
                     SetRemoteSessionDescriptionResult{mediaInUse()});
    }
}

// A medium counts as in use while its stream is alive, so one that was configured but not
// negotiated is left out.
orv::vector<PeerConnectionMediaInfo> PeerConnectionManagerImpl::mediaInUse() const {
    orv::vector<PeerConnectionMediaInfo> media;
    for (const auto& [handle, medium] : mMedia) {
        if (!medium.stream.expired()) media.push_back(medium.info);
    }
    return media;
}

void PeerConnectionManagerImpl::onMediaStreamUsable(const resip::Data& name) {
    LOG_AT(Info, LogSubsystem::PEERCONNECTION, "onMediaStreamUsable: msid: " << name);
    const auto medium = mMedia.find(handleOf(name));
    // A name without an entry in the table is ignored.
    if (medium == mMedia.end()) return;
    medium->second.isUsable = true;
    const auto stream = medium->second.stream.lock();
    // Type 1 is video; audio has no key frames to wait for.
    if (stream && stream->mediaType() == 1 && mStack->engine()) {
        LOG_AT(Info, LogSubsystem::PEERCONNECTION,
               "onMediaStreamUsable - requesting key frame for channel " << stream->channel());
        // Earlier pictures could not be read here, and did not reach the peer.
        const auto& video = mStack->engine()->video();
        // The peer is asked only if this side receives, while our own encoder is told to send a
        // key frame in either case.
        if (stream->isReceiving()) video.rtpRtcp->RequestKeyFrame(stream->channel());
        video.codec->SendKeyFrame(stream->channel());
    }
    mAudio.onStreams();
    // Comes after isUsable is set, since the sounds read the same table.
    mSounds->onUsable(medium->first);
}

void PeerConnectionManagerImpl::onMediaStreamFailed(const resip::Data& name,
                                                    AVOfferAnswerSession::StreamFailure failure) {
    const auto [reason, why] = toPublic(failure);
    // The sounds of this medium hear of it before the error event for the connection is fired.
    mSounds->onFailed(handleOf(name), why);
    fail(reason, why);
}

void PeerConnectionManagerImpl::onPeerLeft() {
    constexpr const char* why = "The peer has closed the connection";
    // All media are lost at once, so the sounds are told for each of them, but the application
    // gets a single error.
    for (const auto& [handle, medium] : mMedia) mSounds->onFailed(handle, why);
    fail(ErrorEvent::Reason_PeerLeft, why);
}

}  // namespace PeerConnection
}  // namespace Orvane
