#pragma once

#include <vector>

#include "UnitPacketizer.h"
#include "VideoDepacketizer.h"

namespace webrtc {
inline namespace engine {

/// H.264 in RTP: RFC 6184, packetisation modes 0 and 1.
class H264Packetizer final : public UnitPacketizer {
public:
    explicit H264Packetizer(int packetizationMode) : UnitPacketizer(1, packetizationMode != 1) {}

private:
    void writeTogether(resip::ByteWriter& out, std::span<const Unit> units) const override;
    void writePiece(resip::ByteWriter& out, Unit unit, bool first, bool last) const override;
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
