#include "InternetAddress.h"

#include <orvane/IpHelpers.h>

#include "base/LogSubsystem.h"

namespace Orvane {
namespace {

constexpr const char* kSomewhere = "198.51.100.1";  // nothing is sent there

}  // namespace

orv::string addressTowardsInternet() {
    try {
        const orv::string address = IpHelpers::getPreferredLocalIpAddress(kSomewhere);
        // A network of its own, or with IPv6 alone.
        return address.empty() ? IpHelpers::getPreferredLocalIpAddress() : address;
    } catch (const std::exception& error) {
        LOG_AT(Warning, LogSubsystem::PHONE, "no local address: " << error.what());
        return {};
    }
}

}  // namespace Orvane
