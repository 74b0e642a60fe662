/*
 * Carries out what the application asks of a call and turns what its peer does into events.
 * Requests go through mBridge, mostly for the leg in mCurrent.participant, and results come back
 * in the on... methods, which update the members and fire events under mHandle. A media change
 * first makes mStreams and mVideo follow the current RTP streams, because codecs, digits, sounds
 * and statistics depend on them. Some flags link calls that lie far apart: mHasLostMedia leads
 * findMedia to another move, and mMovesWhenConnected notes a move that has to wait for the answer.
 */
#include <algorithm>

#include "CallDetailRecords.h"
#include "CallEvents.h"
#include "DtmfPreference.h"
#include "MediaConversion.h"
#include "ReconConversationManagerImpl.h"
#include "SipAVConversationManagerImpl.h"
#include "SipCall.h"
#include "conversation/RemoteParticipant.h"
#include "conversation/RemoteParticipantDialogSet.h"
#include "media/engine/CodecInst.h"
#include "media/engine/VoECodec.h"
#include "media/engine/video/ViECodec.h"
#include "media/sdp/SdpBodyConverter.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"
#include "media/stack/MixerImpl.h"
#include "media/stack/VideoRtpStream.h"
#include "sip/dialog/InviteSession.h"
#include "sip/message/GenericContents.h"
#include "sip/message/SdpContents.h"
#include "sip/message/SipFragContents.h"
#include "sip/message/SipHelpers.h"

// What the application does with a call that stands, and what its peer does.

namespace Orvane {
namespace SipConversation {
namespace {

/// The last figures of a call in the log: each direction under a heading of its own.
struct Report {
    // Only a reference, so a Report must not outlive the figures it was made from.
    // reportFinalStatistics builds one inside a single log statement.
    const ConversationStatistics& figures;

