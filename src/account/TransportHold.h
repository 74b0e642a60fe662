#pragma once

#include <orvane/NetworkChangeManager.h>

#include "AccountTransports.h"

namespace Orvane {
namespace SipAccount {

/// Keeps an account on the cellular network under its calls when WiFi comes up: the transport that
/// it registered over stays bound to its cellular address, and the change of the network waits for
/// the calls to end. For an enabled account, on the phone's worker.
class TransportHold {
public:
    explicit TransportHold(AccountTransports& transports) : mTransports(transports) {}

    /// The account has registered from `localHost`, over `transport`.
    void onRegistered(const resip::Transport* transport, const resip::Data& localHost,
                      NetworkTransport network);

    /// Whether the account is to leave this change alone. Throws Transport::Exception when the
    /// address to hold has gone.
    bool postpones(NetworkTransport network, TransportHoldover mode, bool hasCalls);
    /// Whether a change has waited for this.
    bool onCallsEnded() { return std::exchange(mIsHolding, false); }

private:
    bool canHold(TransportHoldover mode) const;

    AccountTransports& mTransports;
    const resip::Transport* mRegistered = nullptr;
    resip::Data mLocalHost;
    NetworkTransport mNetwork = TransportNone;  ///< when it registered
    bool mIsHolding = false;
};

}  // namespace SipAccount
}  // namespace Orvane
