/*
 * Moves pictures between this process and the X server, through memory that both map or, where
 * that fails, through the connection. The constructor settles which, and put() and get() follow
 * mIsShared from then on. The block holds four bytes for a pixel: put() turns it in place into
 * what the server's depth and colour order want, while get() has takeOver() turn back just the
 * rows it read. Callers have to look at image().pixels first, as neither method checks for null.
 */
#include "XImage.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

namespace Orvane {
namespace {

/// Desktops with ten bits for each colour: here eight of them do.
constexpr int kDeep = 30;

// Drops the low two bits of each colour and closes the gaps: 0x3fffffff becomes 0xffffff.
constexpr std::uint32_t fromDeep(std::uint32_t pixel) {
    return (pixel >> 6 & 0xff0000) | (pixel >> 4 & 0xff00) | (pixel >> 2 & 0xff);
}
constexpr std::uint32_t toDeep(std::uint32_t pixel) {
    const std::uint32_t high =
        (pixel & 0xff0000) << 6 | (pixel & 0xff00) << 4 | (pixel & 0xff) << 2;
    // Copies the top two bits of each colour into the two left empty: 0xffffff gives 0x3fcff3fc at
    // first, then 0x3fffffff.
    return high | (high >> 8 & 0x300c03);  // white stays white
}
constexpr std::uint32_t swapped(std::uint32_t pixel) {
    // 0x112233 becomes 0x332211. A second time restores it, so one function serves both
    // directions.
    return (pixel & 0xff00ff00) | (pixel >> 16 & 0xff) | (pixel & 0xff) << 16;
}
// `bytes` has to be a multiple of four, or the last step would run over the end.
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
    // 0xffff gives 0xf8fcf8 at first; the top bits of each colour then fill its empty low ones,
    // three for red and blue, two for green.
    return high | (high >> 5 & 0x70007) | (high >> 6 & 0x300);  // white stays white
}
constexpr std::uint32_t toShallow(std::uint32_t pixel) {
    // Cuts off the low bits without rounding: 0x0f0f0f becomes 0x0861.
    return (pixel >> 8 & 0xf800) | (pixel >> 5 & 0x7e0) | (pixel >> 3 & 0x1f);
}

}  // namespace

