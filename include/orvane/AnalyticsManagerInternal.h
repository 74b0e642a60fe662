#pragma once

#include <orvane/AnalyticsManager.h>
#include <orvane/VideoHandler.h>

namespace Orvane {
namespace Analytics {

/// What an AnalyticsManager is told of things that have no event. Every AnalyticsManager is one.
/// Any thread.
class ORVANE_API AnalyticsManagerInt : public AnalyticsManager {
public:
    /// The application has chosen this camera.
    virtual void videoCaptureDeviceFired(Media::VideoDeviceInfo device) = 0;
    virtual void ConvRecordingStarted(int conversation) = 0;

protected:
    ~AnalyticsManagerInt() override = default;
};

}  // namespace Analytics
}  // namespace Orvane
