/*
 * Draws a red frame around a window or monitor, using an X window of its own whose shape is cut
 * down to four edges. A thread looks at the target every 200 ms, hides the frame when the place
 * has changed or is gone, and shows it once two looks in a row agree. Apart from the stop flag,
 * which the mutex guards, the changing state is used by that thread alone.
 */
#include "XBorder.h"

#include <xcb/shape.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "XMonitors.h"
#include "XWindow.h"

namespace Orvane {
namespace {

/// Follows what it surrounds, and hides while that moves or is not to be seen.
class XBorder final : public Border {
public:
    XBorder(std::uintptr_t source, bool isWindow)
        : mSource(source), mIsWindow(isWindow), mMonitor(mConnection, source) {
        // Without a connection or the shape extension no thread starts and no frame appears; the
        // object still exists, and its destructor then has nothing to join.
        if (!mConnection.isAlive() || !mConnection.has(xcb_shape_id)) return;
        mThread = std::thread([this] { run(); });
    }
    ~XBorder() override {
        {
            // Setting the flag under the mutex keeps the notification from falling between the
            // thread's check and its sleep, which would delay the end by a full wait.
            const std::lock_guard lock(mMutex);
            mIsStopping = true;
        }
        mStopped.notify_all();
        if (mThread.joinable()) mThread.join();
    }

private:
    static constexpr int kWidth = 3;

    void run() {
        const auto red = REPLY(xcb_alloc_color, mConnection, mConnection.screen().default_colormap,
                               0xffff, 0, 0);
        // The values must stand in the order of the mask's bits: background first, then
        // override-redirect, which keeps the window manager from decorating or placing the frame.
        const std::uint32_t values[] = {red ? red->pixel : 0xff0000, 1};
        mFrame = xcb_generate_id(mConnection);
        xcb_create_window(mConnection, XCB_COPY_FROM_PARENT, mFrame, mConnection.root(), 0, 0, 1, 1,
                          0, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                          XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT, values);
        xcb_change_property(mConnection, XCB_PROP_MODE_REPLACE, mFrame, XCB_ATOM_WM_NAME,
                            XCB_ATOM_STRING, 8, sizeof kBorderTitle - 1, kBorderTitle);
        // Clicks go through.
        xcb_shape_rectangles(mConnection, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_INPUT,
                             XCB_CLIP_ORDERING_UNSORTED, mFrame, 0, 0, 0, nullptr);
        constexpr std::chrono::milliseconds kLook{200};
        std::unique_lock lock(mMutex);
        while (!mIsStopping && mConnection.isAlive()) {
            follow(target());
            // The mutex is free only during this wait, so the destructor waits for at most the
            // round under way and then wakes the thread early.
            mStopped.wait_for(lock, kLook, [this] { return mIsStopping; });
        }
    }

    /// Null while there is nothing to surround.
    std::optional<DisplayRect> target() {
        // A monitor's frame lies inside its edges, as there may be nothing visible beyond them.
        if (!mIsWindow) return mMonitor.place();
        const auto window = static_cast<xcb_window_t>(mSource);
        if (visibilityOf(mConnection, window) != Visibility::Visible) return std::nullopt;
        auto place = placeOf(mConnection, window);
        if (!place) return std::nullopt;
        // A window's frame lies around it: 800x600 at 100,100 gives 806x606 at 97,97, so its
        // content is not covered.
        return DisplayRect{place->x - kWidth, place->y - kWidth, place->width + 2 * kWidth,
                           place->height + 2 * kWidth};
    }

    void follow(const std::optional<DisplayRect>& place) {
        // The first look at a new place is never still, since `mPlace` differs; a target that
        // keeps moving thus stays without a frame.
        const bool isStill = place && place == mPlace;
        mPlace = place;
        if (!isStill) {
            xcb_unmap_window(mConnection, mFrame);
            mIsShown = false;
        } else if (!mIsShown) {
            draw(*place);
            mIsShown = true;
        }
        // xcb collects requests in a buffer; without the flush they could stay there through the
        // wait.
        xcb_flush(mConnection);
    }

    void draw(const DisplayRect& place) {
        const auto width = static_cast<std::uint16_t>(place.width);
        const auto height = static_cast<std::uint16_t>(place.height);
        const auto right = static_cast<std::int16_t>(place.width - kWidth);
        const auto bottom = static_cast<std::int16_t>(place.height - kWidth);
        // Relative to the frame's own corner. For 806x606, `right` is 803 and `bottom` 603, so
        // each edge is 3 thick and ends at the border.
        const xcb_rectangle_t edges[] = {{0, 0, width, kWidth},
                                         {0, bottom, width, kWidth},
                                         {0, 0, kWidth, height},
                                         {right, 0, kWidth, height}};
        const std::uint32_t values[] = {static_cast<std::uint32_t>(place.x),
                                        static_cast<std::uint32_t>(place.y), width, height,
                                        XCB_STACK_MODE_ABOVE};
        // Place, shape and stacking are set before mapping, so the frame does not flash up at its
        // old place or as a filled area.
        xcb_configure_window(mConnection, mFrame,
                             XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_WIDTH |
                                 XCB_CONFIG_WINDOW_HEIGHT | XCB_CONFIG_WINDOW_STACK_MODE,
                             values);
        xcb_shape_rectangles(mConnection, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_BOUNDING,
                             XCB_CLIP_ORDERING_UNSORTED, mFrame, 0, 0, 4, edges);
        xcb_map_window(mConnection, mFrame);
    }

    const std::uintptr_t mSource;
    const bool mIsWindow;
    XConnection mConnection;
    SharedMonitor mMonitor;
    xcb_window_t mFrame = 0;
    std::optional<DisplayRect> mPlace;
    bool mIsShown = false;
    std::mutex mMutex;
    std::condition_variable mStopped;
    bool mIsStopping = false;
    // Started in the constructor's body, when all other members exist, and joined before any of
    // them is destroyed.
    std::thread mThread;
};

}  // namespace

std::unique_ptr<Border> makeXBorder(std::uintptr_t source, bool isWindow) {
    return std::make_unique<XBorder>(source, isWindow);
}

}  // namespace Orvane
