#pragma once

#include <utility>
#include <vector>

#include "Data.h"

namespace resip {

/// What the names and addresses of this host are, and which texts are addresses.
class DnsUtil {
public:
    /// As the system has it; "localhost" when it has none.
    static Data getHostName();

    /// The addresses of all interfaces that are up, as (interface, address text), in the system's
    /// order: of those named `nameFilter`, or of all. Loopback addresses come last if at all. A
    /// link-local address has no scope here; the interface is its scope.
    /// Throws when the system cannot tell: an empty list means that there is no network.
    static std::vector<std::pair<Data, Data>> getInterfaces(const Data& nameFilter = {},
                                                            bool includeLoopback = false);

    /// Four decimal numbers without leading zeros.
    static bool isIpv4Text(std::string_view text);
    /// With or without a scope ("%eth0"), without brackets.
    static bool isIpv6Text(std::string_view text);
    static bool isIpText(std::string_view text);
};

}  // namespace resip
