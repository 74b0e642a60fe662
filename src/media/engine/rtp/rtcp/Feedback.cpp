/*
 * Turns feedback packets into Feedback values and back. Both directions search one table that
 * pairs a kind with its packet type and format number, so a kind missing there is neither read nor
 * written. Reading takes the two stream numbers first, then what the kind adds; writing mirrors
 * that order inside a header object that fills in the length when it is destroyed.
 */
#include "Feedback.h"

#include <limits>

namespace webrtc {
inline namespace engine {
namespace {

using Kind = Feedback::Kind;

struct Format {
    Kind kind;
    std::uint8_t type, format;
};
constexpr Format kFormats[] = {
    {Kind::MissingPackets, Feedback::kTransport, 1},   {Kind::RateLimit, Feedback::kTransport, 3},
    {Kind::RateConfirmation, Feedback::kTransport, 4}, {Kind::PictureLoss, Feedback::kPayload, 1},
    {Kind::KeyFrameCommand, Feedback::kPayload, 4},    {Kind::Arrivals, Feedback::kTransport, 15},
};

/// RFC 4585 6.2.1: a number, and which of the 16 behind it are missing, too.
void readMissing(resip::ByteReader& reader, std::vector<std::uint16_t>& packets) {
    while (reader.left() >= 4) {
        const std::uint16_t first = reader.u16();
        const std::uint16_t following = reader.u16();
        packets.push_back(first);
        for (int i = 0; i < 16; ++i) {
            // The cast lets numbers wrap: behind 65535, bit 0 stands for 0.
            if (following >> i & 1) packets.push_back(static_cast<std::uint16_t>(first + i + 1));
        }
    }
}

// Packs numbers greedily, so they should come in sending order. For 65535, 0, 2 the steps are 1
// and 3, which gives one entry with first 65535 and following 5. A repeated number, or one more
// than 16 ahead, begins a new entry.
void writeMissing(resip::ByteWriter& out, const std::vector<std::uint16_t>& packets) {
    for (std::size_t i = 0; i < packets.size();) {
        const std::uint16_t first = packets[i++];
        std::uint32_t following = 0;
        for (; i < packets.size(); ++i) {
            const auto step = static_cast<std::uint16_t>(packets[i] - first);
            if (step == 0 || step > 16) break;
            following |= 1U << (step - 1);
        }
        out.u16(first);
        out.u16(following);
    }
}

// RFC 5104 4.2.1.1: 6 bits of exponent, 17 of mantissa, 9 for what headers take.
int readRate(std::uint32_t word) {
    const std::uint64_t mantissa = word >> 9 & 0x1ffff;
    const std::uint32_t exponent = word >> 26;
    constexpr std::uint64_t most = std::numeric_limits<int>::max();
    // The exponent can be as much as 63, too far to shift even in 64 bits, so large ones give the
    // limit without shifting.
    return static_cast<int>(exponent > 30 ? most : std::min(mantissa << exponent, most));
}

std::uint32_t writeRate(int bitsPerSecond) {
    auto mantissa = static_cast<std::uint32_t>(bitsPerSecond);
    std::uint32_t exponent = 0;
    // Each halving drops the lowest bit, so a rate is rounded down, never up. 1000000 becomes
    // 125000 with exponent 3.
    for (; mantissa > 0x1ffff; ++exponent) mantissa >>= 1;
    constexpr std::uint32_t headers = 40;
    return exponent << 26 | mantissa << 9 | headers;
}

}  // namespace

std::optional<Feedback> Feedback::read(const RtcpPacket& packet) {
    for (const auto& known : kFormats) {
        if (known.type != packet.type || known.format != packet.count) continue;
        if (known.kind == Kind::Arrivals) break;  // nobody has our numbers
        resip::ByteReader reader(packet.body);
        Feedback feedback;
        feedback.kind = known.kind;
        feedback.sender = reader.u32();
        feedback.source = reader.u32();
        if (known.kind == Kind::MissingPackets) {
            readMissing(reader, feedback.packets);
        } else if (known.kind != Kind::PictureLoss && reader.left() > 0) {
            feedback.source = reader.u32();  // the first entry; the header's is 0
            const std::uint32_t word = reader.u32();
            // The word is taken apart both ways; the kind decides whether the command or the rate
            // has a meaning.
            feedback.command = static_cast<std::uint8_t>(word >> 24);
            feedback.bitsPerSecond = readRate(word);
        }
        // The reads above are not checked singly, so a packet cut short is turned down here.
        if (!reader.ok()) return std::nullopt;
        return feedback;
    }
    return std::nullopt;
}

void Feedback::write(resip::ByteWriter& out) const {
    for (const auto& known : kFormats) {
        if (known.kind != kind) continue;
        // Must live until everything is written, as its destructor measures the packet.
        const RtcpPacket::Writer header(out, known.type, known.format);
        const bool hasEntry = kind == Kind::RateLimit || kind == Kind::RateConfirmation ||
                              kind == Kind::KeyFrameCommand;
        out.u32(sender);
        out.u32(hasEntry ? 0 : source);
        if (kind == Kind::MissingPackets) writeMissing(out, packets);
        if (kind == Kind::Arrivals) out.bytes(arrivals);
        if (!hasEntry) return;
        out.u32(source);
        out.u32(kind == Kind::KeyFrameCommand ? std::uint32_t{command} << 24
                                              : writeRate(bitsPerSecond));
        return;
    }
}

}  // namespace engine
}  // namespace webrtc
