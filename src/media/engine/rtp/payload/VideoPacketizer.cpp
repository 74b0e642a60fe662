/*
 * Chooses the packetizer for a codec. For H.264 and H.265 only packetization mode 1 lets units be
 * joined or cut; with another value each must fit into a packet whole.
 */
#include "VideoPacketizer.h"

#include "H264Payload.h"
#include "H265Payload.h"
#include "VP8Payload.h"

namespace webrtc {
inline namespace engine {

std::unique_ptr<VideoPacketizer> VideoPacketizer::create(const VideoCodec& codec) {
    if (codec.codecType == VideoCodecType::VP8) return std::make_unique<VP8Packetizer>();
    if (codec.codecType == VideoCodecType::H264) {
        return std::make_unique<H264Packetizer>(codec.packetizationMode);
    }
    if (codec.codecType == VideoCodecType::H265) {
        return std::make_unique<H265Packetizer>(codec.packetizationMode != 1);
    }
    return nullptr;
}

}  // namespace engine
}  // namespace webrtc
