#pragma once

#include <xcb/xcb.h>

#include <memory>

#include "Display.h"

namespace Orvane {

/// Null for a window that cannot be drawn into.
std::unique_ptr<Canvas> makeXCanvas(xcb_window_t window);

}  // namespace Orvane
