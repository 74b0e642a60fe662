#pragma once

#include <optional>

#include "Display.h"
#include "XConnection.h"

namespace Orvane {

/// On the root, without what the window manager draws around it. Null once the window is gone.
std::optional<DisplayRect> placeOf(XConnection& connection, xcb_window_t window);

enum class Visibility { Gone, Hidden, Visible };

Visibility visibilityOf(XConnection& connection, xcb_window_t window);

}  // namespace Orvane
