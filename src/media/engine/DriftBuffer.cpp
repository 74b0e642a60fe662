#include "DriftBuffer.h"

namespace webrtc {
inline namespace engine {
namespace {

/// Makes `to` begin as `from`.
void fade(const Block& from, Block& to) {
    constexpr int kWhole = kBlockSize;
    for (int i = 0; i < kWhole; ++i) {
        const auto at = static_cast<std::size_t>(i);
        to[at] = static_cast<std::int16_t>((from[at] * (kWhole - i) + to[at] * i) / kWhole);
    }
}

}  // namespace

const Block& DriftBuffer::take(std::size_t stillDue) {
    constexpr std::size_t kAtFirst = 2;  // so that the writer may be late
    constexpr std::size_t kMost = 4;
    if (!mPlaying && mWaiting.size() < kAtFirst) {
        mBlock.fill(0);
        return mBlock;
    }
    if (const Block* next = mWaiting.front()) {
        Block block = *next;
        if (!mPlaying) {
            fade(Block{}, block);
        } else if (mWaiting.size() > kMost + stillDue) {
            const Block skipped = block;
            mWaiting.pop();
            block = *mWaiting.front();
            fade(skipped, block);
        }
        mWaiting.pop();
        mPlaying = true;
        mBlock = block;
        return mBlock;
    }
    // Dies away from where it was: backwards, the old block goes on without a step.
    Block echo;
    std::reverse_copy(mBlock.begin(), mBlock.end(), echo.begin());
    mBlock.fill(0);
    fade(echo, mBlock);
    mPlaying = false;
    return mBlock;
}

}  // namespace engine
}  // namespace webrtc
