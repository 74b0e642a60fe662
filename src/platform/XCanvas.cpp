/*
 * Paints pictures into an existing X window and tells when they must be painted again. The caller
 * fills the pixels from `image`, sends them with `show`, and waits in `isSpoilt` for the window to
 * be exposed, resized or lost. Sizes come from events, so `image` follows a resize only after
 * `isSpoilt` has taken the event in.
 */
#include "XCanvas.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <array>

#include "XImage.h"

namespace Orvane {
namespace {

class XCanvas final : public Canvas {
public:
    explicit XCanvas(xcb_window_t window) : mWindow(window), mWaker(eventfd(0, EFD_CLOEXEC)) {
        if (!mConnection.isAlive()) return;
        const auto geometry = REPLY(xcb_get_geometry, mConnection, window);
        const std::uint32_t events = XCB_EVENT_MASK_EXPOSURE | XCB_EVENT_MASK_STRUCTURE_NOTIFY;
        // Every early return leaves `mIsThere` false, which makes `makeXCanvas` return null.
        if (!geometry || !XImage::isKnownDepth(geometry->depth) ||
            !mConnection.succeeded(xcb_change_window_attributes_checked(
                mConnection, window, XCB_CW_EVENT_MASK, &events))) {
            return;
        }
        mDepth = geometry->depth;
        mWidth = geometry->width;
        mHeight = geometry->height;
        mContext = xcb_generate_id(mConnection);
        mIsThere =
            mConnection.succeeded(xcb_create_gc_checked(mConnection, mContext, window, 0, nullptr));
    }
    ~XCanvas() override { close(mWaker); }

    bool isThere() const { return mIsThere; }

    DisplayImage image() override {
        if (!mIsThere || mWidth < 2 || mHeight < 2) return {};
        if (!mImage || mImage->image().width != mWidth || mImage->image().height != mHeight) {
            // The old image goes before the new one is made, so that the two do not take up memory
            // together. Pixels got earlier from `image` end here.
            mImage.reset();
            mImage = std::make_unique<XImage>(mConnection, mWidth, mHeight);
        }
        return mImage->image();
    }

    bool show() override {
        if (mIsThere && mImage && mImage->image().pixels) {
            mIsThere = mImage->put(mWindow, mContext, mDepth);
        }
        return mIsThere;
    }

    bool isSpoilt(int waitMs) override {
        // Events may already lie in xcb's own queue, where `poll` on the socket would not see
        // them, so they are taken before waiting.
        if (takeEvents()) return true;
        // `poll` skips a negative descriptor, so once the window is lost only the waker or the
        // timeout ends the wait.
        std::array<pollfd, 2> files{{{mWaker, POLLIN, 0}, {-1, POLLIN, 0}}};
        if (mIsThere) files[1].fd = xcb_get_file_descriptor(mConnection);
        poll(files.data(), files.size(), waitMs);
        if (files[0].revents & POLLIN) {
            eventfd_t count = 0;
            // Reading sets the counter back to 0; otherwise each later wait would end at once. A
            // `wake` that comes before the wait is not lost, and by itself it does not make the
            // result true.
            eventfd_read(mWaker, &count);
        }
        return takeEvents();
    }

    void wake() override { eventfd_write(mWaker, 1); }

private:
    bool takeEvents() {
        const bool wasThere = mIsThere;
        bool isSpoilt = false;
        while (const auto event = own(xcb_poll_for_event(mConnection))) {
            // The top bit only marks events sent by another client.
            const int type = event->response_type & 0x7f;
            if (type == XCB_EXPOSE) isSpoilt = true;
            if (type == XCB_DESTROY_NOTIFY) mIsThere = false;
            if (type != XCB_CONFIGURE_NOTIFY) continue;
            const auto& change = reinterpret_cast<const xcb_configure_notify_event_t&>(*event);
            // A window that merely moved reports the same size and needs no painting.
            isSpoilt |= mWidth != change.width || mHeight != change.height;
            mWidth = change.width;
            mHeight = change.height;
        }
        mIsThere = mIsThere && mConnection.isAlive();
        // The loss of the window is reported by the call that notices it, not again by later ones.
        return isSpoilt || mIsThere != wasThere;
    }

    XConnection mConnection;
    const xcb_window_t mWindow;
    const int mWaker;
    bool mIsThere = false;
    std::uint8_t mDepth = 0;
    int mWidth = 0, mHeight = 0;
    xcb_gcontext_t mContext = 0;
    std::unique_ptr<XImage> mImage;
};

}  // namespace

std::unique_ptr<Canvas> makeXCanvas(xcb_window_t window) {
    auto canvas = std::make_unique<XCanvas>(window);
    return canvas->isThere() ? std::move(canvas) : nullptr;
}

}  // namespace Orvane
