#pragma once

#include "base/Log.h"

namespace resip {
class SdpMedium;
}

namespace recon {

struct StreamPlan;

/// Under which sessions without SIP log.
inline constexpr resip::Subsystem kSessionLog{"RECON"};

/// What a medium can do, codec by codec.
void logCapabilities(const resip::SdpMedium& line);
/// What becomes of a medium.
void logPlan(const resip::Data& handle, const StreamPlan& plan);

}  // namespace recon
