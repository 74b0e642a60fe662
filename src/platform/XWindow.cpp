/*
 * Asks the X server where a window lies on the root and whether it can be seen.
 */
#include "XWindow.h"

namespace Orvane {

std::optional<DisplayRect> placeOf(XConnection& connection, xcb_window_t window) {
    const auto asked = xcb_get_geometry(connection, window);
    // The x and y of the geometry count from the parent, which may be a window manager's frame, so
    // the window's corner is translated to the root instead.
    const auto origin =
        REPLY(xcb_translate_coordinates, connection, window, connection.root(), 0, 0);
    const auto geometry = own(xcb_get_geometry_reply(connection, asked, nullptr));
    if (!geometry || !origin) return std::nullopt;
    return DisplayRect{origin->dst_x, origin->dst_y, geometry->width, geometry->height};
}

Visibility visibilityOf(XConnection& connection, xcb_window_t window) {
    const auto attributes = REPLY(xcb_get_window_attributes, connection, window);
    if (!attributes) return Visibility::Gone;
    // A mapped window inside an unmapped parent is not viewable and counts as Hidden.
    return attributes->map_state == XCB_MAP_STATE_VIEWABLE ? Visibility::Visible
                                                           : Visibility::Hidden;
}

}  // namespace Orvane
