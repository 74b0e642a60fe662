#pragma once

#include <cstdint>

namespace webrtc {
inline namespace engine {

/// What a channel has sent and received.
struct CallStatistics {
    std::uint16_t fractionLost =
        0;  ///< of what we receive, in 1/256: the figure of our latest report
    std::uint32_t cumulativeLost = 0;
    std::uint32_t extendedMax = 0;
    std::uint32_t jitterSamples = 0;  ///< in units of the codec's clock rate
    std::int64_t rttMs = 0;           ///< 0 until known
    std::uint32_t bytesSent = 0;      ///< payload without headers, here and below
    std::uint32_t packetsSent = 0;
    std::uint32_t bytesReceived = 0;
    std::uint32_t packetsReceived = 0;
};

/// What a peer reports about a stream of ours.
struct ReportBlock {
    std::uint32_t sender_SSRC = 0;
    std::uint32_t source_SSRC = 0;
    std::uint16_t fractionLost = 0;
    std::uint32_t cumulativeLost = 0;
    std::uint32_t extendedMax = 0;
    std::uint32_t jitterSamples = 0;
    std::int64_t rttMs = 0;
    std::int64_t returnWaitMs = 0;   ///< of it, in a queue on the way back
    std::int64_t sinceReportMs = 0;  ///< how long ago our latest report left that came; 0: none did
};

/// The VoIP metrics of RFC 3611 4.7, in the order and widths of the wire.
struct RTCPVoIPMetric {
    std::uint8_t lossRate = 0;
    std::uint8_t discardRate = 0;
    std::uint8_t burstDensity = 0;
    std::uint8_t gapDensity = 0;
    std::uint16_t burstDuration = 0;
    std::uint16_t gapDuration = 0;
    std::uint16_t roundTripDelay = 0;
    std::uint16_t endSystemDelay = 0;
    std::uint8_t signalLevel = 0;
    std::uint8_t noiseLevel = 0;
    std::uint8_t RERL = 0;
    std::uint8_t Gmin = 0;
    std::uint8_t Rfactor = 0;
    std::uint8_t extRfactor = 0;
    std::uint8_t MOSLQ = 0;
    std::uint8_t MOSCQ = 0;
    std::uint8_t RXconfig = 0;
    std::uint16_t JBnominal = 0;
    std::uint16_t JBmax = 0;
    std::uint16_t JBabsMax = 0;
};

/// The statistics summary of RFC 3611 4.6. Hop figures are 0: the engine sees no IP header.
struct StatisticsSummary {
    std::uint16_t begin_seq = 0;
    std::uint16_t end_seq = 0;
    std::uint32_t lost_packets = 0;
    std::uint32_t dup_packets = 0;
    std::uint32_t min_jitter = 0;
    std::uint32_t max_jitter = 0;
    std::uint32_t mean_jitter = 0;
    std::uint32_t dev_jitter = 0;
    std::uint16_t min_ttl_or_hl = 0;
    std::uint16_t max_ttl_or_hl = 0;
    std::uint16_t mean_ttl_or_hl = 0;
    std::uint16_t dev_ttl_or_hl = 0;
};

}  // namespace engine
}  // namespace webrtc
