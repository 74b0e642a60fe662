/*
 * Declares two absent managers in a fixed order: the second names the first as its argument.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::SipBusyLampField {

ORVANE_ABSENT_MANAGER(SipBusyLampFieldManager, Phone);
ORVANE_ABSENT_MANAGER(SipBusyLampFieldStateManager, SipBusyLampFieldManager);

}  // namespace Orvane::SipBusyLampField
