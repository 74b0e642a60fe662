#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

#include "PictureSource.h"
#include "media/engine/video/PictureSize.h"
#include "media/engine/video/ViECapture.h"

namespace Orvane {

struct GrabbedImage;

namespace Media {

/// Sends what a screen or a window shows, with a red border around it. On a thread of its own.
class ScreenShare final : public PictureSource {
public:
    /// `onError` is called once, on that thread, when there is no such source (any more).
    ScreenShare(unsigned source, unsigned maxFramerate, webrtc::PictureInput& input,
                std::function<void()> onError);
    ~ScreenShare() override;

    void setMaxFramerate(unsigned framesPerSecond) override;

    /// Sides in multiples of 16, and no more than coders take.
    static webrtc::PictureSize sizeFor(int width, int height);

private:
    void run();
    bool capture();
    bool convert(GrabbedImage image);
    webrtc::VideoFramePtr makePicture();

    const unsigned mSource;
    webrtc::PictureInput& mInput;
    const std::function<void()> mOnError;
    std::atomic<unsigned> mMaxFramerate;
    webrtc::VideoFramePool mPool{4};
    std::shared_ptr<webrtc::VideoFrame> mGrabbed;  // the thread's

    std::mutex mMutex;
    std::condition_variable mChanged;
    bool mIsStopping = false;
    std::thread mThread;
};

}  // namespace Media
}  // namespace Orvane
