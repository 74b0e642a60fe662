/*
 * Passes XmppRosterStateManager and the forward-declared XmppRosterManager to the macro from
 * AbsentManager.h.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::XmppRoster {

class XmppRosterManager;

ORVANE_ABSENT_MANAGER(XmppRosterStateManager, XmppRosterManager);

}  // namespace Orvane::XmppRoster
