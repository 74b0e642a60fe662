/*
 * Picks the decoder for a codec type, VP8 by libvpx or H.264 by OpenH264; InitDecode must still
 * open it.
 */
#include "VideoDecoder.h"

#include "OpenH264Decoder.h"
#include "VP8Decoder.h"

namespace webrtc {
inline namespace engine {

std::unique_ptr<VideoDecoder> VideoDecoder::create(VideoCodecType type) {
    if (type == VideoCodecType::VP8) return std::make_unique<VP8Decoder>();
    if (type == VideoCodecType::H264) return std::make_unique<OpenH264Decoder>();
    return nullptr;
}

}  // namespace engine
}  // namespace webrtc
