/*
 * Leads each id to the renderer of its surface, which ids on the same surface share. The owner's
 * thread alone changes mRenders, so it may look there without a lock; its changes take mMutex
 * exclusively, because show reads on other threads.
 */
#include "VideoRenders.h"

namespace webrtc {
inline namespace engine {

bool VideoRenders::add(int id, void* surface, SurfaceType type, const VideoRenderer::Place& place) {
    std::shared_ptr<VideoRenderer> renderer;
    if (type != SurfaceType::None) {
        std::erase_if(mSurfaces, [](const auto& entry) { return entry.second.expired(); });
        auto& known = mSurfaces[{surface, type}];
        renderer = known.lock();
        // A closed surface may have left its handle to a new one, so its renderer is not used
        // again, even if other ids still hold it.
        if (!renderer || !renderer->isThere()) {
            known = renderer = VideoRenderer::create(surface, type);
        }
    }
    const auto before = mRenders.find(id);
    const bool stays = renderer && before != mRenders.end() && before->second.renderer == renderer;
    if (!stays) remove(id);
    // By now the id has lost its former place, too: after a failed add it is shown nowhere.
    if (!renderer && type != SurfaceType::None) return false;
    if (renderer) renderer->place(id, place);
    const std::unique_lock lock(mMutex);
    // The id is placed before show can find it here, or its first picture would be dropped.
    // isStarted begins as false, so setStarted has to follow each add.
    mRenders[id] = {std::move(renderer)};
    return true;
}

bool VideoRenders::configure(int id, const VideoRenderer::Place& place) {
    const auto render = mRenders.find(id);
    if (render == mRenders.end()) return false;
    if (render->second.renderer) render->second.renderer->place(id, place);
    return true;
}

bool VideoRenders::setStarted(int id, bool on) {
    const std::unique_lock lock(mMutex);
    const auto render = mRenders.find(id);
    if (render == mRenders.end()) return false;
    render->second.isStarted = on;
    return true;
}

bool VideoRenders::remove(int id) {
    std::shared_ptr<VideoRenderer> renderer;  // ends without the lock: it calls the application
    {
        // Waits for a show under way; later ones no longer find the id, so none can hand over a
        // picture after the renderer's remove.
        const std::unique_lock lock(mMutex);
        const auto render = mRenders.find(id);
        if (render == mRenders.end()) return false;
        renderer = std::move(render->second.renderer);
        mRenders.erase(render);
    }
    if (renderer) renderer->remove(id);
    return true;
}

void VideoRenders::show(int id, const VideoFramePtr& picture) {
    const std::shared_lock lock(mMutex);
    const auto render = mRenders.find(id);
    if (render == mRenders.end() || !render->second.isStarted || !render->second.renderer) return;
    render->second.renderer->show(id, picture);
}

}  // namespace engine
}  // namespace webrtc
