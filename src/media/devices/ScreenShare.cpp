#include "ScreenShare.h"

#include <libyuv/convert.h>
#include <libyuv/scale_argb.h>

#include <algorithm>
#include <cmath>

#include "base/LogSubsystem.h"
#include "base/ThreadIf.h"
#include "platform/Display.h"

namespace Orvane {
namespace Media {
namespace {

constexpr int kMostWidth = 4096, kMostHeight = 3072, kMostPixels = 9'437'184;

int share(int side, int numerator, int denominator) {
    return (side * numerator + denominator - 1) / denominator;
}

}  // namespace

webrtc::PictureSize ScreenShare::sizeFor(int width, int height) {
    int w = (width + 8) & ~15;
    int h = (height + 8) & ~15;
    if (w > kMostWidth) {
        h = share(h, kMostWidth, w);
        w = kMostWidth;
    }
    if (h > kMostHeight) {
        w = share(w, kMostHeight, h);
        h = kMostHeight;
    }
    if (w * h > kMostPixels) {
        w = static_cast<int>(
            std::sqrt(static_cast<float>(w) * (float{kMostPixels} / static_cast<float>(h))));
        h = kMostPixels / w;
    }
    w &= ~15;
    h &= ~15;
    if (w <= 0 || h <= 0) return {2, 2};
    return {w, h};
}

ScreenShare::ScreenShare(unsigned source, unsigned maxFramerate, webrtc::PictureInput& input,
                         std::function<void()> onError)
    : mSource(source),
      mInput(input),
      mOnError(std::move(onError)),
      mMaxFramerate(std::max(maxFramerate, 1U)),
      mThread([this] { run(); }) {}

ScreenShare::~ScreenShare() {
    {
        const std::lock_guard lock(mMutex);
        mIsStopping = true;
    }
    mChanged.notify_all();
    mThread.join();
}

void ScreenShare::setMaxFramerate(unsigned framesPerSecond) {
    if (framesPerSecond > 0) mMaxFramerate = framesPerSecond;
}

void ScreenShare::run() {
    resip::nameThisThread("ScreenShare");
    if (capture()) return;
    LOG_AT(Warning, LogSubsystem::MEDIA, "nothing to share: source " << mSource);
    mOnError();
}

/// False when the source is not there (any more).
bool ScreenShare::capture() {
    const auto display = Display::shared();
    const auto grabber = display ? display->grab(mSource) : nullptr;
    if (!grabber) return false;
    const auto border = display->border(mSource);
    auto due = std::chrono::steady_clock::now();
    std::unique_lock lock(mMutex);
    while (!mIsStopping) {
        lock.unlock();
        DisplayImage image;
        const auto result = grabber->grab(image);
        if (result == Grabber::Result::Gone) return false;
        if (result == Grabber::Result::Ok) {
            if (const auto picture = convert(image)) mInput.push(picture);
        }
        due = std::max(due + std::chrono::microseconds(1'000'000 / mMaxFramerate),
                       std::chrono::steady_clock::now());
        lock.lock();
        mChanged.wait_until(lock, due, [this] { return mIsStopping; });
    }
    return true;
}

/// Null while nobody has given a picture back.
webrtc::VideoFramePtr ScreenShare::convert(const DisplayImage& image) {
    const auto size = sizeFor(image.width, image.height);
    const auto picture = mPool.take(size.width, size.height);
    if (!picture) return nullptr;
    const std::uint8_t* pixels = image.pixels;
    int stride = image.stride;
    if (size.width != image.width || size.height != image.height) {
        stride = 4 * size.width;
        mScaled.resize(static_cast<std::size_t>(stride) * static_cast<std::size_t>(size.height));
        libyuv::ARGBScale(image.pixels, image.stride, std::max(image.width & ~1, 1),
                          std::max(image.height & ~1, 1), mScaled.data(), stride, size.width,
                          size.height, libyuv::kFilterBox);
        pixels = mScaled.data();
    }
    libyuv::ARGBToI420(pixels, stride, picture->planes[0].data(), picture->strides[0],
                       picture->planes[1].data(), picture->strides[1], picture->planes[2].data(),
                       picture->strides[2], size.width, size.height);
    return picture;
}

}  // namespace Media
}  // namespace Orvane
