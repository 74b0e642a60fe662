#pragma once

#include "base/Log.h"

/// Under which the media transport logs.
namespace flowmanager {
inline constexpr resip::Subsystem FLOWMANAGER{"FLOWMANAGER"};
}
namespace reTurn {
inline constexpr resip::Subsystem RETURN{"RETURN"};
}
