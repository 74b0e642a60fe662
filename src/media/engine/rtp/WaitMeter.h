#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <utility>

namespace webrtc {
inline namespace engine {

/// How long packets wait on a way: what it takes beyond its shortest time of the last half minute.
/// Belongs to one thread.
class WaitMeter {
public:
    std::int64_t add(std::int64_t tripMs, std::int64_t nowMs) {
        constexpr int kHalfMinuteMs = 30'000;
        if (nowMs - mBeganMs > kHalfMinuteMs) {
            mBeganMs = nowMs;
            mShortestBeforeMs = std::exchange(mShortestMs, std::nullopt);
        }
        mShortestMs = std::min(mShortestMs.value_or(tripMs), tripMs);
        return waitMs(tripMs);
    }
    std::int64_t waitMs(std::int64_t tripMs) const {
        const std::int64_t shortest = mShortestMs.value_or(tripMs);
        return std::max<std::int64_t>(
            tripMs - std::min(shortest, mShortestBeforeMs.value_or(shortest)), 0);
    }

private:
    std::int64_t mBeganMs = 0;
    std::optional<std::int64_t> mShortestMs, mShortestBeforeMs;
};

}  // namespace engine
}  // namespace webrtc
