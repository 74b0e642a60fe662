#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::ConferenceBridge {

ORVANE_ABSENT_MANAGER(ConferenceBridgeManager, Phone);
ORVANE_ABSENT_MANAGER(ConferenceRegistrar, Phone);

}  // namespace Orvane::ConferenceBridge
