#pragma once

#include <algorithm>
#include <chrono>
#include <thread>

#include "TestPicture.h"
#include "platform/Camera.h"

namespace webrtc {

/// A camera that sees TestPicture's bars, 30 times a second. Its rows are longer than the picture,
/// as those of some cameras are. After `count` pictures it is gone; whoever opens it again sees
/// them once more.
class TestCamera final : public Orvane::Cameras {
public:
    explicit TestCamera(Orvane::CameraFormat format, int count = 1 << 15)
        : mFormat(format), mCount(count) {}

    std::vector<Device> devices() override { return {{"Bars", "bars@test"}}; }
    std::vector<Orvane::CameraMode> modes(const std::string&) override { return {{640, 360, 30}}; }
    std::unique_ptr<Orvane::CameraStream> open(const std::string& id,
                                               const Orvane::CameraMode&) override {
        return id == "bars@test" ? std::make_unique<Stream>(mFormat, mCount) : nullptr;
    }

private:
    class Stream final : public Orvane::CameraStream {
    public:
        Stream(Orvane::CameraFormat format, int count) : mFormat(format), mCount(count) {}

        Result read(Orvane::CameraPicture& picture, int) override {
            if (mNumber == mCount) return Result::Gone;
            std::this_thread::sleep_for(std::chrono::milliseconds(33));
            const bool isYuyv = mFormat == Orvane::CameraFormat::YUYV;
            picture = {mFormat, 640, 360, isYuyv ? 2 * kRow : kRow, {}};
            write(*TestPicture::make(mPool, picture.width, picture.height, mNumber++));
            picture.bytes = mBytes;
            return Result::Ok;
        }

    private:
        static constexpr int kRow = 704;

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
                        return i < width ? at(i % 2 == 0 ? 1 : 2, i / 2, y) : 0;
                    });
                }
                return;
            }
            for (const std::size_t plane : {1, 2}) {
                for (int y = 0; y < height / 2; ++y) {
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
