/*
 * One macro use; namespace and first argument share a name, so qualify it twice.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::BroadsoftXsi {

ORVANE_ABSENT_MANAGER(BroadsoftXsi, Phone);

}  // namespace Orvane::BroadsoftXsi
