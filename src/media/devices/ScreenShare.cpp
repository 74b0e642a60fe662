/*
 * Grabs a source of the display on a thread of its own and pushes it into the engine as I420
 * pictures until the share ends or the source is gone. Each round grabs, converts the changed rows
 * into a kept full-size frame, scales that into a pooled picture, pushes it and waits for the next
 * frame time. When nothing has changed, the last picture is sent again. A mutex guards the input
 * pointer, which doubles as the stop signal.
 */
#include "ScreenShare.h"

#include <libyuv/convert.h>
#include <libyuv/scale.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <condition_variable>
#include <mutex>

#include "base/Clock.h"
#include "base/LogSubsystem.h"
#include "base/ThreadIf.h"
#include "platform/Display.h"

namespace Orvane {
namespace Media {
namespace {

constexpr int kMostWidth = 4096, kMostHeight = 3072, kMostPixels = 9'437'184;

/// Says now and then how many pictures there are in a second.
class FramerateLog {
public:
    void count() {
        constexpr std::uint64_t kBetweenMs = 15'000;
        ++mFrames;
        const std::uint64_t now = resip::Clock::monoMs();
        // Checked only when a picture comes, so the span may be longer than 15 s, and the rate is
        // taken over the real one. 450 pictures in 15,000 ms give 30.
        if (now - mSince < kBetweenMs) return;
        LOG_AT(Debug, LogSubsystem::MEDIA,
               "Screen capture frame rate " << mFrames * 1000 / (now - mSince));
        mFrames = 0;
        mSince = now;
    }

private:
    std::uint64_t mFrames = 0;
    std::uint64_t mSince = resip::Clock::monoMs();
};

int share(int side, int numerator, int denominator) {
    return (side * numerator + denominator - 1) / denominator;
}

/// What has changed.
void toI420(const GrabbedImage& image, const webrtc::VideoFrame& out) {
    // One chroma row serves two rows of the picture, so the range is widened to even bounds: rows
    // 5 up to 7 become 4 up to 8.
    const int top = image.changed.top & ~1;
    const int bottom = std::min((image.changed.bottom + 1) & ~1, out.height);
    if (top >= bottom) return;
    const auto row = [&](std::size_t plane, int y) {
        return out.planes[plane].data() + y * out.strides[plane];
    };
    libyuv::ARGBToI420(image.pixels + top * image.stride, image.stride, row(0, top), out.strides[0],
                       row(1, top / 2), out.strides[1], row(2, top / 2), out.strides[2], out.width,
                       bottom - top);
}

}  // namespace

// Rounds both sides to multiples of 16, to the nearest first and down after the limits have been
// applied. 1366x768 gives 1360x768, 5120x1440 gives 4096x1152. The picture is scaled to this size,
// not cut.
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
        // Keeps the proportions at the greatest area: 4096x3072 gives 3547x2660, cut below to
        // 3536x2656.
        w = static_cast<int>(
            std::sqrt(static_cast<float>(w) * (float{kMostPixels} / static_cast<float>(h))));
        h = kMostPixels / w;
    }
    w &= ~15;
    h &= ~15;
    // A side under 8, for one, has been rounded to 0.
    if (w <= 0 || h <= 0) return {2, 2};
    return {w, h};
}

/// What the thread works with. It may outlive the share, while the X server hangs.
class ScreenShare::Work {
public:
    Work(unsigned source, unsigned maxFramerate, webrtc::PictureInput& input,
         std::function<void()> onError)
        : mSource(source),
          mMaxFramerate(std::max(maxFramerate, 1U)),
          mInput(&input),
          mOnError(std::move(onError)) {}

    void run();
    void setMaxFramerate(unsigned framesPerSecond) { mMaxFramerate = framesPerSecond; }
    /// When this returns, nobody is being called and nobody will be.
    void stop();

private:
    bool capture();
    void push(const webrtc::VideoFramePtr& picture);
    bool convert(GrabbedImage image);
    webrtc::VideoFramePtr makePicture();

    const unsigned mSource;
    std::atomic<unsigned> mMaxFramerate;
    webrtc::VideoFramePool mPool{4};
    std::shared_ptr<webrtc::VideoFrame> mGrabbed;

    std::mutex mMutex;  // held while somebody is called
    std::condition_variable mChanged;
    webrtc::PictureInput* mInput;  // null: it is to stop
    const std::function<void()> mOnError;
};

