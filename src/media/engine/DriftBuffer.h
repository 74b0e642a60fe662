#pragma once

#include "BlockRing.h"

namespace webrtc {
inline namespace engine {

/// Blocks between two threads whose clocks drift apart. One too many is left out and one too few
/// given again, each with a cross-fade in place of a click.
class DriftBuffer {
public:
    explicit DriftBuffer(std::size_t capacity = 32) : mWaiting(capacity) {}

    /// The writer's. False when it is full.
    bool put(BlockView block) { return mWaiting.push(block); }

    /// The reader's next 10 ms: silence when there is nothing. One that stays behind the time, so
    /// that the writer may be late, says by how many blocks.
    const Block& take(std::size_t behind = 0);

private:
    void dieAway();
    int excess(std::size_t behind);

    BlockRing mWaiting;
    Block mBlock{};
    bool mPlaying = false;

    // How many blocks wait, so that the writer may be late. It grows with each time that was not
    // enough.
    std::size_t mReserve = 2;
    int mLeast = 0, mMost = 0;  // that waited, beyond those behind, since `mTakes` was 0
    int mTakes = 0;
};

}  // namespace engine
}  // namespace webrtc
