#pragma once

#include <iosfwd>
#include <string_view>

namespace resip {

enum class TransportType { UNKNOWN = 0, TLS = 1, TCP = 2, UDP = 3 };

/// "TLS", "TCP", "UDP", as a Via header has it; "UNKNOWN" for the rest.
std::string_view transportName(TransportType type) noexcept;
/// "tls", "tcp", "udp", as a URI parameter has it; "" for the rest.
std::string_view transportParameter(TransportType type) noexcept;
/// Reads either form, without regard to case.
TransportType toTransportType(std::string_view name) noexcept;

std::ostream& operator<<(std::ostream& out, TransportType type);

}  // namespace resip
