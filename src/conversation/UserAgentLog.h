#pragma once

#include "base/Log.h"

namespace recon {

/// Under which this room logs.
inline constexpr resip::Subsystem kUserAgentLog{"USERAGENT"};

}  // namespace recon
