#pragma once

#include <string>
#include <string_view>

#include "Headers.h"

namespace resip {

// What a log may show of a message: no password, no key, nothing that people write to each other.

/// Replaces the answers to challenges in the header lines from `start` on.
void redactHeader(HeaderType type, std::string& text, std::size_t start);

/// SDP without its keys; of everything else the type and the length.
std::string redactedBody(const Mime& type, std::string_view body);
std::string redactedSdp(std::string_view sdp);

}  // namespace resip
