#pragma once

#include <atomic>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

#include "../ModuleThread.h"
#include "RateMeter.h"
#include "ViECapture.h"
#include "platform/Camera.h"

namespace webrtc {
inline namespace engine {

class VideoRenders;
class VideoSender;

/// One source of pictures: a camera, read on a thread of its own, or whoever pushes. A camera that
/// was pulled out goes on when it is back.
class CaptureDevice final : public PictureInput, public ModuleThread::Module {
public:
    /// Without `cameras` pictures are pushed.
    CaptureDevice(int id, VideoRenders& renders, std::shared_ptr<Orvane::Cameras> cameras = {},
                  std::string camera = {});
    ~CaptureDevice() { stop(); }

    int id() const { return mId; }

    // ---- The owner's thread

    /// False when the camera is not to be had, and never was.
    bool start(const CaptureCapability& capability);
    void stop();
    void connect(int channel, VideoSender& sender);
    /// Returns when no picture is being given to it.
    void disconnect(int channel);
    void setTurns(int quarterTurns) { mTurns = quarterTurns & 3; }
    /// Null takes it away and returns when it is not being called.
    void setObserver(ViECaptureObserver* observer);

    // ---- Any thread

    void push(VideoFramePtr picture) override;
    void process() override;

private:
    void run();
    void reopen();
    VideoFramePtr convert(const Orvane::CameraPicture& picture);
    VideoFramePtr turned(const VideoFramePtr& picture);

    const int mId;
    VideoRenders& mRenders;
    const std::shared_ptr<Orvane::Cameras> mCameras;
    const std::string mCamera;
    Orvane::CameraMode mMode;
    bool mWasOpen = false;
    std::unique_ptr<Orvane::CameraStream> mStream;  // the thread's while it runs
    std::mutex mStopping;
    std::condition_variable mStopped;
    std::atomic<bool> mIsStopping{false};
    std::thread mThread;
    VideoFramePool mPool{6}, mTurned{4};
    std::atomic<int> mTurns{0};

    std::mutex mDelivering;  // held while a picture is handed out
    std::map<int, VideoSender*> mSenders;

    std::mutex mCallingBack;  // held while the observer is called
    ViECaptureObserver* mObserver = nullptr;
    bool mIsAlarmed = false;
    std::int64_t mToldMs = 0;
    std::atomic<std::int64_t> mPictureMs{0};  // when the latest came, or capture began
    RateMeter mPictures;
};

}  // namespace engine
}  // namespace webrtc
