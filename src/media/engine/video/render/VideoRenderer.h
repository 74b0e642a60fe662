#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "../ViERender.h"
#include "Composer.h"

namespace webrtc {
inline namespace engine {

/// One surface and the pictures on it.
class VideoRenderer {
public:
    struct Place {
        unsigned zOrder = 0;
        float left = 0, top = 0, right = 1, bottom = 1;
    };

    /// Null when there is no such surface. Of a window `isThere` tells it, a little later.
    static std::shared_ptr<VideoRenderer> create(void* surface, SurfaceType type);
    virtual ~VideoRenderer() = default;

    // The owner's thread.
    void place(int id, const Place& place);
    void remove(int id);
    /// False once the application has closed the surface: what has its name now is another one.
    virtual bool isThere() const = 0;

    /// Any thread.
    void show(int id, const VideoFramePtr& picture);

protected:
    /// Something is new; on any thread.
    virtual void changed() = 0;

    /// Those with a picture, the lowest first.
    std::vector<Tile> tiles() const;

private:
    struct Shown {
        Place place;
        VideoFramePtr picture;
    };
    mutable std::mutex mMutex;
    std::map<int, Shown> mShown;
};

}  // namespace engine
}  // namespace webrtc
