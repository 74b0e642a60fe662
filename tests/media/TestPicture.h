/*
 * Draws numbered test pictures and reads the number back, so that a test can tell which picture
 * came through and whether its colours did. make() writes the number into the top rows and the
 * bars below; numberOf() samples the same blocks in their middle, where scaling and lossy coding
 * do the least harm. Both take the height of the number from numberHeight(), so they agree at
 * different sizes. plain() starts from a picture of make() and spreads one of its colours over
 * everything.
 */
#pragma once

#include <algorithm>
#include <cstdlib>

#include "media/engine/video/VideoFrame.h"

namespace webrtc {

/// A picture of three bars, red, green and blue from left to right, with a number in its first rows
/// that says which one it is: 16 blocks, black for 0 and white for 1.
class TestPicture {
public:
    static constexpr int kBits = 16;

    // Null if the pool gives no frame.
    static VideoFramePtr make(VideoFramePool& pool, int width, int height, int number) {
        const auto picture = pool.take(width, height);
        if (!picture) return nullptr;
        struct Colour {
            std::uint8_t y, u, v;
        };
        constexpr Colour bars[] = {{81, 90, 240}, {145, 54, 34}, {41, 240, 110}};
        const int top = numberHeight(height);
        for (std::size_t plane = 0; plane < 3; ++plane) {
            const int part = plane == 0 ? 1 : 2;
            for (int y = 0; y < height / part; ++y) {
                std::uint8_t* const row =
                    picture->planes[plane].data() + y * picture->strides[plane];
                for (int x = 0; x < width / part; ++x) {
                    // Chroma columns are scaled by part to luma columns, so the bars end at the
                    // same place in all planes. At a width of 640, column 213 gives 639 / 640 = 0
                    // and 214 gives 1.
                    const Colour& bar = bars[std::min(3 * x * part / width, 2)];
                    const std::uint8_t values[] = {bar.y, bar.u, bar.v};
                    // The lowest bit is leftmost: at a width of 640 a block is 40 wide, and x = 40
                    // gives bit 1.
                    const bool isWhite = number >> (x * part * kBits / width) & 1;
                    // Chroma of 128 keeps the number grey; 235 and 16 are white and black in video
                    // range.
                    row[x] = y * part >= top ? values[plane]
                             : plane > 0     ? 128
                                             : static_cast<std::uint8_t>(isWhite ? 235 : 16);
                }
            }
        }
        return picture;
    }

    /// One colour alone: 0 to 2 from left to right of the bars.
    static VideoFramePtr plain(VideoFramePool& pool, int width, int height, int bar) {
        const auto wide = make(pool, width, height, 0);
        if (!wide) return nullptr;
        for (std::size_t i = 0; i < 3; ++i) {
            const int part = i == 0 ? 1 : 2;
            // A row near the bottom, clear of the number, and the middle of the bar: for bar 1 at
            // a width of 640, luma column 320 and chroma column 160. The value is read before the
            // fill, which also wipes out the number.
            const int row = (height - 2) / part * wide->strides[i];
            const auto value =
                wide->planes[i][static_cast<std::size_t>(row + (2 * bar + 1) * width / 6 / part)];
            std::fill(wide->planes[i].begin(), wide->planes[i].end(), value);
        }
        return wide;
    }

    /// -1: none can be read.
    static int numberOf(const VideoFrame& picture) {
        const int y = numberHeight(picture.height) / 2;
        int number = 0;
        for (int bit = 0; bit < kBits; ++bit) {
            const int x = (2 * bit + 1) * picture.width / (2 * kBits);
            const int luma = picture.planes[0][std::size_t(y * picture.strides[0] + x)];
            // Between black and white: too unclear to be a bit, so the whole number is given up.
            if (luma > 90 && luma < 160) return -1;
            number |= (luma > 128) << bit;
        }
        return number;
    }

    // Even, so that the edge falls between two chroma rows: 360 gives 45, then 44. Heights below
    // 16 give 0.
    static int numberHeight(int height) { return height / 8 & ~1; }
};

}  // namespace webrtc
