#pragma once

#include <netinet/in.h>
#include <orvane/Export.h>
#include <orvane/IpVersion.h>
#include <orvane/Result.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

namespace Orvane {

/// The IP addresses of this host, as they are at the moment of the call. Any thread.
///
/// Address texts have no brackets and no port; "" means that there is none. Interfaces are seen in
/// the system's order. What reads them throws a std::exception when the system cannot list them.
class ORVANE_API IpHelpers {
public:
    /// The first of version V4 or V6. Loopback does not count.
    static orv::string getAnyLocalIpAddress(IpVersion version);

    /// The first IPv4 address, or else the first address. Loopback does not count.
    static orv::string getPreferredLocalIpAddress();

    /// The address from which the system would send to `destination`. "" when no way leads there.
    static orv::string getPreferredLocalIpAddress(const orv::string& destination);

    /// Whether `address` is the text of one of this host's addresses; 127.0.0.1 and ::1 always are.
    static bool isAvailableIpAddress(const orv::string& address);

    /// Puts the hosts of the subnet around `address` into `hosts`, in order and without `excluded`.
    /// Gives back 0, or -1 when it stopped at `limit` hosts. 0 sets no limit.
    static int getSubnetIpRange(in_addr address, in_addr mask, orv::vector<in_addr>& hosts,
                                unsigned int limit = 0, const in_addr* excluded = nullptr);
    /// The same with a port, behind what `endpoints` holds already.
    static int getSubnetIpRange(in_addr address, in_addr mask, orv::vector<sockaddr_in>& endpoints,
                                int port, unsigned int limit = 0,
                                const in_addr* excluded = nullptr);

    /// The mask of the network in which this host has `address`: 0, or kFailed with `mask`
    /// unchanged when it has no such address.
    static int getSubnetMask(in_addr address, in_addr& mask);

    /// "192.0.2.1:5060" and "example.org:5060" lose the port. An IPv6 address stays as it is.
    static orv::string stripPort(const orv::string& host);
};

}  // namespace Orvane
