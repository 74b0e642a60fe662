#pragma once

#include <orvane/NetworkChangeManager.h>

#include "base/Tuple.h"
#include "sip/message/NameAddr.h"
#include "sip/message/ParserContainer.h"

namespace resip {
class SipMessage;
}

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

/// Some routers rewrite SIP, in both directions: the server seems to have seen our own address,
/// which it cannot. No answer ever tells then that the router has another one since last night.
bool isDisguised(const resip::SipMessage& response);

/// Where an account is, and whether it has been there all the time: the one place that decides who
/// has moved.
class Whereabouts {
public:
    using Contacts = resip::ParserContainer<resip::NameAddr>;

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
    /// `left`: see RegistrationOwner::onRegistered.
    Continuity settle(const resip::Tuple& server, const resip::NameAddr& contact,
                      const resip::Data& localAddress, const Contacts& left);

private:
    bool hasJustLeft(const Contacts& left);

    resip::Tuple mServer;
    resip::NameAddr mContact;
    Contacts mLeft;  ///< by the latest hidden move: servers may go on listing them, or do so again
    resip::Data mLocalAddress;  ///< "" until it has settled for the first time
    bool mIsOutOfTouch = false;
};

}  // namespace SipAccount
}  // namespace Orvane
