#pragma once

#include <memory>

#include "sip/message/SipMessage.h"

namespace resip {

// What the stack answers in place of a server. `SipMessage::failure` tells code why; status, phrase
// and Warning tell people.

/// It was sent, and nobody answered.
std::unique_ptr<SipMessage> makeTimeoutResponse(const SipMessage& request);

/// The names were still being looked up.
std::unique_ptr<SipMessage> makeDnsTimeoutResponse(const SipMessage& request, const Data& hostName,
                                                   int warning);

/// It could not be sent.
struct SendFailure {
    TransportFailure reason = TransportFailure::None;
    int detail = 0;            ///< an errno, or 0
    bool hadAddresses = true;  ///< of a name that was looked up; all have been tried
};
std::unique_ptr<SipMessage> makeFailureResponse(const SipMessage& request,
                                                const SendFailure& failure, const Data& hostName,
                                                int rfc5626Version);

}  // namespace resip
