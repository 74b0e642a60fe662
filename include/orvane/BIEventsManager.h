/*
 * Two uses of ORVANE_ABSENT_MANAGER, chained: Phone, then BIEventsManager, then BIEventsHelper.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::BIEvents {

ORVANE_ABSENT_MANAGER(BIEventsManager, Phone);
ORVANE_ABSENT_MANAGER(BIEventsHelper, BIEventsManager);

}  // namespace Orvane::BIEvents
