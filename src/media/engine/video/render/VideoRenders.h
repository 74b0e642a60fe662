#pragma once

#include <map>
#include <memory>
#include <shared_mutex>

#include "VideoRenderer.h"

namespace webrtc {
inline namespace engine {

/// Where the pictures of channels and capture devices are shown. Those with one surface share its
/// renderer. The owner's thread, but for `show`.
class VideoRenders {
public:
    /// In place of where it was shown before; on the same surface its picture stays. False when
    /// there is no such surface.
    bool add(int id, void* surface, SurfaceType type, const VideoRenderer::Place& place);
    bool configure(int id, const VideoRenderer::Place& place);
    bool setStarted(int id, bool on);
    /// Returns when its pictures are in no renderer's hands.
    bool remove(int id);

    /// Any thread.
    void show(int id, const VideoFramePtr& picture);

private:
    struct Render {
        std::shared_ptr<VideoRenderer> renderer;  // null: the surface shows nothing
        bool isStarted = false;
    };
    std::shared_mutex mMutex;  // shared while a picture is shown
    std::map<int, Render> mRenders;
    std::map<std::pair<void*, SurfaceType>, std::weak_ptr<VideoRenderer>> mSurfaces;
};

}  // namespace engine
}  // namespace webrtc
