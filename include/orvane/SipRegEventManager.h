#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::SipRegEvent {

ORVANE_ABSENT_MANAGER(SipRegEventManager, Phone);

}  // namespace Orvane::SipRegEvent
