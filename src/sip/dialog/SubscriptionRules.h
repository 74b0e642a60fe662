#pragma once

#include "sip/message/SipMessage.h"

namespace resip {

/// Of a REFER or an answer to one: NOTIFYs follow. RFC 4488.
inline bool bringsReports(const SipMessage& message) {
    return !message.isWellFormed(h_ReferSub) || !(message.header(h_ReferSub) == "false");
}

/// RFC 6665 4.2.2, after RFC 5057: whether this answer to a NOTIFY ends the subscription, and not
/// only that NOTIFY. 408 stands for no answer at all.
constexpr bool endsSubscription(int code) {
    switch (code) {
        case 404:
        case 405:
        case 408:
        case 410:
        case 416:
        case 480:
        case 481:
        case 482:
        case 483:
        case 484:
        case 485:
        case 489:
        case 501:
        case 604:
            return true;
        default:
            return false;
    }
}

}  // namespace resip
