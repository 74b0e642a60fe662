#include "TransportHold.h"

#include "base/LogSubsystem.h"

namespace Orvane {
namespace SipAccount {

void TransportHold::onRegistered(const resip::Transport* transport, const resip::Data& localHost,
                                 NetworkTransport network) {
    mRegistered = transport;
    mLocalHost = localHost;
    mNetwork = network;
}

bool TransportHold::postpones(NetworkTransport network, TransportHoldover mode, bool hasCalls) {
    if (mode == TransportHoldover_None) return false;
    if (mIsHolding && network == TransportWWAN) {
        LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
               "Transport holdover: Transitioned back to WWAN; releasing specific transport bind");
        mIsHolding = false;
        mTransports.bindToAddress(mRegistered, {});
        return true;
    }
    if (network != TransportWiFi || !hasCalls) return false;
    if (mIsHolding) return true;
    if (mNetwork != TransportWWAN || !canHold(mode)) return false;
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "Transport holdover:  Transitioned from WWAN to WiFi, and WWAN transport was "
               << (mRegistered->ipVersion() == resip::IpVersion::V4 ? "IPv4" : "IPv6") << ", type "
               << static_cast<int>(mRegistered->transport()) << " will temporarily bind to "
               << mLocalHost << " and postpone any network change handling until all calls end");
    mTransports.bindToAddress(mRegistered, mLocalHost);
    mIsHolding = true;
    return true;
}

bool TransportHold::canHold(TransportHoldover mode) const {
    if (!mTransports.find(mRegistered)) return false;
    const auto version = mRegistered->ipVersion();
    return mode == TransportHoldover_All ||
           mode == (version == resip::IpVersion::V4 ? TransportHoldover_V4 : TransportHoldover_V6);
}

}  // namespace SipAccount
}  // namespace Orvane
