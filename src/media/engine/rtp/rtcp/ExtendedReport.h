#pragma once

#include <optional>

#include "../../CallStatistics.h"
#include "RtcpPacket.h"

namespace webrtc {
inline namespace engine {

/// A block of an extended report, and the stream that it describes.
template <class Block>
struct BlockAbout {
    std::uint32_t source = 0;
    Block block;
};

/// What RFC 3611 adds to the reports. Blocks of other kinds are passed over.
struct ExtendedReport {
    static constexpr std::uint8_t kType = 207;

    /// Lets a receiver that sends no media learn the round trip: the answer to its reference time.
    struct LastReceiverReport {
        std::uint32_t ssrc = 0;
        std::uint32_t lastReference = 0;  ///< the middle bits of its NTP time
        std::uint32_t delay = 0;          ///< in 1/65536 s
    };

    /// Null when a block reaches past the end.
    static std::optional<ExtendedReport> read(const RtcpPacket& packet);
    void write(resip::ByteWriter& out) const;

    bool isEmpty() const {
        return !referenceTime && lastReceiverReports.empty() && !summary && !voipMetric;
    }

    std::uint32_t ssrc = 0;
    std::optional<std::uint64_t> referenceTime;  ///< NTP
    std::vector<LastReceiverReport> lastReceiverReports;
    std::optional<BlockAbout<StatisticsSummary>> summary;
    std::optional<BlockAbout<RTCPVoIPMetric>> voipMetric;
};

}  // namespace engine
}  // namespace webrtc
