#pragma once

#include "SipMessage.h"

namespace resip {

/// Gives a request the header fields that come embedded in a URI: `?Replaces=...&Subject=...`.
/// Those that say who asks, whom, and over which way are the sender's own and stay as they are.
void addEmbeddedHeaders(SipMessage& request, const Uri& uri);

/// The URI as it may stand in a request line: RFC 3261 19.1.1.
Uri asRequestUri(Uri uri);

}  // namespace resip
