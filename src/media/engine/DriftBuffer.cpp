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
    const Block* const next = mWaiting.front();
    if (!next || (!mPlaying && mWaiting.size() < mReserve)) {
        dieAway();
        return mBlock;
    }
    Block block = *next;
    mWaiting.pop();
    if (!mPlaying) {
        fade(Block{}, block);
    } else if (isOneTooMany(stillDue)) {
        const Block skipped = block;
        block = *mWaiting.front();
        mWaiting.pop();
        fade(skipped, block);
    }
    mPlaying = true;
    mBlock = block;
    return mBlock;
}

/// Ends the last block where it was: backwards, it goes on without a step.
void DriftBuffer::dieAway() {
    constexpr std::size_t kLargestReserve = 10;
    Block echo{};
    if (mPlaying) {
        std::reverse_copy(mBlock.begin(), mBlock.end(), echo.begin());
        mReserve = std::min(mReserve + 1, kLargestReserve);
    }
    mBlock.fill(0);
    fade(echo, mBlock);
    mPlaying = false;
    mTakes = 0;
}

/// A reader that was late finds many blocks and catches up by itself. Too many are those that have
/// waited all the time.
bool DriftBuffer::isOneTooMany(std::size_t stillDue) {
    constexpr int kWhile = 100;
    const std::size_t waiting = mWaiting.size() - std::min(mWaiting.size(), stillDue);
    mLeast = mTakes == 0 ? waiting : std::min(mLeast, waiting);
    if (++mTakes < kWhile) return false;
    mTakes = 0;
    return mLeast > mReserve;
}

}  // namespace engine
}  // namespace webrtc
