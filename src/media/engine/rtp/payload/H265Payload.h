#pragma once

#include <vector>

#include "UnitPacketizer.h"
#include "VideoDepacketizer.h"

namespace webrtc {
inline namespace engine {

/// H.265 in RTP: RFC 7798, without decoding order numbers.
class H265Packetizer final : public UnitPacketizer {
public:
    explicit H265Packetizer(bool single) : UnitPacketizer(2, single) {}

private:
    void writeTogether(resip::ByteWriter& out, std::span<const Unit> units) const override;
    void writePiece(resip::ByteWriter& out, Unit unit, bool first, bool last) const override;
};

/// Gives units back with their start codes.
class H265Depacketizer final : public VideoDepacketizer {
public:
    bool parse(std::span<const std::uint8_t> payload, VideoPayload& out) override;

private:
    bool add(std::span<const std::uint8_t> unit, VideoPayload& out);

    std::vector<std::uint8_t> mBytes;
};

}  // namespace engine
}  // namespace webrtc
