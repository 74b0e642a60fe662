/*
 * Leaves the declaration of its one manager class to a shared macro.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::GenbandSopi {

ORVANE_ABSENT_MANAGER(GenbandSopiManager, Phone);

}  // namespace Orvane::GenbandSopi
