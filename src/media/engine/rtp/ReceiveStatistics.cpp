/*
 * Turns the arrivals of one source into loss, duplicate and jitter figures for the peer. A packet
 * is first placed by its sequence number; if it is new, it goes on to the jitter estimate. Report
 * blocks and summaries keep separate marks of where their last one ended, so taking one does not
 * shorten the other's interval.
 */
#include "ReceiveStatistics.h"

#include <algorithm>
#include <cmath>

namespace webrtc {
inline namespace engine {

bool ReceiveStatistics::count(std::uint16_t number) {
    constexpr int kWindow = 64;
    if (!mHasBegun) {
        mHasBegun = true;
        mFirst = mHighest = mInterval.first = kNoWrap | number;
        mSeen = 1;
        return true;
    }
    // The signed 16-bit difference takes the shorter way round: with 65535 the highest, number 2
    // is 3 ahead, and mHighest goes from 0x1FFFF to 0x20002.
    const int distance = static_cast<std::int16_t>(number - static_cast<std::uint16_t>(mHighest));
    if (distance > 0) {
        mHighest += static_cast<std::uint32_t>(distance);
        // Bit 0 is the new highest. A jump of 64 or more leaves no old bit in the window, and a
        // shift that wide would be undefined.
        mSeen = distance < kWindow ? mSeen << distance | 1 : 1;
        return true;
    }
    // A late packet may precede the first one; the stream then begins there, and the expected
    // count grows with it.
    mFirst = std::min(mFirst, mHighest - static_cast<std::uint32_t>(-distance));
    if (-distance >= kWindow) return true;
    const std::uint64_t bit = std::uint64_t{1} << -distance;
    const bool isNew = !(mSeen & bit);
    mSeen |= bit;
    return isNew;
}

void ReceiveStatistics::add(const RtpPacket& packet, int timestampRate, std::int64_t nowMs) {
    if (!count(packet.sequenceNumber)) {
        ++mInterval.duplicates;
        return;
    }
    ++mReceived;
    ++mInterval.received;
    if (timestampRate != 0) measureJitter(packet, timestampRate, nowMs);
}

void ReceiveStatistics::measureJitter(const RtpPacket& packet, int timestampRate,
                                      std::int64_t nowMs) {
    // Packets of one timestamp say nothing: an event, a picture.
    const bool isComparable = mRate == timestampRate && packet.timestamp != mTimestamp;
    // In timestamp ticks: at 8000, 25 ms are 200. If the timestamp moved by 160, the difference is
    // 40, and a jitter of 0 becomes 2.5.
    const double elapsed = static_cast<double>(nowMs - mArrivalMs) * timestampRate / 1000;
    const double difference =
        std::abs(elapsed - static_cast<std::int32_t>(packet.timestamp - mTimestamp));
    // A second and more is no jitter: the peer's clock stood still, as on hold, or has jumped.
    if (isComparable && difference < timestampRate) {
        mJitter += (difference - mJitter) / 16;
        mInterval.least =
            mInterval.differences == 0 ? difference : std::min(mInterval.least, difference);
        mInterval.most = std::max(mInterval.most, difference);
        mInterval.sum += difference;
        mInterval.squares += difference * difference;
        ++mInterval.differences;
    }
    if (mRate != timestampRate) mJitter = 0;
    // After a jump the base moves too, so that the next packet is compared with the new time.
    if (isComparable || mRate != timestampRate) {
        mRate = timestampRate;
        mTimestamp = packet.timestamp;
        mArrivalMs = nowMs;
    }
}

std::uint32_t ReceiveStatistics::lost() const {
    const std::uint32_t expected = mHasBegun ? mHighest - mFirst + 1 : 0;
    return expected > mReceived ? expected - mReceived : 0;
}

ReceptionReport ReceiveStatistics::takeReport() {
    const std::uint32_t expected = mHighest - mFirst + 1 - mReportedExpected;
    const std::uint32_t received = mReceived - mReportedReceived;
    mReportedExpected += expected;
    mReportedReceived += received;
    const std::uint64_t lost256 = expected > received ? (expected - received) * 256ULL : 0;
    // 100 expected and 95 received give 5 * 256 / 100 = 12. All lost would be 256, one too many
    // for the byte. With nothing expected, lost256 is 0 and there is no division.
    mFractionLost =
        static_cast<std::uint8_t>(lost256 == 0 ? 0 : std::min(lost256 / expected, 255UL));

    ReceptionReport report;
    report.source = mSsrc;
    report.fractionLost = mFractionLost;
    report.cumulativeLost = static_cast<std::int32_t>(std::min(lost(), 0x7fffffU));
    report.extendedMax = extendedMax();
    report.jitter = static_cast<std::uint32_t>(mJitter);
    return report;
}

std::optional<StatisticsSummary> ReceiveStatistics::takeSummary() {
    const Interval interval = std::exchange(mInterval, {.first = mHighest + 1});
    if (interval.received + interval.duplicates == 0) return std::nullopt;
    const std::uint32_t expected = mHighest + 1 - interval.first;
    StatisticsSummary summary;
    summary.begin_seq = static_cast<std::uint16_t>(interval.first);
    summary.end_seq = static_cast<std::uint16_t>(mHighest + 1);  // RFC 3611 4.6: one more
    // Late packets from before the interval count as received but not as expected, hence the
    // check.
    summary.lost_packets = expected > interval.received ? expected - interval.received : 0;
    summary.dup_packets = interval.duplicates;
    if (interval.differences == 0) return summary;
    const double mean = interval.sum / interval.differences;
    // Rounding can push this slightly below zero, which the square root must not see.
    const double variance = interval.squares / interval.differences - mean * mean;
    summary.min_jitter = static_cast<std::uint32_t>(interval.least);
    summary.max_jitter = static_cast<std::uint32_t>(interval.most);
    summary.mean_jitter = static_cast<std::uint32_t>(mean);
    summary.dev_jitter = static_cast<std::uint32_t>(std::sqrt(std::max(variance, 0.0)));
    return summary;
}

}  // namespace engine
}  // namespace webrtc
