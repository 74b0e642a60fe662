#pragma once

#include <memory>

#include "Display.h"

namespace Orvane {

/// The border is a window itself, which no list of windows names.
constexpr char kBorderTitle[] = "ScreenShare Window";

std::unique_ptr<Border> makeXBorder(std::uintptr_t source, bool isWindow);

}  // namespace Orvane
