#pragma once

#include <orvane/WindowsVideoControl.h>

#include <atomic>
#include <chrono>

/// A control that shows nobody what it sees: it measures the pictures. Applications put the surface
/// on their screen here, with whatever toolkit they use.
class Eye {
public:
    Eye() {
        using namespace Orvane::WindowsVideoControl;
        mControl.setVideoRenderer = [this](WindowsVideoRenderer* renderer) {
            mRenderer = renderer;
        };
        mControl.onVideoSurfaceUpdated = [this](const VideoSurface*, unsigned width,
                                                unsigned height) {
            if (width == 0) return;
            mWidth = width;
            mHeight = height;
        };
        mControl.onVideoFrameReady = [this] {
            if (WindowsVideoRenderer* const renderer = mRenderer) {
                renderer->UpdateRenderSurface(0, 0);
            }
            if (mPictures++ < kUnsteady) mFirst = Clock::now();
        };
        VideoControlList::addDX9ExVideoControl(kId, &mControl);
    }
    ~Eye() { Orvane::WindowsVideoControl::VideoControlList::removeDX9ExVideoControl(kId); }

    /// What calls and `Video` take as a surface.
    void* surface() const { return reinterpret_cast<void*>(std::uintptr_t{kId}); }

    unsigned width() const { return mWidth; }
    unsigned height() const { return mHeight; }
    int pictures() const { return mPictures; }
    int picturesPerSecond() const {
        const std::chrono::duration<double> seconds = Clock::now() - mFirst.load();
        return static_cast<int>((mPictures - kUnsteady) / seconds.count() + .5);
    }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr unsigned kId = 1;
    static constexpr int kUnsteady = 5;  ///< the first pictures come when everybody is ready

    Orvane::WindowsVideoControl::WindowsVideoControlDetails mControl;
    std::atomic<Orvane::WindowsVideoControl::WindowsVideoRenderer*> mRenderer{nullptr};
    std::atomic<unsigned> mWidth{0}, mHeight{0};
    std::atomic<int> mPictures{0};
    std::atomic<Clock::time_point> mFirst{Clock::time_point()};
};
