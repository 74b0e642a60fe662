#pragma once

#include <atomic>

#include "VideoRenderer.h"
#include "platform/Display.h"

namespace webrtc {
inline namespace engine {

/// Draws into an X11 window, on a thread of its own, when something is new or the window has lost
/// what it showed. When the application closes the window, it is done. The thread holds it, too:
/// nobody waits for an X server that hangs.
class WindowRenderer final : public VideoRenderer {
public:
    /// Null when there is no such window.
    static std::shared_ptr<VideoRenderer> create(std::uintptr_t window);

private:
    explicit WindowRenderer(std::unique_ptr<Orvane::Canvas> canvas);
    bool isThere() const override { return mIsThere; }
    void changed() override;
    void run();
    bool draw();

    const std::unique_ptr<Orvane::Canvas> mCanvas;
    Composer mComposer;  // the thread's
    std::atomic<bool> mIsNew{true}, mIsThere{true}, mIsStopping{false};
};

}  // namespace engine
}  // namespace webrtc
