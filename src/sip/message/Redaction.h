#pragma once

#include <string>
#include <string_view>

#include "Headers.h"

namespace resip {

// What a log may show of a message: no password, no key, nothing that people write to each other.

/// The start line and the headers without passwords, and without the answers to challenges.
std::string redactedHead(std::string_view head);

/// SDP without its keys; of everything else the type and the length.
std::string redactedBody(const Mime& type, std::string_view body);
std::string redactedSdp(std::string_view sdp);

}  // namespace resip
