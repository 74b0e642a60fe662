/*
 * Keeps the place and the latest picture of each id on one surface and hands them out as tiles in
 * drawing order. Changes are made under mMutex, and changed() is called after its release, so that
 * an implementation may call tiles(), which locks it again.
 */
#include "VideoRenderer.h"

#include <algorithm>

#include "ControlRenderer.h"
#include "WindowRenderer.h"

namespace webrtc {
inline namespace engine {

std::shared_ptr<VideoRenderer> VideoRenderer::create(void* surface, SurfaceType type) {
    const auto id = reinterpret_cast<std::uintptr_t>(surface);
    if (type == SurfaceType::Window) return WindowRenderer::create(id);
    if (type == SurfaceType::Control) return ControlRenderer::create(static_cast<unsigned>(id));
    return nullptr;
}

void VideoRenderer::place(int id, const Place& place) {
    {
        const std::lock_guard lock(mMutex);
        // A new id gets an entry without a picture; a known one keeps its picture when it moves.
        mShown[id].place = place;
    }
    changed();
}

void VideoRenderer::remove(int id) {
    {
        const std::lock_guard lock(mMutex);
        mShown.erase(id);
    }
    changed();
}

void VideoRenderer::show(int id, const VideoFramePtr& picture) {
    {
        const std::lock_guard lock(mMutex);
        const auto shown = mShown.find(id);
        // A late picture must not bring back an id that has been removed.
        if (shown == mShown.end()) return;
        shown->second.picture = picture;
    }
    changed();
}

std::vector<Tile> VideoRenderer::tiles() const {
    std::vector<std::pair<unsigned, Tile>> ordered;
    {
        const std::lock_guard lock(mMutex);
        for (const auto& [id, shown] : mShown) {
            const Place& at = shown.place;
            if (!shown.picture) continue;
            ordered.push_back({at.zOrder, {shown.picture, at.left, at.top, at.right, at.bottom}});
        }
    }
    // Equal zOrder keeps the order of the map: ids 7 and 3 at the same height come as 3, 7.
    std::stable_sort(ordered.begin(), ordered.end(),
                     [](const auto& a, const auto& b) { return a.first < b.first; });
    std::vector<Tile> tiles;
    for (auto& [order, tile] : ordered) tiles.push_back(std::move(tile));
    return tiles;
}

}  // namespace engine
}  // namespace webrtc
