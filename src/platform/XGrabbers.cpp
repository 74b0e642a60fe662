#include "XGrabbers.h"

#include <xcb/composite.h>
#include <xcb/damage.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <chrono>

#include "XImage.h"
#include "XMonitors.h"
#include "XWindow.h"

namespace Orvane {
namespace {

/// Blends the cursor into the picture of a place. Its pixels are multiplied by their opacity.
void drawCursor(const xcb_xfixes_get_cursor_image_reply_t& cursor, const DisplayRect& place,
                const DisplayImage& image) {
    const std::uint32_t* pixels = xcb_xfixes_get_cursor_image_cursor_image(&cursor);
    const int left = cursor.x - cursor.xhot - place.x;
    const int top = cursor.y - cursor.yhot - place.y;
    for (int y = std::max(0, -top); y < cursor.height && top + y < image.height; ++y) {
        for (int x = std::max(0, -left); x < cursor.width && left + x < image.width; ++x) {
            const std::uint32_t pixel = pixels[y * cursor.width + x];
            const std::uint32_t rest = 255 - (pixel >> 24);
            std::uint8_t* const under = image.pixels + (top + y) * image.stride + 4 * (left + x);
            for (int i = 0; i < 3; ++i) {
                const std::uint32_t sum = (pixel >> 8 * i & 255) + under[i] * rest / 255;
                under[i] = static_cast<std::uint8_t>(std::min(sum, 255U));
            }
        }
    }
}

DisplayRows operator|(const DisplayRows& one, const DisplayRows& other) {
    if (one.empty() || other.empty()) return one.empty() ? other : one;
    return {std::min(one.top, other.top), std::max(one.bottom, other.bottom)};
}

/// Reads no more than what has changed since the last picture.
class XGrabber : public Grabber {
protected:
    using CursorAsked = xcb_xfixes_get_cursor_image_cookie_t;

    /// `watched` is the window that tells of changes; none: the root.
    explicit XGrabber(xcb_window_t watched) {
        if (!mConnection.isAlive() || !mConnection.has(xcb_xfixes_id)) return;
        REPLY(xcb_xfixes_query_version, mConnection, 4, 0);  // else it refuses all else
        mHasCursor = true;
        if (!mConnection.has(xcb_damage_id)) return;
        REPLY(xcb_damage_query_version, mConnection, 1, 1);
        mDrawnEvent =
            xcb_get_extension_data(mConnection, &xcb_damage_id)->first_event + XCB_DAMAGE_NOTIFY;
        mDrawn = xcb_generate_id(mConnection);
        xcb_damage_create(mConnection, mDrawn, watched ? watched : mConnection.root(),
                          XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
        mDrawnParts = xcb_generate_id(mConnection);
        xcb_xfixes_create_region(mConnection, mDrawnParts, 0, nullptr);
    }

    /// The answer comes together with that to the next question.
    CursorAsked askForCursor() {
        return mHasCursor ? xcb_xfixes_get_cursor_image(mConnection) : CursorAsked{};
    }
    void ignore(CursorAsked asked) {
        if (mHasCursor) xcb_discard_reply(mConnection, asked.sequence);
    }

    /// `x` and `y` within the drawable; `place` on the root.
    Result read(xcb_drawable_t drawable, int x, int y, const DisplayRect& place, CursorAsked asked,
                GrabbedImage& image) {
        const auto cursor = own(
            mHasCursor ? xcb_xfixes_get_cursor_image_reply(mConnection, asked, nullptr) : nullptr);
        if (place != mPlace) forget();
        if (!mImage || mImage->image().width != place.width ||
            mImage->image().height != place.height) {
            mImage.reset();
            mImage = std::make_unique<XImage>(mConnection, place.width, place.height);
        }
        DisplayRows changed = drawnRows(y, place.height);
        const Cursor next = find(cursor.get(), place);
        const bool isBelow =
            std::max(changed.top, mCursor.rows.top) < std::min(changed.bottom, mCursor.rows.bottom);
        const bool isDrawnAgain = isBelow || next != mCursor;
        if (isDrawnAgain) changed = changed | mCursor.rows | next.rows;
        if (!mImage->image().pixels ||
            (!changed.empty() && !mImage->get(drawable, x, y, changed))) {
            forget();
            return Result::Later;
        }
        if (isDrawnAgain && cursor) drawCursor(*cursor, place, mImage->image());
        mPlace = place;
        mCursor = next;
        image = {mImage->image(), changed};
        return Result::Ok;
    }
    /// The next picture is read whole.
    void forget() {
        mTrustedUntil = {};
        mCursor = {};  // its rows may lie outside of a smaller one
    }

    XConnection mConnection;

private:
    using Clock = std::chrono::steady_clock;

    /// Which one, and where in the picture.
    struct Cursor {
        std::uint32_t serial = 0;
        int x = 0;
        DisplayRows rows;  ///< none: it is elsewhere
        friend bool operator==(const Cursor&, const Cursor&) = default;
    };
    static Cursor find(const xcb_xfixes_get_cursor_image_reply_t* cursor,
                       const DisplayRect& place) {
        if (!cursor) return {};
        const int left = cursor->x - cursor->xhot - place.x;
        const int top = cursor->y - cursor->yhot - place.y;
        const DisplayRows rows{std::max(top, 0), std::min(top + cursor->height, place.height)};
        const bool isSeen = left < place.width && left + cursor->width > 0 && !rows.empty();
        return isSeen ? Cursor{cursor->cursor_serial, left, rows} : Cursor{};
    }

    /// What was drawn since this was asked last, of a picture that begins at `y`.
    DisplayRows drawnRows(int y, int height) {
        // Some drivers draw without a word, and are seen once a second.
        constexpr std::chrono::seconds kTrusted{1};
        bool isDrawn = false;
        while (const auto event = own(xcb_poll_for_event(mConnection))) {
            isDrawn |= (event->response_type & 0x7f) == mDrawnEvent;
        }
        const DisplayRows all{0, height};
        const bool isTrusted = mDrawn != 0 && Clock::now() < mTrustedUntil;
        if (isTrusted && !isDrawn) return {};
        if (!isTrusted) mTrustedUntil = Clock::now() + kTrusted;
        if (mDrawn == 0) return all;
        // What is drawn from now on is told again.
        xcb_damage_subtract(mConnection, mDrawn, XCB_NONE, mDrawnParts);
        if (!isTrusted) return all;
        const auto parts = REPLY(xcb_xfixes_fetch_region, mConnection, mDrawnParts);
        if (!parts) return all;
        const int top = parts->extents.y - y;
        return {std::max(top, 0), std::min(top + parts->extents.height, height)};
    }

    std::unique_ptr<XImage> mImage;
    DisplayRect mPlace;
    bool mHasCursor = false;  ///< the server tells what it looks like
    Cursor mCursor;
    xcb_damage_damage_t mDrawn = 0;  ///< 0: the server does not tell
    xcb_xfixes_region_t mDrawnParts = 0;
    int mDrawnEvent = 0;
    Clock::time_point mTrustedUntil;
};

class ScreenGrabber final : public XGrabber {
public:
    explicit ScreenGrabber(std::uintptr_t screen)
        : XGrabber(XCB_NONE), mMonitor(mConnection, screen) {}

