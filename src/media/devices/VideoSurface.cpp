/*
 * Sorts a surface by null first, then by the told type, and last by a lookup among the registered
 * controls.
 */
#include "VideoSurface.h"

#include <orvane/WindowsVideoControl.h>

namespace Orvane {
namespace Media {

webrtc::SurfaceType toSurfaceType(void* surface, VideoSurfaceType type) {
    if (!surface) return webrtc::SurfaceType::None;
    if (type == VideoSurfaceType_Window) return webrtc::SurfaceType::Window;
    if (type == VideoSurfaceType_Control) return webrtc::SurfaceType::Control;
    // The pointer's value itself is the id to look up; it is not dereferenced here.
    const auto id = static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(surface));
    return WindowsVideoControl::VideoControlList::getDX9EXVideoControlDetails(id)
               ? webrtc::SurfaceType::Control
               : webrtc::SurfaceType::Window;
}

}  // namespace Media
}  // namespace Orvane
