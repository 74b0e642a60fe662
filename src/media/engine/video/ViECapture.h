#pragma once

#include <string>

#include "VideoFrame.h"

namespace webrtc {
inline namespace engine {

class VideoEngine;

/// 0 x 0: what the camera has nearest to 1280 x 720.
struct CaptureCapability {
    int width = 0;
    int height = 0;
    int maxFPS = 0;
};

/// Called on the module thread.
class ViECaptureObserver {
public:
    virtual ~ViECaptureObserver() = default;
    virtual void CapturedFrameRate(int capture, unsigned char fps) = 0;

    /// Raised after 500 ms without a picture.
    virtual void NoPictureAlarm(int capture, bool raised) = 0;
};

/// Takes the pictures of a source that is no camera. Any thread, one picture at a time.
class PictureInput {
public:
    /// The engine stamps it with the time at which it comes, unless it has one.
    virtual void push(VideoFramePtr picture) = 0;

protected:
    ~PictureInput() = default;
};

/// Where pictures come from. Capture devices count from 1000, so that no channel has their number.
class ViECapture {
public:
    static ViECapture* GetInterface(VideoEngine* engine);

    /// Reads the list of cameras anew.
    virtual int NumberOfCaptureDevices() = 0;
    virtual int GetCaptureDevice(int index, std::string& name, std::string& uniqueId) = 0;
    virtual int NumberOfCapabilities(const std::string& uniqueId) = 0;
    virtual int GetCaptureCapability(const std::string& uniqueId, int index,
                                     CaptureCapability& capability) = 0;

    virtual int AllocateCaptureDevice(const std::string& uniqueId, int& capture) = 0;
    /// `input` lives until the device is released.
    virtual int AllocateExternalCaptureDevice(int& capture, PictureInput*& input) = 0;
    virtual int ReleaseCaptureDevice(int capture) = 0;

    /// Opens the camera; -1 when another program holds it.
    virtual int StartCapture(int capture, const CaptureCapability& capability) = 0;
    virtual int StopCapture(int capture) = 0;

    /// In place of the one that the channel had.
    virtual int ConnectCaptureDevice(int capture, int channel) = 0;
    virtual int DisconnectCaptureDevice(int channel) = 0;

    /// Clockwise, 0 to 3. How the device is held and how its pictures lie add up.
    virtual int SetRotateCapturedFrames(int capture, int quarterTurns) = 0;
    virtual int SetImageOrientation(int capture, int quarterTurns) = 0;

    virtual int RegisterObserver(int capture, ViECaptureObserver& observer) = 0;
    virtual int DeregisterObserver(int capture) = 0;

protected:
    ~ViECapture() = default;
};

}  // namespace engine
}  // namespace webrtc
