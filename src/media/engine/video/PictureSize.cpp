/*
 * Shrinks a picture's size to given limits in whole numbers, without floating point.
 */
#include "PictureSize.h"

#include <algorithm>
#include <cstdint>

namespace webrtc {
inline namespace engine {

PictureSize fitInto(PictureSize picture, PictureSize limits) {
    constexpr int kLeast = 16;  // no codec takes less
    if (limits.width <= 0 || limits.height <= 0) return picture;
    const bool isUpright = picture.width < picture.height;
    if (limits.width != limits.height && isUpright != (limits.width < limits.height)) {
        std::swap(limits.width, limits.height);
    }
    if (picture.width <= limits.width && picture.height <= limits.height) return picture;
    // By whichever side sticks out more.
    const std::int64_t byWidth = std::int64_t{limits.width} * picture.height;
    // Comparing the products compares the two ratios without dividing. For 1920x1080 into 640x640
    // they are 691200 and 1228800, so the width decides and the height becomes 691200 / 1920 =
    // 360.
    const std::int64_t byHeight = std::int64_t{limits.height} * picture.width;
    PictureSize size = limits;
    if (byWidth <= byHeight) {
        size.height = static_cast<int>(byWidth / picture.width);
    } else {
        size.width = static_cast<int>(byHeight / picture.height);
    }
    // Evenness and the least size come before the exact shape, so a very narrow picture may be
    // distorted.
    return {std::max(size.width & ~1, kLeast), std::max(size.height & ~1, kLeast)};
}

}  // namespace engine
}  // namespace webrtc
