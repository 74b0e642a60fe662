#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::RcsProvision {

ORVANE_ABSENT_MANAGER(RcsProvisionManager, Phone);

}  // namespace Orvane::RcsProvision
