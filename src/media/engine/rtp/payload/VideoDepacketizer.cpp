/*
 * Chooses the parser for a codec type and gives it to the caller. Each stream needs its own, since
 * those for H.264 and H.265 reuse one buffer.
 */
#include "VideoDepacketizer.h"

#include "H264Payload.h"
#include "H265Payload.h"
#include "VP8Payload.h"

namespace webrtc {
inline namespace engine {

std::unique_ptr<VideoDepacketizer> VideoDepacketizer::create(VideoCodecType type) {
    if (type == VideoCodecType::VP8) return std::make_unique<VP8Depacketizer>();
    if (type == VideoCodecType::H264) return std::make_unique<H264Depacketizer>();
    if (type == VideoCodecType::H265) return std::make_unique<H265Depacketizer>();
    return nullptr;
}

}  // namespace engine
}  // namespace webrtc
