/*
 * Picks the usage for a peer's first request by its method and adds it to the dialog set, which
 * owns it; the caller gets a plain pointer.
 */
#include "UsageFactory.h"

#include "DumCore.h"
#include "OutOfDialogUsages.h"
#include "ServerInviteUsage.h"
#include "ServerSubscriptionUsage.h"
#include "SubscriptionRules.h"

namespace resip {
Usage* makeServerUsage(DialogSet& set, const SipMessage& request) {
    DumCore& core = set.core();
    switch (request.method()) {
        case MESSAGE:
            if (core.handlers.serverPager) return &set.addUsage<ServerPagerUsage>();
            return nullptr;
        case INVITE:
            return &set.addUsage<ServerInviteUsage>(request);
        case SUBSCRIBE:
            return &set.addUsage<ServerSubscriptionUsage>(request);
        case REFER:
            // A REFER becomes a subscription only if reports are wanted and a handler for "refer"
            // exists. With "Refer-Sub: false" it is handled as a plain request.
            if (bringsReports(request) && core.handlers.serverSubscriptions.contains("refer")) {
                return &set.addUsage<ServerSubscriptionUsage>(request);
            }
            return &set.addUsage<ServerOutOfDialogUsage>();
        default:
            return &set.addUsage<ServerOutOfDialogUsage>();
    }
}

}  // namespace resip