    friend std::ostream& operator<<(std::ostream& out, const Report& report) {
        // The heading is written for each channel, not for each list: two local audio channels
        // give LOCAL twice, and an empty list leaves no trace.
        const auto add = [&](const char* heading, const auto& channels) {
            for (const auto& channel : channels) {
                out << "\n---------- " << heading << " ----------" << InLines(channel);
            }
        };
        add("LOCAL", report.figures.audioChannels);
        add("LOCAL (video)", report.figures.videoChannels);
        add("REMOTE", report.figures.remoteAudioChannels);
        add("REMOTE (video)", report.figures.remoteVideoChannels);
        return out;
    }
};

/// What the log says of a message that is taken. Null for the types that are not.
const char* describeInfo(const resip::Mime& type) {
    // Compares the main type alone and ignores case, so text/plain and text/html both pass. The
    // types below have to match with their subtype too.
    if (resip::equalsNoCase(type.type(), "text")) return "Received text in an INFO request body";
    if (type == resip::Mime("application", "media_control+xml")) {
        return "Accepting a media_control+xml INFO";
    }
    if (type == resip::Mime("application", "dtmf-relay")) return "Accepting a dtmf-relay INFO";
    if (type == resip::Mime("message", "sipfrag")) return "Accepting a message/sipfrag INFO";
    // onInfo answers 415 when it gets this null, so a new type is refused until it has a line
    // above.
    return nullptr;
}

/// Fills in the channel of one medium and its codecs, as `engine` has them.
template <typename Engine, typename Codec, typename EngineCodec>
void describeStream(ConversationMediaChangedEvent& event, MediaType type, int channel,
                    Engine& engine, Codec MediaInfo::*field, Codec (*convert)(const EngineCodec&)) {
    // One buffer for all queries. It is converted only after a query has returned 0, so a failed
    // query leaves the codec field of the event as it was.
    EngineCodec codec;
    for (MediaInfo& local : event.localMediaInfo) {
        if (local.mediaType != type) continue;
        if (engine.GetSendCodec(channel, codec) == 0) local.*field = convert(codec);
    }
    for (MediaInfo& remote : event.remoteMediaInfo) {
        if (remote.mediaType != type) continue;
        // Set even if neither query below knows a codec, so the event names the channel in any
        // case.
        remote.mediaStreamId = channel;
        // Until something was decoded: what we send is the first that both have agreed on.
        if (engine.GetRecCodec(channel, codec) == 0 || engine.GetSendCodec(channel, codec) == 0) {
            remote.*field = convert(codec);
        }
    }
}

}  // namespace

// ---- Media

void SipCall::hold(bool on) {
    LOG_AT(Info, LogSubsystem::SIP_CALL,
           "SipConversationManager::" << (on ? "hold(" : "unhold(") << mHandle << ")");
    if (!mCurrent.conversation) {
        // Taking a call off hold before there is a conversation is silently ignored; only putting
        // it on hold is reported as an error.
        return on ? fireError("hold() was called for a call that is neither made nor taken")
                  : void();
    }
    // Keeps the call alive until the method returns, even if the bridge gives up the last other
    // reference meanwhile.
    const auto self = shared_from_this();
    // Set before the bridge is called, so that a media change reported during those calls already
    // carries the new value as localHold.
    mIsOnHold = on;
    mBridge.setOnHold(mCurrent.conversation, on);
    mBridge.askAgain(mCurrent.participant);
}

void SipCall::sendMediaChangeRequest() {
    LOG_AT(Info, LogSubsystem::SIP_CALL, "sendMediaChangeRequest(" << mHandle << ")");
    const auto self = shared_from_this();
    mBridge.updateMedia(mCurrent.participant, mediaSettings(), true);
}

void SipCall::onRefreshed(const SipMessage& request) {
    const resip::NameAddr* const asserted = mBridge.owner().account().assertedIdentity(request);
    // Without an asserted identity a refresh changes nothing here. With one, the application hears
    // of it only if mRemote reports a change.
    if (asserted && mRemote.onRefreshed(*asserted)) fireRemoteChanged();
}

void SipCall::onMediaOffered(const recon::CallMediaSettings& offered, const SipMessage& message) {
    const resip::NameAddr* const asserted = mBridge.owner().account().assertedIdentity(message);
    // The peer stands in From when it sent the request, but in To when this is a response to a
    // request of ours.
    const resip::NameAddr& name = message.header(message.isRequest() ? resip::h_From : resip::h_To);
    mRemote.onMediaOffered(asserted, name);
    // Holds what the peer offers until onMediaChanged replaces it with what was negotiated.
    mRemoteMedia = toMediaInfos(offered);
    mBridge.owner().fire(mHandle, ConversationMediaChangeRequestEvent{mRemoteMedia});
}

void SipCall::onMediaChanged(const recon::NegotiatedMedium& audio,
                             const recon::NegotiatedMedium& video, const SipMessage* message) {
    LOG_AT(Info, LogSubsystem::SIP_CALL,
           "onParticipantMediaChanged remoteAudioCryptoSuiteMode = "
               << static_cast<int>(audio.secureMode));
    // Has to come first: the channels asked for below belong to the streams that are followed
    // here.
    followStreams();
    // A local copy, because the wish pointers in the loop point into it.
    const SipCallCreationInfo wished = wanted();
    ConversationMediaChangedEvent event;
    bool sends = false;
    for (const auto& [type, medium] :
         {std::pair(MediaType_Audio, &audio), std::pair(MediaType_Video, &video)}) {
        // A medium that is not in use appears in neither list. If that is true of both audio and
        // video, the lists stay empty and mHasNoMedia becomes true.
        if (medium->local == recon::MediaDirection::None) continue;
        const MediaInfo* const wish = wished.find(type);
        // A medium the application never described is filled in from a default MediaInfo.
        event.localMediaInfo.push_back(toLocalMediaInfo(type, *medium, wish ? *wish : MediaInfo()));
        event.remoteMediaInfo.push_back(toRemoteMediaInfo(type, *medium));
        // One medium that we send is enough. Audio that only receives, beside video in both
        // directions, gives true; if both only receive, it stays false.
        sends = sends || medium->local == recon::MediaDirection::SendReceive ||
                medium->local == recon::MediaDirection::SendOnly;
    }
    // Copied before the engine is asked, so mRemoteMedia does not get the channel and codec that
    // describeStream adds to the event.
    mRemoteMedia = event.remoteMediaInfo;
    mHasNoMedia = mRemoteMedia.empty();
    event.localHold = mIsOnHold;
    // The peer's hold is inferred from our side: when nothing negotiated lets us send, the peer
    // counts as holding. That includes a call without media.
    event.remoteHold = !sends;

    // Without an engine, or without a channel for a medium, the event still goes out, just without
    // the details from the engine.
    if (webrtc_recon::EngineInterfaces* const engine = mBridge.mediaStack()->engine()) {
        if (const int channel = mStreams.channel(); channel >= 0) {
            describeStream(event, MediaType_Audio, channel, *engine->codec, &MediaInfo::audioCodec,
                           toAudioCodec);
        }
        if (const int channel = mVideo.channel(); channel >= 0) {
            describeStream(event, MediaType_Video, channel, *engine->video().codec,
                           &MediaInfo::videoCodec, toVideoCodec);
        }
    }
    // There may be no message behind the change. An identity is taken only from one that the
    // account recognises as its server's, and the first counts if there are several.
    if (message && mBridge.owner().account().isFromServer(*message)) {
        orv::vector<orv::string> identities;
        SipHelpers::populatePAssertedIdentities(*message, identities);
        if (!identities.empty()) event.assertedIdentity = identities.front();
    }
    mBridge.owner().fire(mHandle, event);
    // After the media event, so that a listener knows the new media before it hears of a changed
    // peer.
    if (mRemote.onMediaChanged()) fireRemoteChanged();
}

void SipCall::fireRemoteChanged() {
    ConversationStateChangedEvent state;
    // The state itself need not have changed. The event repeats the current one, because it is
    // also the way to report a new name or address of the peer.
    state.conversationState = reportedState();
    mRemote.describe(state);
    state.answerMode = mAnswerMode;
    mBridge.owner().fire(mHandle, state);
}

void SipCall::refreshStatistics(const CallStatistics::Choice& choice, bool force) {
    // force skips the check whether figures are due, but not the one below: when collect returns
    // nothing, no event is fired.
    if (!force && !mStatistics.isDue()) return;
    const auto figures = mStatistics.collect(mStreams, mVideo, *mBridge.mediaStack(), choice);
    if (figures) mBridge.owner().fire(mHandle, *figures);
}

void SipCall::reportFinalStatistics() {
    // Asks for all three optional parts, as there is no later report to add them to.
    const auto figures =
        mStatistics.collect(mStreams, mVideo, *mBridge.mediaStack(), {true, true, true});
    if (!figures) return;
    LOG_AT(Info, LogSubsystem::SIP_CALL,
           "=========== CONVERSATION STATISTICS =============\nconversation: "
               << mHandle << Report{figures->conversationStatistics});
    // Names the handler method explicitly, unlike refreshStatistics. These last figures are
    // therefore for handlers of SipConversationHandlerInternal, such as the state module.
    mBridge.owner().fire("SipConversationHandlerInternal::onConversationStatisticsUpdated",
                         &SipConversationHandlerInternal::onConversationStatisticsUpdated, mHandle,
                         *figures);
}

void SipCall::followStreams() {
    // Audio goes through onStreamCreated, because a new audio stream also needs its callback and
    // its report identities. Video only has to be followed.
    onStreamCreated(mBridge.getRtpStream(mCurrent.participant, recon::MediaType::Audio));
    mVideo.follow(mBridge.getRtpStream(mCurrent.participant, recon::MediaType::Video));
    webrtc_recon::MixerImpl& mixer = mBridge.mediaStack()->mixer();
    // Done after both streams are followed, so that the mixer gets the current ones and not those
    // that were just replaced.
    mixer.setTwins(mStreams.audio(), mTwins);
    mixer.setTwins(mVideo.stream(), mTwins);
}

void SipCall::onStreamCreated(const std::shared_ptr<recon::RtpStream>& stream) {
    // The set-up below runs only when follow returns true, so followStreams can call this at every
    // media change.
    if (!mStreams.follow(stream)) return;
    // Before the check for a stream, so that the levels also learn when the audio has gone.
    mBridge.levels().follow(*this);
    const auto audio = mStreams.audio();
    if (!audio) return;
    audio->setCallId(mCallId);
    // The stream keeps this callback. A shared pointer in it would keep the call alive for as long
    // as the stream, so it holds a weak one and does nothing once the call is gone.
    audio->setErrorCallback([call = weak_from_this()](int code, const resip::Data& text) {
        const auto self = call.lock();
        if (!self) return;
        self->fireError("RTP stream error (" + std::to_string(code) + "): " + text.toString());
    });
    const SipAccount::SipAccountSettings& account = mBridge.owner().account().getSettings();
    const resip::Data we =
        "sip:" + resip::Data(account.username.view()) + "@" + resip::Data(account.domain.view());
    const resip::Data they = mRemote.address().uri().getAOR(true);
    // The third identity is whoever placed the call: the peer if it is incoming, our account
    // otherwise.
    audio->setReportIdentities(we, they, mIsIncoming ? they : we);
    audio->setReportGroups(account.localGroup.view(), "");
}

// Takes the call to a changed network, depending on how far it has come. A connected leg moves at
// once. An unanswered call notes the move for later; if incoming, its ringing is limited, and if
// outgoing, it ends when no answer can reach us any more.
void SipCall::move() {
    // Cleared before the new attempt, so that findMedia does not repeat a move for a loss already
    // dealt with. onMediaLost sets it again if this attempt is refused too.
    mHasLostMedia = false;
    if (mState == State::Connected) {
        // Only a warning to the application: the move below is tried all the same.
        if (mBridge.hasOtherIpVersion(mCurrent.participant)) {
            fireError(
                "the call cannot go on in this network, unless its peer has both IPv4 and IPv6");
        }
        // Must precede moveLeg: the figures are taken from the streams in use before the move.
        mStatistics.carryOver(mStreams, mVideo, *mBridge.mediaStack());
        return mBridge.moveLeg(mCurrent.participant);
    }
    // Also clears the flag of a call that is no longer live, which has nothing left to move.
    mMovesWhenConnected = isLive();
    if (!isLive()) return;
    if (mIsIncoming) return ringOnBriefly();
    // While the answer can still arrive, an outgoing call keeps waiting, and the flag set above
    // remembers the move.
    if (!mBridge.isOutOfReach(mCurrent.participant)) return;
    // RFC 3261 18.2.2: whoever answers does so where the INVITE came from.
    const auto self = shared_from_this();
    // Reported before end(), so that the application learns the reason ahead of the end itself.
    fireError("the call has ended: the network has changed, and no answer could arrive any more");
    end();
}

void SipCall::ringOnBriefly() {
    // 30 seconds.
    constexpr std::uint64_t kLongEnoughMs = 30'000;
    const auto session = mBridge.getInviteSession(mCurrent.participant);
    if (!session.isValid()) return;
    // Gives null for any session that is not the answering side of an INVITE; ringing is then left
    // as it is.
    auto* const call = dynamic_cast<resip::ServerInviteSession*>(session.get());
    if (call) call->ringAtMost(kLongEnoughMs);
}

void SipCall::findMedia() {
    // The address is checked only for a connected call, and not at all if media is known to be
    // lost, since that alone is reason enough to move.
    if (mHasLostMedia || (mState == State::Connected && correctAddress())) move();
}

bool SipCall::correctAddress() {
    // For an incoming call this is false without asking the bridge.
    return !mIsIncoming && mBridge.correctAddress(mCurrent.participant);
}

void SipCall::onRelayLost() {
    if (mState == State::Connected) return move();
    // Unlike move(), this neither limits the ringing nor ends an outgoing call: before the answer,
    // a lost relay is only noted.
    mMovesWhenConnected = isLive();
}

void SipCall::onMediaLost() {
    // The call goes on, and the next findMedia() tries to move it again.
    mHasLostMedia = true;
    fireError("the call cannot go on in this network: its peer refuses the new address");
}

void SipCall::onHeldUnawares() {
    fireError("the peer is on hold, but could not be told, or does not agree");
}

void SipCall::onOutOfReach(recon::MediaType type) {
    const std::string verb = type == recon::MediaType::Video ? "seen" : "heard";
    fireError("nobody is " + verb + " in this call: there is no way to its peer's address");
}

void SipCall::onUnsuited() {
    fireError("the peer is refused: none of its media has a codec and an encryption that suit");
}

// Turns the application's text into SDP for provideOffer and provideAnswer. If the conversion
// cannot parse it, the error is fired here and the result is empty, so the callers need only skip
// their request.
std::optional<resip::SdpContents> SipCall::readSdp(const SessionDescription& description) {
    std::optional<resip::SdpContents> sdp(resip::Data(description.sdpString.view()));
    try {
        recon::SdpBodyConverter::convert(*sdp);
    } catch (const resip::ParseException& error) {
        fireError("this is no session description: " + error.message().toString());
        sdp.reset();
    }
    return sdp;
}

void SipCall::provideOffer(const SessionDescription& offer) {
    LOG_AT(Info, LogSubsystem::SIP_CALL,
           "SipConversationManager::provideSdpOffer(" << mHandle << ")");
    const auto sdp = readSdp(offer);
    if (sdp) mBridge.provideAppSpecifiedOffer(mCurrent.participant, *sdp);
}

void SipCall::provideAnswer(const SessionDescription& answer) {
    LOG_AT(Info, LogSubsystem::SIP_CALL,
           "SipConversationManager::provideSdpAnswer(" << mHandle << ")");
    const auto sdp = readSdp(answer);
    if (sdp) mBridge.provideAppSpecifiedAnswer(mCurrent.participant, *sdp);
}

// ---- Transfers

void SipCall::transfer(const orv::string& typed) {
    const auto target = readTarget(typed);
    if (!target) {
        return fireError("Failed to parse transfer target URI '" + std::string(typed) + "'");
    }
    const auto self = shared_from_this();
    // A typed target always ends this call once the transfer succeeds; the other overload leaves
    // that to its caller. It is set before the request, since onTransferred reads it.
    mEndsOnTransferSuccess = true;
    mBridge.redirectParticipant(mCurrent.participant, *target);
}

void SipCall::transfer(SipCall& target, bool endOnSuccess) {
    const auto self = shared_from_this();
    mEndsOnTransferSuccess = endOnSuccess;
    LOG_AT(Debug, LogSubsystem::SIP_CALL,
           "SipConversationManager::transferImpl(): transfer-target participant handle: "
               << target.mCurrent.participant
               << " transferee participant handle: " << mCurrent.participant);
    // The target's own bridge is passed along, since its participant handle belongs to that bridge
    // and not necessarily to ours.
    mBridge.redirectToParticipant(mCurrent.participant, target.mCurrent.participant,
                                  &target.mBridge);
}

void SipCall::onTransferProgress(const TransferProgressEvent& progress) {
    mBridge.owner().fire(mHandle, progress);
}

void SipCall::onTransferred(const TransferProgressEvent& progress, bool answeredInvite) {
    // Here the redirection was the answer to an INVITE, so there is no call to keep: it finishes
    // as redirected, whatever mEndsOnTransferSuccess says, and no progress event is fired.
    if (answeredInvite) {
        ConversationEndedEvent event;
        event.endReason = ConversationEndReason_Redirected;
        return finish(event);
    }
    // Before end(), so that the application hears how the transfer went while the call still
    // stands.
    mBridge.owner().fire(mHandle, progress);
    if (mEndsOnTransferSuccess) end();
}

// ---- Digits, sounds and other messages

void SipCall::sendDigit(unsigned tone, bool playLocally) {
    // tone is an index into this string: 0 to 9 are the digits, 10 is *, 11 is #, and 12 to 15 are
    // A to D. From 16 on it is refused.
    constexpr std::string_view kCharacters = "0123456789*#ABCD";
    if (tone >= kCharacters.size()) return fireError("there is no digit " + std::to_string(tone));
    // The choice depends on whether there is an audio channel to carry the digit, and on whether
    // the peer has refused a digit by INFO before.
    const DtmfWays ways =
        mBridge.owner().dtmfPreference().choose(mStreams.channel() >= 0, mRefusesDigitsByInfo);
    // playDigit also takes care of the local sound. The other branch is for digits that do not
    // travel in the audio, so the user hears the tone once in either case.
    if (mStreams.channel() >= 0 && (ways.asRtpEvent || ways.asSound)) {
        mStreams.playDigit(static_cast<int>(tone), ways.asRtpEvent, ways.asSound, playLocally);
    } else if (playLocally) {
        mStreams.playDigitHere(static_cast<int>(tone));
    }
    if (!ways.asInfo) return;
    // For tone 11 this gives Signal=# and, on the next line, Duration=250.
    const resip::Data body = "Signal=" + resip::Data(kCharacters[tone]) + "\r\nDuration=250";
    sendInfo(resip::GenericContents(body, resip::Mime("application", "dtmf-relay")));
}

void SipCall::playSound(const orv::string& resource, bool repeat) {
    LOG_AT(Info, LogSubsystem::SIP_CALL, "playSound (conversation=" << mHandle << ")");
    if (mStreams.playSound(resource, repeat)) return;
    fireError("playSound() cannot play '" + std::string(resource) + "'");
}

void SipCall::sendInfo(const resip::Contents& body) {
    const auto session = mBridge.getInviteSession(mCurrent.participant);
    if (!session.isValid()) return;
    const bool isDigit = body.getType() == resip::Mime("application", "dtmf-relay");
    try {
        session->info(body);
        // Only after info() has returned: if it throws, nothing was sent, and an entry here would
        // shift the matching of all later answers.
        mOpenInfos.push_back(isDigit);
    } catch (const resip::BaseException& error) {
        fireError("the peer takes no message now: " + error.message().toString());
    }
}

// Answers carry no hint of what they answer, so they are matched by order: the oldest entry of
// mOpenInfos belongs to this one. After a text and then a digit the list is false, true; a refusal
// of the text removes the false and has no further effect.
void SipCall::onInfoAnswered(bool isRefused) {
    if (mOpenInfos.empty()) return;
    const bool wasDigit = mOpenInfos.front();
    mOpenInfos.erase(mOpenInfos.begin());
    // sendDigit hands this to the DTMF preference for every later digit.
    if (wasDigit && isRefused) mRefusesDigitsByInfo = true;
}

void SipCall::onInfo(recon::ParticipantHandle participant, const SipMessage& info) {
    const auto session = mBridge.getInviteSession(participant);
    if (!session.isValid()) return;
    // An Event header decides alone: the body and its type are not looked at then.
    if (info.isWellFormed(resip::h_Event)) return onButton(participant, info);
    const bool hasBody = !info.rawBody().empty();
    const bool hasType = info.isWellFormed(resip::h_ContentType);
    // A body without a usable Content-Type leaves an empty Mime, which describeInfo does not know,
    // so it ends in a 415.
    const resip::Mime type = hasType ? info.header(resip::h_ContentType) : resip::Mime();
    const char* const taken =
        hasBody ? describeInfo(type) : "Response 200 for INFO request without body";
    if (!taken) {
        LOG_AT(Warning, LogSubsystem::SIP_CALL,
               "Unsupported MIME type for INFO request body: " << type << ", send 415");
        return session->rejectNIT(415);
    }
    LOG_AT(Info, LogSubsystem::SIP_CALL, taken);
    // Each path answers the request exactly once. What follows from the message comes after the
    // answer; for text and dtmf-relay that is nothing more than the log line.
    session->acceptNIT(200);
    if (type == resip::Mime("application", "media_control+xml")) mVideo.sendKeyFrame();
    if (type == resip::Mime("message", "sipfrag")) onRemoteNamed(info);
}

void SipCall::onButton(recon::ParticipantHandle participant, const SipMessage& info) {
    const auto& event = info.header(resip::h_Event);
    LOG_AT(Info, LogSubsystem::SIP_CALL,
           "Received INFO message with Event header (event: " << event << ")");
    const auto session = mBridge.getInviteSession(participant);
    // Else callers could answer for us, and listen.
    const auto* const leg = mBridge.getRemoteParticipant(participant);
    if (!leg->set().isServersOwn(info)) return session->rejectNIT(403);
    session->acceptNIT(200);
    // Any other event has been answered with 200 as well, but reaches no handler.
    if (event == "talk") {
        LOG_AT(Info, LogSubsystem::SIP_CALL, "Recognized Broadsoft talk event, sending to handler");
        mBridge.owner().fire(mHandle, BroadsoftTalkEvent{});
    } else if (event == "hold") {
        LOG_AT(Info, LogSubsystem::SIP_CALL, "Recognized Broadsoft hold event, sending to handler");
        mBridge.owner().fire(mHandle, BroadsoftHoldEvent{});
    }
}

void SipCall::onRemoteNamed(const SipMessage& info) {
    ConversationStateChangedEvent event;
    try {
        const auto* const fragment =
            dynamic_cast<const resip::SipFragContents*>(info.getContents());
        // Without a To header the fragment names nobody, and no event is fired. As with one that
        // cannot be parsed, the peer already has its 200 from onInfo.
        if (!fragment || !fragment->message().exists(resip::h_To)) return;
        event.remoteDisplayName = fragment->message().getRawHeader(resip::HeaderType::To);
    } catch (const resip::ParseException&) {
        return;
    }
    // The current state is repeated, since only the name is new. remoteAddress stays empty, which
    // the modules that follow calls take as no change.
    event.conversationState = reportedState();
    event.dialogId = SipHelpers::getDialogId(info);
    event.answerMode = mAnswerMode;
    mBridge.owner().fire(mHandle, event);
}

ConversationState SipCall::reportedState() const {
    switch (mState) {
        case State::Calling:
            return ConversationState_LocalOriginated;
        case State::Offered:
            return ConversationState_RemoteOriginated;
        case State::Ringing:
            // The same internal state has two names outside: our phone rings for an incoming call,
            // the peer's for an outgoing one.
            return mIsIncoming ? ConversationState_LocalRinging : ConversationState_RemoteRinging;
        case State::Early:
            return ConversationState_Early;
        case State::Connected:
            return ConversationState_Connected;
        case State::Over:
        // The application sees no difference between these two.
        case State::Ended:
            return ConversationState_Ended;
        default:
            return ConversationState_None;
    }
}

}  // namespace SipConversation
}  // namespace Orvane