    Result grab(GrabbedImage& image) override {
        if (!mConnection.isAlive()) return Result::Gone;
        const auto cursor = askForCursor();
        const auto place = mMonitor.place();
        if (!place) return Result::Gone;
        const Result result = read(mConnection.root(), place->x, place->y, *place, cursor, image);
        mRefusals = result == Result::Later ? mRefusals + 1 : 0;
        return mRefusals < kMostRefusals ? result : Result::Gone;
    }

private:
    /// The server refuses a few pictures while the screen changes its size, and all of them to
    /// those whom it does not trust, as through `ssh -X`.
    static constexpr int kMostRefusals = 10;

    SharedMonitor mMonitor;
    int mRefusals = 0;
};

/// Sees the whole window, whatever covers it.
class WindowGrabber final : public XGrabber {
public:
    explicit WindowGrabber(xcb_window_t window) : XGrabber(window), mWindow(window) {
        if (!mConnection.isAlive()) return;
        REPLY(xcb_composite_query_version, mConnection, 0, 4);
        xcb_composite_redirect_window(mConnection, window, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
    }
    ~WindowGrabber() override { freePixmap(); }

    Result grab(GrabbedImage& image) override {
        if (!mConnection.isAlive()) return Result::Gone;
        const auto cursor = askForCursor();
        const Visibility visibility = visibilityOf(mConnection, mWindow);
        const auto place = placeOf(mConnection, mWindow);
        if (visibility == Visibility::Gone || !place) return Result::Gone;
        if (visibility == Visibility::Hidden) {
            freePixmap();
            forget();
            ignore(cursor);
            return Result::Later;
        }
        if (mPixmap == 0 || place->width != mPlace.width || place->height != mPlace.height) {
            freePixmap();
            mPixmap = xcb_generate_id(mConnection);
            if (!mConnection.succeeded(
                    xcb_composite_name_window_pixmap_checked(mConnection, mWindow, mPixmap))) {
                mPixmap = 0;
                forget();
                ignore(cursor);
                return Result::Later;
            }
        }
        mPlace = *place;
        return read(mPixmap, 0, 0, mPlace, cursor, image);
    }

private:
    void freePixmap() {
        if (mPixmap != 0) xcb_free_pixmap(mConnection, mPixmap);
        mPixmap = 0;
    }

    const xcb_window_t mWindow;
    xcb_pixmap_t mPixmap = 0;
    DisplayRect mPlace;
};

}  // namespace

std::unique_ptr<Grabber> grabXScreen(std::uintptr_t screen) {
    return std::make_unique<ScreenGrabber>(screen);
}

std::unique_ptr<Grabber> grabXWindow(xcb_window_t window) {
    return std::make_unique<WindowGrabber>(window);
}

}  // namespace Orvane
