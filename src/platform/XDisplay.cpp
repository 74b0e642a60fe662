#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/mman.h>
#include <unistd.h>
#include <xcb/composite.h>
#include <xcb/damage.h>
#include <xcb/randr.h>
#include <xcb/shape.h>
#include <xcb/shm.h>
#include <xcb/xcb.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <optional>
#include <thread>

#include "Display.h"
#include "PortalScreen.h"
#include "base/LooseThread.h"

namespace Orvane {
namespace {

/// What the X library allocates, it wants freed.
template <class T>
struct Freed {
    void operator()(T* pointer) const { std::free(pointer); }
};
template <class T>
std::unique_ptr<T, Freed<T>> own(T* pointer) {
    return std::unique_ptr<T, Freed<T>>(pointer);
}

/// The reply of a request; null when it was refused. Errors are values here: no request ends the
/// process.
#define REPLY(request, connection, ...) \
    own(request##_reply(connection, request(connection, __VA_ARGS__), nullptr))

class Connection {
public:
    Connection() : mConnection(connect(mScreenNumber)) {
        if (!isAlive()) return;
        // Answered together, when the first one is needed: over a slow line each wait counts.
        for (auto* const extension : {&xcb_randr_id, &xcb_shm_id, &xcb_xfixes_id, &xcb_damage_id,
                                      &xcb_composite_id, &xcb_shape_id}) {
            xcb_prefetch_extension_data(mConnection, extension);
        }
        auto screens = xcb_setup_roots_iterator(xcb_get_setup(mConnection));
        for (int i = 0; i < mScreenNumber && screens.rem > 0; ++i) xcb_screen_next(&screens);
        mScreen = screens.data;
        mIsRedLow = isRedLow();
    }
    ~Connection() { xcb_disconnect(mConnection); }
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    bool isAlive() const { return xcb_connection_has_error(mConnection) == 0; }
    operator xcb_connection_t*() const { return mConnection; }
    xcb_window_t root() const { return mScreen->root; }
    const xcb_screen_t& screen() const { return *mScreen; }
    /// Whether its pixels have red and blue the other way round than most, as some VNC servers do.
    bool swapsColours() const { return mIsRedLow; }

    /// Ask before any of its requests: one that the server does not know ends the connection. X
    /// servers for Windows have no shared memory; through `ssh -X` there is none of them at all.
    bool has(xcb_extension_t& extension) const {
        const auto* const data = xcb_get_extension_data(mConnection, &extension);
        return data && data->present;
    }

    /// Whether the checked request was carried out.
    bool succeeded(xcb_void_cookie_t cookie) const {
        return !own(xcb_request_check(mConnection, cookie)) && isAlive();
    }

private:
    static xcb_connection_t* connect(int& screen) {
        // The X library writes the name of the user's key file into one buffer for all threads.
        static std::mutex mutex;
        const std::lock_guard lock(mutex);
        return xcb_connect(nullptr, &screen);
    }

    bool isRedLow() const {
        for (auto depth = xcb_screen_allowed_depths_iterator(mScreen); depth.rem > 0;
             xcb_depth_next(&depth)) {
            for (auto visual = xcb_depth_visuals_iterator(depth.data); visual.rem > 0;
                 xcb_visualtype_next(&visual)) {
                if (visual.data->visual_id != mScreen->root_visual) continue;
                return visual.data->red_mask < visual.data->blue_mask;
            }
        }
        return false;
    }

    int mScreenNumber = 0;
    xcb_connection_t* const mConnection;
    xcb_screen_t* mScreen = nullptr;
    bool mIsRedLow = false;
};

/// Desktops with ten bits for each colour: here eight of them do.
constexpr int kDeep = 30;

constexpr std::uint32_t fromDeep(std::uint32_t pixel) {
    return (pixel >> 6 & 0xff0000) | (pixel >> 4 & 0xff00) | (pixel >> 2 & 0xff);
}
constexpr std::uint32_t toDeep(std::uint32_t pixel) {
    const std::uint32_t high =
        (pixel & 0xff0000) << 6 | (pixel & 0xff00) << 4 | (pixel & 0xff) << 2;
    return high | (high >> 8 & 0x300c03);  // white stays white
}
constexpr std::uint32_t swapped(std::uint32_t pixel) {
    return (pixel & 0xff00ff00) | (pixel >> 16 & 0xff) | (pixel & 0xff) << 16;
}
void convert(std::uint8_t* pixels, std::size_t bytes, std::uint32_t change(std::uint32_t)) {
    for (std::size_t i = 0; i < bytes; i += sizeof(std::uint32_t)) {
        std::uint32_t pixel = 0;
        std::memcpy(&pixel, pixels + i, sizeof pixel);
        pixel = change(pixel);
        std::memcpy(pixels + i, &pixel, sizeof pixel);
    }
}

/// Remote desktops on slow lines: two bytes for a pixel, with six bits for green, five for the
/// rest.
constexpr int kShallow = 16;

constexpr std::uint32_t fromShallow(std::uint32_t pixel) {
    const std::uint32_t high = (pixel & 0xf800) << 8 | (pixel & 0x7e0) << 5 | (pixel & 0x1f) << 3;
    return high | (high >> 5 & 0x70007) | (high >> 6 & 0x300);  // white stays white
}
constexpr std::uint32_t toShallow(std::uint32_t pixel) {
    return (pixel >> 8 & 0xf800) | (pixel >> 5 & 0x7e0) | (pixel >> 3 & 0x1f);
}

/// Pixels that the X server reads and writes itself, where it runs on this machine.
class SharedImage {
public:
    SharedImage(Connection& connection, int width, int height)
        : mConnection(connection),
          mSize(std::size_t{4} * std::size_t(width) * std::size_t(height)) {
        const int file = memfd_create("video", MFD_CLOEXEC);
        if (file < 0 || ftruncate(file, static_cast<off_t>(mSize)) != 0) {
            if (file >= 0) close(file);
            return;
        }
        void* const memory = mmap(nullptr, mSize, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
        if (memory == MAP_FAILED) {
            close(file);
            return;
        }
        mImage = {static_cast<std::uint8_t*>(memory), width, height, 4 * width};
        if (!connection.has(xcb_shm_id)) {
            close(file);
            return;
        }
        mSegment = xcb_generate_id(connection);
        // Takes the file, whatever comes of it.
        mIsShared = connection.succeeded(
            xcb_shm_attach_fd_checked(connection, mSegment, file, /*read_only*/ 0));
    }
    ~SharedImage() {
        if (mIsShared) xcb_shm_detach(mConnection, mSegment);
        if (mImage.pixels) munmap(mImage.pixels, mSize);
    }
    SharedImage(const SharedImage&) = delete;
    SharedImage& operator=(const SharedImage&) = delete;

    const DisplayImage& image() const { return mImage; }

    /// Once for each picture, which may not be the same afterwards.
    bool put(xcb_window_t window, xcb_gcontext_t context, std::uint8_t depth) {
        if (mConnection.swapsColours()) convert(mImage.pixels, mSize, swapped);
        if (depth == kDeep) convert(mImage.pixels, mSize, toDeep);
        if (depth == kShallow) narrow();
        const int stride = depth == kShallow ? shallowStride() : mImage.stride;
        const auto width = static_cast<std::uint16_t>(mImage.width);
        const auto height = static_cast<std::uint16_t>(mImage.height);
        if (mIsShared) {
            return mConnection.succeeded(xcb_shm_put_image_checked(
                mConnection, window, context, width, height, 0, 0, width, height, 0, 0, depth,
                XCB_IMAGE_FORMAT_Z_PIXMAP, 0, mSegment, 0));
        }
        // In strips: a request has a largest size.
        const std::uint32_t most = xcb_get_maximum_request_length(mConnection) * 4 - 64;
        const int rows = std::max(1, static_cast<int>(most) / stride);
        for (int y = 0; y < mImage.height; y += rows) {
            const int count = std::min(rows, mImage.height - y);
            if (!mConnection.succeeded(xcb_put_image_checked(
                    mConnection, XCB_IMAGE_FORMAT_Z_PIXMAP, window, context, width,
                    static_cast<std::uint16_t>(count), 0, static_cast<std::int16_t>(y), 0, depth,
                    static_cast<std::uint32_t>(count * stride), mImage.pixels + y * stride))) {
                return false;
            }
        }
        return true;
    }

    /// Some rows of a picture that begins at that point.
    bool get(xcb_drawable_t drawable, int x, int y, const DisplayRows& rows) {
        const auto left = static_cast<std::int16_t>(x);
        const auto top = static_cast<std::int16_t>(y + rows.top);
        const auto width = static_cast<std::uint16_t>(mImage.width);
        const auto height = static_cast<std::uint16_t>(rows.bottom - rows.top);
        const auto offset = static_cast<std::uint32_t>(rows.top * mImage.stride);
        if (mIsShared) {
            const auto reply = REPLY(xcb_shm_get_image, mConnection, drawable, left, top, width,
                                     height, ~0U, XCB_IMAGE_FORMAT_Z_PIXMAP, mSegment, offset);
            if (reply) takeOver(rows, reply->depth);
            return reply != nullptr;
        }
        const auto reply = REPLY(xcb_get_image, mConnection, XCB_IMAGE_FORMAT_Z_PIXMAP, drawable,
                                 left, top, width, height, ~0U);
        if (!reply) return false;
        const auto length = static_cast<std::size_t>(xcb_get_image_data_length(reply.get()));
        std::memcpy(mImage.pixels + offset, xcb_get_image_data(reply.get()),
                    std::min(length, mSize - offset));
        takeOver(rows, reply->depth);
        return true;
    }

private:
    /// Of the server's rows, which are whole words.
    int shallowStride() const { return (mImage.width + 1) / 2 * 4; }

    /// Makes what the server has written there ours.
    void takeOver(const DisplayRows& rows, int depth) {
        std::uint8_t* const pixels = mImage.pixels + rows.top * mImage.stride;
        const int count = rows.bottom - rows.top;
        const std::size_t bytes = std::size_t(count) * std::size_t(mImage.stride);
        if (depth == kDeep) convert(pixels, bytes, fromDeep);
        if (depth == kShallow) widen(pixels, count);
        if (mConnection.swapsColours()) convert(pixels, bytes, swapped);
    }
    /// From the end, since the wide ones go where the narrow ones are.
    void widen(std::uint8_t* pixels, int rows) const {
        for (int y = rows - 1; y >= 0; --y) {
            for (int x = mImage.width - 1; x >= 0; --x) {
                std::uint16_t narrow = 0;
                std::memcpy(&narrow, pixels + y * shallowStride() + 2 * x, sizeof narrow);
                const std::uint32_t wide = fromShallow(narrow);
                std::memcpy(pixels + y * mImage.stride + 4 * x, &wide, sizeof wide);
            }
        }
    }
    void narrow() {
        for (int y = 0; y < mImage.height; ++y) {
            for (int x = 0; x < mImage.width; ++x) {
                std::uint32_t wide = 0;
                std::memcpy(&wide, mImage.pixels + y * mImage.stride + 4 * x, sizeof wide);
                const auto narrow = static_cast<std::uint16_t>(toShallow(wide));
                std::memcpy(mImage.pixels + y * shallowStride() + 2 * x, &narrow, sizeof narrow);
            }
        }
    }

    Connection& mConnection;
    const std::size_t mSize;
    DisplayImage mImage;
    xcb_shm_seg_t mSegment = 0;
    bool mIsShared = false;
};

bool isKnownDepth(int depth) {
    return depth == kShallow || depth == 24 || depth == kDeep || depth == 32;
}

// ---- Windows of the application

class XCanvas final : public Canvas {
public:
    explicit XCanvas(xcb_window_t window) : mWindow(window), mWaker(eventfd(0, EFD_CLOEXEC)) {
        if (!mConnection.isAlive()) return;
        const auto geometry = REPLY(xcb_get_geometry, mConnection, window);
        const std::uint32_t events = XCB_EVENT_MASK_EXPOSURE | XCB_EVENT_MASK_STRUCTURE_NOTIFY;
        if (!geometry || !isKnownDepth(geometry->depth) ||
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
            mImage.reset();
            mImage = std::make_unique<SharedImage>(mConnection, mWidth, mHeight);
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
        if (takeEvents()) return true;
        std::array<pollfd, 2> files{{{mWaker, POLLIN, 0}, {-1, POLLIN, 0}}};
        if (mIsThere) files[1].fd = xcb_get_file_descriptor(mConnection);
        poll(files.data(), files.size(), waitMs);
        if (files[0].revents & POLLIN) {
            eventfd_t count = 0;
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
            const int type = event->response_type & 0x7f;
            if (type == XCB_EXPOSE) isSpoilt = true;
            if (type == XCB_DESTROY_NOTIFY) mIsThere = false;
            if (type != XCB_CONFIGURE_NOTIFY) continue;
            const auto& change = reinterpret_cast<const xcb_configure_notify_event_t&>(*event);
            isSpoilt |= mWidth != change.width || mHeight != change.height;
            mWidth = change.width;
            mHeight = change.height;
        }
        mIsThere = mIsThere && mConnection.isAlive();
        return isSpoilt || mIsThere != wasThere;
    }

    Connection mConnection;
    const xcb_window_t mWindow;
    const int mWaker;
    bool mIsThere = false;
    std::uint8_t mDepth = 0;
    int mWidth = 0, mHeight = 0;
    xcb_gcontext_t mContext = 0;
    std::unique_ptr<SharedImage> mImage;
};

// ---- Screens and windows to share

struct Monitor {
    xcb_atom_t name = 0;
    DisplayRect place;
};

/// The whole desktop counts as one where the server knows of no monitors.
std::vector<Monitor> monitorsOf(Connection& connection) {
    std::vector<Monitor> monitors;
    const auto reply = connection.has(xcb_randr_id)
                           ? REPLY(xcb_randr_get_monitors, connection, connection.root(), 1)
                           : nullptr;
    if (!reply) {
        const auto root = REPLY(xcb_get_geometry, connection, connection.root());
        if (root) monitors.push_back({0, {0, 0, root->width, root->height}});
        return monitors;
    }
    for (auto i = xcb_randr_get_monitors_monitors_iterator(reply.get()); i.rem > 0;
         xcb_randr_monitor_info_next(&i)) {
        monitors.push_back({i.data->name, {i.data->x, i.data->y, i.data->width, i.data->height}});
    }
    return monitors;
}

/// One of the screens, wherever it is. When a monitor is plugged in or pulled out, the numbers of
/// the others change: only its name says which one is shared.
class SharedMonitor {
public:
    SharedMonitor(Connection& connection, std::uintptr_t screen) : mConnection(connection) {
        if (!connection.isAlive()) return;
        const auto monitors = monitorsOf(connection);
        if (screen < monitors.size()) mName = monitors[screen].name;
    }

    /// Null once it is gone.
    std::optional<DisplayRect> place() {
        for (const Monitor& monitor : monitorsOf(mConnection)) {
            if (monitor.name == mName) return monitor.place;
        }
        return std::nullopt;
    }

private:
    Connection& mConnection;
    xcb_atom_t mName = 0;
};

std::vector<Display::Source> screensOf(Connection& connection) {
    const auto monitors = monitorsOf(connection);
    std::vector<xcb_get_atom_name_cookie_t> asked;
    for (const Monitor& monitor : monitors) {
        asked.push_back(xcb_get_atom_name(connection, monitor.name));
    }
    std::vector<Display::Source> screens;
    for (const auto& [atom, place] : monitors) {
        const auto name = own(xcb_get_atom_name_reply(connection, asked[screens.size()], nullptr));
        std::string title = "Monitor";
        if (name) {
            title.assign(xcb_get_atom_name_name(name.get()),
                         static_cast<std::size_t>(xcb_get_atom_name_name_length(name.get())));
        }
        if (place.x == 0 && place.y == 0) title += " (primary)";
        title += " - (" + std::to_string(place.width) + "x" + std::to_string(place.height) + ")";
        screens.push_back({screens.size(), title, place});
    }
    return screens;
}

std::optional<DisplayRect> placeOf(Connection& connection, xcb_window_t window) {
    const auto asked = xcb_get_geometry(connection, window);
    const auto origin =
        REPLY(xcb_translate_coordinates, connection, window, connection.root(), 0, 0);
    const auto geometry = own(xcb_get_geometry_reply(connection, asked, nullptr));
    if (!geometry || !origin) return std::nullopt;
    return DisplayRect{origin->dst_x, origin->dst_y, geometry->width, geometry->height};
}

enum class Visibility { Gone, Hidden, Visible };

Visibility visibilityOf(Connection& connection, xcb_window_t window) {
    const auto attributes = REPLY(xcb_get_window_attributes, connection, window);
    if (!attributes) return Visibility::Gone;
    return attributes->map_state == XCB_MAP_STATE_VIEWABLE ? Visibility::Visible
                                                           : Visibility::Hidden;
}

/// What a list says of a window. All of them are asked before the first answer is read.
class WindowQuestion {
public:
    /// `newName` is the property where most windows have their title.
    WindowQuestion(Connection& connection, xcb_window_t window, xcb_atom_t newName)
        : mConnection(connection),
          mWindow(window),
          mAttributes(xcb_get_window_attributes(connection, window)),
          mGeometry(xcb_get_geometry(connection, window)),
          mOrigin(xcb_translate_coordinates(connection, window, connection.root(), 0, 0)),
          mNames{askForText(newName), askForText(XCB_ATOM_WM_NAME)} {}

    /// Once. Null for a window that is not to be seen, or has no title.
    std::optional<Display::Source> answer() {
        const auto attributes =
            own(xcb_get_window_attributes_reply(mConnection, mAttributes, nullptr));
        const auto geometry = own(xcb_get_geometry_reply(mConnection, mGeometry, nullptr));
        const auto origin = own(xcb_translate_coordinates_reply(mConnection, mOrigin, nullptr));
        std::string title;
        for (const auto name : mNames) {
            const std::string text = textOf(name);
            if (title.empty()) title = text;
        }
        if (!attributes || attributes->map_state != XCB_MAP_STATE_VIEWABLE || !geometry ||
            !origin || title.empty()) {
            return std::nullopt;
        }
        return Display::Source{
            mWindow, title, {origin->dst_x, origin->dst_y, geometry->width, geometry->height}};
    }

private:
    xcb_get_property_cookie_t askForText(xcb_atom_t name) const {
        constexpr std::uint32_t kMost = 256;
        return xcb_get_property(mConnection, 0, mWindow, name, XCB_GET_PROPERTY_TYPE_ANY, 0, kMost);
    }
    std::string textOf(xcb_get_property_cookie_t asked) const {
        const auto reply = own(xcb_get_property_reply(mConnection, asked, nullptr));
        if (!reply) return {};
        return {static_cast<const char*>(xcb_get_property_value(reply.get())),
                static_cast<std::size_t>(xcb_get_property_value_length(reply.get()))};
    }

    Connection& mConnection;
    xcb_window_t mWindow;
    xcb_get_window_attributes_cookie_t mAttributes;
    xcb_get_geometry_cookie_t mGeometry;
    xcb_translate_coordinates_cookie_t mOrigin;
    std::array<xcb_get_property_cookie_t, 2> mNames;
};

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

    /// `watched` is the window that tells of changes.
    explicit XGrabber(xcb_window_t watched) {
        if (!mConnection.isAlive() || !mConnection.has(xcb_xfixes_id)) return;
        REPLY(xcb_xfixes_query_version, mConnection, 4, 0);  // else it refuses all else
        mHasCursor = true;
        if (!mConnection.has(xcb_damage_id)) return;
        REPLY(xcb_damage_query_version, mConnection, 1, 1);
        mDrawnEvent =
            xcb_get_extension_data(mConnection, &xcb_damage_id)->first_event + XCB_DAMAGE_NOTIFY;
        mDrawn = xcb_generate_id(mConnection);
        xcb_damage_create(mConnection, mDrawn, watched, XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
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
            mImage = std::make_unique<SharedImage>(mConnection, place.width, place.height);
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

    Connection mConnection;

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

    std::unique_ptr<SharedImage> mImage;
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
    ScreenGrabber(std::uintptr_t screen, xcb_window_t root)
        : XGrabber(root), mMonitor(mConnection, screen) {}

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

// ---- The border

constexpr char kBorderTitle[] = "ScreenShare Window";

/// Follows what it surrounds, and hides while that moves or is not to be seen.
class XBorder final : public Border {
public:
    XBorder(std::uintptr_t source, bool isWindow)
        : mSource(source), mIsWindow(isWindow), mMonitor(mConnection, source) {
        if (!mConnection.isAlive() || !mConnection.has(xcb_shape_id)) return;
        mThread = std::thread([this] { run(); });
    }
    ~XBorder() override {
        {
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
            mStopped.wait_for(lock, kLook, [this] { return mIsStopping; });
        }
    }

    /// Null while there is nothing to surround.
    std::optional<DisplayRect> target() {
        if (!mIsWindow) return mMonitor.place();
        const auto window = static_cast<xcb_window_t>(mSource);
        if (visibilityOf(mConnection, window) != Visibility::Visible) return std::nullopt;
        auto place = placeOf(mConnection, window);
        if (!place) return std::nullopt;
        return DisplayRect{place->x - kWidth, place->y - kWidth, place->width + 2 * kWidth,
                           place->height + 2 * kWidth};
    }

    void follow(const std::optional<DisplayRect>& place) {
        const bool isStill = place && place == mPlace;
        mPlace = place;
        if (!isStill) {
            xcb_unmap_window(mConnection, mFrame);
            mIsShown = false;
        } else if (!mIsShown) {
            draw(*place);
            mIsShown = true;
        }
        xcb_flush(mConnection);
    }

    void draw(const DisplayRect& place) {
        const auto width = static_cast<std::uint16_t>(place.width);
        const auto height = static_cast<std::uint16_t>(place.height);
        const auto right = static_cast<std::int16_t>(place.width - kWidth);
        const auto bottom = static_cast<std::int16_t>(place.height - kWidth);
        const xcb_rectangle_t edges[] = {{0, 0, width, kWidth},
                                         {0, bottom, width, kWidth},
                                         {0, 0, kWidth, height},
                                         {right, 0, kWidth, height}};
        const std::uint32_t values[] = {static_cast<std::uint32_t>(place.x),
                                        static_cast<std::uint32_t>(place.y), width, height,
                                        XCB_STACK_MODE_ABOVE};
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
    Connection mConnection;
    SharedMonitor mMonitor;
    xcb_window_t mFrame = 0;
    std::optional<DisplayRect> mPlace;
    bool mIsShown = false;
    std::mutex mMutex;
    std::condition_variable mStopped;
    bool mIsStopping = false;
    std::thread mThread;
};

// ---- The display

class XDisplay final : public Display {
public:
    bool isAlive() const { return mConnection.isAlive(); }

    std::vector<Source> screens() override { return screensOf(mConnection); }

    std::vector<Source> windows() override {
        const auto listAsked = askForAtom("_NET_CLIENT_LIST");
        const auto nameAsked = askForAtom("_NET_WM_NAME");
        const xcb_atom_t list = atomOf(listAsked), name = atomOf(nameAsked);
        std::vector<WindowQuestion> questions;
        for (const xcb_window_t window : topWindows(list)) {
            questions.emplace_back(mConnection, window, name);
        }
        std::vector<Source> found;
        for (WindowQuestion& question : questions) {
            auto window = question.answer();
            if (window && window->title != kBorderTitle) found.push_back(std::move(*window));
        }
        return found;
    }

    bool isWindow(std::uintptr_t window) override {
        return window != 0 && window <= 0xffffffff &&
               visibilityOf(mConnection, static_cast<xcb_window_t>(window)) != Visibility::Gone;
    }

    void raise(std::uintptr_t window) override {
        if (!isWindow(window)) return;
        const auto id = static_cast<xcb_window_t>(window);
        const std::uint32_t above = XCB_STACK_MODE_ABOVE;
        xcb_configure_window(mConnection, id, XCB_CONFIG_WINDOW_STACK_MODE, &above);
        // A window manager does it on request, of a user (2).
        xcb_client_message_event_t wish{};
        wish.response_type = XCB_CLIENT_MESSAGE;
        wish.format = 32;
        wish.window = id;
        wish.type = atomOf(askForAtom("_NET_ACTIVE_WINDOW"));
        wish.data.data32[0] = 2;
        xcb_send_event(mConnection, 0, mConnection.root(),
                       XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                       reinterpret_cast<const char*>(&wish));
        xcb_flush(mConnection);
    }

    std::unique_ptr<Canvas> draw(std::uintptr_t window) override {
        if (!isWindow(window)) return nullptr;
        auto canvas = std::make_unique<XCanvas>(static_cast<xcb_window_t>(window));
        return canvas->isThere() ? std::move(canvas) : nullptr;
    }

    std::unique_ptr<Grabber> grab(std::uintptr_t source) override {
        if (isScreen(source)) {
            if (isUnderWayland()) return grabThroughPortal();
            return std::make_unique<ScreenGrabber>(source, mConnection.root());
        }
        if (!isWindow(source)) return nullptr;
        return std::make_unique<WindowGrabber>(static_cast<xcb_window_t>(source));
    }

    std::unique_ptr<Border> border(std::uintptr_t source) override {
        const bool isAScreen = isScreen(source);
        if (isAScreen ? isUnderWayland() : !isWindow(source)) return nullptr;
        return std::make_unique<XBorder>(source, !isAScreen);
    }

private:
    bool isScreen(std::uintptr_t source) { return source < screens().size(); }

    /// Then its screens show nothing. Old servers name them so, others have that extension.
    bool isUnderWayland() {
        constexpr std::string_view kName = "XWAYLAND";
        const auto extension = REPLY(xcb_query_extension, mConnection, kName.size(), kName.data());
        return (extension && extension->present) || screens().front().title.starts_with(kName);
    }

    xcb_intern_atom_cookie_t askForAtom(std::string_view name) {
        return xcb_intern_atom(mConnection, 0, static_cast<std::uint16_t>(name.size()),
                               name.data());
    }
    xcb_atom_t atomOf(xcb_intern_atom_cookie_t asked) {
        const auto reply = own(xcb_intern_atom_reply(mConnection, asked, nullptr));
        return reply ? reply->atom : xcb_atom_t{0};
    }

    /// Those that the window manager names in that property; without one, the children of the root.
    std::vector<xcb_window_t> topWindows(xcb_atom_t property) {
        constexpr std::uint32_t kMost = 4096;
        const auto treeAsked = xcb_query_tree(mConnection, mConnection.root());
        const auto list = REPLY(xcb_get_property, mConnection, 0, mConnection.root(), property,
                                XCB_ATOM_WINDOW, 0, kMost);
        const auto tree = own(xcb_query_tree_reply(mConnection, treeAsked, nullptr));
        if (list && list->type == XCB_ATOM_WINDOW) {
            const auto* first =
                static_cast<const xcb_window_t*>(xcb_get_property_value(list.get()));
            return {first, first + list->value_len};
        }
        if (!tree) return {};
        const xcb_window_t* first = xcb_query_tree_children(tree.get());
        return {first, first + xcb_query_tree_children_length(tree.get())};
    }

    Connection mConnection;
};

/// A Wayland desktop that has lent us no X server, as many a sandbox has it. What the user lets its
/// portal show counts as a screen.
class WaylandDisplay final : public Display {
public:
    static bool isThere() {
        const char* const name = std::getenv("WAYLAND_DISPLAY");
        return name && *name;
    }
    std::vector<Source> screens() override { return {{0, "Wayland", {}}}; }
    std::vector<Source> windows() override { return {}; }
    bool isWindow(std::uintptr_t) override { return false; }
    void raise(std::uintptr_t) override {}
    std::unique_ptr<Canvas> draw(std::uintptr_t) override { return nullptr; }
    std::unique_ptr<Grabber> grab(std::uintptr_t source) override {
        return source == 0 ? grabThroughPortal() : nullptr;
    }
    std::unique_ptr<Border> border(std::uintptr_t) override { return nullptr; }
};

}  // namespace

std::shared_ptr<Display> Display::shared() {
    static std::mutex mutex;
    static std::weak_ptr<XDisplay> running;
    const std::lock_guard lock(mutex);
    if (auto display = running.lock(); display && display->isAlive()) return display;
    auto display = std::make_shared<XDisplay>();
    if (!display->isAlive()) {
        return WaylandDisplay::isThere() ? std::make_shared<WaylandDisplay>() : nullptr;
    }
    running = display;
    return display;
}

bool Display::ask(std::function<void(Display&)> question) {
    constexpr std::chrono::seconds kPatience(1);
    static std::mutex mutex;
    static int unanswered = 0;  // of those that nobody waits for any more
    struct State {
        bool isAnswered = false, isLeft = false, hasServer = false;
    };
    {
        const std::lock_guard lock(mutex);
        if (unanswered > 0) return false;
    }
    const auto state = std::make_shared<State>();
    resip::LooseThread thread([state, question = std::move(question)] {
        const auto display = shared();
        if (display) question(*display);
        const std::lock_guard lock(mutex);
        state->hasServer = display != nullptr;
        state->isAnswered = true;
        if (state->isLeft) --unanswered;
    });
    thread.end(kPatience);
    const std::lock_guard lock(mutex);
    if (!state->isAnswered) {
        state->isLeft = true;
        ++unanswered;
    }
    return state->isAnswered && state->hasServer;
}

}  // namespace Orvane
