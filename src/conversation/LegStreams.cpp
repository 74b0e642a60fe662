/*
 * Carries an agreed pair of session descriptions over to the RTP streams of one call leg. Each
 * agreement is first turned into one plan per medium, which is then adjusted to the wishes and
 * settings of the leg; the media object of the leg's dialog set puts the plans into effect. As
 * that object belongs to the set and not to the leg, follow() notes in mAreShared whether the
 * dialog was still early, and takeOver() later acts on that note. Pausing and stopping work on the
 * streams directly, without a plan.
 */
#include "LegStreams.h"

#include "CallMedia.h"
#include "ConversationManager.h"
#include "RemoteParticipant.h"
#include "RemoteParticipantDialogSet.h"
#include "SdpRules.h"
#include "UserAgent.h"
#include "UserAgentLog.h"
#include "media/stack/RtpStream.h"

namespace recon {
namespace {

bool sends(MediaDirection direction) {
    return direction == MediaDirection::SendReceive || direction == MediaDirection::SendOnly;
}

// The screen is chosen like a camera, by a device id of its own, so the id alone decides whether
// the video is marked as a shared screen.
void apply(const CallMediaSettings& settings, RtpSendOptions& options) {
    constexpr int kSharedScreen = 32769;
    options.videoCaptureDeviceId = settings.videoCaptureDeviceId;
    options.isScreenshare = settings.videoCaptureDeviceId == kSharedScreen;
    options.adaptVideoCodecOnRemotePacketLoss = true;
    options.nackMaxListSize = settings.nackMaxListSize;
    options.nackMaxPacketAge = settings.nackMaxPacketAge;
    options.nackMaxIncompleteTime = settings.nackMaxIncompleteTime;
    options.nackPacketsToStore = settings.nackPacketsToStore;
    options.tmmbrEnabled = settings.tmmbrEnabled;
}

}  // namespace

// False means that the leg has been told to end, and that no stream was touched and nothing
// reported. The message is handed on to the report.
bool LegStreams::follow(const Agreement& agreement, const resip::SipMessage* message) {
    std::vector<StreamPlan> plans;
    try {
        // A malformed description may show only here, when its parts are read for the plans. This
        // ends the call instead of letting the exception reach the caller.
        plans = plan(agreement);
    } catch (const resip::BaseException& e) {
        LOG_AT(Warning, kUserAgentLog,
               "RemoteParticipant::adjustRTPStreams(): handle="
                   << mLeg.handle() << ", malformed session description: " << e);
        mLeg.destroy("malformed session description");
        return false;
    }
    // All plans are checked before the first is applied. In one loop, audio could already be
    // running when the video turns out to lack its protection.
    for (const StreamPlan& plan : plans) {
        if (!plan.protectionMissing) continue;
        LOG_AT(Info, kUserAgentLog,
               "RemoteParticipant::adjustRTPStreams(): Secure media is required and no valid "
               "support found in remote sdp - ending call.");
        mLeg.destroy("secure media required");
        return false;
    }
    const auto session = mLeg.inviteSession();
    // While the dialog is early, other branches of a forked call may use the same media.
    mAreShared = session.isValid() && session->isEarly();
    for (const StreamPlan& plan : plans) {
        log(plan);
        mProtection.follow(plan);
        const bool isRefused = plan.direction == MediaDirection::None;
        // A refusal by one early branch must not end a stream that another may still need, so it
        // is held back here; takeOver() applies it. Once the dialog is no longer early, a refusal
        // takes effect at once.
        if (!isRefused || !mAreShared) mLeg.set().media().follow(plan, agreement.weOffered);
    }
    report(plans, message);
    return true;
}

// Gets the media ready to receive for an offer, before its answer is there. Unlike follow(), it
// neither catches a malformed description nor reports anything.
void LegStreams::listen(const Agreement& offer, bool isFirst) {
    for (const StreamPlan& plan : plan(offer)) {
        const auto stream = isFirst ? nullptr : mLeg.set().media().stream(plan.type);
        // A stream that already receives runs by an earlier agreement, and a new offer must not
        // disturb it before it is answered. For a first offer, existing streams are not
        // considered.
        const bool isAgreed = stream && stream->isReceiving();
        if (!isAgreed && plan.direction != MediaDirection::None) {
            mLeg.set().media().follow(plan, offer.weOffered);
        }
    }
}

// Does nothing unless the last follow() found the dialog early. Here refused media are applied
// too, which follow() had left out.
void LegStreams::takeOver(const Agreement& agreement) {
    if (!mAreShared) return;
    for (const StreamPlan& plan : plan(agreement)) {
        mLeg.set().media().follow(plan, agreement.weOffered);
    }
}

// Switches sending alone, according to the wishes in the agreement; receiving, addresses and
// codecs stay as they are. A medium without a stream is passed over.
void LegStreams::heedWishes(const Agreement& agreement) {
    for (const StreamPlan& plan : plan(agreement)) {
        const auto stream = mLeg.set().media().stream(plan.type);
        if (!stream) continue;
        plan.send == StreamPlan::Way::Running ? stream->resumeRtpSend() : stream->pauseRtpSend();
    }
}

void LegStreams::pause() {
    for (const MediaType type : kMediaTypes) {
        const auto stream = mLeg.set().media().stream(type);
        if (!stream) continue;
        stream->pauseRtpSend();
        stream->pauseRtpReceive();
    }
}

// Unlike pause(), this ends both ways of each stream instead of suspending them.
void LegStreams::stop() {
    for (const MediaType type : kMediaTypes) {
        const auto stream = mLeg.set().media().stream(type);
        if (!stream) continue;
        stream->stopRtpSend();
        stream->stopRtpReceive();
    }
}

// Every path that needs plans comes through here, so that the wishes of the leg count the same in
// all of them. Throws what reading a malformed description throws.
std::vector<StreamPlan> LegStreams::plan(const Agreement& agreement) const {
    const CallMediaSettings& settings = agreement.settings;
    auto plans = planStreams(agreement.local, agreement.remote, agreement.wanted,
                             *mLeg.manager().userAgent().getCodecFactory());
    for (StreamPlan& plan : plans) {
        const bool isVideo = plan.type == MediaType::Video;
        plan.peerHost = mLeg.host();
        plan.contribution = isVideo ? settings.videoMixContribution : settings.audioMixContribution;
        if (isVideo) apply(settings, plan.sendOptions);
        const bool isRunning = plan.send == StreamPlan::Way::Running;
        // The descriptions may allow sending although it is no longer wanted. Then sending pauses
        // and the direction follows what is left: agreed as SendReceive but wanted as ReceiveOnly,
        // the plan becomes ReceiveOnly, or Inactive if it is not receiving either.
        if (isRunning && !sends(agreement.wanted[plan.type].direction)) {
            plan.send = StreamPlan::Way::Paused;
            const bool receives = plan.receive == StreamPlan::Way::Running;
            plan.direction = receives ? MediaDirection::ReceiveOnly : MediaDirection::Inactive;
        }
    }
    return plans;
}

void LegStreams::log(const StreamPlan& plan) const {
    LOG_AT(Info, kUserAgentLog,
           "RemoteParticipant::adjustRTPStreams(): handle="
               << mLeg.handle()
               << ", mediaDirection=" << resip::Data(toString(plan.direction)).toUpper()
               << ", remoteIp=" << plan.address << ", remotePort=" << plan.rtpPort << ": " << plan);
    if (plan.secureMode == SecureMediaMode::Sdes) {
        LOG_AT(
            Info, kUserAgentLog,
            "RemoteParticipant::adjustRTPStreams(): Using SRTP session for incoming media, type: "
                << resip::Data(toString(plan.type)).toUpper() << ", crypto suite: "
                << flowmanager::srtpCryptoSuiteToString(plan.remoteKey.suite));
    } else if (plan.isDtlsClient) {
        LOG_AT(Info, kUserAgentLog,
               "RemoteParticipant::adjustRTPStreams(): Starting DTLS client for media type: "
                   << toString(plan.type));
    }
    // The peer named a port but no codec is left to send with. This is only logged; the call goes
    // on.
    if (plan.rtpPort != 0 && plan.sendRemote.empty()) {
        LOG_AT(Warning, kUserAgentLog,
               "RemoteParticipant::adjustRTPStreams(): handle="
                   << mLeg.handle()
                   << ", something went wrong during SDP negotiations, no common codec found.");
    }
}

void LegStreams::report(const std::vector<StreamPlan>& plans, const resip::SipMessage* message) {
    // A leg without a handle cannot be named to the application, so there is nobody to report on.
    if (!mLeg.handle()) {
        LOG_AT(Info, kUserAgentLog, "RemoteParticipant::adjustRTPStreams: no handle.");
        return;
    }
    NegotiatedMedium media[std::size(kMediaTypes)];
    for (const StreamPlan& plan : plans) {
        // The value of the media type is the index, so the order of the plans does not matter, and
        // a type without a plan is reported with its defaults. A new media type needs its place in
        // kMediaTypes as well, or this writes past the end.
        media[static_cast<std::size_t>(plan.type)] = {plan.direction, plan.remoteDirection,
                                                      plan.secureMode, plan.localKey.suite,
                                                      plan.offeredSuites};
    }
    mLeg.manager().onParticipantMediaChanged(mLeg.handle(), media[0], media[1], message);
}

}  // namespace recon
