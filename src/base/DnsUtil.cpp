/*
 * Lists the addresses of interfaces that are up, and tells which texts are addresses.
 * getInterfaces gets its list from getifaddrs or, when that fails, from ioctl and /proc, then
 * filters it and turns each address into text. The text checks accept what GenericIPAddress::parse
 * accepts. Nothing is cached, so each call asks the system anew.
 */
#include "DnsUtil.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <memory>

#include "BaseException.h"
#include "GenericIPAddress.h"

namespace resip {
namespace {

struct LocalAddress {
    Data interface;
    GenericIPAddress address;
};

/// Asks in the old ways, for which no netlink socket is needed.
std::vector<LocalAddress> readWithoutNetlink() {
    const int fd = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (fd < 0) {
        throw BaseException(Data("cannot read the network interfaces: ") + std::strerror(errno));
    }
    ifconf list{};
    ::ioctl(fd, SIOCGIFCONF, &list);  // without a buffer it tells the length
    std::vector<ifreq> entries(list.ifc_len / sizeof(ifreq));
    list.ifc_req = entries.data();
    ::ioctl(fd, SIOCGIFCONF, &list);
    // The second call sets ifc_len to the bytes it filled, fewer if an address vanished in
    // between; the surplus entries must go.
    entries.resize(list.ifc_len / sizeof(ifreq));

    std::vector<LocalAddress> result;
    for (ifreq& entry : entries) {
        const GenericIPAddress address(entry.ifr_addr);  // the flags take its place
        if (::ioctl(fd, SIOCGIFFLAGS, &entry) != 0 || !(entry.ifr_flags & IFF_UP)) continue;
        result.push_back({entry.ifr_name, address});
    }
    ::close(fd);

    // SIOCGIFCONF lists IPv4 alone, so IPv6 comes from here. If the file cannot be opened, the
    // loop never runs and the IPv4 addresses remain.
    std::ifstream ipv6("/proc/self/net/if_inet6");
    std::string address, index, prefix, scope, flags, name;
    while (ipv6 >> address >> index >> prefix >> scope >> flags >> name) {
        // The file has 32 hex digits without colons. Inserting from the back (28, 24, down to 4)
        // leaves the earlier places unshifted: fe800000... becomes fe80:0000:...
        for (std::size_t at = 28; at > 0; at -= 4) address.insert(at, ":");
        if (const auto parsed = GenericIPAddress::parse(address)) result.push_back({name, *parsed});
    }
    return result;
}

/// Those of all interfaces that are up.
std::vector<LocalAddress> readAddresses() {
    ifaddrs* list = nullptr;
    // Sandboxes forbid netlink, as RestrictAddressFamilies of systemd does.
    if (getifaddrs(&list) != 0) return readWithoutNetlink();
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(list, &freeifaddrs);
    std::vector<LocalAddress> result;
    for (const ifaddrs* at = list; at; at = at->ifa_next) {
        // An interface without an address has a null ifa_addr; AF_UNSPEC gets it skipped below.
        const int family = at->ifa_addr ? at->ifa_addr->sa_family : AF_UNSPEC;
        if (!(at->ifa_flags & IFF_UP) || (family != AF_INET && family != AF_INET6)) continue;
        result.push_back({at->ifa_name, *at->ifa_addr});
    }
    return result;
}

}  // namespace

Data DnsUtil::getHostName() {
    // One byte less is offered than there is, so a name cut short still ends in zero.
    char name[256] = "";
    ::gethostname(name, sizeof name - 1);
    return *name ? name : "localhost";
}

std::vector<std::pair<Data, Data>> DnsUtil::getInterfaces(const Data& nameFilter,
                                                          bool includeLoopback) {
    std::vector<std::pair<Data, Data>> result;
    std::vector<std::pair<Data, Data>> loopback;
    for (const auto& [interface, address] : readAddresses()) {
        if (!nameFilter.empty() && nameFilter != interface) continue;
        (address.isLoopback() ? loopback : result).emplace_back(interface, address.addressText());
    }
    if (includeLoopback) result.insert(result.end(), loopback.begin(), loopback.end());
    return result;
}

bool DnsUtil::isIpv4Text(std::string_view text) {
    const auto address = GenericIPAddress::parse(text);
    return address && address->isV4();
}

bool DnsUtil::isIpv6Text(std::string_view text) {
    const auto address = GenericIPAddress::parse(text);
    return address && !address->isV4();
}

bool DnsUtil::isIpText(std::string_view text) {
    return GenericIPAddress::parse(text).has_value();
}

}  // namespace resip
