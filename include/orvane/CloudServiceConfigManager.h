/*
 * CloudServiceConfigManager has no hand-written members here; ORVANE_ABSENT_MANAGER supplies
 * whatever it declares.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::CloudServiceConfig {

ORVANE_ABSENT_MANAGER(CloudServiceConfigManager, Phone);

}  // namespace Orvane::CloudServiceConfig
