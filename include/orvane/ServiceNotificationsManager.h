#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::ServiceNotifications {

ORVANE_ABSENT_MANAGER(ServiceNotificationsManager, Phone);

}  // namespace Orvane::ServiceNotifications
