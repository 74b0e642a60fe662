/*
 * Reads and writes RTCP extended reports: an SSRC, then typed blocks with their length in 32-bit
 * words. read() gives each block a reader of its own, so unknown types and surplus bytes are
 * passed over, while a block too short for its type fails the whole report. write() puts out the
 * blocks that are present, in the order of their types. Both directions share forEachField(), so
 * the VoIP layout is kept in one place.
 */
#include "ExtendedReport.h"

namespace webrtc {
inline namespace engine {
namespace {

enum BlockType : std::uint8_t {
    kReferenceTime = 4,
    kLastReceiverReports = 5,
    kStatisticsSummary = 6,
    kVoipMetrics = 7,
};

// The statistics summary tells by bits which of its figures count.
constexpr std::uint8_t kLoss = 0x80, kDuplicates = 0x40, kJitter = 0x20;

StatisticsSummary readSummary(resip::ByteReader& in, std::uint8_t flags) {
    StatisticsSummary summary;
    summary.begin_seq = in.u16();
    summary.end_seq = in.u16();
    summary.lost_packets = in.u32();
    summary.dup_packets = in.u32();
    summary.min_jitter = in.u32();
    summary.max_jitter = in.u32();
    summary.mean_jitter = in.u32();
    summary.dev_jitter = in.u32();
    summary.min_ttl_or_hl = in.u8();
    summary.max_ttl_or_hl = in.u8();
    summary.mean_ttl_or_hl = in.u8();
    summary.dev_ttl_or_hl = in.u8();
    // The figures have fixed places and are read in any case; those whose flag is missing are
    // cleared only afterwards, so that the reader stays in step.
    if (!(flags & kLoss)) summary.lost_packets = 0;
    if (!(flags & kDuplicates)) summary.dup_packets = 0;
    if (!(flags & kJitter)) {
        summary.min_jitter = summary.max_jitter = summary.mean_jitter = summary.dev_jitter = 0;
    }
    return summary;
}

void write(resip::ByteWriter& out, const StatisticsSummary& summary) {
    out.u16(summary.begin_seq);
    out.u16(summary.end_seq);
    out.u32(summary.lost_packets);
    out.u32(summary.dup_packets);
    out.u32(summary.min_jitter);
    out.u32(summary.max_jitter);
    out.u32(summary.mean_jitter);
    out.u32(summary.dev_jitter);
    // These four bytes must still be written, because the length announced for the block includes
    // them.
    out.u32(0);  // hops, which the engine does not see
}

/// Every field in the order of the wire, with its width and, between them, the reserved byte.
template <class Metric, class Byte, class Word>
void forEachField(Metric& metric, Byte byte, Word word) {
    // Reading passes callbacks that take references and fill the fields, writing passes ones that
    // take values. The fields come to 28 bytes, and a change here must also change the length in
    // write().
    byte(metric.lossRate);
    byte(metric.discardRate);
    byte(metric.burstDensity);
    byte(metric.gapDensity);
    word(metric.burstDuration);
    word(metric.gapDuration);
    word(metric.roundTripDelay);
    word(metric.endSystemDelay);
    byte(metric.signalLevel);
    byte(metric.noiseLevel);
    byte(metric.RERL);
    byte(metric.Gmin);
    byte(metric.Rfactor);
    byte(metric.extRfactor);
    byte(metric.MOSLQ);
    byte(metric.MOSCQ);
    byte(metric.RXconfig);
    // A variable, because the reading callback needs something to store into.
    std::uint8_t reserved = 0;
    byte(reserved);
    word(metric.JBnominal);
    word(metric.JBmax);
    word(metric.JBabsMax);
}

// `words` does not count the header itself, which is one word.
void writeHeader(resip::ByteWriter& out, BlockType type, std::uint8_t flags, std::size_t words) {
    out.u8(type);
    out.u8(flags);
    out.u16(static_cast<std::uint32_t>(words));
}

}  // namespace

std::optional<ExtendedReport> ExtendedReport::read(const RtcpPacket& packet) {
    resip::ByteReader reader(packet.body);
    ExtendedReport report;
    report.ssrc = reader.u32();
    while (reader.ok() && reader.left() != 0) {
        const std::uint8_t type = reader.u8();
        const std::uint8_t flags = reader.u8();
        // Taking the block out here moves the outer reader to the next one, however much of this
        // one gets used.
        resip::ByteReader block(reader.bytes(4 * std::size_t{reader.u16()}));
        switch (type) {
            case kReferenceTime:
                report.referenceTime = block.u64();
                break;
            case kLastReceiverReports:
                while (block.left() >= 12) {
                    // Braces guarantee evaluation from left to right, so the three words land in
                    // their fields in the order of the wire.
                    report.lastReceiverReports.push_back({block.u32(), block.u32(), block.u32()});
                }
                break;
            case kStatisticsSummary:
                // A second block of this type replaces the first, whereas receiver reports from
                // several blocks add up.
                report.summary.emplace();
                report.summary->source = block.u32();
                report.summary->block = readSummary(block, flags);
                break;
            case kVoipMetrics:
                report.voipMetric.emplace();
                report.voipMetric->source = block.u32();
                forEachField(
                    report.voipMetric->block, [&](std::uint8_t& field) { field = block.u8(); },
                    [&](std::uint16_t& field) { field = block.u16(); });
                break;
            default:
                break;
        }
        if (!block.ok()) return std::nullopt;
    }
    if (!reader.ok()) return std::nullopt;
    return report;
}

void ExtendedReport::write(resip::ByteWriter& out) const {
    const RtcpPacket::Writer packet(out, kType, 0);
    out.u32(ssrc);
    if (referenceTime) {
        writeHeader(out, kReferenceTime, 0, 2);
        out.u64(*referenceTime);
    }
    if (!lastReceiverReports.empty()) {
        // Three words for each report: two reports announce 6.
        writeHeader(out, kLastReceiverReports, 0, 3 * lastReceiverReports.size());
        for (const auto& report : lastReceiverReports) {
            out.u32(report.ssrc);
            out.u32(report.lastReference);
            out.u32(report.delay);
        }
    }
    if (summary) {
        // Nine words: the source, both sequence numbers in one, six figures, and the hops.
        writeHeader(out, kStatisticsSummary, kLoss | kDuplicates | kJitter, 9);
        out.u32(summary->source);
        // Qualified, because the member write() hides the function of the same name above.
        engine::write(out, summary->block);
    }
    if (voipMetric) {
        // Eight words: the source and the 28 bytes of fields.
        writeHeader(out, kVoipMetrics, 0, 8);
        out.u32(voipMetric->source);
        forEachField(
            voipMetric->block, [&](std::uint8_t field) { out.u8(field); },
            [&](std::uint16_t field) { out.u16(field); });
    }
}

}  // namespace engine
}  // namespace webrtc
