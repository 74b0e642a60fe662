#pragma once

#include <cstdint>
#include <utility>
#include <vector>

namespace webrtc {
inline namespace engine {

/// A picture as it travels.
struct EncodedImage {
    std::vector<std::uint8_t> bytes;
    /// H.264: offset and length of each NAL unit, without its start code.
    std::vector<std::pair<std::size_t, std::size_t>> nals;
    bool keyFrame = false;
    int width = 0;
    int height = 0;
    std::uint32_t timestamp = 0;
    std::int64_t ntpMs = 0;
    // Of a received picture, whose `ntpMs` is when its first packet came.
    std::int64_t wholeMs = 0;
    std::uint8_t payloadType = 0;
};

}  // namespace engine
}  // namespace webrtc
