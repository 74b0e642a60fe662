#pragma once

#include <orvane/MediaManager.h>

#include <map>
#include <memory>
#include <optional>

#include "MediaStackUser.h"
#include "PictureSource.h"
#include "VideoRecords.h"
#include "media/engine/video/ViECapture.h"
#include "reactor/DeadlineTimer.h"

namespace webrtc_recon {
class MediaStackImpl;
class VideoInterfaces;
class VideoMixer;
class ZmsiVideoCodec;
}  // namespace webrtc_recon

namespace Orvane {
namespace Media {

class MediaManagerInterface;

/// Where video events go.
class VideoEvents {
public:
    virtual void fireVideoCaptureStateChanged(int state) = 0;
    virtual void fireScreenShareError() = 0;

protected:
    ~VideoEvents() = default;
};

/// A phone's cameras, shared screens, surfaces and video codecs. Phone's worker.
///
/// What the application chooses is kept from the beginning on and put into the engine whenever the
/// media start.
class VideoImpl final : public MediaStackUser, private resip::DeadlineTimerHandler {
public:
    VideoImpl(MediaManagerInterface& media, VideoEvents& events);
    ~VideoImpl();

    // ---- The camera, or what stands for it

    VideoDeviceListUpdatedEvent deviceList();
    void setCaptureDevice(unsigned int id);
    void setTurns(int camera, int image);
    int cameraTurns() const { return mCameraTurns; }
    int imageTurns() const { return mImageTurns; }
    void setPreviewResolution(VideoCaptureResolution resolution);
    void startCapture();
    void stopCapture();

    // ---- Surfaces

    void setLocalTarget(void* surface, VideoSurfaceType type);
    /// `stream` below 0: of all streams that have none.
    void setIncomingTarget(int stream, void* surface, VideoSurfaceType type);

    // ---- Codecs

    VideoCodecListUpdatedEvent codecList() const;
    /// Without an id: all.
    void changeCodecs(std::optional<unsigned> id,
                      const std::function<void(webrtc_recon::ZmsiVideoCodec&)>& change);
    /// Id 0: of all.
    void setPreferredResolution(unsigned int codecId, VideoCaptureResolution resolution);
    void set1080pEnabled(bool enabled);
    void setProfile(DevicePerformanceProfile profile);

    // ---- Shared screens

    ScreenshareDeviceListEvent screenList(bool screens, bool windows) const;
    void setShareSource(unsigned int id) { mShareSource = id; }
    void setShareFramerate(unsigned framesPerSecond);
    void startShare();
    void stopShare();

private:
    enum class Kind { None, Camera, ScreenShare, Custom };

    /// A capture device of the engine, and who gives it its pictures.
    struct Capture {
        Kind kind = Kind::None;
        int id = -1;
        std::unique_ptr<PictureSource> source;  ///< null for a camera
        bool isRunning() const { return id >= 0; }
    };

    /// Hears the engine on its own thread.
    class Observer;

    void onMediaStackStarted() override;
    void onMediaStackStopping() override;
    void onTimer(unsigned short id, void* data) override;
    void onNoPicture(bool raised);
    void onShareLost(int capture);

    webrtc_recon::MediaStackImpl& stack() const;
    webrtc_recon::VideoInterfaces* engine() const;  ///< null while the media are not started
    webrtc_recon::VideoMixer& mixer() const;

    Capture openCamera();
    Capture openShare();
    Capture openCustom();
    void close(Capture& capture);
    void showLocal();
    void hideLocal();
    void updateFormat();
    webrtc::CaptureCapability largest() const;
    void apply(webrtc_recon::ZmsiVideoCodec& codec, VideoCaptureResolution resolution) const;

    MediaManagerInterface& mMedia;
    VideoEvents& mEvents;
    const std::shared_ptr<Observer> mObserver;

    // As the application has chosen it
    Kind mKind = Kind::Camera;
    std::string mCameraId;  ///< until one is chosen, that which served last
    bool mIsCameraChosen = false;
    unsigned mWantedCamera = 0;  ///< before the media have started, which know its name
    int mCameraTurns = 0, mImageTurns = 0;
    webrtc::CaptureCapability mFormat;  ///< 0 x 0: the camera's usual one
    bool mIsFormatFixed = false;
    bool mHas1080p = true;
    bool mWantsCapture = false, mWantsShare = false;  ///< as soon as the media start
    void* mLocalSurface = nullptr;
    VideoSurfaceType mLocalSurfaceType = VideoSurfaceType_Detect;
    unsigned mShareSource = 0, mShareFramerate = 30;
    DevicePerformanceProfile mProfile = DevicePerformanceProfile_Desktop;
    /// The largest, where nothing was chosen.
    std::map<const webrtc_recon::ZmsiVideoCodec*, VideoCaptureResolution> mResolutions;

    Capture mCapture, mShare;  ///< while they run
    bool mIsLocalShown = false;
    bool mIsPictureMissing = false;  ///< and the application knows it
    resip::DeadlineTimer mNoPictureTimer;
};

}  // namespace Media
}  // namespace Orvane
