#pragma once

#include <span>

#include "../VideoFrame.h"

namespace webrtc {
inline namespace engine {

/// A picture and its place: edges as parts of the whole, 0 to 1. It keeps its shape there.
struct Tile {
    VideoFramePtr picture;
    float left = 0, top = 0, right = 1, bottom = 1;
};

/// Draws pictures side by side, later ones over earlier ones, on black. For conferences, windows
/// and controls; keeps what scaling needs, and so belongs to one thread.
class Composer {
public:
    void compose(std::span<const Tile> tiles, VideoFrame& out);

    /// 32-bit pixels, blue first in memory. `stride` in bytes.
    void compose(std::span<const Tile> tiles, std::uint8_t* argb, int width, int height,
                 int stride);

private:
    std::shared_ptr<VideoFrame> scaled(const VideoFrame& picture, int width, int height);

    VideoFramePool mPool{2};
};

}  // namespace engine
}  // namespace webrtc
