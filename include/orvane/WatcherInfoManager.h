/*
 * Applies ORVANE_ABSENT_MANAGER to WatcherInfoManager and Phone, inside Orvane::WatcherInfo.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::WatcherInfo {

ORVANE_ABSENT_MANAGER(WatcherInfoManager, Phone);

}  // namespace Orvane::WatcherInfo
