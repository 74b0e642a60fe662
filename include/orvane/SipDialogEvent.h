#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::SipDialogEvent {

ORVANE_ABSENT_MANAGER(SipDialogEventPublicationManager, Phone);
ORVANE_ABSENT_MANAGER(SipDialogEventSubscriptionManager, Phone);

}  // namespace Orvane::SipDialogEvent
