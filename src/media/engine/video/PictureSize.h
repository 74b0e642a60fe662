#pragma once

namespace webrtc {
inline namespace engine {

struct PictureSize {
    int width = 0;
    int height = 0;

    friend bool operator==(const PictureSize&, const PictureSize&) = default;
};

/// The largest even size with the picture's shape that fits into `limits`, which turn when the
/// picture stands upright and they do not. A picture never grows; limits of 0 are none.
PictureSize fitInto(PictureSize picture, PictureSize limits);

}  // namespace engine
}  // namespace webrtc
