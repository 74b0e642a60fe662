#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::RemoteControl {

ORVANE_ABSENT_MANAGER(RemoteControlClient, Phone);
ORVANE_ABSENT_MANAGER(RemoteControlServer, Phone);

}  // namespace Orvane::RemoteControl
