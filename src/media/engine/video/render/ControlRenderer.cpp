/*
 * Composes the pictures of one surface into memory and lends that memory to a control which the
 * application has registered. News goes from changed() through a flag and a condition variable to
 * the renderer's own thread, which calls onVideoFrameReady; the pixels are drawn when the control
 * calls UpdateRenderSurface. After create, a ControlCall names the registration as well as the id,
 * so a later control with the same id is not taken for this one. mTelling and mDrawing are
 * released before the control is called.
 */
#include "ControlRenderer.h"

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>

#include "ControlCall.h"
#include "base/ThreadIf.h"
#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr int kSaysItsSize = 4;
// Bounds the memory of one surface: 8192 x 8192 pixels of 4 bytes are 256 MiB.
constexpr unsigned kLongestSide = 8192;

/// So large that the largest picture is shown pixel by pixel.
void sizeFor(const std::vector<Tile>& tiles, unsigned& width, unsigned& height) {
    // A picture 640 wide in a tile of width 0.5 asks for 1280. The floor of 0.1 keeps an empty or
    // reversed tile from dividing by zero or giving a negative size.
    const auto whole = [](int size, float part) {
        return static_cast<unsigned>(std::lround(static_cast<float>(size) / std::max(part, 0.1F)));
    };
    width = height = 0;
    for (const Tile& tile : tiles) {
        width = std::max(width, whole(tile.picture->width, tile.right - tile.left));
        height = std::max(height, whole(tile.picture->height, tile.bottom - tile.top));
    }
}

}  // namespace

std::shared_ptr<ControlRenderer> ControlRenderer::create(unsigned id) {
    const ControlCall call(id);
    if (!call.details()) {
        Trace::write(TraceKind::Error, "VideoEngine", -1,
                     "VideoRenderWindowsImpl::Init UI video control id %u is not valid", id);
        return nullptr;
    }
    std::shared_ptr<ControlRenderer> renderer(new ControlRenderer(id, call.registration()));
    if (call.details()->setVideoRenderer) call.details()->setVideoRenderer(renderer.get());
    return renderer;
}

// mThread is declared last, so the mutex, the condition and the flags exist before run() uses
// them.
ControlRenderer::ControlRenderer(unsigned id, unsigned registration)
    : mId(id), mRegistration(registration), mThread([this] { run(); }) {}

ControlRenderer::~ControlRenderer() {
    {
        // Set under the lock, or the thread could check the flag, miss the notification and sleep
        // on while join() waits for it.
        const std::lock_guard lock(mTelling);
        mIsStopping = true;
    }
    mHasNews.notify_one();
    mThread.join();
    const ControlCall call(mId, mRegistration);
    if (!call.details()) return;
    // After the first of them the control calls us no more.
    if (call.details()->setVideoRenderer) call.details()->setVideoRenderer(nullptr);
    // Takes the surface back before its pixels are freed with the members.
    if (mMemory && call.details()->onVideoSurfaceUpdated) {
        call.details()->onVideoSurfaceUpdated(nullptr, 0, 0);
    }
}

bool ControlRenderer::isThere() const {
    return ControlCall(mId, mRegistration).details() != nullptr;
}

void ControlRenderer::changed() {
    {
        const std::lock_guard lock(mTelling);
        mIsNew = true;
    }
    mHasNews.notify_one();
}

void ControlRenderer::run() {
    resip::nameThisThread("VideoRender");
    for (;;) {
        {
            std::unique_lock lock(mTelling);
            mHasNews.wait(lock, [this] { return mIsNew || mIsStopping; });
            if (mIsStopping) return;
            // Cleared before the call, so that a change during onVideoFrameReady brings another
            // round. Several changes before this point make one call.
            mIsNew = false;
        }
        const ControlCall call(mId, mRegistration);
        if (call.details() && call.details()->onVideoFrameReady) {
            call.details()->onVideoFrameReady();
        }
    }
}

int ControlRenderer::setScreenSize(unsigned width, unsigned height) {
    const std::lock_guard lock(mDrawing);
    mScreenWidth = width;
    mScreenHeight = height;
    return 0;
}

int ControlRenderer::onVideoWindowChanged(void* /*window*/) {
    return 0;  // a surface in memory belongs to no window
}

// Shrinks both sides by one factor, then makes them even and at least 2: 1280 x 718 on a screen of
// 640 x 480 has the scale 0.5 and becomes 640 x 358. Neither side may be 0, and the caller holds
// mDrawing.
void ControlRenderer::fitScreen(unsigned& width, unsigned& height) const {
    const unsigned most = mScreenWidth > 0 ? std::min(mScreenWidth, kLongestSide) : kLongestSide;
    const unsigned rows = mScreenHeight > 0 ? std::min(mScreenHeight, kLongestSide) : kLongestSide;
    const double scale = std::min({1.0, double(most) / width, double(rows) / height});
    width = std::max(static_cast<unsigned>(width * scale) & ~1U, 2U);
    height = std::max(static_cast<unsigned>(height * scale) & ~1U, 2U);
}

int ControlRenderer::UpdateRenderSurface(unsigned width, unsigned height) {
    const ControlCall call(mId, mRegistration);
    if (!call.details()) return -1;
    const std::vector<Tile> pictures = tiles();
    std::unique_lock lock(mDrawing);
    if (call.details()->videoControlType != kSaysItsSize) sizeFor(pictures, width, height);
    // Without pictures sizeFor leaves 0 x 0, by which fitScreen would divide.
    if (width == 0 || height == 0) return 0;
    fitScreen(width, height);

    std::unique_ptr<Memory> old;
    const bool isNew =
        !mMemory || mMemory->surface.width != width || mMemory->surface.height != height;
    if (isNew) {
        old = std::exchange(mMemory, std::make_unique<Memory>());
        mMemory->pixels.resize(std::size_t{4} * width * height);
        mMemory->surface = {width, height, 4 * width, mMemory->pixels.data()};
    }
    mComposer.compose(pictures, mMemory->pixels.data(), static_cast<int>(width),
                      static_cast<int>(height), static_cast<int>(4 * width));
    // mDrawing is not recursive: a control that calls setScreenSize from the callback would block
    // itself.
    lock.unlock();
    // The old surface ends when the control has the new one.
    if (isNew && call.details()->onVideoSurfaceUpdated) {
        call.details()->onVideoSurfaceUpdated(&mMemory->surface, width, height);
    }
    return 0;
}

void ControlRenderer::logMessage(int /*level*/, const char* format, ...) {
    char text[256];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    Trace::write(TraceKind::Info, "VideoControl", static_cast<int>(mId), "%s", text);
}

}  // namespace engine
}  // namespace webrtc
