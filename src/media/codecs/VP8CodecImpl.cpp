#include "VP8CodecImpl.h"

#include <algorithm>
#include <cmath>

#include "FormatParameters.h"

namespace webrtc_recon {
namespace {

constexpr int kLeastKbps = 50, kMostKbps = 2000, kStartKbps = 200;
constexpr int kMacroblock = 16;

}  // namespace

VP8CodecImpl::VP8CodecImpl(const webrtc::VideoCodec& engineCodec)
    : ZmsiVideoCodec({"VP8", 80, 90000, 90000}, "VP8") {
    mForms = {{engineCodec, ""}};
    mForms[0].codec.plType = 100;
}

void VP8CodecImpl::negotiateFormatParameters(std::string_view remote,
                                             webrtc::VideoCodec& sent) const {
    sent.minBitrate = kLeastKbps;
    sent.maxBitrate =
        sent.maxBitrate == 0 ? kMostKbps : std::clamp(sent.maxBitrate, kLeastKbps, kMostKbps);
    sent.targetBitrate = sent.maxBitrate;
    sent.startBitrate = std::min(kStartKbps, sent.maxBitrate);
    // RFC 7741 6.1: the macroblocks of a picture, and pictures in a second.
    if (const auto most = formatNumber(remote, "max-fs", 1, 1'000'000)) {
        const double pixels = double{kMacroblock * kMacroblock} * *most;
        const double own = double(sent.width) * sent.height;
        if (own > pixels) {
            const double scale = std::sqrt(pixels / own);
            sent.width = static_cast<int>(sent.width * scale) / kMacroblock * kMacroblock;
            sent.height = static_cast<int>(sent.height * scale) / kMacroblock * kMacroblock;
        }
    }
    if (const auto most = formatNumber(remote, "max-fr", 1, 1000)) {
        sent.maxFramerate = std::min(sent.maxFramerate, *most);
    }
}

}  // namespace webrtc_recon
