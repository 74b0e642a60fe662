#pragma once

#include <optional>

#include "../CallStatistics.h"
#include "RtpPacket.h"
#include "rtcp/Report.h"

namespace webrtc {
inline namespace engine {

/// How the packets of one source arrive (RFC 3550 A.3, A.8). A packet that comes twice counts once.
class ReceiveStatistics {
public:
    explicit ReceiveStatistics(std::uint32_t ssrc) : mSsrc(ssrc) {}

    /// `timestampRate` 0: the packet's time says nothing.
    void add(const RtpPacket& packet, int timestampRate, std::int64_t nowMs);

    /// The next report block. Its loss is that since the one before.
    ReceptionReport takeReport();

    /// Of the packets since the summary before; null when none came.
    std::optional<StatisticsSummary> takeSummary();

    std::uint32_t ssrc() const { return mSsrc; }
    std::uint32_t lost() const;
    std::uint8_t fractionLost() const { return mFractionLost; }  ///< as last reported
    std::uint32_t extendedMax() const { return mHighest - kNoWrap; }
    double jitterMs() const { return mRate == 0 ? 0 : 1000 * mJitter / mRate; }

private:
    /// Numbers count up from here, so that one that comes late has room below the first.
    static constexpr std::uint32_t kNoWrap = 0x1'0000;

    struct Interval {  // of a summary
        std::uint32_t first = 0, received = 0, duplicates = 0, differences = 0;
        double least = 0, most = 0, sum = 0, squares = 0;
    };

    /// False when the number has been here.
    bool count(std::uint16_t number);
    void measureJitter(const RtpPacket& packet, int timestampRate, std::int64_t nowMs);

    const std::uint32_t mSsrc;
    bool mHasBegun = false;
    std::uint32_t mFirst = kNoWrap, mHighest = kNoWrap;  // wraps in the upper half
    std::uint64_t mSeen = 0;                             // bit n: the packet n below the highest
    std::uint32_t mReceived = 0;

    int mRate = 0;
    double mJitter = 0;
    std::int64_t mArrivalMs = 0;
    std::uint32_t mTimestamp = 0;

    std::uint32_t mReportedExpected = 0, mReportedReceived = 0;
    std::uint8_t mFractionLost = 0;
    Interval mInterval;
};

}  // namespace engine
}  // namespace webrtc
