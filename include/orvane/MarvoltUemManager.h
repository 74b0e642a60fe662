/*
 * Hands one manager name, along with Phone, to ORVANE_ABSENT_MANAGER.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::MarvoltUem {

ORVANE_ABSENT_MANAGER(MarvoltUemManager, Phone);

}  // namespace Orvane::MarvoltUem
