#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::OrchestrationServer {

ORVANE_ABSENT_MANAGER(OrchestrationServer, Phone);

}  // namespace Orvane::OrchestrationServer
