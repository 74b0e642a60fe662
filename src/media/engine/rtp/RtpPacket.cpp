#include "RtpPacket.h"

#include "base/ByteReader.h"

namespace webrtc {
inline namespace engine {

std::optional<RtpPacket> RtpPacket::parse(std::span<const std::uint8_t> bytes) {
    resip::ByteReader reader(bytes);
    const unsigned first = reader.u8();
    const unsigned second = reader.u8();
    if (first >> 6 != 2) return std::nullopt;

    RtpPacket packet;
    packet.marker = second & 0x80;
    packet.payloadType = second & 0x7f;
    packet.sequenceNumber = reader.u16();
    packet.timestamp = reader.u32();
    packet.ssrc = reader.u32();
    reader.bytes(4 * std::size_t{first & 15U});  // contributing sources
    if (first & 0x10) {
        constexpr std::uint16_t kOneByteHeaders = 0xbede;
        const bool isKnown = reader.u16() == kOneByteHeaders;
        const auto extensions = reader.bytes(4 * std::size_t{reader.u16()});
        if (isKnown) packet.extensions = extensions;
    }
    const std::size_t padding = first & 0x20 && reader.ok() ? bytes.back() : 0;
    if (!reader.ok() || padding > reader.left()) return std::nullopt;
    packet.payload = reader.bytes(reader.left() - padding);
    return packet;
}

std::optional<std::uint16_t> RtpPacket::transportNumber(int extension) const {
    resip::ByteReader reader(extensions);
    while (reader.left() > 0) {
        const unsigned header = reader.u8();
        if (header == 0) continue;  // padding
        const auto value = reader.bytes((header & 15) + std::size_t{1});
        if (static_cast<int>(header >> 4) != extension || value.size() != 2) continue;
        return static_cast<std::uint16_t>(value[0] << 8 | value[1]);
    }
    return std::nullopt;
}

}  // namespace engine
}  // namespace webrtc
