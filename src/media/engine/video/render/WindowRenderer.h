#pragma once

#include <atomic>
#include <thread>

#include "VideoRenderer.h"
#include "platform/Display.h"

namespace webrtc {
inline namespace engine {

/// Draws into an X11 window, on a thread of its own, when something is new or the window has lost
/// what it showed. When the application closes the window, it is done.
class WindowRenderer final : public VideoRenderer {
public:
    /// Null when there is no such window.
    static std::shared_ptr<WindowRenderer> create(std::uintptr_t window);
    ~WindowRenderer() override;

private:
    WindowRenderer(std::shared_ptr<Orvane::Display> display,
                   std::unique_ptr<Orvane::Canvas> canvas);
    void changed() override;
    void run();
    bool draw();

    const std::shared_ptr<Orvane::Display> mDisplay;
    const std::unique_ptr<Orvane::Canvas> mCanvas;
    Composer mComposer;  // the thread's
    std::atomic<bool> mIsNew{true}, mIsStopping{false};
    std::thread mThread;
};

}  // namespace engine
}  // namespace webrtc
