#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace webrtc {
inline namespace engine {

/// What an H.264 NAL unit is, by its first byte.
enum class H264Unit : std::uint8_t {
    Slice = 1,
    KeySlice = 5,
    SequenceParameters = 7,
    PictureParameters = 8,
    Delimiter = 9,
};

inline H264Unit typeOfH264(std::uint8_t firstByte) {
    return static_cast<H264Unit>(firstByte & 31);
}

/// The NAL units between start codes, without these. Empty ones are left out.
std::vector<std::span<const std::uint8_t>> splitH264(std::span<const std::uint8_t> stream);

/// Whether it is part of a picture that is shown before one that came earlier.
bool isH264Bidirectional(std::span<const std::uint8_t> unit);

/// False for sequence parameters that would take memory without need: more reference pictures than
/// their level allows, or pictures of more than `mostPixels`. Other units are modest.
bool isH264UnitModest(std::span<const std::uint8_t> unit, int mostPixels);

}  // namespace engine
}  // namespace webrtc
