/*
 * Passes XmppPushManager and Phone to the macro from AbsentManager.h.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::XmppPush {

ORVANE_ABSENT_MANAGER(XmppPushManager, Phone);

}  // namespace Orvane::XmppPush
