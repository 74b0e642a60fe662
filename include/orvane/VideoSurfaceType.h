#pragma once

namespace Orvane {
namespace Media {

/// What a surface is that shows video.
enum VideoSurfaceType : int {
    VideoSurfaceType_Detect = 0,
    VideoSurfaceType_Window = 1,
    VideoSurfaceType_Control = 2,  ///< one of the application's own user interface
};

}  // namespace Media
}  // namespace Orvane
