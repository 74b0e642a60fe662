/*
 * Hands CallQualityReportManager and Phone to ORVANE_ABSENT_MANAGER, inside the shorter-named
 * namespace CallQuality.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::CallQuality {

ORVANE_ABSENT_MANAGER(CallQualityReportManager, Phone);

}  // namespace Orvane::CallQuality
