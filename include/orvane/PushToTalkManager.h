/*
 * Declares PushToTalkManager with the macro behind PushNotificationServiceManager, so changing it
 * affects both.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::PushToTalk {

ORVANE_ABSENT_MANAGER(PushToTalkManager, Phone);

}  // namespace Orvane::PushToTalk
