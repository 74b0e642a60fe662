/*
 * Splits a compound into views of its packets, and frames packets that are written. One malformed
 * packet rejects the whole compound. The views hold no bytes of their own, so the received buffer
 * must outlive them.
 */
#include "RtcpPacket.h"

namespace webrtc {
inline namespace engine {

std::optional<std::vector<RtcpPacket>> RtcpPacket::parse(std::span<const std::uint8_t> compound) {
    std::vector<RtcpPacket> packets;
    resip::ByteReader reader(compound);
    while (reader.left() != 0) {
        const unsigned first = reader.u8();
        RtcpPacket packet;
        packet.type = reader.u8();
        packet.count = first & 31;
        packet.body = reader.bytes(4 * std::size_t{reader.u16()});
        if (!reader.ok() || first >> 6 != 2) return std::nullopt;
        if (first & 0x20) {  // padding, in the last packet only
            if (packet.body.empty() || reader.left() != 0) return std::nullopt;
            // The last byte says how many bytes to drop, itself included: a 4 takes away the last
            // word.
            const std::size_t padding = packet.body.back();
            if (padding > packet.body.size()) return std::nullopt;
            packet.body = packet.body.first(packet.body.size() - padding);
        }
        packets.push_back(packet);
    }
    if (packets.empty()) return std::nullopt;
    return packets;
}

RtcpPacket::Writer::Writer(resip::ByteWriter& out, std::uint8_t type, std::size_t count)
    : mOut(out), mBegin(out.size()) {
    // Sets version 2. A count above 31 would spill into the padding bit.
    out.u8(static_cast<std::uint32_t>(0x80 | count));
    out.u8(type);
    out.u16(0);
}

RtcpPacket::Writer::~Writer() {
    while (mOut.ok() && (mOut.size() - mBegin) % 4 != 0) mOut.u8(0);
    // The length leaves out the header's own word: 32 bytes are written as 7.
    mOut.u16At(mBegin + 2, static_cast<std::uint32_t>((mOut.size() - mBegin) / 4 - 1));
}

}  // namespace engine
}  // namespace webrtc
