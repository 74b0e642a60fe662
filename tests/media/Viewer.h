/*
 * Registers a video control, keeps a copy of the latest picture drawn on it and names the colours
 * in it. The control's callbacks bring the renderer and the surface; when a frame is ready, draw()
 * has the renderer update the surface, copies the pixels and wakes wait(). mMutex guards the
 * latest picture, the count and the renderer, as frames may come on another thread than the
 * test's. Tests then ask a Picture for its colours, bars or number.
 */
#pragma once

#include <orvane/WindowsVideoControl.h>

#include <cmath>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace webrtc {

/// A control of an application that shows video: it sees what a person would see.
class Viewer {
public:
    struct Picture {
        int width = 0, height = 0;
        std::vector<std::uint8_t> pixels;  // blue, green, red, nothing

        /// "red", "green", "blue", "black", "white", else "?"; places are parts of the whole.
        std::string colour(double x, double y) const {
            if (width == 0) return "none";
            // Row and column are rounded down before they are combined, else a fraction of a row
            // would shift the column. Both places have to be below 1, and rows must follow each
            // other without padding.
            const auto at =
                4 * (std::size_t(y * height) * std::size_t(width) + std::size_t(x * width));
            const int blue = pixels[at], green = pixels[at + 1], red = pixels[at + 2];
            const auto is = [&](int r, int g, int b) {
                // The differences of the three channels are added up: (200, 40, 30) is 55 + 40 +
                // 30 = 125 from red. Two colours can match, as (128, 0, 0) is 127 from red and 128
                // from black; the first in the list below wins.
                return std::abs(red - r) + std::abs(green - g) + std::abs(blue - b) < 150;
            };
            return is(255, 0, 0)       ? "red"
                   : is(0, 255, 0)     ? "green"
                   : is(0, 0, 255)     ? "blue"
                   : is(0, 0, 0)       ? "black"
                   : is(255, 255, 255) ? "white"
                                       : "?";
        }
        /// The colours of three places from left to right.
        std::string bars(double left = 0, double right = 1, double y = .6) const {
            std::string names;
            for (int i = 0; i < 3; ++i) {
                // The middles of three equal parts: 1/6, 3/6 and 5/6 of the way from left to
                // right. The default height of .6 lies below TestPicture's number.
                names += (i > 0 ? " " : "") + colour(left + (right - left) * (2 * i + 1) / 6, y);
            }
            return names;
        }
        /// As TestPicture has written it; -1: none can be read.
        int number() const {
            int number = 0;
            for (int bit = 0; bit < 16; ++bit) {
                // The middle of each of the 16 blocks, half way down the first eighth of the
                // picture. The lowest bit is on the left.
                const std::string shade = colour((2 * bit + 1) / 32.0, 1 / 16.0);
                if (shade != "black" && shade != "white") return -1;
                number |= (shade == "white") << bit;
            }
            return number;
        }
    };

    // The callbacks are in place before the control is added, as they may be called from then on.
    explicit Viewer(int type = 0) {
        mControl.videoControlType = type;
        mControl.setVideoRenderer = [this](auto* renderer) {
            const std::lock_guard lock(mMutex);
            mRenderer = renderer;
        };
        // Takes no lock: if UpdateRenderSurface() calls this from within draw(), the thread
        // already holds mMutex, and to lock it again would hang.
        mControl.onVideoSurfaceUpdated = [this](const auto* surface, unsigned, unsigned) {
            mSurface = surface;
        };
        mControl.onVideoFrameReady = [this] { draw(); };
        Orvane::WindowsVideoControl::VideoControlList::addDX9ExVideoControl(id, &mControl);
    }
    /// Its window is closed, and another one opened in its place.
    void reopen() {
        Orvane::WindowsVideoControl::VideoControlList::removeDX9ExVideoControl(id);
        // Forgotten after the removal and before the control is added again, so that what the new
        // window is given is not wiped out. The latest picture and the count stay.
        mRenderer = nullptr;
        mSurface = nullptr;
        Orvane::WindowsVideoControl::VideoControlList::addDX9ExVideoControl(id, &mControl);
    }
    // The list has a pointer to mControl, and the callbacks use this object, so the control leaves
    // the list before the members go.
    ~Viewer() { Orvane::WindowsVideoControl::VideoControlList::removeDX9ExVideoControl(id); }

    // The id in the form of a window handle. It points to nothing and must not be followed.
    void* surface() const { return reinterpret_cast<void*>(std::uintptr_t{id}); }

    /// The latest picture once it is as wanted; an empty one after that long.
    Picture wait(const std::function<bool(const Picture&)>& isWanted, int ms = 5000) {
        std::unique_lock lock(mMutex);
        // A picture that is already there counts, so wait() can return at once. isWanted runs with
        // mMutex held and must not call latest() or count(), which lock it too.
        const bool came = mDrawn.wait_for(lock, std::chrono::milliseconds(ms),
                                          [&] { return mLatest.width > 0 && isWanted(mLatest); });
        return came ? mLatest : Picture{};
    }
    Picture latest() {
        const std::lock_guard lock(mMutex);
        return mLatest;
    }
    int count() {
        const std::lock_guard lock(mMutex);
        return mCount;
    }

    /// Sees each picture, too. Set before the first.
    std::function<void(const Picture&)> onPicture;

    // Counted from 1, so surface() is not null for the first viewer, and viewers do not share a
    // control.
    const unsigned id = ++sLastId;

private:
    void draw() {
        // Held to the end, so that setVideoRenderer cannot take the renderer away while it is in
        // use.
        const std::lock_guard lock(mMutex);
        if (!mRenderer) return;
        mRenderer->UpdateRenderSurface(640, 480);
        // Looked at after the update, which may be what brings the first surface. Without one
        // nothing is counted.
        if (!mSurface) return;
        mLatest.width = static_cast<int>(mSurface->width);
        mLatest.height = static_cast<int>(mSurface->height);
        // Copied, so that the picture stays as it is when the next frame is drawn on the surface.
        mLatest.pixels.assign(mSurface->pixels,
                              mSurface->pixels + mSurface->stride * mSurface->height);
        ++mCount;
        if (onPicture) onPicture(mLatest);
        mDrawn.notify_all();
    }

    static inline unsigned sLastId = 0;
    Orvane::WindowsVideoControl::WindowsVideoControlDetails mControl;
    std::mutex mMutex;
    std::condition_variable mDrawn;
    Orvane::WindowsVideoControl::WindowsVideoRenderer* mRenderer = nullptr;
    const Orvane::WindowsVideoControl::VideoSurface* mSurface = nullptr;
    Picture mLatest;
    int mCount = 0;
};

}  // namespace webrtc
