#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

#include <cstdint>

namespace Orvane {
namespace Media {

struct VideoDeviceInfo {
    orv::string friendlyName;
    unsigned int id = 0;  ///< for `Video`; the same while the camera is there
    int orientation = 0;
    unsigned int index = 0;
};

struct VideoDeviceListUpdatedEvent {
    orv::vector<VideoDeviceInfo> deviceInfo;
};

struct VideoCodecInfo {
    orv::string codecName;
    unsigned int id = 0;
    bool enabled = false;
    std::uint32_t minBandwidth = 0;  ///< bit/s
    std::uint32_t maxBandwidth = 0;
    std::uint32_t priority = 0;  ///< lower comes first in offers
    std::uint32_t payloadType = 0;
};

struct VideoCodecListUpdatedEvent {
    orv::vector<VideoCodecInfo> codecInfo;
};

struct VideoCaptureStateChangedEvent {
    /// 0 started, 1 stopped, 2 no picture for three seconds, 3 pictures again, 4 the camera cannot
    /// be opened.
    std::int32_t state = 0;
};

/// Hears of cameras and codecs, from MediaManager::process. What its operations return is ignored.
class ORVANE_API VideoHandler {
public:
    virtual int onVideoDeviceListUpdated(const VideoDeviceListUpdatedEvent& event) = 0;
    virtual int onVideoCodecListUpdated(const VideoCodecListUpdatedEvent& event) = 0;
    virtual int onVideoCaptureStateChanged(const VideoCaptureStateChangedEvent& event) = 0;
    virtual ~VideoHandler() = default;
};

/// What is shared cannot be seen any more, or never could.
class ORVANE_API ScreenShareHandler {
public:
    virtual void onScreenShareError() = 0;
    virtual ~ScreenShareHandler() = default;
};

struct ScreenshareDeviceInfo {
    unsigned int id = 0;  ///< for VideoExt::setScreenshareCaptureDevice
    orv::string title;
    bool isWindow = false;
};

/// Screens first, then windows.
struct ScreenshareDeviceListEvent {
    orv::vector<ScreenshareDeviceInfo> devices;
};

class ORVANE_API ScreenshareDeviceListHandler {
public:
    virtual void onScreenshareDeviceListUpdated(const ScreenshareDeviceListEvent& event) = 0;
    virtual ~ScreenshareDeviceListHandler() = default;
};

/// A handler that is one too is called at once, on the phone's worker.
class ORVANE_API VideoSyncHandler {
public:
    virtual ~VideoSyncHandler() = default;
};

/// Not called: there is no video server.
class ORVANE_API VideoWebsocketServerHandler {
public:
    virtual void onWebVideoServerReady(int port, int streamId) = 0;
    virtual ~VideoWebsocketServerHandler() = default;
};

/// Not called: there are no snapshots.
class ORVANE_API VideoSnapshotHandler {
public:
    virtual ~VideoSnapshotHandler() = default;
};

}  // namespace Media
}  // namespace Orvane
