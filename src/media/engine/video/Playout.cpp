/*
 * Gives each picture a time to be shown: its unwrapped RTP time plus one delay shared by all,
 * drawn from what the latest pictures needed.
 */
#include "Playout.h"

#include <algorithm>
#include <cstdlib>

namespace webrtc {
inline namespace engine {

std::int64_t Playout::dueMs(std::uint32_t timestamp, std::int64_t readyMs, int leastMs) {
    constexpr int kTicksPerMs = 90;
    constexpr int kOtherClock = 1000;  // the peer counts from somewhere else, or was silent
    constexpr int kCatchUp = 16;       // pictures; at once, it would be a jump

    // The signed difference carries on across the wrap: 0xFFFFFFF0 to 0x10 adds 32 ticks, and an
    // older timestamp subtracts.
    mTicks += static_cast<std::int32_t>(timestamp - mTimestamp);
    mTimestamp = timestamp;
    const std::int64_t filmedMs = mTicks / kTicksPerMs;
    const std::int64_t needed = readyMs - filmedMs;
    const bool isNew =
        mCount == 0 || std::abs(needed - mNeeded[(mCount - 1) % mNeeded.size()]) > kOtherClock;
    if (isNew) mCount = 0;
    mNeeded[mCount++ % mNeeded.size()] = needed;

    auto sorted = mNeeded;
    const auto count = static_cast<std::ptrdiff_t>(std::min(mCount, sorted.size()));
    std::sort(sorted.begin(), sorted.begin() + count);
    // Of 100 entries this is index 94, so the five slowest count for nothing.
    const std::int64_t most = sorted[static_cast<std::size_t>((count - 1) * 95 / 100)];
    const std::int64_t wanted =
        std::clamp(most, sorted[0] + std::min(leastMs, kMostMs), sorted[0] + kMostMs);
    const std::int64_t tooMuch = mGranted - wanted;
    // More delay is granted at once, less by a sixteenth, rounded up: 20 ms too much takes off 2.
    mGranted = isNew || tooMuch < 0 ? wanted : mGranted - (tooMuch + kCatchUp - 1) / kCatchUp;
    mGranted = std::min(mGranted, sorted[0] + kMostMs);  // the peer's clock may leap
    return filmedMs + mGranted;
}

}  // namespace engine
}  // namespace webrtc
