#include "StunClient.h"

#include <orvane/IpHelpers.h>

#include "base/DnsUtil.h"

namespace Orvane {

Utils::DnsClient::SrvTarget StunClient::resolveStunServer(const resip::Data& domain,
                                                          std::stop_token stop) const {
    const resip::Data name = IpHelpers::stripPort(domain).view();
    const bool isAddress = resip::DnsUtil::isIpText(name) || name.find(":") != name.npos;
    if (name.empty() || isAddress) return {};
    return Utils::DnsClient(mSettings, std::move(stop))
        .querySrvFirst(resip::DnsStub::Stun, "_stun._udp." + name);
}

}  // namespace Orvane
