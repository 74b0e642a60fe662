#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "../../video/VideoCodec.h"

namespace webrtc {
inline namespace engine {

/// What one RTP payload has of a picture.
struct VideoPayload {
    std::span<const std::uint8_t> data;  ///< until the next payload is parsed
    bool begins = false;                 ///< no packet before it belongs to this picture
    bool keyFrame = false;
    bool parameters = false;  ///< H.264: there are parameter sets in it
    int width = 0;            ///< 0 x 0 where it does not say
    int height = 0;
};

/// Makes of the RTP payloads of one stream what a decoder takes. The packets of a picture, one
/// behind the other, are its bytes.
class VideoDepacketizer {
public:
    /// Null for a codec that we do not have.
    static std::unique_ptr<VideoDepacketizer> create(VideoCodecType type);
    virtual ~VideoDepacketizer() = default;

    /// False for what is malformed.
    virtual bool parse(std::span<const std::uint8_t> payload, VideoPayload& out) = 0;
};

}  // namespace engine
}  // namespace webrtc
