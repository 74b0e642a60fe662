#pragma once

#include <array>
#include <cstdint>

#include "../NetworkStatistics.h"

namespace webrtc {
inline namespace engine {

/// Sums up how a jitter buffer has fared over the last 10 s, block by block.
class JitterFigures {
public:
    struct Counts {
        unsigned packets = 0, lost = 0, discarded = 0;
        unsigned played = 0, concealed = 0, added = 0, removed = 0;  // samples of 48 kHz

        void operator+=(const Counts& other);
    };

    /// What happens now.
    Counts& now() { return mSeconds[mSecond]; }

    /// 10 ms are over.
    void next();
    void waited(int ms);

    /// Whether packets have been lost again and again in the last 10 s, as of the last second.
    bool isLossy() const { return mIsLossy; }

    /// The rates and waiting times.
    void fill(NetworkStatistics& statistics) const;

private:
    Counts sum() const;

    std::array<Counts, 10> mSeconds{};
    std::size_t mSecond = 0;
    bool mIsLossy = false;
    int mBlocks = 0;
    std::uint64_t mAddedSamples = 0;
    std::array<int, 100> mWaits{};
    std::size_t mWaitCount = 0;
};

}  // namespace engine
}  // namespace webrtc
