/*
 * A single ORVANE_ABSENT_MANAGER use, pairing CloudWatchdogService with Phone, in namespace
 * CloudWatchdog.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::CloudWatchdog {

ORVANE_ABSENT_MANAGER(CloudWatchdogService, Phone);

}  // namespace Orvane::CloudWatchdog
