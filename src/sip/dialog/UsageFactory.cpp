#include "UsageFactory.h"

#include "DumCore.h"
#include "OutOfDialogUsages.h"

namespace resip {

Usage* makeServerUsage(DialogSet& set, const SipMessage& request) {
    DumCore& core = set.core();
    switch (request.method()) {
        case MESSAGE:
            if (core.serverPagerHandler) return &set.addUsage<ServerPagerUsage>();
            return nullptr;
        case INVITE:
        case SUBSCRIBE:
            return nullptr;
        default:
            return &set.addUsage<ServerOutOfDialogUsage>();
    }
}

}  // namespace resip
