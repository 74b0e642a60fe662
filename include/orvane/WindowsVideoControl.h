#pragma once

#include <orvane/Export.h>

#include <cstdint>
#include <functional>

namespace Orvane {
namespace WindowsVideoControl {

/// A picture in memory: 32-bit pixels, blue first, `stride` bytes from row to row.
struct VideoSurface {
    unsigned int width = 0;
    unsigned int height = 0;
    unsigned int stride = 0;
    const std::uint8_t* pixels = nullptr;
};

/// Composes the picture of one control. The control calls it, on a thread of its own choice.
class ORVANE_API WindowsVideoRenderer {
public:
    /// The largest surface that the control can show.
    virtual int setScreenSize(unsigned int width, unsigned int height) = 0;
    virtual int onVideoWindowChanged(void* window) = 0;

    /// Draws what is new into the surface, which changes at no other time. The size counts for
    /// controls of type 4; for others it is that of the largest picture.
    virtual int UpdateRenderSurface(unsigned int width, unsigned int height) = 0;

    /// Writes a line into the media log.
    virtual void logMessage(int level, const char* format, ...) = 0;

protected:
    virtual ~WindowsVideoRenderer() = default;
};

/// A control of any toolkit that shows video. Its callbacks may come on any thread and are called
/// without a lock. The phone waits for them before it takes a picture away: they must not wait for
/// another thread, remove a handler or release the phone.
struct WindowsVideoControlDetails {
    int videoControlType = 0;  ///< 4: the control says how large its surface is
    void* videoWindow = nullptr;

    /// The renderer that serves the control; null when it goes.
    std::function<void(WindowsVideoRenderer* renderer)> setVideoRenderer;
    /// The surface to show from now on; null, 0, 0: none any more. Called within
    /// `UpdateRenderSurface`, and when the renderer goes.
    std::function<void(const VideoSurface* surface, unsigned int width, unsigned int height)>
        onVideoSurfaceUpdated;
    /// Something is new: `UpdateRenderSurface` draws it.
    std::function<void()> onVideoFrameReady;
};

/// Where the application registers its controls. Their ids stand for a window wherever the library
/// takes a surface. Any thread.
class ORVANE_API VideoControlList {
public:
    /// `details` stays as it is until it is removed. In place of the one that had this id.
    static void addDX9ExVideoControl(unsigned int id, WindowsVideoControlDetails* details);
    /// Null when there is none.
    static WindowsVideoControlDetails* getDX9EXVideoControlDetails(unsigned int id);
    /// Returns when none of its callbacks is under way; none comes afterwards. Not to be called by
    /// them.
    static void removeDX9ExVideoControl(unsigned int id);
};

}  // namespace WindowsVideoControl
}  // namespace Orvane
