#include "WindowRenderer.h"

#include "base/LooseThread.h"
#include "base/ThreadIf.h"

namespace webrtc {
inline namespace engine {

std::shared_ptr<VideoRenderer> WindowRenderer::create(std::uintptr_t window) {
    auto canvas =
        Orvane::askDisplay([window](Orvane::Display& display) { return display.draw(window); });
    if (!canvas) return nullptr;
    const std::shared_ptr<WindowRenderer> renderer(new WindowRenderer(std::move(canvas)));
    const auto thread = std::make_shared<resip::LooseThread>([renderer] { renderer->run(); });
    return {renderer.get(), [renderer, thread](VideoRenderer*) {
                renderer->mIsStopping = true;
                renderer->mCanvas->wake();
                thread->end();
            }};
}

WindowRenderer::WindowRenderer(std::unique_ptr<Orvane::Canvas> canvas)
    : mCanvas(std::move(canvas)) {}

void WindowRenderer::changed() {
    mIsNew = true;
    mCanvas->wake();
}

void WindowRenderer::run() {
    resip::nameThisThread("VideoRender");
    constexpr int kForever = -1;
    while (!mIsStopping) {
        const bool isSpoilt = mCanvas->isSpoilt(kForever);
        if (mIsThere && (mIsNew.exchange(false) || isSpoilt)) mIsThere = draw();
    }
    if (mIsThere && mIsNew) draw();  // or whoever was seen last would stay there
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
