#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

namespace webrtc {
inline namespace engine {

/// A picture, I420, with even sides. Once it is handed on nobody changes it: preview, coders and
/// windows share it by pointer.
struct VideoFrame {
    int width = 0;
    int height = 0;
    std::array<std::span<std::uint8_t>, 3> planes;
    std::array<int, 3> strides{};
    std::uint32_t timestamp = 0;  ///< as RTP counts: 90,000 a second
    std::int64_t ntpMs = 0;       ///< EngineClock; 0 only until the engine has stamped it
};
using VideoFramePtr = std::shared_ptr<const VideoFrame>;

/// The same picture at this moment of the EngineClock. It shares the memory.
VideoFramePtr stamped(const VideoFramePtr& picture, std::int64_t ms);

/// Gives pictures and takes their memory back when the last holder lets go, on whichever thread and
/// even after the pool has ended. Any thread.
class VideoFramePool {
public:
    explicit VideoFramePool(std::size_t most = 8);

    /// A picture with random content. Null while all are in use, so that who makes pictures faster
    /// than others take them has to wait, and for sides that are no picture's.
    std::shared_ptr<VideoFrame> take(int width, int height);

private:
    struct Memory;
    std::shared_ptr<Memory> mMemory;
};

}  // namespace engine
}  // namespace webrtc