ScreenShare::ScreenShare(unsigned source, unsigned maxFramerate, webrtc::PictureInput& input,
                         std::function<void()> onError)
    : mWork(std::make_shared<Work>(source, maxFramerate, input, std::move(onError))),
      mThread([work = mWork] { work->run(); }) {}

ScreenShare::~ScreenShare() {
    mWork->stop();
}

void ScreenShare::setMaxFramerate(unsigned framesPerSecond) {
    // The rate is a divisor in capture(), so 0 is dropped here and raised to 1 in the constructor
    // of Work.
    if (framesPerSecond == 0) return;
    LOG_AT(Debug, LogSubsystem::MEDIA, "Screen capture max frame rate set to: " << framesPerSecond);
    mWork->setMaxFramerate(framesPerSecond);
}

void ScreenShare::Work::stop() {
    {
        // Waits for a push or mOnError under way. So mOnError must not end the share from within
        // its call: run() holds this mutex then.
        const std::lock_guard lock(mMutex);
        mInput = nullptr;
    }
    mChanged.notify_all();
}

void ScreenShare::Work::run() {
    resip::nameThisThread("ScreenShare");
    if (capture()) return;
    LOG_AT(Warning, LogSubsystem::MEDIA, "nothing to share: source " << mSource);
    const std::lock_guard lock(mMutex);
    if (mInput) mOnError();
}

/// False when the source is not there (any more).
bool ScreenShare::Work::capture() {
    const auto display = Display::shared();
    const auto grabber = display ? display->grab(mSource) : nullptr;
    if (!grabber) return false;
    display->raise(mSource);
    const auto border = display->border(mSource);
    auto due = std::chrono::steady_clock::now();
    FramerateLog framerate;
    webrtc::VideoFramePtr picture;  // sent until something changes
    std::unique_lock lock(mMutex);
    while (mInput) {
        // Free during the grab, so stop() does not wait for a display that hangs.
        lock.unlock();
        GrabbedImage image;
        const auto result = grabber->grab(image);
        if (result == Grabber::Result::Gone) return false;
        if (result == Grabber::Result::Ok) {
            framerate.count();
            if (convert(image)) picture = nullptr;
            // Still null after a round in which the pool had nothing to give; then it is tried
            // again though nothing has changed.
            if (!picture) picture = makePicture();
            if (picture) push(picture);
        }
        // The time spent on the picture counts: at 5 a second and 50 ms of work, 150 ms are left.
        // Lost time is not caught up, as a moment already past becomes now.
        due = std::max(due + std::chrono::microseconds(1'000'000 / mMaxFramerate),
                       std::chrono::steady_clock::now());
        lock.lock();
        mChanged.wait_until(lock, due, [this] { return !mInput; });
    }
    return true;
}

void ScreenShare::Work::push(const webrtc::VideoFramePtr& picture) {
    const std::lock_guard lock(mMutex);
    // stop() may have come during the grab, so the input is looked at again.
    if (mInput) mInput->push(picture);
}

/// Keeps what was grabbed as coders want it. False when it is as before.
bool ScreenShare::Work::convert(GrabbedImage image) {
    const int width = image.width & ~1, height = image.height & ~1;
    if (!mGrabbed || mGrabbed->width != width || mGrabbed->height != height) {
        mGrabbed = webrtc::VideoFramePool(1).take(width, height);
        // A new frame holds nothing yet, so all rows count as changed, whatever the grabber says.
        image.changed = {0, height};
    }
    if (!mGrabbed || image.changed.empty()) return false;
    toI420(image, *mGrabbed);
    return true;
}

/// Scaled after the conversion, when there is far less of it. Null while nobody has given a picture
/// back, and where there is nothing to see.
webrtc::VideoFramePtr ScreenShare::Work::makePicture() {
    if (!mGrabbed) return nullptr;
    const webrtc::VideoFrame& from = *mGrabbed;
    const auto size = sizeFor(from.width, from.height);
    const auto picture = mPool.take(size.width, size.height);
    if (!picture) return nullptr;
    libyuv::I420Scale(from.planes[0].data(), from.strides[0], from.planes[1].data(),
                      from.strides[1], from.planes[2].data(), from.strides[2], from.width,
                      from.height, picture->planes[0].data(), picture->strides[0],
                      picture->planes[1].data(), picture->strides[1], picture->planes[2].data(),
                      picture->strides[2], size.width, size.height, libyuv::kFilterBox);
    return picture;
}

}  // namespace Media
}  // namespace Orvane
