/*
 * Answers questions about this host's addresses and its IPv4 subnets. Addresses come from the
 * interface list, the choice for a destination from the system's routing, and netmasks from
 * getifaddrs. Methods that look for an address return "" when there is none; the subnet methods
 * return a status and fill a parameter.
 */
#include <ifaddrs.h>
#include <orvane/IpHelpers.h>
#include <orvane/Result.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "base/DnsUtil.h"
#include "base/LogSubsystem.h"
#include "base/WinCompat.h"

namespace Orvane {
namespace {

using resip::Data;
using resip::DnsUtil;
using resip::GenericIPAddress;

}  // namespace

orv::string IpHelpers::getAnyLocalIpAddress(IpVersion version) {
    for (const auto& [interface, address] : DnsUtil::getInterfaces()) {
        // For any version but IpVersion_V4 this takes the first address that is not IPv4.
        if (DnsUtil::isIpv4Text(address) == (version == IpVersion_V4)) return address;
    }
    return {};
}

orv::string IpHelpers::getPreferredLocalIpAddress() {
    const auto interfaces = DnsUtil::getInterfaces();
    if (interfaces.empty()) return {};
    // An IPv4 address wins even when an IPv6 one is listed before it; the first entry serves only
    // where there is no IPv4 at all.
    const auto firstV4 = std::ranges::find_if(
        interfaces, [](const auto& interface) { return DnsUtil::isIpv4Text(interface.second); });
    return (firstV4 == interfaces.end() ? interfaces.front() : *firstV4).second;
}

orv::string IpHelpers::getPreferredLocalIpAddress(const orv::string& destination) try {
    const auto address = GenericIPAddress::parse(destination.view());
    // The destination must be an address. A host name is not resolved and gives "".
    if (!address) return {};
    return resip::WinCompat::determineSourceInterface(*address).addressText();
} catch (const resip::WinCompat::Exception&) {
    return {};
}

bool IpHelpers::isAvailableIpAddress(const orv::string& address) {
    const Data text = address.view();
    if (text == "127.0.0.1" || text == "::1") return true;
    return std::ranges::any_of(DnsUtil::getInterfaces({}, true), [&](const auto& interface) {
        // The hexadecimal digits of IPv6 may be written in either case.
        return interface.second.equalsNoCase(text);
    });
}

int IpHelpers::getSubnetIpRange(in_addr address, in_addr mask, orv::vector<in_addr>& hosts,
                                unsigned int limit, const in_addr* excluded) {
    hosts.clear();
    const std::uint64_t network = ntohl(address.s_addr & mask.s_addr);
    const std::uint64_t broadcast = ntohl(address.s_addr | ~mask.s_addr);
    for (std::uint64_t host = network + 1; host < broadcast; ++host) {
        const in_addr next{htonl(static_cast<std::uint32_t>(host))};
        // Both sides are in network order. The excluded host does not count towards the limit.
        if (excluded && next.s_addr == excluded->s_addr) continue;
        hosts.push_back(next);
        // 0 means no limit. -1 says that the limit was reached, even if no host was left, and the
        // hosts found so far stay in the list.
        if (limit != 0 && hosts.size() >= limit) return -1;
    }
    return 0;
}

int IpHelpers::getSubnetIpRange(in_addr address, in_addr mask, orv::vector<sockaddr_in>& endpoints,
                                int port, unsigned int limit, const in_addr* excluded) {
    orv::vector<in_addr> hosts;
    // A result of -1 still comes with hosts, so they are converted whatever it is. Unlike `hosts`,
    // `endpoints` is not cleared but appended to.
    const int result = getSubnetIpRange(address, mask, hosts, limit, excluded);
    for (const in_addr host : hosts) {
        sockaddr_in endpoint{};
        endpoint.sin_family = AF_INET;
        endpoint.sin_port = htons(static_cast<std::uint16_t>(port));
        endpoint.sin_addr = host;
        endpoints.push_back(endpoint);
    }
    return result;
}

int IpHelpers::getSubnetMask(in_addr address, in_addr& mask) {
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) {
        LOG_AT(Err, LogSubsystem::PHONE, "Call to getifaddrs failed with error: " << errno);
        return kFailed;
    }
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> interfaces(list, &freeifaddrs);
    const auto ipv4 = [](const sockaddr* from) {
        return reinterpret_cast<const sockaddr_in*>(from)->sin_addr;
    };
    for (const ifaddrs* at = list; at; at = at->ifa_next) {
        // getifaddrs also lists interfaces without an address, whose pointer is null.
        if (!at->ifa_addr || at->ifa_addr->sa_family != AF_INET || !at->ifa_netmask) continue;
        // Only an interface with exactly this address counts, not one in the same subnet. `mask`
        // stays untouched when none matches.
        if (ipv4(at->ifa_addr).s_addr != address.s_addr) continue;
        mask = ipv4(at->ifa_netmask);
        return 0;
    }
    return kFailed;
}

orv::string IpHelpers::stripPort(const orv::string& host) {
    const std::string_view text = host.view();
    const std::size_t colon = text.find(':');
    // A single colon starts a port: "example.org:5060" gives "example.org". With two or more the
    // text is IPv6 and stays whole, as "::1" does, and "[::1]:5060" too.
    const bool isPort = colon != text.npos && text.find(':', colon + 1) == text.npos;
    return isPort ? text.substr(0, colon) : text;
}

}  // namespace Orvane
