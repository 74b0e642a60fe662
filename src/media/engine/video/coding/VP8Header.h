#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace webrtc {
inline namespace engine {

/// What stands in clear at the beginning of a VP8 picture (RFC 6386 9.1).
struct VP8Header {
    /// Null for what is no VP8.
    static std::optional<VP8Header> read(std::span<const std::uint8_t> picture);

    bool keyFrame = false;
    int width = 0;  ///< 0 x 0 where it is that of the key frame before
    int height = 0;
};

}  // namespace engine
}  // namespace webrtc
