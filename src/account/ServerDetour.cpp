/*
 * Redirects requests within a dialog to the server where the account is registered now, if their
 * own next hop is an address of the server that the present network cannot reach. Everything else
 * passes unchanged.
 */
#include "ServerDetour.h"

#include <orvane/IpHelpers.h>

#include "SipAccountImpl.h"
#include "sip/transaction/TransactionController.h"

namespace Orvane {
namespace SipAccount {

resip::DumFeature::ProcessingResult ServerDetour::process(resip::Message* message) {
    auto* const request = dynamic_cast<resip::SipMessage*>(message);
    const bool isInDialog = request && request->isRequest() &&
                            std::as_const(*request).header(resip::h_To).hasParam("tag");
    // A To tag marks a request within a dialog. A target that is already forced is respected.
    if (!isInDialog || request->forceTuple()) return ProcessingResult::FeatureDone;
    // None when the next hop is a host name, which is left to DNS.
    const auto known = resip::GenericIPAddress::parse(resip::nextHop(*request).host());
    const resip::Tuple& server = mAccount.server();
    // The cheap comparisons come first; the local address is looked up last, and an empty one
    // means that no route leads there.
    if (known && !server.isAnyAddress() && known->ipVersion() != server.ipVersion() &&
        mAccount.stack()->serverHosts().has(known->addressText()) &&
        IpHelpers::getPreferredLocalIpAddress(known->addressText().c_str()).empty()) {
        request->setForceTarget(server);
    }
    return ProcessingResult::FeatureDone;
}

}  // namespace SipAccount
}  // namespace Orvane
