#pragma once

#include "base/Log.h"

namespace webrtc_recon {

/// Under which streams, mixer and media stack log.
inline constexpr resip::Subsystem kStreamLog{"RESIP:APP"};

}  // namespace webrtc_recon
