/*
 * Picks the encoder for a codec type, VP8 by libvpx or H.264 by OpenH264; InitEncode must come
 * before the first picture.
 */
#include "VideoEncoder.h"

#include "OpenH264Encoder.h"
#include "VP8Encoder.h"

namespace webrtc {
inline namespace engine {

std::unique_ptr<VideoEncoder> VideoEncoder::create(VideoCodecType type) {
    if (type == VideoCodecType::VP8) return std::make_unique<VP8Encoder>();
    if (type == VideoCodecType::H264) return std::make_unique<OpenH264Encoder>();
    return nullptr;
}

}  // namespace engine
}  // namespace webrtc
