#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "RtcpPacket.h"

namespace webrtc {
inline namespace engine {

/// What a receiver says about one source: the report block of RFC 3550 6.4.1.
struct ReceptionReport {
    static constexpr std::size_t kMost = 31;

    static ReceptionReport read(resip::ByteReader& reader);
    void write(resip::ByteWriter& out) const;

    std::uint32_t source = 0;
    std::uint8_t fractionLost = 0;    ///< in 1/256
    std::int32_t cumulativeLost = 0;  ///< 24 bits; below 0 where others count doubles as received
    std::uint32_t extendedMax = 0;
    std::uint32_t jitter = 0;
    std::uint32_t lastSenderReport = 0;        ///< the middle bits of its NTP time
    std::uint32_t delaySinceSenderReport = 0;  ///< in 1/65536 s
};

/// What the sender of a report has sent itself.
struct SenderInfo {
    std::uint64_t ntp = 0;
    std::uint32_t rtpTimestamp = 0;  ///< the same moment
    std::uint32_t packets = 0;
    std::uint32_t octets = 0;
};

/// A sender report, or a receiver report when there is no sender information.
struct Report {
    static constexpr std::uint8_t kSender = 200, kReceiver = 201;

    /// Null when it is too short for what it announces.
    static std::optional<Report> read(const RtcpPacket& packet);
    void write(resip::ByteWriter& out) const;

    std::uint32_t ssrc = 0;
    std::optional<SenderInfo> sender;
    std::vector<ReceptionReport> blocks;
};

}  // namespace engine
}  // namespace webrtc
