#include "InternetAddress.h"

#include <orvane/IpHelpers.h>

#include "base/LogSubsystem.h"

namespace Orvane {
namespace {

constexpr const char* kSomewhere[] = {"198.51.100.1", "2001:db8::1"};  // nothing is sent there

}  // namespace

orv::string addressTowardsInternet() {
    try {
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

}  // namespace Orvane
