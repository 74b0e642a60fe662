/*
 * Brings pictures from a camera or a pusher to the renderer and the connected senders. The
 * camera's thread reads, converts and then calls the same push that outside sources use, which
 * turns and stamps each picture before handing it out. Meanwhile process watches the time of the
 * latest picture and tells the observer about silence and frame rate. Senders and observer are
 * each called under a mutex of their own, so taking one away waits for a call in progress.
 */
#include "CaptureDevice.h"

#include <libyuv/convert.h>
#include <libyuv/rotate.h>
#include <libyuv/video_common.h>

#include <algorithm>

#include "../EngineClock.h"
#include "VideoSender.h"
#include "base/ThreadIf.h"
#include "base/trace/Trace.h"
#include "render/VideoRenders.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr int kSilenceMs = 500;
constexpr int kReportMs = 1000;
// Asked for when the capability names no size.
constexpr Orvane::CameraMode kUsual{1280, 720, 30};

/// JPEG's values go from 0 to 255, those of video from 16 to 235, and to 240 for colours (BT.601).
void fromJpegRange(VideoFrame& picture) {
    // Scales in 1/256 steps. Luma 255 gives (255 * 220 + 4224) >> 8 = 235 and 0 gives 16; for
    // colours the middle, 128, stays 128.
    const auto scale = [](std::span<std::uint8_t> plane, int factor, int offset) {
        for (std::uint8_t& value : plane) {
            value = static_cast<std::uint8_t>((value * factor + offset) >> 8);
        }
    };
    scale(picture.planes[0], 220, (16 << 8) + 128);
    scale(picture.planes[1], 225, 16 << 8);
    scale(picture.planes[2], 225, 16 << 8);
}

}  // namespace

CaptureDevice::CaptureDevice(int id, VideoRenders& renders,
                             std::shared_ptr<Orvane::Cameras> cameras, std::string camera)
    : mId(id), mRenders(renders), mCameras(std::move(cameras)), mCamera(std::move(camera)) {}

// ---- The owner's thread

bool CaptureDevice::start(const CaptureCapability& capability) {
    // Silence is counted from here, so the alarm does not go off before the first picture has had
    // its time.
    mPictureMs = EngineClock::ms();
    // Pushed pictures need no thread, and a second start while running keeps the mode of the
    // first.
    if (!mCameras || mThread.joinable()) return true;
    mMode = kUsual;
    if (capability.width > 0 && capability.height > 0) {
        mMode = {capability.width, capability.height, capability.maxFPS};
    }
    mStream = mCameras->open(mCamera, mMode);
    // A camera that was open before may be missing now; the thread then waits for it.
    if (!mStream && !mWasOpen) return false;
    mWasOpen = true;
    mIsStopping = false;
    mThread = std::thread([this] { run(); });
    return true;
}

void CaptureDevice::stop() {
    if (!mThread.joinable()) return;
    {
        // The flag changes under the lock that reopen waits with, or the wake-up could fall
        // between its check and its sleep and be missed.
        const std::lock_guard lock(mStopping);
        mIsStopping = true;
    }
    mStopped.notify_all();
    mThread.join();
    // Only after the join, since the thread uses the stream until then.
    mStream.reset();
}

void CaptureDevice::connect(int channel, VideoSender& sender) {
    const std::lock_guard lock(mDelivering);
    mSenders[channel] = &sender;
}

void CaptureDevice::disconnect(int channel) {
    const std::lock_guard lock(mDelivering);
    const auto sender = mSenders.find(channel);
    if (sender == mSenders.end()) return;
    // Still under the lock, so no new picture can reach the sender between this and its removal.
    sender->second->dropPicture();
    mSenders.erase(sender);
}

void CaptureDevice::setObserver(ViECaptureObserver* observer) {
    const std::lock_guard lock(mCallingBack);
    mObserver = observer;
    mIsAlarmed = false;
    // Both clocks start anew, so a new observer is not told of silence that came before it.
    mPictureMs = mToldMs = EngineClock::ms();
}

// ---- Pictures

void CaptureDevice::run() {
    resip::nameThisThread("VideoCapture");
    constexpr int kPatienceMs = 200;
    if (!mStream) reopen();  // it was given another mode while it was pulled out
    // reopen leaves the stream null only when stopping, and this check then ends the loop before
    // the stream is used.
    while (!mIsStopping) {
        Orvane::CameraPicture picture;
        const auto result = mStream->read(picture, kPatienceMs);
        if (result == Orvane::CameraStream::Result::Gone) {
            Trace::write(TraceKind::Warning, "VideoEngine", mId, "the camera has gone");
            reopen();
            continue;
        }
        if (result != Orvane::CameraStream::Result::Ok) continue;
        if (const auto converted = convert(picture)) push(converted);
    }
}

/// Returns when the camera is back, or on its end.
void CaptureDevice::reopen() {
    constexpr std::chrono::seconds kBetween(1);
    mStream.reset();
    std::unique_lock lock(mStopping);
    // Waits a second before each attempt, and ends at once when stop is called.
    while (!mStream && !mStopped.wait_for(lock, kBetween, [this] { return mIsStopping.load(); })) {
        // Opening may take long; stop must be able to set its flag meanwhile.
        lock.unlock();
        mStream = mCameras->open(mCamera, mMode);
        lock.lock();
    }
}

