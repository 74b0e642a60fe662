#pragma once

#include <vector>

#include "VideoDepacketizer.h"
#include "VideoPacketizer.h"

namespace webrtc {
inline namespace engine {

/// H.264 in RTP: RFC 6184. Mode 0: each NAL unit is a packet. Mode 1: small ones travel together,
/// large ones in pieces.
class H264Packetizer final : public VideoPacketizer {
public:
    explicit H264Packetizer(int packetizationMode) : mHasMode1(packetizationMode == 1) {}

    bool start(const EncodedImage& image, std::size_t room) override;
    std::size_t next(std::span<std::uint8_t> out, bool& last) override;

private:
    using Unit = std::span<const std::uint8_t>;

    std::size_t countTogether() const;
    std::size_t nextPiece(std::span<std::uint8_t> out);

    const bool mHasMode1;
    std::size_t mRoom = 0;
    std::vector<Unit> mUnits;
    std::size_t mUnit = 0;  // the next
    Unit mPiece;            // what is left of it, behind its header
    std::size_t mPiecesLeft = 0;
};

/// Gives units back with their start codes. Takes both modes, whatever was agreed.
class H264Depacketizer final : public VideoDepacketizer {
public:
    bool parse(std::span<const std::uint8_t> payload, VideoPayload& out) override;

private:
    void add(std::uint8_t header, std::span<const std::uint8_t> rest, VideoPayload& out);

    std::vector<std::uint8_t> mBytes;
};

}  // namespace engine
}  // namespace webrtc
