/*
 * Leaves the declaration of PushNotificationServiceManager to a macro that AbsentManager.h brings.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::PushService {

ORVANE_ABSENT_MANAGER(PushNotificationServiceManager, Phone);

}  // namespace Orvane::PushService
