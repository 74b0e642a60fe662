/*
 * Draws the tiles into a window on a thread that opens the canvas, waits for news or damage,
 * composes and shows. Other threads set atomic flags and wake the canvas through mOpened. The
 * thread's function shares ownership of the renderer, which therefore outlives the pointer given
 * out by create if the thread is still busy.
 */
#include "WindowRenderer.h"

#include <chrono>
#include <thread>

#include "base/LooseThread.h"
#include "base/ThreadIf.h"

namespace webrtc {
inline namespace engine {

std::shared_ptr<VideoRenderer> WindowRenderer::create(std::uintptr_t window) {
    const std::shared_ptr<WindowRenderer> renderer(new WindowRenderer(window));
    const auto thread = std::make_shared<resip::LooseThread>([renderer] { renderer->run(); });
    return {renderer.get(), [renderer, thread](VideoRenderer*) {
                // The flag comes before the wake, or the thread could wake, find nothing to do and
                // wait again.
                renderer->mIsStopping = true;
                renderer->wake();
                thread->end();
            }};
}

void WindowRenderer::changed() {
    mIsNew = true;
    wake();
}

void WindowRenderer::wake() {
    if (Orvane::Canvas* const canvas = mOpened) canvas->wake();
}

void WindowRenderer::open() {
    // Many a toolkit tells the server of a new window only after the application has given it here.
    constexpr std::chrono::milliseconds kLook(50);
    // The first look and 39 more, 50 ms apart, make just under two seconds.
    constexpr int kMostLooks = 40;
    const auto display = Orvane::Display::shared();
    if (display) mCanvas = display->draw(mWindow);
    for (int i = 1; display && !mCanvas && !mIsStopping && i < kMostLooks; ++i) {
        std::this_thread::sleep_for(kLook);
        mCanvas = display->draw(mWindow);
    }
    mIsThere = mCanvas != nullptr;
    mOpened = mCanvas.get();
    wake();  // for what has changed meanwhile
}

void WindowRenderer::run() {
    resip::nameThisThread("VideoRender");
    open();
    constexpr int kForever = -1;
    while (mCanvas && !mIsStopping) {
        const bool isSpoilt = mCanvas->isSpoilt(kForever);
        // mIsNew is cleared before drawing, so a change during draw() brings another round. Once
        // the window is gone, the loop waits without drawing until it is stopped.
        if (mIsThere && (mIsNew.exchange(false) || isSpoilt)) mIsThere = draw();
    }
    // mIsThere is false when no canvas was opened, which keeps draw() from a null mCanvas.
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
