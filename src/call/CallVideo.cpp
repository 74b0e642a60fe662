/*
 * Ties the picture of a call to whichever video stream it has at the time. The surface is
 * remembered and given to the mixer as soon as both it and a channel exist, whichever comes first.
 * Requests for key frames come back from the stream by a callback, which `end` must take off
 * before this object goes.
 */
#include "CallVideo.h"

#include "base/Clock.h"
#include "base/LogSubsystem.h"
#include "media/devices/VideoSurface.h"
#include "media/stack/MediaStackImpl.h"
#include "media/stack/MixerImpl.h"
#include "media/stack/VideoRtpStream.h"

namespace Orvane {
namespace SipConversation {

using webrtc_recon::VideoRtpStream;

CallVideo::CallVideo(std::shared_ptr<webrtc_recon::MediaStackImpl> stack,
                     std::function<void()> askForKeyFrame)
    : mStack(std::move(stack)), mAskForKeyFrame(std::move(askForKeyFrame)) {}

std::shared_ptr<VideoRtpStream> CallVideo::stream() const {
    auto stream = mStream.lock();
    return stream && stream->channel() >= 0 ? stream : nullptr;
}

int CallVideo::channel() const {
    const auto current = stream();
    return current ? current->channel() : -1;
}

void CallVideo::follow(const std::shared_ptr<recon::RtpStream>& stream) {
    const auto video = std::dynamic_pointer_cast<VideoRtpStream>(stream);
    if (!video || video == mStream.lock()) return;
    // The old stream may live on elsewhere, so it has to lose its callback before the new one is
    // stored.
    end();
    mStream = video;
    video->setKeyFrameRequestCallback([this] { onKeyFrameWanted(); });
    show();
}

void CallVideo::end() {
    // The callback holds a bare `this`. It is cleared even on a stream without a channel, which
    // `stream()` would hide.
    if (const auto stream = mStream.lock()) stream->setKeyFrameRequestCallback(nullptr);
    mStream.reset();
}

void CallVideo::setTarget(void* surface, Media::VideoSurfaceType type) {
    if (!surface) return;
    mSurface = surface;
    mSurfaceType = type;
    show();
}

void CallVideo::show() {
    if (!mSurface || channel() < 0) return;
    mStack->mixer().video().addVideoRenderer(channel(), mSurface,
                                             Media::toSurfaceType(mSurface, mSurfaceType));
}

void CallVideo::sendKeyFrame() {
    const auto video = stream();
    if (!video) return;
    LOG_AT(Info, LogSubsystem::SIP_CALL, "INFO request triggered a send key video frame");
    video->sendKeyFrame();
}

void CallVideo::onKeyFrameWanted() {
    constexpr std::uint64_t kBetweenMs = 3000;
    const std::uint64_t now = resip::Clock::monoMs();
    const auto video = stream();
    if (!video || video->canRequestKeyFrame()) return;
    // 0 means not asked yet. After a request at 10000 ms, one at 12000 is dropped and one at 13000
    // goes out; dropped ones do not move the time.
    if (mAskedMs != 0 && now - mAskedMs < kBetweenMs) return;
    mAskedMs = now;
    mAskForKeyFrame();
}

}  // namespace SipConversation
}  // namespace Orvane
