/*
 * Applies ORVANE_ABSENT_MANAGER to WatchdogManager and Phone, inside Orvane::Watchdog.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::Watchdog {

ORVANE_ABSENT_MANAGER(WatchdogManager, Phone);

}  // namespace Orvane::Watchdog
