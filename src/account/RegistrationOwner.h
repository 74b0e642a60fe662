#pragma once

#include <orvane/NetworkChangeManager.h>
#include <orvane/SipAccountHandler.h>

namespace resip {
class NameAddr;
class SipMessage;
class Tuple;
template <typename T>
class ParserContainer;
}  // namespace resip

namespace Orvane {
namespace SipAccount {

/// Whose registration it is: hears what becomes of it, and does what takes more than the SIP stack.
class RegistrationOwner {
public:
    /// `onlyChanges`: nobody hears a status that he knows already.
    virtual void fireStatus(const SipAccountStatusChangedEvent& event, bool onlyChanges) = 0;
    virtual NetworkTransport networkTransport() const = 0;
    /// Why there can be no registration; Reason_None when nothing is wrong with the network.
    virtual SipAccountStatusChangedEvent::Reason networkStatusReason() const = 0;
    /// Every REGISTER, before it is sent.
    virtual void adornOutgoingMessage(resip::SipMessage& request) = 0;

    /// Every answer that accepts one.
    virtual void onAccepted(const resip::SipMessage& response) = 0;
    /// The binding is right; for an account without registrar: it is enabled. `left`: where the
    /// server saw us before, if a router hides that from us, and it lists them still.
    virtual void onRegistered(const resip::Tuple& server, const resip::NameAddr& contact,
                              const resip::ParserContainer<resip::NameAddr>& left) = 0;
    /// The registrar has no binding of ours any more. `status` says how that came.
    virtual void onBindingsRemoved(const SipAccountStatusChangedEvent& status) = 0;
    /// The server did not answer.
    virtual void loseTouch() = 0;
    /// Registers over new connections.
    virtual void reconnect() = 0;

protected:
    ~RegistrationOwner() = default;
};

}  // namespace SipAccount
}  // namespace Orvane
