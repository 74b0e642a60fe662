#pragma once

#include "base/Log.h"

namespace resip {
class SdpMedium;
}

namespace sdpcontainer {
struct SdpMediaLine;
}

namespace recon {

enum class SecureMediaMode;
struct StreamPlan;

/// Under which sessions without SIP log.
inline constexpr resip::Subsystem kSessionLog{"RECON"};

/// What a medium can do, codec by codec.
void logCapabilities(const resip::SdpMedium& line);
/// Why a medium of the peer's offer is refused, as far as protection is the reason. `required`:
/// what we must have; None: anything will do.
void logRefusal(const sdpcontainer::SdpMediaLine& offered, SecureMediaMode required);
/// What becomes of a medium.
void logPlan(const resip::Data& handle, const StreamPlan& plan);

}  // namespace recon