/// Null for what cannot be read, and while nobody has given a picture back.
VideoFramePtr CaptureDevice::convert(const Orvane::CameraPicture& picture) {
    using Orvane::CameraFormat;
    // Rounds down to even sizes, as colour planes have half the width and height: 641 becomes 640.
    const int width = picture.width & ~1, height = picture.height & ~1;
    // Rows may be longer than the picture is wide.
    const bool isYuyv = picture.format == CameraFormat::YUYV;
    // A stride shorter than the packed row is replaced by that row, so 0 works as well.
    const int row = std::max(picture.stride, (isYuyv ? 2 : 1) * picture.width);
    const int halfRow = (row + 1) / 2;
    const std::size_t luma = std::size_t(row) * std::size_t(picture.height);
    const std::size_t chroma = std::size_t(halfRow) * std::size_t((picture.height + 1) / 2);
    // The fewest bytes the conversion will touch. I420 of 640x480 without filling needs 307200 + 2
    // * 76800 = 460800; NV12 needs as many, its colours being interleaved. JPEG has no fixed size,
    // so it must merely not be empty.
    const std::size_t least = picture.format == CameraFormat::MJPEG ? 1
                              : isYuyv                              ? luma
                                                                    : luma + 2 * chroma;
    if (picture.bytes.size() < least) return nullptr;
    const auto out = mPool.take(width, height);
    if (!out) return nullptr;
    const std::uint8_t* const in = picture.bytes.data();
    // These converters share the order of their arguments: the source first, then the three planes
    // and the size.
    const auto convert = [&](auto how, auto... from) {
        return how(from..., out->planes[0].data(), out->strides[0], out->planes[1].data(),
                   out->strides[1], out->planes[2].data(), out->strides[2], width, height);
    };
    int failed = 0;
    switch (picture.format) {
        case CameraFormat::I420:
            failed =
                convert(libyuv::I420Copy, in, row, in + luma, halfRow, in + luma + chroma, halfRow);
            break;
        case CameraFormat::NV12:
            failed = convert(libyuv::NV12ToI420, in, row, in + luma, row);
            break;
        case CameraFormat::YUYV:
            failed = convert(libyuv::YUY2ToI420, in, row);
            break;
        case CameraFormat::MJPEG:
            failed =
                libyuv::MJPGToI420(in, picture.bytes.size(), out->planes[0].data(), out->strides[0],
                                   out->planes[1].data(), out->strides[1], out->planes[2].data(),
                                   out->strides[2], picture.width, picture.height, width, height);
            if (failed == 0) fromJpegRange(*out);
            break;
    }
    return failed != 0 ? nullptr : out;
}

VideoFramePtr CaptureDevice::turned(const VideoFramePtr& picture) {
    // Read once, since another thread may change it: the size and the rotation below must agree.
    const int turns = mTurns;
    if (turns == 0) return picture;
    // An odd number of quarter turns swaps the sides: 640x480 becomes 480x640.
    const bool isUpright = turns % 2 == 1;
    const auto out = mTurned.take(isUpright ? picture->height : picture->width,
                                  isUpright ? picture->width : picture->height);
    if (!out) return nullptr;
    constexpr libyuv::RotationMode kModes[] = {libyuv::kRotate0, libyuv::kRotate90,
                                               libyuv::kRotate180, libyuv::kRotate270};
    libyuv::I420Rotate(picture->planes[0].data(), picture->strides[0], picture->planes[1].data(),
                       picture->strides[1], picture->planes[2].data(), picture->strides[2],
                       out->planes[0].data(), out->strides[0], out->planes[1].data(),
                       out->strides[1], out->planes[2].data(), out->strides[2], picture->width,
                       picture->height, kModes[turns]);
    // The pooled picture does not bring this time along, and push needs it for the stamp.
    out->ntpMs = picture->ntpMs;
    return out;
}

void CaptureDevice::push(VideoFramePtr picture) {
    if (picture) picture = turned(picture);
    if (!picture) return;
    const std::int64_t nowMs = EngineClock::ms();
    // A time that the source gave is kept; 0 means that there is none.
    picture = stamped(picture, picture->ntpMs != 0 ? picture->ntpMs : nowMs);
    mPictureMs = nowMs;
    mPictures.add(1, nowMs);
    mRenders.show(mId, picture);
    // Held for the whole round, so a sender must not connect or disconnect from within its push.
    const std::lock_guard lock(mDelivering);
    for (const auto& [channel, sender] : mSenders) sender->push(picture);
}

void CaptureDevice::process() {
    const std::int64_t nowMs = EngineClock::ms();
    const bool isSilent = nowMs - mPictureMs > kSilenceMs;
    const std::lock_guard lock(mCallingBack);
    if (!mObserver) return;
    // Tells only of changes: once when silence begins, once when it ends.
    if (std::exchange(mIsAlarmed, isSilent) != isSilent) {
        mObserver->NoPictureAlarm(mId, isSilent);
    }
    if (nowMs - mToldMs < kReportMs) return;
    mToldMs = nowMs;
    // The observer takes the rate in one byte, so it is capped; a rate of 0 is not reported.
    const unsigned rate = std::min(mPictures.perSecond(nowMs), 255U);
    if (rate > 0) mObserver->CapturedFrameRate(mId, static_cast<unsigned char>(rate));
}

}  // namespace engine
}  // namespace webrtc
