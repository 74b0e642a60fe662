/*
 * Looks up servers ahead of time and puts their addresses into the flow manager's static DNS
 * cache. resolve numbers each request and remembers its host, and onResolved finds the host again
 * by that number.
 */
#include "ResolveHelper.h"

#include "base/LogSubsystem.h"

namespace Orvane {
namespace PeerConnection {

void ResolveHelper::resolve(const resip::Data& host, int port) {
    if (host.empty()) return;
    mAsked[++mLastRequest] = host;
    mResolver.async_resolveImpl(host, true, true, resip::Data(std::to_string(port)), this,
                                mLastRequest, nullptr);
}

void ResolveHelper::onResolved(unsigned short requestId, const std::vector<resip::Tuple>& addresses,
                               void*, int) {
    // Taken out even when no address was found, so finished requests do not pile up.
    const auto asked = mAsked.extract(requestId);
    if (asked.empty() || addresses.empty()) return;
    for (const resip::Tuple& address : addresses) {
        LOG_AT(Info, LogSubsystem::PEERCONNECTION,
               "Update DNS static cache with entry: " << asked.mapped() << " --> " << address);
    }
    mFlows.updateStaticDnsCache(asked.mapped(), addresses);
}

}  // namespace PeerConnection
}  // namespace Orvane
