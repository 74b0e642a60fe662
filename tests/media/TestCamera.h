/*
 * Makes synthetic camera pictures for tests that need a camera without hardware. open() hands out
 * a Stream that has its own copy of format and count, its own counter and its own frame pool, so
 * streams share no state and a new one begins again at number 0. read() waits, has TestPicture
 * draw a planar frame and lets write() reorder it into the byte layout of the format. JPEG takes a
 * shorter way: its bytes are constant and write() is not called.
 */
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "TestPicture.h"
#include "platform/Camera.h"

namespace webrtc {

/// A camera that sees TestPicture's bars, 30 times a second. Its rows are longer than the picture,
/// as those of some cameras are. One that gives JPEG sees the greys 42 and 214 side by side. After
/// `count` pictures it is gone; whoever opens it again sees them once more.
class TestCamera final : public Orvane::Cameras {
public:
    // The default of 32768 pictures lasts about 18 minutes at 33 ms each, and the highest number,
    // 32767, still fits TestPicture's 16 bits.
    explicit TestCamera(Orvane::CameraFormat format, int count = 1 << 15)
        : mFormat(format), mCount(count) {}

    std::vector<Device> devices() override { return {{"Bars", "bars@test"}}; }
    std::vector<Orvane::CameraMode> modes(const std::string&) override { return {{640, 360, 30}}; }
    std::unique_ptr<Orvane::CameraStream> open(const std::string& id,
                                               const Orvane::CameraMode&) override {
        // isPluggedIn is looked at here and nowhere else: clearing it makes later calls give null,
        // while a stream that is already open goes on.
        return id == "bars@test" && isPluggedIn ? std::make_unique<Stream>(mFormat, mCount)
                                                : nullptr;
    }

    std::atomic<bool> isPluggedIn{true};

private:
    class Stream final : public Orvane::CameraStream {
    public:
        Stream(Orvane::CameraFormat format, int count) : mFormat(format), mCount(count) {}

        Result read(Orvane::CameraPicture& picture, int) override {
            // Checked before the wait, so the end is told at once. mNumber no longer grows from
            // here on, so later reads give Gone too; a count of 0 gives no picture at all.
            if (mNumber == mCount) return Result::Gone;
            std::this_thread::sleep_for(std::chrono::milliseconds(33));
            if (mFormat == Orvane::CameraFormat::MJPEG) {
                ++mNumber;
                // The row length is 0, as compressed data has no rows.
                picture = {mFormat, 32, 16, 0, kGreys};
                return Result::Ok;
            }
            const bool isYuyv = mFormat == Orvane::CameraFormat::YUYV;
            // YUYV packs two bytes into a pixel: 1408 bytes a row, of which 1280 are picture. The
            // other formats have 704 with 640 used.
            picture = {mFormat, 640, 360, isYuyv ? 2 * kRow : kRow, {}};
            write(*TestPicture::make(mPool, picture.width, picture.height, mNumber++));
            // Set after write(), which empties mBytes and may move its buffer while it grows.
            picture.bytes = mBytes;
            return Result::Ok;
        }

    private:
        // 64 more than the width of 640. A reader that takes the width for the row length gets a
        // slanted picture.
        static constexpr int kRow = 704;
        /// Without Huffman tables, as cameras leave them out.
        static constexpr std::uint8_t kGreys[] = {
            0xff, 0xd8, 0xff, 0xdb, 0x00, 0x43, 0x00, 0x08, 0x04, 0x04, 0x04, 0x04, 0x04,
            0x05, 0x05, 0x05, 0x05, 0x05, 0x05, 0x06, 0x06, 0x06, 0x06, 0x06, 0x06, 0x06,
            0x06, 0x06, 0x06, 0x06, 0x06, 0x06, 0x07, 0x07, 0x07, 0x08, 0x08, 0x08, 0x07,
            0x07, 0x07, 0x06, 0x06, 0x07, 0x07, 0x08, 0x08, 0x08, 0x08, 0x09, 0x09, 0x09,
            0x08, 0x08, 0x08, 0x08, 0x09, 0x09, 0x0a, 0x0a, 0x0a, 0x0c, 0x0c, 0x0b, 0x0b,
            0x0e, 0x0e, 0x0e, 0x11, 0x11, 0x14, 0xff, 0xc0, 0x00, 0x11, 0x08, 0x00, 0x10,
            0x00, 0x20, 0x03, 0x01, 0x22, 0x00, 0x02, 0x11, 0x00, 0x03, 0x11, 0x00, 0xff,
            0xda, 0x00, 0x0c, 0x03, 0x01, 0x00, 0x02, 0x11, 0x03, 0x11, 0x00, 0x3f, 0x00,
            0xf2, 0x9a, 0x28, 0xa2, 0x80, 0x3e, 0xac, 0xa2, 0x8a, 0x28, 0x03, 0xff, 0xd9};

        // Fills mBytes with the whole picture, padding included: 506880 bytes for YUYV, 380160 for
        // the two others. A format that is neither YUYV nor NV12 is written as three planes, U
        // before V.
        void write(const VideoFrame& bars) {
            mBytes.clear();
            const auto at = [&](std::size_t plane, int x, int y) {
                return bars.planes[plane][std::size_t(y * bars.strides[plane] + x)];
            };
            const auto row = [&](int length, const auto& value) {
                for (int i = 0; i < length; ++i) mBytes.push_back(value(i));
            };
            const int width = bars.width, height = bars.height;
            if (mFormat == Orvane::CameraFormat::YUYV) {
                for (int y = 0; y < height; ++y) {
                    row(2 * kRow, [&](int i) -> std::uint8_t {
                        if (i >= 2 * width) return 0;
                        // The bytes go Y U Y V. Bytes 4 to 7 are luma 2, U 1, luma 3 and V 1. The
                        // source has half as many chroma rows, so y / 2 uses each of them for two
                        // rows.
                        return i % 2 == 0 ? at(0, i / 2, y) : at(i % 4 == 1 ? 1 : 2, i / 4, y / 2);
                    });
                }
                return;
            }
            for (int y = 0; y < height; ++y) {
                row(kRow, [&](int i) -> std::uint8_t { return i < width ? at(0, i, y) : 0; });
            }
            if (mFormat == Orvane::CameraFormat::NV12) {
                for (int y = 0; y < height / 2; ++y) {
                    row(kRow, [&](int i) -> std::uint8_t {
                        // U and V take turns in one plane: byte 4 is U of column 2, byte 5 is V of
                        // column 2.
                        return i < width ? at(i % 2 == 0 ? 1 : 2, i / 2, y) : 0;
                    });
                }
                return;
            }
            for (const std::size_t plane : {1, 2}) {
                for (int y = 0; y < height / 2; ++y) {
                    // Chroma rows are padded in proportion: 352 bytes, 320 of them picture.
                    row(kRow / 2,
                        [&](int i) -> std::uint8_t { return i < width / 2 ? at(plane, i, y) : 0; });
                }
            }
        }

        const Orvane::CameraFormat mFormat;
        const int mCount;
        int mNumber = 0;
        VideoFramePool mPool{2};
        std::vector<std::uint8_t> mBytes;
    };

    const Orvane::CameraFormat mFormat;
    const int mCount;
};

}  // namespace webrtc
