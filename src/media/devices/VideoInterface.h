/*
 * Declares the object that serves both public video interfaces of a phone. Calls come in on
 * threads of the application and change state on the SDK reactor; mIsEnabled is the gate they meet
 * on the way and is therefore atomic. VideoImpl does the device work and reports back through the
 * privately inherited VideoEvents, from where events are queued for the application. The order of
 * the data members matters, because later ones are built from earlier ones.
 */
#pragma once

#include <orvane/Video.h>
#include <orvane/VideoExt.h>

#include <atomic>

#include "MediaHandler.h"
#include "VideoImpl.h"

namespace Orvane {
namespace Media {

/// The module behind Video and VideoExt. A call is logged, copied and posted; events go through the
/// media manager's queue.
class VideoInterface final : public Video,
                             public VideoExt,
                             public PhoneModule,
                             private VideoEvents {
public:
    // Keeps the media manager's pointer without owning it; the manager must outlive the module, as
    // nearly each call goes through it.
    VideoInterface(PhoneInterface* phone, MediaManagerInterface* media);

    // ---- For other modules

    /// Calls the application from MediaManager::process.
    void postCallback(resip::ReadCallbackBase* callback) { mMedia->callbackFifo()->post(callback); }
    // Asks the media manager anew on each call and stores nothing here.
    webrtc_recon::MediaStackImpl* getMediaStack() const { return mMedia->getMediaStack(); }
    // Takes effect on the calling thread, unlike the calls of the application.
    void updatePerformanceProfile(DevicePerformanceProfile profile);

    // ---- Video

    int setHandler(VideoHandler* handler) override;
    int queryDeviceList() override;
    int setCaptureDevice(unsigned int deviceId) override;
    int setCaptureDeviceOrientation(VideoOrientation orientation) override;
    int setCaptureImageOrientation(VideoImageOrientation orientation) override;
    int setIncomingVideoRenderTarget(int streamId, void* surface, VideoSurfaceType type) override;
    int setIncomingVideoRenderTarget(void* surface, VideoSurfaceType type) override;
    int setLocalVideoRenderTarget(void* surface, VideoSurfaceType type) override;
    int setLocalVideoPreviewResolution(VideoCaptureResolution resolution) override;
    int startCapture() override;
    int stopCapture() override;
    int setPreferredResolution(unsigned int codecId, VideoCaptureResolution resolution) override;
    int queryCodecList() override;
    int setCodecEnabled(unsigned int codecId, bool enabled) override;
    int setCodecPriority(unsigned int codecId, unsigned int priority) override;
    int setCodecPayloadType(unsigned int codecId, unsigned int payloadType) override;
    int setCodecEncodingHardwareAccelerationEnabled(unsigned int codecId, bool enabled) override;
    int setCodecDecodingHardwareAccelerationEnabled(unsigned int codecId, bool enabled) override;
    int setPacketLossConfig(unsigned int codecId, const PacketLossConfig& config) override;
    int setVideoMute(bool enabled) override;
    int setVideoMixMode(VideoMixMode mode) override;
    // Gates posted calls, new handlers and new surfaces. Stopping and detaching stay possible
    // while it is off.
    int setVideoApiEnabled(bool enabled) override;
    int setVideoDscp(unsigned int mediaDscp) override;
    int setVideoUseQosFastlane(bool useQosFastlane, bool useMarking) override;
    int showPropertyPage(void* parentWindow) override;
    int setCodecConfig(const H264Config& config) override;
    int connectVideoStreams(int recvStreamId, int sendStreamId) override;
    int disconnectVideoStreams(int recvStreamId, int sendStreamId) override;
    int requestKeyFrame(int streamId) override;

    // ---- VideoExt

    int set1080pEnabled(bool enabled) override;
    int startScreenshare(ScreenShareHandler* handler) override;
    // Waits for the worker, and once it returns the handler given to startScreenshare gets no more
    // calls.
    int stopScreenshare() override;
    int startWebsocketServer(VideoWebsocketServerHandler* handler) override;
    int startWebsocketServerForReceiveStream(int streamId) override;
    int stopWebsocketServer() override;
    int createSnapshotForReceiveStream(int streamId, const orv::string& fileName,
                                       VideoSnapshotHandler* handler) override;
    int setBrokenKeyFrameSupportEnabled(bool enabled) override;
    int setKeyFramePeriod(int period) override;
    int queryScreenshareDeviceList(ScreenshareDeviceListHandler* handler, bool includeScreens,
                                   bool includeWindows) override;
    int setScreenshareCaptureDevice(unsigned int deviceId) override;
    // With keep, the limit is shared by the phones of the process and overrides what later calls
    // ask for, until 0 is kept.
    int setScreenshareCaptureMaxFramerate(unsigned int maxFramerate, bool keep) override;
    int setInterleavedModeEnabled(bool enabled) override;

    // The object deletes itself, so it must have been created with new and must not be touched
    // afterwards.
    void Release() override { delete this; }

private:
    // Private, so that outside code cannot delete the module or put it on the stack and has to use
    // Release().
    ~VideoInterface() override = default;

    // Called by mImpl through VideoEvents; the inheritance is private, so others cannot raise
    // these events.
    void fireVideoCaptureStateChanged(int state) override;
    void fireScreenShareError() override;

    /// Any thread; nothing reaches the handler any more.
    void retire(ScreenShareHandler* former);
    /// Logs the call, with its arguments, and posts the work; refuses it while the API is off.
    template <typename Work, typename... Args>
    int post(const char* call, Work work, const Args&... args);
    /// The same for what stops and removes, which always works; waits until it is done.
    template <typename Work, typename... Args>
    int execute(const char* call, Work work, const Args&... args);
    // Costs one check while debug logging is off.
    template <typename... Args>
    void log(const char* call, const Args&... args) const;
    // Logs the event and passes it to mHandlers; the event type needs a stream operator.
    template <typename Member, typename Event>
    void fire(const char* name, Member member, const Event& event);

    MediaManagerInterface* const mMedia;
    // Written by the application's thread and read by any caller, without a trip to the reactor.
    std::atomic<bool> mIsEnabled{true};

    // Of the worker
    EventHandler<VideoHandler, null_handle_t> mHandlers;
    // Holds on to mHandlers, so it must be declared after it.
    MediaHandler<VideoHandler> mHandler{*mMedia, mHandlers};
    // Not owned. Exchanged only in work on the reactor, which is why no lock guards it.
    ScreenShareHandler* mShareHandler = nullptr;
    // Last, so that it is destroyed first, while the handlers it reports to are still there.
    VideoImpl mImpl;
};

}  // namespace Media
}  // namespace Orvane
