#pragma once

#include <algorithm>
#include <cstdint>

namespace webrtc {
inline namespace engine {

/// Whether pictures leave in half their size: those that are too large for their rate leave seldom,
/// and are the larger for it. They grow again with the rate, or later. Belongs to one thread.
class SizeChoice {
public:
    /// How many pictures came and left in the last second, at which rate out of `most`.
    bool isHalved(unsigned came, unsigned left, int rate, int most, std::int64_t nowMs) {
        constexpr int kUntilSeenMs = 2000, kLongEnough = 8;
        if (mChangedMs == 0) mChangedMs = nowMs;
        const std::int64_t sinceMs = nowMs - mChangedMs;
        if (sinceMs < kUntilSeenMs) return mIsHalved;
        // What was too little in a bad moment may do in a better one.
        const bool isEnough = rate >= std::min(mTooLittle * 3 / 2, most / 10 * 9) ||
                              sinceMs > kLongEnough * mPatienceMs;
        const bool isHopeless = rate < most / 16;  // a large key frame alone takes seconds
        if (mIsHalved ? isEnough && !isHopeless && sinceMs > mPatienceMs : 2 * left < came) {
            mIsHalved = !mIsHalved;
            mChangedMs = nowMs;
            if (mIsHalved) mTooLittle = rate;
            if (mIsHalved) mPatienceMs *= 2;
        }
        return mIsHalved;
    }

    /// An encoder has made its first picture. On a busy machine it takes seconds to open one for
    /// large pictures, and those that came meanwhile say nothing about the line.
    void opened(std::int64_t nowMs) { mChangedMs = nowMs; }

private:
    bool mIsHalved = false;
    int mTooLittle = 0;
    std::int64_t mChangedMs = 0, mPatienceMs = 2500;
};

}  // namespace engine
}  // namespace webrtc
