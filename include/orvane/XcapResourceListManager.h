#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::XCAP {

ORVANE_ABSENT_MANAGER(XcapResourceListManager, Phone);
ORVANE_ABSENT_MANAGER(XcapInternalInterface, Phone);

}  // namespace Orvane::XCAP