XImage::XImage(XConnection& connection, int width, int height)
    : mConnection(connection), mSize(std::size_t{4} * std::size_t(width) * std::size_t(height)) {
    const int file = memfd_create("video", MFD_CLOEXEC);
    if (file < 0 || ftruncate(file, static_cast<off_t>(mSize)) != 0) {
        if (file >= 0) close(file);
        return;
    }
    void* const memory = mmap(nullptr, mSize, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    // Also the way out for a width or height of 0, since mmap refuses an empty length.
    if (memory == MAP_FAILED) {
        close(file);
        return;
    }
    // From here on the picture can be used; a failure below costs only the sharing.
    mImage = {static_cast<std::uint8_t*>(memory), width, height, 4 * width};
    if (!connection.has(xcb_shm_id)) {
        // The mapping stays when its descriptor is closed.
        close(file);
        return;
    }
    mSegment = xcb_generate_id(connection);
    // Takes the file, whatever comes of it.
    mIsShared = connection.succeeded(
        xcb_shm_attach_fd_checked(connection, mSegment, file, /*read_only*/ 0));
}

XImage::~XImage() {
    // Needs the connection, of which the image has only a reference: it must outlive the image.
    if (mIsShared) xcb_shm_detach(mConnection, mSegment);
    if (mImage.pixels) munmap(mImage.pixels, mSize);
}

bool XImage::isKnownDepth(int depth) {
    // 24 and 32 go through unconverted. put() and takeOver() would treat an unlisted depth the
    // same way, so this is to be asked before.
    return depth == kShallow || depth == 24 || depth == kDeep || depth == 32;
}

bool XImage::put(xcb_window_t window, xcb_gcontext_t context, std::uint8_t depth) {
    // Swapping comes first, while each colour still has eight bits; takeOver() does it last for
    // the same reason.
    if (mConnection.swapsColours()) convert(mImage.pixels, mSize, swapped);
    if (depth == kDeep) convert(mImage.pixels, mSize, toDeep);
    if (depth == kShallow) narrow();
    const int stride = depth == kShallow ? shallowStride() : mImage.stride;
    const auto width = static_cast<std::uint16_t>(mImage.width);
    const auto height = static_cast<std::uint16_t>(mImage.height);
    if (mIsShared) {
        // The check waits for the server's answer, so after a success it has finished reading and
        // the memory may be written again.
        return mConnection.succeeded(xcb_shm_put_image_checked(
            mConnection, window, context, width, height, 0, 0, width, height, 0, 0, depth,
            XCB_IMAGE_FORMAT_Z_PIXMAP, 0, mSegment, 0));
    }
    // In strips: a request has a largest size.
    const std::uint32_t most = xcb_get_maximum_request_length(mConnection) * 4 - 64;
    // The request length counts words of four bytes. 65535 of them, less 64 bytes, leave 262076,
    // which is 34 rows of 1920 pixels at 7680 bytes each. It is at least one row, or the loop
    // would not advance.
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

bool XImage::get(xcb_drawable_t drawable, int x, int y, const DisplayRows& rows) {
    const auto left = static_cast<std::int16_t>(x);
    const auto top = static_cast<std::int16_t>(y + rows.top);
    const auto width = static_cast<std::uint16_t>(mImage.width);
    const auto height = static_cast<std::uint16_t>(rows.bottom - rows.top);
    // Counted in our wide rows at every depth. Narrow rows from the server lie packed from this
    // point on until widen() spreads them.
    const auto offset = static_cast<std::uint32_t>(rows.top * mImage.stride);
    if (mIsShared) {
        const auto reply = REPLY(xcb_shm_get_image, mConnection, drawable, left, top, width, height,
                                 ~0U, XCB_IMAGE_FORMAT_Z_PIXMAP, mSegment, offset);
        if (reply) takeOver(rows, reply->depth);
        return reply != nullptr;
    }
    const auto reply = REPLY(xcb_get_image, mConnection, XCB_IMAGE_FORMAT_Z_PIXMAP, drawable, left,
                             top, width, height, ~0U);
    if (!reply) return false;
    const auto length = static_cast<std::size_t>(xcb_get_image_data_length(reply.get()));
    // The bound keeps a reply that is longer than the rest of the block from running over its end.
    std::memcpy(mImage.pixels + offset, xcb_get_image_data(reply.get()),
                std::min(length, mSize - offset));
    takeOver(rows, reply->depth);
    return true;
}

/// Of the server's rows, which are whole words.
int XImage::shallowStride() const {
    // Five pixels of two bytes take 10 bytes and get 12.
    return (mImage.width + 1) / 2 * 4;
}

/// Makes what the server has written there ours.
void XImage::takeOver(const DisplayRows& rows, int depth) {
    std::uint8_t* const pixels = mImage.pixels + rows.top * mImage.stride;
    const int count = rows.bottom - rows.top;
    const std::size_t bytes = std::size_t(count) * std::size_t(mImage.stride);
    if (depth == kDeep) convert(pixels, bytes, fromDeep);
    if (depth == kShallow) widen(pixels, count);
    if (mConnection.swapsColours()) convert(pixels, bytes, swapped);
}

/// From the end, since the wide ones go where the narrow ones are.
void XImage::widen(std::uint8_t* pixels, int rows) const {
    // Pixel 3 of the first row is read at byte 6 and written at byte 12, where pixels 6 and 7 lie:
    // going forward would destroy them unread.
    for (int y = rows - 1; y >= 0; --y) {
        for (int x = mImage.width - 1; x >= 0; --x) {
            std::uint16_t narrow = 0;
            std::memcpy(&narrow, pixels + y * shallowStride() + 2 * x, sizeof narrow);
            const std::uint32_t wide = fromShallow(narrow);
            std::memcpy(pixels + y * mImage.stride + 4 * x, &wide, sizeof wide);
        }
    }
}

void XImage::narrow() {
    // Forward, the mirror of widen(): each target lies at or before its source, so no unread pixel
    // is overwritten.
    for (int y = 0; y < mImage.height; ++y) {
        for (int x = 0; x < mImage.width; ++x) {
            std::uint32_t wide = 0;
            std::memcpy(&wide, mImage.pixels + y * mImage.stride + 4 * x, sizeof wide);
            const auto narrow = static_cast<std::uint16_t>(toShallow(wide));
            std::memcpy(mImage.pixels + y * shallowStride() + 2 * x, &narrow, sizeof narrow);
        }
    }
}

}  // namespace Orvane
