#pragma once

#include <algorithm>
#include <array>
#include <atomic>

#include "Block.h"

namespace webrtc {
inline namespace engine {

/// The highest sample of the last 100 ms. One thread measures, any thread asks.
class LevelMeter {
public:
    void measure(BlockView block) {
        mPeaks[mNext].store(peak(block), std::memory_order_relaxed);
        mNext = (mNext + 1) % mPeaks.size();
    }
    /// Something else that sounded at the same time as the latest block.
    void measureAlso(BlockView block) {
        auto& latest = mPeaks[(mNext + mPeaks.size() - 1) % mPeaks.size()];
        latest.store(std::max(latest.load(std::memory_order_relaxed), peak(block)),
                     std::memory_order_relaxed);
    }
    unsigned level() const {
        int highest = 0;
        for (const auto& value : mPeaks) {
            highest = std::max(highest, value.load(std::memory_order_relaxed));
        }
        return static_cast<unsigned>(highest);
    }
    void clear() {
        for (auto& value : mPeaks) value.store(0, std::memory_order_relaxed);
    }

private:
    std::array<std::atomic<int>, 10> mPeaks{};
    std::size_t mNext = 0;
};

}  // namespace engine
}  // namespace webrtc
