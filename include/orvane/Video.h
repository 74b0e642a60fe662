#pragma once

#include <orvane/VideoHandler.h>
#include <orvane/VideoSurfaceType.h>

namespace Orvane {
namespace Media {

class MediaManager;

enum VideoCaptureResolution : int {
    VideoCaptureResolution_Default = 0,
    VideoCaptureResolution_176x144 = 1,
    VideoCaptureResolution_352x288 = 2,
    VideoCaptureResolution_640x480 = 3,
    VideoCaptureResolution_1280x720 = 4,
    VideoCaptureResolution_1920x1080 = 5,
    VideoCaptureResolution_Largest = 6,
    VideoCaptureResolution_848x480 = 7,
};

/// How the camera is turned, clockwise.
enum VideoOrientation : int {
    VideoOrientation_0 = 0,
    VideoOrientation_90 = 1,
    VideoOrientation_180 = 2,
    VideoOrientation_270 = 3,
};

/// How its pictures lie, clockwise. Adds to the camera's.
enum VideoImageOrientation : int {
    VideoImageOrientation_0 = 0,
    VideoImageOrientation_90 = 1,
    VideoImageOrientation_180 = 2,
    VideoImageOrientation_270 = 3,
};

enum VideoMixMode : int {
    VideoMixMode_Conference = 0,  ///< who is in several calls shows them to each other
    VideoMixMode_None = 1,
};

struct H264Config {
    bool packetizationMode1Offered = true;
    bool packetizationMode0First = false;
};

struct PacketLossConfig {
    int mode = 0;  ///< 2: lost packets are sent again in a stream of their own (RTX)
    int parameter = 0;
};

/// Cameras, windows and codecs.
///
/// Begin with MediaManager::initializeMediaStack: before that nobody answers what devices there
/// are. Any thread may call. Calls return at once, with 0, and are carried out in their order on
/// the phone's worker; those that set a surface wait for it. Answers come to the handler.
///
/// A surface is the number of an X11 window, or the id of a control that stands in
/// WindowsVideoControl::VideoControlList. Null takes the pictures out of it. The X server must have
/// the window already: flush what creates it, or name it again afterwards. A window that takes the
/// place of a closed one is also named again, even under the same number.
class ORVANE_API Video {
public:
    /// Devices that are no cameras, for `setCaptureDevice`: what was chosen by
    /// VideoExt::setScreenshareCaptureDevice, and a black picture.
    static constexpr unsigned int kScreenShareDevice = 32769;
    static constexpr unsigned int kCustomSourceDevice = 32770;

    /// Null for null.
    static Video* getInterface(MediaManager* manager);

    /// Replaces the handler, which MediaManager::process calls. To remove it, pass null, on the
    /// thread that calls `process`: the events so far are delivered, and the handler is out of use
    /// when this returns.
    virtual int setHandler(VideoHandler* handler) = 0;

    // ---- The camera

    virtual int queryDeviceList() = 0;
    /// Another camera takes over at once; what is no camera, after `stopCapture` and
    /// `startCapture`.
    virtual int setCaptureDevice(unsigned int deviceId) = 0;
    virtual int setCaptureDeviceOrientation(VideoOrientation orientation) = 0;
    virtual int setCaptureImageOrientation(VideoImageOrientation orientation) = 0;

    // ---- Who is seen where

    /// Of one stream; all others show in the one that is set without a stream.
    virtual int setIncomingVideoRenderTarget(int streamId, void* surface,
                                             VideoSurfaceType type) = 0;
    virtual int setIncomingVideoRenderTarget(void* surface, VideoSurfaceType type) = 0;
    /// Our own picture.
    virtual int setLocalVideoRenderTarget(void* surface, VideoSurfaceType type) = 0;
    /// Of the camera itself: peers get no larger pictures either.
    virtual int setLocalVideoPreviewResolution(VideoCaptureResolution resolution) = 0;

    /// Until then calls send no pictures. The first camera, unless one was chosen.
    virtual int startCapture() = 0;
    virtual int stopCapture() = 0;

    // ---- Codecs, for calls that begin afterwards. Ids are those of the codec list. Three calls at
    // once can have H.264; another peer who knows nothing else is not seen.

    /// Id 0: of all codecs.
    virtual int setPreferredResolution(unsigned int codecId, VideoCaptureResolution resolution) = 0;
    virtual int queryCodecList() = 0;
    virtual int setCodecEnabled(unsigned int codecId, bool enabled) = 0;
    virtual int setCodecPriority(unsigned int codecId, unsigned int priority) = 0;
    virtual int setCodecPayloadType(unsigned int codecId, unsigned int payloadType) = 0;
    /// Codecs run on the processor; these two change nothing.
    virtual int setCodecEncodingHardwareAccelerationEnabled(unsigned int codecId, bool enabled) = 0;
    virtual int setCodecDecodingHardwareAccelerationEnabled(unsigned int codecId, bool enabled) = 0;
    virtual int setPacketLossConfig(unsigned int codecId, const PacketLossConfig& config) = 0;

    /// Not of a shared screen. Peers keep the last picture that they had.
    virtual int setVideoMute(bool enabled) = 0;
    virtual int setVideoMixMode(VideoMixMode mode) = 0;
    /// When off, calls other than those that stop, remove and configure H.264 are refused.
    virtual int setVideoApiEnabled(bool enabled) = 0;
    /// The DSCP value of media packets, of sound too. 46 at first.
    virtual int setVideoDscp(unsigned int mediaDscp) = 0;
    virtual int setVideoUseQosFastlane(bool useQosFastlane, bool useMarking) = 0;
    /// Cameras have none here.
    virtual int showPropertyPage(void* parentWindow) = 0;
    virtual int setCodecConfig(const H264Config& config) = 0;

    /// Hands what one stream receives to another as it came, without decoding. H.264 alone.
    virtual int connectVideoStreams(int recvStreamId, int sendStreamId) = 0;
    virtual int disconnectVideoStreams(int recvStreamId, int sendStreamId) = 0;
    virtual int requestKeyFrame(int streamId) = 0;

protected:
    virtual ~Video() = default;
};

}  // namespace Media
}  // namespace Orvane
