#pragma once

#include <orvane/VideoSurfaceType.h>

#include <functional>
#include <memory>

namespace recon {
class RtpStream;
}
namespace webrtc_recon {
class MediaStackImpl;
class VideoRtpStream;
}  // namespace webrtc_recon

namespace Orvane {
namespace SipConversation {

/// The pictures of a call: where its peer is seen, and key frames for peers that RTCP does not
/// reach. It goes over to the next stream as CallStreams does. On the phone's worker.
class CallVideo {
public:
    /// `askForKeyFrame` tells the peer by SIP; it is called every three seconds at most.
    CallVideo(std::shared_ptr<webrtc_recon::MediaStackImpl> stack,
              std::function<void()> askForKeyFrame);
    ~CallVideo() { end(); }

    void follow(const std::shared_ptr<recon::RtpStream>& stream);
    void end();

    /// Null when there is none (any more).
    std::shared_ptr<webrtc_recon::VideoRtpStream> stream() const;
    /// Of the video engine; -1 when there is none.
    int channel() const;

    /// Kept for streams to come. Null changes nothing.
    void setTarget(void* surface, Media::VideoSurfaceType type);

    /// The peer has asked for it.
    void sendKeyFrame();

private:
    void show();
    void onKeyFrameWanted();

    const std::shared_ptr<webrtc_recon::MediaStackImpl> mStack;
    const std::function<void()> mAskForKeyFrame;
    std::weak_ptr<webrtc_recon::VideoRtpStream> mStream;
    void* mSurface = nullptr;
    Media::VideoSurfaceType mSurfaceType = Media::VideoSurfaceType_Detect;
    std::uint64_t mAskedMs = 0;
};

}  // namespace SipConversation
}  // namespace Orvane
