#pragma once

#include <orvane/VideoHandler.h>

namespace Orvane {
namespace Media {

class MediaManager;

/// Shared screens, and what tunes video further. Called like `Video`.
class ORVANE_API VideoExt {
public:
    /// Null for null.
    static VideoExt* getInterface(MediaManager* manager);

    /// Whether the camera may give pictures larger than 1280 x 720.
    virtual int set1080pEnabled(bool enabled) = 0;

    /// Sends the chosen screen or window, in those calls and peer connections alone whose
    /// `videoCaptureDeviceId` is `Video::kScreenShareDevice`. The handler hears when that fails.
    /// With several peers whose cameras are on, each sees the screen in a quarter of the picture,
    /// beside the others: `VideoMixMode_None` leaves it whole, and so does a mix contribution of 0.
    /// Under Wayland the desktop itself asks the user what to share in place of a chosen screen.
    virtual int startScreenshare(ScreenShareHandler* handler) = 0;
    virtual int stopScreenshare() = 0;

    // There are no video server and no snapshots: these four change nothing.
    virtual int startWebsocketServer(VideoWebsocketServerHandler* handler) = 0;
    virtual int startWebsocketServerForReceiveStream(int streamId) = 0;
    virtual int stopWebsocketServer() = 0;
    virtual int createSnapshotForReceiveStream(int streamId, const orv::string& fileName,
                                               VideoSnapshotHandler* handler) = 0;

    /// Shows damaged pictures rather than the last good one.
    virtual int setBrokenKeyFrameSupportEnabled(bool enabled) = 0;
    /// In pictures; 0: on request.
    virtual int setKeyFramePeriod(int period) = 0;

    virtual int queryScreenshareDeviceList(ScreenshareDeviceListHandler* handler,
                                           bool includeScreens, bool includeWindows) = 0;
    /// From the next `startScreenshare` on: until then the former one is shared.
    virtual int setScreenshareCaptureDevice(unsigned int deviceId) = 0;
    /// `keep`: for every phone of the process, in place of what they ask for; 0 ends that.
    virtual int setScreenshareCaptureMaxFramerate(unsigned int maxFramerate, bool keep) = 0;

    /// Whether H.264 is offered in one unit a packet, too.
    virtual int setInterleavedModeEnabled(bool enabled) = 0;

protected:
    virtual ~VideoExt() = default;
};

}  // namespace Media
}  // namespace Orvane
