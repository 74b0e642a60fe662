#include "WindowRenderer.h"

#include "base/ThreadIf.h"

namespace webrtc {
inline namespace engine {

std::shared_ptr<WindowRenderer> WindowRenderer::create(std::uintptr_t window) {
    auto display = Orvane::Display::shared();
    auto canvas = display ? display->draw(window) : nullptr;
    if (!canvas) return nullptr;
    return std::shared_ptr<WindowRenderer>(
        new WindowRenderer(std::move(display), std::move(canvas)));
}

WindowRenderer::WindowRenderer(std::shared_ptr<Orvane::Display> display,
                               std::unique_ptr<Orvane::Canvas> canvas)
    : mDisplay(std::move(display)), mCanvas(std::move(canvas)), mThread([this] { run(); }) {}

WindowRenderer::~WindowRenderer() {
    mIsStopping = true;
    mCanvas->wake();
    mThread.join();
}

void WindowRenderer::changed() {
    mIsNew = true;
    mCanvas->wake();
}

void WindowRenderer::run() {
    resip::nameThisThread("VideoRender");
    constexpr int kForever = -1;
    bool isThere = true;
    while (!mIsStopping) {
        const bool isSpoilt = mCanvas->isSpoilt(kForever);
        if (isThere && (mIsNew.exchange(false) || isSpoilt)) isThere = draw();
    }
}

bool WindowRenderer::draw() {
    const Orvane::DisplayImage image = mCanvas->image();
    if (!image.pixels) return mCanvas->show();
    const auto pictures = tiles();
    mComposer.compose(pictures, image.pixels, image.width, image.height, image.stride);
    return mCanvas->show();
}

}  // namespace engine
}  // namespace webrtc
