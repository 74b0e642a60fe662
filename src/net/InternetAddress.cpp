/*
 * Finds the local address that leads to the Internet by asking which one would be used towards a
 * far host, and tells whether two IPv6 addresses share a network.
 */
#include "InternetAddress.h"

#include <arpa/inet.h>
#include <orvane/IpHelpers.h>

#include <cstring>

#include "base/LogSubsystem.h"

namespace Orvane {
namespace {

constexpr const char* kSomewhere[] = {"198.51.100.1", "2001:db8::1"};  // nothing is sent there

}  // namespace

orv::string addressTowardsInternet() {
    try {
        // IPv4 is asked first, so a host with both kinds of route reports its IPv4 address.
        for (const char* host : kSomewhere) {
            const orv::string address = IpHelpers::getPreferredLocalIpAddress(host);
            if (!address.empty()) return address;
        }
        return IpHelpers::getPreferredLocalIpAddress();
    } catch (const std::exception& error) {
        LOG_AT(Warning, LogSubsystem::PHONE, "no local address: " << error.what());
        return {};
    }
}

bool isSuccessor(const orv::string& address, const orv::string& former) {
    // 64 bits of prefix: 2001:db8::1 and 2001:db8::2 match, 2001:db8:0:1::1 does not. IPv4 text
    // fails to parse as IPv6 and gives false.
    constexpr std::size_t kNetworkBytes = 8;
    in6_addr a, b;
    return ::inet_pton(AF_INET6, address.c_str(), &a) == 1 &&
           ::inet_pton(AF_INET6, former.c_str(), &b) == 1 &&
           std::memcmp(&a, &b, kNetworkBytes) == 0;
}

}  // namespace Orvane
