/*
 * Reads and writes sender and receiver reports, which differ only in the type and in the sender's
 * own figures between the SSRC and the blocks. Whether those figures are present selects the type
 * when writing.
 */
#include "Report.h"

#include <algorithm>

namespace webrtc {
inline namespace engine {

ReceptionReport ReceptionReport::read(resip::ByteReader& reader) {
    ReceptionReport block;
    block.source = reader.u32();
    block.fractionLost = reader.u8();
    // Carries the sign of 24 bits into 32: 0xffffff is moved up to 0xffffff00, and the shift back
    // gives -1.
    block.cumulativeLost = static_cast<std::int32_t>(reader.u24() << 8) >> 8;
    block.extendedMax = reader.u32();
    block.jitter = reader.u32();
    block.lastSenderReport = reader.u32();
    block.delaySinceSenderReport = reader.u32();
    return block;
}

void ReceptionReport::write(resip::ByteWriter& out) const {
    constexpr std::int32_t kLimit = 0x7fffff;
    out.u32(source);
    out.u8(fractionLost);
    // Keeps the count within 24 signed bits, -8388608 to 8388607, so that a large loss does not
    // turn into a negative one.
    out.u24(static_cast<std::uint32_t>(std::clamp(cumulativeLost, -kLimit - 1, kLimit)));
    out.u32(extendedMax);
    out.u32(jitter);
    out.u32(lastSenderReport);
    out.u32(delaySinceSenderReport);
}

std::optional<Report> Report::read(const RtcpPacket& packet) {
    resip::ByteReader reader(packet.body);
    Report report;
    report.ssrc = reader.u32();
    if (packet.type == kSender) {
        SenderInfo& sender = report.sender.emplace();
        sender.ntp = reader.u64();
        sender.rtpTimestamp = reader.u32();
        sender.packets = reader.u32();
        sender.octets = reader.u32();
    }
    // The header's count is only a claim; the check below refuses blocks that were not there.
    for (int i = 0; i < packet.count; ++i) report.blocks.push_back(ReceptionReport::read(reader));
    if (!reader.ok()) return std::nullopt;
    return report;
}

void Report::write(resip::ByteWriter& out) const {
    // The count has five bits, so there may be at most kMost blocks.
    const RtcpPacket::Writer packet(out, sender ? kSender : kReceiver, blocks.size());
    out.u32(ssrc);
    if (sender) {
        out.u64(sender->ntp);
        out.u32(sender->rtpTimestamp);
        out.u32(sender->packets);
        out.u32(sender->octets);
    }
    for (const auto& block : blocks) block.write(out);
}

}  // namespace engine
}  // namespace webrtc
