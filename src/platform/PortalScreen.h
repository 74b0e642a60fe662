#pragma once

#include <memory>

#include "Display.h"

namespace Orvane {

/// Pictures from a Wayland desktop, which shows no program more than its own windows. Its portal
/// asks the user what may be seen: until he has chosen there are none, and none at all when he
/// declines.
std::unique_ptr<Grabber> grabThroughPortal();

}  // namespace Orvane
