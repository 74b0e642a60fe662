/*
 * Translates the codec lines of a negotiated call into settings for the engine. `VideoRtpStream`
 * uses `chooseVideoSendCodec` and then `rtxTypeFor` when it starts to send, the second with the
 * payload type that the first has found, and `toReceiveCodecs` when it starts to receive. Sending
 * goes by the payload types of the remote lines, receiving by those of the local ones. Nothing is
 * kept between calls.
 */
#include "VideoSendCodec.h"

#include <algorithm>

#include "media/codecs/CodecFactoryImpl.h"
#include "media/codecs/FormatParameters.h"
#include "media/codecs/RtxCodecImpl.h"
#include "media/sdp/SdpCodec.h"

namespace webrtc_recon {
namespace {

constexpr int kSharedFramerate = 15;
constexpr int kSharedKeyFrameInterval = 60;
constexpr int kFromLevel31 = 31;

/// Texts and lines have to be read: they keep their size, where the peer can take it.
void fitToScreen(webrtc::VideoCodec& codec, const recon::RtpSendOptions& options) {
    codec.screenSharing = true;
    // Replaces the maximum that came from the negotiated bandwidth, so this has to run after it
    // was set.
    codec.maxBitrate = options.videoMaxBitrateKbps;
    codec.targetBitrate = options.videoTargetBitrateKbps;
    codec.startBitrate = options.videoStartBitrateKbps;
    codec.minBitrate = options.videoMinBitrateKbps;
    // Lowers the rate but does not raise it: 30 becomes 15, while a negotiated 10 stays.
    codec.maxFramerate = std::min(codec.maxFramerate, kSharedFramerate);
    if (codec.codecType != webrtc::VideoCodecType::H264) return;
    codec.keyFrameInterval = kSharedKeyFrameInterval;
    // From level 3.1 the size limits are dropped by setting them to 0. At level 30, say, the
    // negotiated width and height stay, as the peer may not take more.
    if (codec.level >= kFromLevel31) codec.width = codec.height = 0;
}

bool isRtx(const sdpcontainer::SdpCodec& line) {
    return resip::equalsNoCase(line.mimeSubtype, RtxCodecImpl::kName);
}

/// RFC 6184 8.1: "Z0IACpZTBYmI,aMljiA==", with start codes.
std::vector<std::uint8_t> parameterSetsIn(std::string_view formatParameters) {
    std::vector<std::uint8_t> stream;
    std::string_view left = formatParameter(formatParameters, "sprop-parameter-sets").value_or("");
    while (!left.empty()) {
        const std::string_view written = left.substr(0, left.find(','));
        // Skips the comma too, but not past the end, as the last part has none. For "ab,cd" it
        // removes 3 characters, then 2, and the loop ends. A missing parameter gives an empty
        // result.
        left.remove_prefix(std::min(written.size() + 1, left.size()));
        const resip::Data unit = resip::Data(written).fromBase64();
        stream.insert(stream.end(), {0, 0, 0, 1});
        stream.insert(stream.end(), unit.begin(), unit.end());
    }
    return stream;
}

}  // namespace

webrtc::VideoCodec chooseVideoSendCodec(const CodecFactoryImpl& codecs,
                                        const recon::SdpCodecs& local,
                                        const recon::SdpCodecs& remote,
                                        const recon::RtpSendOptions& options,
                                        const recon::RtpNegotiatedOptions& negotiated) {
    // Line i has to mean the same codec in both lists: the name is taken from the local one,
    // format and payload type from the remote one. The first pair with a codec we know and a form
    // of it wins.
    for (std::size_t i = 0; i < std::min(local.size(), remote.size()); ++i) {
        const auto codec = codecs.getVideoCodecByName(local[i].mimeSubtype);
        if (!codec || codec->forms().empty()) continue;
        webrtc::VideoCodec sent = codec->forms().front().codec;
        sent.width = codec->maxWidth;
        sent.height = codec->maxHeight;
        // From bit/s to kbit/s: 2000000 becomes 2000.
        sent.maxBitrate = negotiated.bandwidth / 1000;
        codec->negotiateFormatParameters(remote[i].formatParameters, sent);
        // The peer's number counts for what we send: with 96 in our line and 102 in his, packets
        // carry 102.
        sent.plType = static_cast<int>(remote[i].payloadType);
        if (options.isScreenshare) fitToScreen(sent, options);
        return sent;
    }
    return {};
}

int rtxTypeFor(const webrtc::VideoCodec& codec, const recon::SdpCodecs& remote) {
    const auto found = std::find_if(remote.begin(), remote.end(), [&](const auto& line) {
        return isRtx(line) && RtxCodecImpl::repairedType(line.formatParameters) == codec.plType;
    });
    return found == remote.end() ? -1 : static_cast<int>(found->payloadType);
}

std::vector<webrtc::VideoCodec> toReceiveCodecs(const CodecFactoryImpl& codecs,
                                                const recon::SdpCodecs& local) {
    std::vector<webrtc::VideoCodec> all;
    for (const auto& line : local) {
        webrtc::VideoCodec received;
        if (isRtx(line)) {
            received.codecType = webrtc::VideoCodecType::Rtx;
            // An RTX line that names no type is still passed on, with -1.
            received.repairs = RtxCodecImpl::repairedType(line.formatParameters).value_or(-1);
        } else {
            const auto codec = codecs.getVideoCodecByName(line.mimeSubtype);
            // Unknown codecs are left out and the rest is kept, as the peer may send with any type
            // that was agreed.
            if (!codec || codec->forms().empty()) continue;
            received = codec->forms().front().codec;
            received.parameterSets = parameterSetsIn(line.formatParameters);
        }
        received.plType = static_cast<int>(line.payloadType);
        all.push_back(received);
    }
    return all;
}

}  // namespace webrtc_recon
