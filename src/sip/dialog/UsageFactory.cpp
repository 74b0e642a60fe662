#include "UsageFactory.h"

#include "DumCore.h"
#include "OutOfDialogUsages.h"
#include "ServerSubscriptionUsage.h"

namespace resip {
namespace {

/// RFC 4488.
bool wantsReports(const SipMessage& refer) {
    return !refer.isWellFormed(h_ReferSub) || !(refer.header(h_ReferSub) == "false");
}

}  // namespace

Usage* makeServerUsage(DialogSet& set, const SipMessage& request) {
    DumCore& core = set.core();
    switch (request.method()) {
        case MESSAGE:
            if (core.serverPagerHandler) return &set.addUsage<ServerPagerUsage>();
            return nullptr;
        case INVITE:
            return nullptr;
        case SUBSCRIBE:
            return &set.addUsage<ServerSubscriptionUsage>(request);
        case REFER:
            if (wantsReports(request) && core.serverSubscriptionHandler("refer")) {
                return &set.addUsage<ServerSubscriptionUsage>(request);
            }
            return &set.addUsage<ServerOutOfDialogUsage>();
        default:
            return &set.addUsage<ServerOutOfDialogUsage>();
    }
}

}  // namespace resip
