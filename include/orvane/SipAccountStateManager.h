/*
 * Declares the absent manager SipAccountStateManager; SipAccountManager is known here only by
 * name.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::SipAccount {

class SipAccountManager;

ORVANE_ABSENT_MANAGER(SipAccountStateManager, SipAccountManager);

}  // namespace Orvane::SipAccount
