#pragma once

#include <orvane/WindowsVideoControl.h>

#include <condition_variable>
#include <thread>

#include "VideoRenderer.h"

namespace webrtc {
inline namespace engine {

/// Draws into memory for a control of the application, whenever that asks. The control hears what
/// is new on a thread of its own: it may take its time, and calls and decoders go on.
class ControlRenderer final : public VideoRenderer,
                              public Orvane::WindowsVideoControl::WindowsVideoRenderer {
public:
    /// Null when no such control is registered.
    static std::shared_ptr<ControlRenderer> create(unsigned id);
    ~ControlRenderer() override;

    // ---- The control's thread

    int setScreenSize(unsigned width, unsigned height) override;
    int onVideoWindowChanged(void* window) override;
    int UpdateRenderSurface(unsigned width, unsigned height) override;
    void logMessage(int level, const char* format, ...) override;

private:
    using Surface = Orvane::WindowsVideoControl::VideoSurface;
    struct Memory {
        std::vector<std::uint8_t> pixels;
        Surface surface;
    };

    ControlRenderer(unsigned id, unsigned registration);
    bool isThere() const override;
    void changed() override;
    void run();
    void fitScreen(unsigned& width, unsigned& height) const;

    const unsigned mId, mRegistration;
    std::mutex mDrawing;  // around what follows
    Composer mComposer;
    std::unique_ptr<Memory> mMemory;
    unsigned mScreenWidth = 0, mScreenHeight = 0;  // 0: not said

    std::mutex mTelling;  // around what follows
    std::condition_variable mHasNews;
    bool mIsNew = false, mIsStopping = false;
    std::thread mThread;
};

}  // namespace engine
}  // namespace webrtc
