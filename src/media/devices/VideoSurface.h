#pragma once

#include <orvane/VideoSurfaceType.h>

#include "media/engine/video/ViERender.h"

namespace Orvane {
namespace Media {

/// What the engine takes a surface of the application for. One whose type is not told is a
/// registered control, or else an X11 window; null is none.
webrtc::SurfaceType toSurfaceType(void* surface, VideoSurfaceType type);

}  // namespace Media
}  // namespace Orvane
