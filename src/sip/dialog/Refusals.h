#pragma once

#include "sip/message/SipMessage.h"

namespace resip {

class MasterProfile;

// Why requests are refused that ask for more than the profile offers, and what the refusal says.

/// What a request wants of us and does not get.
ParserContainer<TokenValue> unsupportedTags(const SipMessage& request,
                                            const MasterProfile& profile);
/// RFC 3261 8.2.3, as far as the profile wants it checked. 0: nothing is wrong.
int objectionToBody(const SipMessage& request, const MasterProfile& profile);
/// Adds to a refusal with 415, 420 or 489 what would be accepted.
void explainRefusal(SipMessage& response, const SipMessage& request, const MasterProfile& profile);

}  // namespace resip
