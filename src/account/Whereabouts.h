#pragma once

#include <orvane/NetworkChangeManager.h>

#include "base/Tuple.h"
#include "sip/message/NameAddr.h"

namespace Orvane {
namespace SipAccount {

/// What a successful registration means for all that servers and peers keep of the account.
enum class Continuity {
    Unbroken,
    /// The network or the server was out of reach for a while. Peers know our address still, but a
    /// server may have dropped what it kept for us.
    WasAway,
    /// Our address is another one: everybody has to hear it.
    HasMoved,
};
std::ostream& operator<<(std::ostream& out, Continuity continuity);

/// Where an account is, and whether it has been there all the time: the one place that decides who
/// has moved.
class Whereabouts {
public:
    /// Who answered last; an any-address before, and for an account without registrar that has no
    /// server.
    const resip::Tuple& server() const noexcept { return mServer; }
    /// Our contact as the server knows it; empty when it does not tell.
    const resip::NameAddr& contact() const noexcept { return mContact; }

    /// Nobody has answered for a while, or whatever was known of the way counts no more.
    void loseTouch() noexcept { mIsOutOfTouch = true; }
    /// The network has changed, which may not be about our address at all.
    void onNetworkChange(const NetworkChangeEvent& event);
    /// The account is reached there now. `localAddress`: our own on the way to `server`.
    Continuity settle(const resip::Tuple& server, const resip::NameAddr& contact,
                      const resip::Data& localAddress);

private:
    resip::Tuple mServer;
    resip::NameAddr mContact;
    resip::Data mLocalAddress;  ///< "" until it has settled for the first time
    bool mIsOutOfTouch = false;
};

}  // namespace SipAccount
}  // namespace Orvane
