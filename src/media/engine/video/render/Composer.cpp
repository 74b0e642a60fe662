/*
 * Draws tiles onto an I420 picture or an ARGB surface. Both ways go alike: paint black unless one
 * tile covers everything, then find the place of each tile in turn with placeOf and bring its
 * picture to that size. For I420 the scaling writes straight into the output. For ARGB it goes by
 * way of a picture from mPool, because the conversion does not scale.
 */
#include "Composer.h"

#include <libyuv/convert_argb.h>
#include <libyuv/planar_functions.h>
#include <libyuv/scale.h>

#include <algorithm>
#include <cmath>

namespace webrtc {
inline namespace engine {
namespace {

struct Place {
    int x = 0, y = 0, width = 0, height = 0;
    bool isEmpty() const { return width < 2 || height < 2; }
};

// Even pixels only, since chroma planes have half the size: 0.333 of 640 is 213 and becomes 212.
// Tiles that share an edge value get the same pixel there, so they neither overlap nor leave a
// gap.
int edge(float part, int size) {
    return static_cast<int>(std::lround(std::clamp(part, 0.0F, 1.0F) * static_cast<float>(size))) &
           ~1;
}

/// Where the picture lies: in the middle of its tile, as large as its shape allows.
Place placeOf(const Tile& tile, int width, int height) {
    const int left = edge(tile.left, width);
    const int top = edge(tile.top, height);
    const int room = edge(tile.right, width) - left;
    const int rows = edge(tile.bottom, height) - top;
    if (!tile.picture || room < 2 || rows < 2) return {};
    // Compares the shapes by products, without fractions. A picture of 640 x 480 in a tile of 320
    // x 360 gives 153,600 against 230,400: the width is the limit, the height becomes 240, and the
    // picture lies 60 below the tile's top.
    const std::int64_t byWidth = std::int64_t{room} * tile.picture->height;
    const std::int64_t byHeight = std::int64_t{rows} * tile.picture->width;
    Place place{0, 0, room, rows};
    if (byWidth <= byHeight) {
        place.height = static_cast<int>(byWidth / tile.picture->width) & ~1;
    } else {
        place.width = static_cast<int>(byHeight / tile.picture->height) & ~1;
    }
    place.x = left + ((room - place.width) / 2 & ~1);
    place.y = top + ((rows - place.height) / 2 & ~1);
    return place;
}

// One tile must fill the whole alone; two halves do not count, and black is painted under them.
// Places have even sizes, so with an odd width or height this is false and the last column or row
// gets its black.
bool isCovered(std::span<const Tile> tiles, int width, int height) {
    return std::any_of(tiles.begin(), tiles.end(), [&](const Tile& tile) {
        const Place place = placeOf(tile, width, height);
        return place.width == width && place.height == height;
    });
}

void scale(const VideoFrame& picture, std::array<std::uint8_t*, 3> planes,
           const std::array<int, 3>& strides, int width, int height) {
    libyuv::I420Scale(picture.planes[0].data(), picture.strides[0], picture.planes[1].data(),
                      picture.strides[1], picture.planes[2].data(), picture.strides[2],
                      picture.width, picture.height, planes[0], strides[0], planes[1], strides[1],
                      planes[2], strides[2], width, height, libyuv::kFilterBox);
}

}  // namespace

void Composer::compose(std::span<const Tile> tiles, VideoFrame& out) {
    if (!isCovered(tiles, out.width, out.height)) {
        libyuv::I420Rect(out.planes[0].data(), out.strides[0], out.planes[1].data(), out.strides[1],
                         out.planes[2].data(), out.strides[2], 0, 0, out.width, out.height, 16, 128,
                         128);
    }
    for (const Tile& tile : tiles) {
        const Place place = placeOf(tile, out.width, out.height);
        if (place.isEmpty()) continue;
        std::array<std::uint8_t*, 3> planes;
        for (std::size_t i = 0; i < 3; ++i) {
            const int part = i == 0 ? 1 : 2;
            // place.x and place.y are even, so halving them for the chroma planes is exact.
            planes[i] = out.planes[i].data() + place.y / part * out.strides[i] + place.x / part;
        }
        scale(*tile.picture, planes, out.strides, place.width, place.height);
    }
}

std::shared_ptr<VideoFrame> Composer::scaled(const VideoFrame& picture, int width, int height) {
    auto out = mPool.take(width, height);
    if (out) {
        scale(picture, {out->planes[0].data(), out->planes[1].data(), out->planes[2].data()},
              out->strides, width, height);
    }
    return out;
}

void Composer::compose(std::span<const Tile> tiles, std::uint8_t* argb, int width, int height,
                       int stride) {
    constexpr std::uint32_t kBlack = 0xff000000;
    if (!isCovered(tiles, width, height)) {
        libyuv::ARGBRect(argb, stride, 0, 0, width, height, kBlack);
    }
    for (const Tile& tile : tiles) {
        const Place place = placeOf(tile, width, height);
        if (place.isEmpty()) continue;
        const VideoFrame& whole = *tile.picture;
        const bool fits = whole.width == place.width && whole.height == place.height;
        const VideoFramePtr picture =
            fits ? tile.picture : scaled(whole, place.width, place.height);
        // The pool had none free: this tile is left out, and what was drawn there before stays.
        if (!picture) continue;
        libyuv::I420ToARGB(
            picture->planes[0].data(), picture->strides[0], picture->planes[1].data(),
            picture->strides[1], picture->planes[2].data(), picture->strides[2],
            argb + place.y * stride + 4 * place.x, stride, place.width, place.height);
    }
}

}  // namespace engine
}  // namespace webrtc
