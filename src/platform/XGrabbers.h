/*
 * Makes grabbers, for a screen by its index or a window by its id.
 */
#pragma once

#include <xcb/xcb.h>

#include <memory>

#include "Display.h"

namespace Orvane {

std::unique_ptr<Grabber> grabXScreen(std::uintptr_t screen);
std::unique_ptr<Grabber> grabXWindow(xcb_window_t window);

}  // namespace Orvane
