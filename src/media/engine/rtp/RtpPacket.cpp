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
        reader.u16();
        reader.bytes(4 * std::size_t{reader.u16()});
    }
    const std::size_t padding = first & 0x20 && reader.ok() ? bytes.back() : 0;
    if (!reader.ok() || padding > reader.left()) return std::nullopt;
    packet.payload = reader.bytes(reader.left() - padding);
    return packet;
}

}  // namespace engine
}  // namespace webrtc
