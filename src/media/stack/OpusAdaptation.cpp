/*
 * Steers the forced Opus bitrate of one channel by the losses reported to it. start() switches
 * this on when both sides name the same tag; then onPacketsLost() lowers the rate in small steps
 * and may change the packet length, and onTick() raises the rate in larger steps. The present rate
 * is kept in the channel's RTP module and not here, so each of the three asks for the module again
 * and does nothing without it.
 */
#include "OpusAdaptation.h"

#include <algorithm>

#include "EngineInterfaces.h"
#include "StreamLog.h"
#include "media/engine/CodecInst.h"
#include "media/engine/VoEBase.h"
#include "media/engine/VoECodec.h"
#include "media/engine/rtp/ModuleRtpRtcpImpl.h"

namespace webrtc_recon {
namespace {

constexpr int kUsualRate = 64000;
constexpr int kLowestRate = 6000;
constexpr int kStepDown = 2000;
constexpr int kStepUp = 8000;
// At low rates the headers weigh more than the voice: then 40 ms share a packet.
constexpr int kLowRate = 12000;
// Packet lengths are in samples at 48 kHz: 48 * 20 = 960.
constexpr int k20Ms = 960;
constexpr int k40Ms = 1920;

// Digits, signs and spaces drop out, so "abc-12" and "abc 7" agree, while "Abc" and "abc" do not.
std::string letters(const resip::Data& tag) {
    std::string kept;
    std::copy_if(tag.begin(), tag.end(), std::back_inserter(kept),
                 [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); });
    return kept;
}

}  // namespace

void OpusAdaptation::start(bool isOpus, const resip::Data& ours, const resip::Data& theirs) {
    auto* const rtp = mEngine.base->rtpModule(mChannel);
    if (!rtp) return;
    const std::string tag = letters(ours);
    // Two tags without letters would be equal too, hence the check for an empty one. When there is
    // no agreement the next line switches the forced rate off, also after an earlier start that
    // had it on.
    const bool isAgreed = isOpus && !tag.empty() && tag == letters(theirs);
    rtp->setForcedBitrateEnabled(isAgreed);
    if (isAgreed) rtp->setForcedBitrate(kUsualRate);
}

void OpusAdaptation::onPacketsLost(int outputs, int packets) {
    auto* const rtp = mEngine.base->rtpModule(mChannel);
    if (!rtp || !rtp->isForcedBitrateEnabled()) return;
    const int rate = rtp->forcedBitrate();
    // Much is 5 packets at once, or a loss that comes 50 to 500 ms after the one before.
    const bool isMuch = packets >= 5 || (outputs >= 5 && outputs <= 50);
    if (rate <= kLowestRate || !isMuch) return;
    LOG_AT(Info, kStreamLog, "Reducing forced bitrate from " << rate << " to " << rate - kStepDown);
    rtp->setForcedBitrate(rate - kStepDown);
    // Goes by the rate before this step: from 14000 to 12000 packets stay at 20 ms, and only the
    // step from 12000 to 10000 asks for 40 ms.
    setPacketSize(rate <= kLowRate ? k40Ms : k20Ms);
}

void OpusAdaptation::onTick() {
    auto* const rtp = mEngine.base->rtpModule(mChannel);
    if (!rtp || !rtp->isForcedBitrateEnabled() || rtp->forcedBitrate() >= kUsualRate) return;
    const int rate = rtp->forcedBitrate();
    LOG_AT(Info, kStreamLog, "Increasing forced bitrate from " << rate << " to " << rate + kStepUp);
    rtp->setForcedBitrate(rate + kStepUp);
}

void OpusAdaptation::setPacketSize(int samples) {
    webrtc::CodecInst codec;
    if (mEngine.codec->GetSendCodec(mChannel, codec) != 0 || codec.pacsize == samples) return;
    if (samples == k40Ms && codec.pacsize != k20Ms) return;  // the application wants it otherwise
    // 1920 samples at 48000 Hz are 40 ms, so a peer that takes 20 ms at most keeps the present
    // size.
    if (mLongestPacketMs > 0 && samples * 1000 / codec.plfreq > mLongestPacketMs) return;
    if (samples == k40Ms) {
        LOG_AT(Info, kStreamLog,
               "Changing opus pacsize to 1920 due to high packet loss (at local end)");
    } else {
        LOG_AT(Info, kStreamLog, "Restoring opus pacsize 960 due to reduced packet loss");
    }
    // The rest of the codec goes back just as GetSendCodec() gave it.
    codec.pacsize = samples;
    mEngine.codec->SetSendCodec(mChannel, codec);
}

}  // namespace webrtc_recon
