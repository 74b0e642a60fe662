#pragma once

#include <memory>
#include <span>

#include "../../video/VideoCodec.h"
#include "../../video/coding/EncodedImage.h"

namespace webrtc {
inline namespace engine {

/// Cuts the pictures of one stream into RTP payloads, as the codec's RFC has it.
class VideoPacketizer {
public:
    /// Null for a codec that we do not have.
    static std::unique_ptr<VideoPacketizer> create(const VideoCodec& codec);
    virtual ~VideoPacketizer() = default;

    /// `image` stays until its last payload was taken. False when it cannot be cut to this `room`.
    virtual bool start(const EncodedImage& image, std::size_t room) = 0;

    /// Writes the next payload and gives its size; 0: none is left.
    virtual std::size_t next(std::span<std::uint8_t> out, bool& last) = 0;
};

}  // namespace engine
}  // namespace webrtc
