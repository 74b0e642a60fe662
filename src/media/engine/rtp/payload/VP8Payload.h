#pragma once

#include "VideoDepacketizer.h"
#include "VideoPacketizer.h"

namespace webrtc {
inline namespace engine {

/// VP8 in RTP: RFC 7741. Each picture has a number of 15 bits.
class VP8Packetizer final : public VideoPacketizer {
public:
    bool start(const EncodedImage& image, std::size_t room) override;
    std::size_t next(std::span<std::uint8_t> out, bool& last) override;

private:
    std::span<const std::uint8_t> mRest;
    std::size_t mPacketsLeft = 0;
    bool mIsFirst = false;
    std::uint16_t mPictureId = 0;
};

class VP8Depacketizer final : public VideoDepacketizer {
public:
    bool parse(std::span<const std::uint8_t> payload, VideoPayload& out) override;
};

}  // namespace engine
}  // namespace webrtc
