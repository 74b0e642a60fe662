/*
 * Passes a single name, the same as its namespace's, to ORVANE_ABSENT_MANAGER.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::MarvoltProvisioning {

ORVANE_ABSENT_MANAGER(MarvoltProvisioning, Phone);

}  // namespace Orvane::MarvoltProvisioning
