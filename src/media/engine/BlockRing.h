#pragma once

#include <atomic>
#include <vector>

#include "Block.h"

namespace webrtc {
inline namespace engine {

/// Blocks on their way from one thread to another. Neither waits for the other.
class BlockRing {
public:
    explicit BlockRing(std::size_t capacity) : mBlocks(capacity) {}

    std::size_t size() const {
        return mWritten.load(std::memory_order_acquire) - mRead.load(std::memory_order_acquire);
    }
    std::size_t capacity() const { return mBlocks.size(); }

    /// The writer's. False when it is full.
    bool push(BlockView block) {
        if (size() == capacity()) return false;
        const auto at = mWritten.load(std::memory_order_relaxed);
        std::copy(block.begin(), block.end(), mBlocks[at % capacity()].begin());
        mWritten.store(at + 1, std::memory_order_release);
        return true;
    }

    /// The reader's: the block behind `before` others, null when there are not so many.
    const Block* front(std::size_t before = 0) const {
        if (size() <= before) return nullptr;
        return &mBlocks[(mRead.load(std::memory_order_relaxed) + before) % capacity()];
    }
    void pop() { mRead.fetch_add(1, std::memory_order_release); }

private:
    std::vector<Block> mBlocks;
    std::atomic<std::size_t> mWritten{0}, mRead{0};
};

}  // namespace engine
}  // namespace webrtc
