/*
 * Turns transport types into names and back by way of one table.
 */
#include "TransportType.h"

#include <ostream>

#include "Data.h"

namespace resip {
namespace {

struct Names {
    std::string_view upper;
    std::string_view lower;
};
// Indexed by the value of the enum, so the order must follow `TransportType`.
constexpr Names kNames[] = {{"UNKNOWN", ""}, {"TLS", "tls"}, {"TCP", "tcp"}, {"UDP", "udp"}};

}  // namespace

std::string_view transportName(TransportType type) noexcept {
    return kNames[static_cast<int>(type)].upper;
}

std::string_view transportParameter(TransportType type) noexcept {
    return kNames[static_cast<int>(type)].lower;
}

TransportType toTransportType(std::string_view name) noexcept {
    // Comparing without case makes the upper-case names enough for both forms. "" and unknown
    // names match none and end as UNKNOWN.
    for (const auto type : {TransportType::UDP, TransportType::TCP, TransportType::TLS}) {
        if (equalsNoCase(name, transportName(type))) return type;
    }
    return TransportType::UNKNOWN;
}

std::ostream& operator<<(std::ostream& out, TransportType type) {
    return out << transportName(type);
}

}  // namespace resip
