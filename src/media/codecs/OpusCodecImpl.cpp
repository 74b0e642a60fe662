#include "OpusCodecImpl.h"

#include <algorithm>

#include "FormatParameters.h"

namespace webrtc_recon {

namespace {
constexpr int kLowestRate = 6000;
constexpr int kHighestRate = 510000;
constexpr int kUsualRate = 64000;
}  // namespace

OpusCodecImpl::OpusCodecImpl(const webrtc::CodecInst& engineCodec)
    : ZmsiCodec({"OPUS", 96, kLowestRate, kHighestRate}, engineCodec) {
    codec.pltype = 120;
    codec.channels = 1;
    codec.pacsize = 960;
    codec.rate = kUsualRate;
    codec.dtx = true;
    describe();
}

void OpusCodecImpl::configure(int complexity, int application, bool dtx, int bitrate) {
    codec.complexity = std::clamp(complexity, 0, 10);
    codec.application = application;
    codec.dtx = dtx;
    codec.rate = std::clamp(bitrate, kLowestRate, kHighestRate);
    describe();
}

// What peers may send us: a low rate of our own is no wish for theirs.
void OpusCodecImpl::describe() {
    formatParameters = "useinbandfec=1; usedtx=" + resip::Data(codec.dtx ? 1 : 0) +
                       "; maxaveragebitrate=" + resip::Data(std::max(codec.rate, kUsualRate));
}

void OpusCodecImpl::negotiateFormatParameters(std::string_view remote,
                                              webrtc::CodecInst& sent) const {
    if (const auto rate = formatNumber(remote, "maxaveragebitrate", kLowestRate, kHighestRate)) {
        sent.rate = std::min(sent.rate, *rate);
    }
    sent.dtx = sent.dtx && formatParameter(remote, "usedtx") == "1";
    sent.maxPlaybackRate = formatNumber(remote, "maxplaybackrate", 8000, 48000);
}

}  // namespace webrtc_recon
