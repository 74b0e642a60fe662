#pragma once

#include "BlockRing.h"

namespace webrtc {
inline namespace engine {

/// Blocks between two threads whose clocks drift apart. One too many or too few costs a cross-fade,
/// not a click, and none is given twice.
class DriftBuffer {
public:
    explicit DriftBuffer(std::size_t capacity = 8) : mWaiting(capacity) {}

    /// The writer's. False when it is full.
    bool put(BlockView block) { return mWaiting.push(block); }

    /// The reader's next 10 ms: silence when there is nothing. A reader that is late takes several
    /// in a row, and says how many are still to come.
    const Block& take(std::size_t stillDue = 0);

private:
    BlockRing mWaiting;
    Block mBlock{};
    bool mPlaying = false;
};

}  // namespace engine
}  // namespace webrtc
