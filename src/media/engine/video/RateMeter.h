#pragma once

#include <atomic>
#include <cstdint>

namespace webrtc {
inline namespace engine {

/// How much there was in the last full second. One thread adds at a time, any thread reads.
class RateMeter {
public:
    void add(unsigned amount, std::int64_t nowMs) {
        roll(nowMs);
        mSum += amount;
    }
    unsigned perSecond(std::int64_t nowMs) const {
        const std::int64_t age = nowMs - mBeginMs;
        return age < 1000 ? mLast.load() : age < 2000 ? mSum.load() : 0;
    }

private:
    void roll(std::int64_t nowMs) {
        const std::int64_t age = nowMs - mBeginMs;
        if (age < 1000) return;
        mLast = age < 2000 ? mSum.load() : 0;
        mSum = 0;
        mBeginMs = age < 2000 ? mBeginMs + 1000 : nowMs;
    }

    std::atomic<std::int64_t> mBeginMs{0};
    std::atomic<unsigned> mSum{0}, mLast{0};
};

}  // namespace engine
}  // namespace webrtc
