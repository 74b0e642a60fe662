#pragma once

#include <xcb/shm.h>

#include "Display.h"
#include "XConnection.h"

namespace Orvane {

/// Pixels that the X server reads and writes itself, where it runs on this machine. Here they are
/// always as `DisplayImage` says, whatever the server has.
class XImage {
public:
    XImage(XConnection& connection, int width, int height);
    ~XImage();
    XImage(const XImage&) = delete;
    XImage& operator=(const XImage&) = delete;

    static bool isKnownDepth(int depth);

    /// Without pixels when there is no memory for them.
    const DisplayImage& image() const { return mImage; }

    /// Once for each picture, which may not be the same afterwards.
    bool put(xcb_window_t window, xcb_gcontext_t context, std::uint8_t depth);

    /// Some rows of a picture that begins at that point.
    bool get(xcb_drawable_t drawable, int x, int y, const DisplayRows& rows);

private:
    int shallowStride() const;
    void takeOver(const DisplayRows& rows, int depth);
    void widen(std::uint8_t* pixels, int rows) const;
    void narrow();

    XConnection& mConnection;
    const std::size_t mSize;
    DisplayImage mImage;
    xcb_shm_seg_t mSegment = 0;
    bool mIsShared = false;
};

}  // namespace Orvane
