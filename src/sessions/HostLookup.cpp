#include "HostLookup.h"

#include <boost/asio/ip/tcp.hpp>

#include <orvane/IpHelpers.h>

#include "dns/IpSynth.h"
#include "phone/AsioHolder.h"

namespace Orvane::Sessions {
namespace {

resip::GenericIPAddress reachableForm(const resip::GenericIPAddress& address) {
    const bool isReachable =
        !IpHelpers::getPreferredLocalIpAddress(address.addressText().c_str()).empty();
    if (isReachable) return address;
    return resip::reachableForm(address, resip::IpVersion::V6).value_or(address);
}

}  // namespace

void lookUpHost(PhoneInterface& phone, const std::string& host, int port,
                std::function<void(std::optional<resip::GenericIPAddress>)> found) {
    if (const auto address = resip::GenericIPAddress::parse(host, port)) {
        return found(reachableForm(*address));
    }
    using boost::asio::ip::tcp;
    const auto resolver = std::make_shared<tcp::resolver>(phone.asioHolder()->ioContext());
    resip::Reactor* const worker = phone.getSdkReactor();
    resolver->async_resolve(
        host, std::to_string(port),
        [resolver, worker, found = std::move(found)](const auto& error, const auto& results) {
            std::optional<resip::GenericIPAddress> address;
            if (!error && !results.empty()) {
                address.emplace(*results.begin()->endpoint().data());
            }
            worker->post(resip::makeStaticReadCallback([=] { found(address); }));
        });
}

}  // namespace Orvane::Sessions
