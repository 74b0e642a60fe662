#pragma once

#include <orvane/WindowsVideoControl.h>

#include "VideoRenderer.h"

namespace webrtc {
inline namespace engine {

/// Draws into memory for a control of the application, whenever that asks.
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

    ControlRenderer(unsigned id, unsigned registration) : mId(id), mRegistration(registration) {}
    bool isThere() const override;
    void changed() override;
    void fitScreen(unsigned& width, unsigned& height) const;

    const unsigned mId, mRegistration;
    std::mutex mDrawing;  // around what follows
    Composer mComposer;
    std::unique_ptr<Memory> mMemory;
    unsigned mScreenWidth = 0, mScreenHeight = 0;  // 0: not said
};

}  // namespace engine
}  // namespace webrtc
