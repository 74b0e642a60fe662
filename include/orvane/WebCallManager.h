/*
 * Applies ORVANE_ABSENT_MANAGER to WebCallManager and Phone, inside Orvane::WebCall.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::WebCall {

ORVANE_ABSENT_MANAGER(WebCallManager, Phone);

}  // namespace Orvane::WebCall
