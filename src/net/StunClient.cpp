/*
 * Looks up the SRV record for STUN over UDP and passes the first answer to the caller's callback,
 * which waits in a map under the tag of its question. Names that need no question are answered at
 * once with an empty server.
 */
#include "StunClient.h"

#include <orvane/IpHelpers.h>

#include "base/DnsUtil.h"

namespace Orvane {
namespace {

constexpr std::uint32_t kPatienceMs = 5000;

}  // namespace

void StunClient::resolveStunServer(const resip::Data& domain, Callback found) {
    const resip::Data name = IpHelpers::stripPort(domain).view();
    // stripPort leaves text with several colons whole, so a colon still present marks an IPv6
    // address.
    const bool isAddress = resip::DnsUtil::isIpText(name) || name.find(":") != name.npos;
    if (name.empty() || isAddress) return found({});
    // Stored before the question goes out, so that the answer finds it however soon it comes.
    mWaiting.emplace(++mLastTag, std::move(found));
    mDns->lookup<resip::DnsSrvRecord>("_stun._udp." + name, resip::DnsStub::Stun, this, mLastTag,
                                      kPatienceMs);
}

void StunClient::onDnsResult(const resip::DnsAnswer<resip::DnsSrvRecord>& answer) {
    // Taken out of the map before the call, so the callback may ask again.
    const auto waiting = mWaiting.extract(answer.tag);
    Server server;
    // RFC 2782: an empty target says that there is no such service.
    if (!answer.records.empty() && !answer.records.front().target.empty()) {
        server = {answer.records.front().target, answer.records.front().port};
    }
    waiting.mapped()(server);
}

}  // namespace Orvane
