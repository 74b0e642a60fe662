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

const Block& DriftBuffer::take(std::size_t behind) {
    const Block* const next = mWaiting.front();
    if (!next || (!mPlaying && mWaiting.size() < std::max(mReserve, behind))) {
        dieAway();
        return mBlock;
    }
    const int tooMany = mPlaying ? excess(behind) : 0;
    if (tooMany < 0) {  // the last one again, from where the next begins
        fade(*next, mBlock);
        return mBlock;
    }
    Block block = *next;
    mWaiting.pop();
    if (!mPlaying) {
        fade(Block{}, block);
    } else if (tooMany > 0) {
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

/// 1 when there is one too many, -1 when there is one too few: when it was so all the time. What is
/// late or early for a moment comes right by itself.
int DriftBuffer::excess(std::size_t behind) {
    constexpr int kWhile = 100;
    const int waiting = static_cast<int>(mWaiting.size()) - static_cast<int>(behind);
    mLeast = mTakes == 0 ? waiting : std::min(mLeast, waiting);
    mMost = mTakes == 0 ? waiting : std::max(mMost, waiting);
    if (++mTakes < kWhile) return 0;
    mTakes = 0;
    const int reserve = static_cast<int>(mReserve);
    return mLeast > reserve ? 1 : mMost < -reserve ? -1 : 0;
}

}  // namespace engine
}  // namespace webrtc
