#pragma once

#include "sip/message/SipMessage.h"

namespace Orvane {
namespace SipAccount {

/// Who answered a request that the account sent outside dialogs, and where the answer found it. For
/// people to read.
struct ResponseAddresses {
    int statusCode = 0;
    resip::Data reason;
    resip::Data remote;
    resip::Data local;
};

/// Takes the best that the messages tell: what the far side calls itself, or else the address that
/// was used.
void fillResponseAddresses(const resip::SipMessage& request, const resip::SipMessage& response,
                           ResponseAddresses& addresses);

}  // namespace SipAccount
}  // namespace Orvane
