/*
 * Lends picture buffers from a bounded pool and restamps pictures without copying their pixels. A
 * lent picture is a shared pointer whose deleter puts the buffer back on the free list, and that
 * deleter also holds the pool's memory, so a picture may outlive the pool. One mutex guards the
 * count and the free list; a buffer is shaped outside it, when one caller alone has it.
 */
#include "VideoFrame.h"

#include <mutex>
#include <vector>

namespace webrtc {
inline namespace engine {
namespace {

constexpr int kAlignment = 64;
constexpr int kLongestSide = 16384;

int aligned(int size) {
    return (size + kAlignment - 1) / kAlignment * kAlignment;
}

struct Picture {
    VideoFrame frame;
    std::vector<std::uint8_t> bytes;

    void shape(int width, int height) {
        // Each stride is a multiple of 64, and so is each plane's size, which lets the planes
        // follow one another and all begin aligned: width 1000 gives strides 1024, 512 and 512.
        const std::array strides{aligned(width), aligned(width / 2), aligned(width / 2)};
        const std::array heights{height, height / 2, height / 2};
        std::array<std::size_t, 3> sizes;
        // Room to skip up to 63 bytes at the front, as the vector's own memory may begin anywhere.
        std::size_t total = kAlignment;
        for (std::size_t i = 0; i < 3; ++i) {
            sizes[i] = static_cast<std::size_t>(strides[i]) * static_cast<std::size_t>(heights[i]);
            total += sizes[i];
        }
        if (bytes.size() < total) bytes = std::vector<std::uint8_t>(total);
        const auto misfit = reinterpret_cast<std::uintptr_t>(bytes.data()) % kAlignment;
        std::span rest = std::span(bytes).subspan(misfit == 0 ? 0 : kAlignment - misfit);
        frame = {};
        frame.width = width;
        frame.height = height;
        frame.strides = strides;
        for (std::size_t i = 0; i < 3; ++i) {
            frame.planes[i] = rest.first(sizes[i]);
            rest = rest.subspan(sizes[i]);
        }
    }
};

}  // namespace

VideoFramePtr stamped(const VideoFramePtr& picture, std::int64_t ms) {
    constexpr int kTimestampsPerMs = 90;
    struct Stamped {
        VideoFrame frame;
        VideoFramePtr memory;
    };
    // The copy holds the original picture, because its planes still point into that memory.
    const auto copy = std::make_shared<Stamped>(Stamped{*picture, picture});
    copy->frame.ntpMs = ms;
    // Wraps at 32 bits, as RTP timestamps do: 47,721,859 ms makes 4,294,967,310, which is kept as
    // 14.
    copy->frame.timestamp = static_cast<std::uint32_t>(ms * kTimestampsPerMs);
    return {copy, &copy->frame};
}

struct VideoFramePool::Memory {
    std::mutex mutex;
    std::size_t most = 0, lent = 0;
    std::vector<std::unique_ptr<Picture>> free;
};

VideoFramePool::VideoFramePool(std::size_t most) : mMemory(std::make_shared<Memory>()) {
    mMemory->most = most;
}

std::shared_ptr<VideoFrame> VideoFramePool::take(int width, int height) {
    if (width < 2 || height < 2 || width % 2 != 0 || height % 2 != 0 || width > kLongestSide ||
        height > kLongestSide) {
        return nullptr;
    }
    std::unique_ptr<Picture> picture;
    {
        const std::lock_guard lock(mMemory->mutex);
        if (mMemory->lent == mMemory->most) return nullptr;
        ++mMemory->lent;
        if (!mMemory->free.empty()) {
            picture = std::move(mMemory->free.back());
            mMemory->free.pop_back();
        }
    }
    if (!picture) picture = std::make_unique<Picture>();
    picture->shape(width, height);
    VideoFrame* const frame = &picture->frame;
    // The frame is a member of a Picture, so the deleter ignores its argument and gives back the
    // whole Picture with its bytes.
    return {frame, [memory = mMemory, held = picture.release()](VideoFrame*) {
                const std::lock_guard lock(memory->mutex);
                --memory->lent;
                memory->free.emplace_back(held);
            }};
}

}  // namespace engine
}  // namespace webrtc
