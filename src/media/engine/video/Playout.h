#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace webrtc {
inline namespace engine {

/// Shows motion as evenly as it was filmed, however unevenly its pictures come: all wait as long as
/// 95 % of the last ones needed, so that few come too late for their turn.
class Playout {
public:
    static constexpr int kMostMs = 500;

    /// When to show the picture of this RTP time, which could be shown from `readyMs` on.
    /// `leastMs`: behind the fastest of the last ones.
    std::int64_t dueMs(std::uint32_t timestamp, std::int64_t readyMs, int leastMs);

private:
    std::uint32_t mTimestamp = 0;
    std::int64_t mTicks = 0;  ///< as the timestamp, but it does not wrap

    // From when a picture was filmed, by the peer's clock, until it could be shown by ours.
    std::array<std::int64_t, 100> mNeeded{};
    std::size_t mCount = 0;
    std::int64_t mGranted = 0;
};

}  // namespace engine
}  // namespace webrtc
