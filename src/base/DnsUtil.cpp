#include "DnsUtil.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "BaseException.h"
#include "GenericIPAddress.h"

namespace resip {
namespace {

std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> readInterfaces() {
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) {
        throw BaseException(Data("cannot read the network interfaces: ") + std::strerror(errno));
    }
    return {list, &freeifaddrs};
}

bool hasAddress(const ifaddrs& interface) {
    return interface.ifa_addr &&
           (interface.ifa_addr->sa_family == AF_INET || interface.ifa_addr->sa_family == AF_INET6);
}

}  // namespace

Data DnsUtil::getHostName() {
    char name[256] = "";
    ::gethostname(name, sizeof name - 1);
    return *name ? name : "localhost";
}

std::vector<std::pair<Data, Data>> DnsUtil::getInterfaces(const Data& nameFilter,
                                                          bool includeLoopback) {
    std::vector<std::pair<Data, Data>> result;
    std::vector<std::pair<Data, Data>> loopback;
    const auto interfaces = readInterfaces();
    for (const ifaddrs* at = interfaces.get(); at; at = at->ifa_next) {
        if (!(at->ifa_flags & IFF_UP) || !hasAddress(*at)) continue;
        if (!nameFilter.empty() && nameFilter != at->ifa_name) continue;
        const GenericIPAddress address(*at->ifa_addr);
        (address.isLoopback() ? loopback : result)
            .emplace_back(at->ifa_name, address.addressText());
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
