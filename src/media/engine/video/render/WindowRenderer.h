#pragma once

#include <atomic>

#include "VideoRenderer.h"
#include "platform/Display.h"

namespace webrtc {
inline namespace engine {

/// Draws into an X11 window, on a thread of its own, when something is new or the window has lost
/// what it showed. When the application closes the window, it is done. The thread opens and holds
/// it, too: nobody waits for an X server that hangs or is far away.
class WindowRenderer final : public VideoRenderer {
public:
    /// Only `isThere` tells whether there is such a window, once the X server has said so.
    static std::shared_ptr<VideoRenderer> create(std::uintptr_t window);

private:
    explicit WindowRenderer(std::uintptr_t window) : mWindow(window) {}
    bool isThere() const override { return mIsThere; }
    void changed() override;
    void wake();
    void run();
    void open();
    bool draw();

    const std::uintptr_t mWindow;
    std::unique_ptr<Orvane::Canvas> mCanvas;  // the thread's, like the next
    Composer mComposer;
    std::atomic<Orvane::Canvas*> mOpened{nullptr};  ///< to wake it, on any thread
    std::atomic<bool> mIsNew{true}, mIsThere{true}, mIsStopping{false};
};

}  // namespace engine
}  // namespace webrtc
