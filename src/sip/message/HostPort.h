#pragma once

#include <string_view>

#include "base/ParseBuffer.h"

namespace resip {

// host[:port], as URIs and Vias have it. RFC 3261 25.1.

inline constexpr int kHighestPort = 65535;

/// Skips a name, an IPv4 address or an IPv6 address in brackets. Throws a ParseException.
void skipHost(ParseBuffer& in);

/// Skips ":" and the number, if they are there. Throws a ParseException.
void skipPort(ParseBuffer& in);

/// The number in what skipPort skipped; 0 when that is empty.
int readPort(std::string_view port) noexcept;

/// "[::1]" becomes "::1"; others stay as they are.
std::string_view withoutBrackets(std::string_view host) noexcept;

/// The host as a message has it: an IPv6 address gets its brackets.
Data withBrackets(std::string_view host);

/// RFC 5118 4.10: by the grammar of RFC 3261 an IPv6 address may hold ":::" for "::". skipHost
/// takes it, but nothing else understands it.
Data withoutExtraColon(std::string_view host);

}  // namespace resip
