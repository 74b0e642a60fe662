#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::XmppAccount {

class XmppAccountManager;

ORVANE_ABSENT_MANAGER(XmppAccountStateManager, XmppAccountManager);

}  // namespace Orvane::XmppAccount
