#include "RtpPacket.h"

namespace webrtc {
inline namespace engine {

std::optional<RtpPacket> RtpPacket::parse(std::span<const std::uint8_t> bytes) {
    constexpr std::size_t kFixedHeader = 12;
    if (bytes.size() < kFixedHeader || bytes[0] >> 6 != 2) return std::nullopt;
    const auto word = [&](std::size_t at) {
        return std::uint32_t{bytes[at]} << 24 | std::uint32_t{bytes[at + 1]} << 16 |
               std::uint32_t{bytes[at + 2]} << 8 | bytes[at + 3];
    };
    std::size_t header = kFixedHeader + 4 * std::size_t{bytes[0] & 15U};
    if (bytes[0] & 0x10) {
        if (header + 4 > bytes.size()) return std::nullopt;
        header += 4 + 4 * std::size_t{word(header) & 0xffff};
    }
    const std::size_t padding = bytes[0] & 0x20 ? bytes.back() : 0;
    if (header + padding > bytes.size()) return std::nullopt;

    RtpPacket packet;
    packet.marker = bytes[1] & 0x80;
    packet.payloadType = bytes[1] & 0x7f;
    packet.sequenceNumber = static_cast<std::uint16_t>(word(0));
    packet.timestamp = word(4);
    packet.ssrc = word(8);
    packet.payload = bytes.subspan(header, bytes.size() - header - padding);
    return packet;
}

}  // namespace engine
}  // namespace webrtc
