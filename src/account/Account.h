#pragma once

#include <orvane/SipAccountHandler.h>

#include <functional>
#include <optional>

#include "base/Tuple.h"
#include "dns/Nat64Prefix.h"
#include "net/StunClient.h"
#include "sip/dialog/Handles.h"
#include "sip/message/NameAddr.h"

namespace resip {
class InviteSessionHandler;
class SipMessage;
}  // namespace resip

namespace Orvane {

class PhoneInterface;

namespace SipAccount {

class SipAccountAwareFeature;

/// An account as the features see that serve it: calls, messages, presence. On the phone's worker.
class Account {
public:
    virtual SipAccountHandle handle() const noexcept = 0;
    virtual PhoneInterface* phone() const noexcept = 0;
    /// Those for the present network. Valid until others are applied.
    virtual const SipAccountSettings& getSettings() const = 0;
    virtual bool isEnabled() const noexcept = 0;
    /// Whether the application wants it disabled: otherwise it comes back when it can.
    virtual bool isSwitchedOff() const noexcept = 0;
    /// Where others find the user: "sip:bob@example.org".
    orv::string address() const;
    /// What keeps an account disabled that the application has enabled; else null.
    virtual const char* networkObstacle() const = 0;
    /// Tells the handler of the account.
    virtual void fireError(const orv::string& text) = 0;

    /// Refused, with an error event, while the account is enabled.
    virtual void registerAccountAwareFeature(SipAccountAwareFeature* feature) = 0;
    virtual void unregisterAccountAwareFeature(SipAccountAwareFeature* feature) = 0;

    // ---- The way to the server

    /// The registrar or proxy that answered last, and our own contact there; empty before.
    virtual const resip::Tuple& server() const = 0;
    virtual const resip::NameAddr& contact() const = 0;
    /// No server is between the account and its peers: each is reached on a way of his own.
    bool hasDirectPeers() const;
    /// The STUN server that the DNS names for the account's domain. `found` is called at once while
    /// the account is disabled, and never once its stack has gone.
    virtual void getStunServerFromSrv(StunClient::Callback found) = 0;
    /// As far as it is known by now.
    virtual std::optional<resip::Nat64Prefix> nat64Prefix() const = 0;

    // ---- What reaches the account

    /// Whether the account's own server sent it: only such a message is believed when it speaks for
    /// somebody else.
    bool isFromServer(const resip::SipMessage& message) const;
    /// Whether this name or address is one of the server's hosts, by all that its names lead to.
    /// Less strict: a provider has many, and somebody else's program may run beside its own.
    virtual bool isServerHost(std::string_view host) const = 0;
    /// Whom the server names as its sender, when the settings prefer that; otherwise null.
    const resip::NameAddr* assertedIdentity(const resip::SipMessage& message) const;
    /// Who sent it, as far as that can be believed.
    resip::NameAddr senderOf(const resip::SipMessage& message) const;

    /// Hears of the sessions that no other feature claims, from `addHandlers` on until the account
    /// shuts down. Null refuses them.
    virtual void setDefaultInviteHandler(resip::InviteSessionHandler* handler) = 0;
    /// Gets the message-summary NOTIFYs that nobody subscribed to; true when it has answered.
    using MessageSummaryHandler =
        std::function<bool(resip::ServerOutOfDialogReqHandle, const resip::SipMessage&)>;
    virtual void setMessageSummaryHandler(MessageSummaryHandler handler) = 0;

    // ---- What leaves it

    /// Reads an address as a person types it: "bob", a number, a URI, a name with a URI. `usage` is
    /// that of AddressTransformContext. False when it leads to nobody.
    bool readTarget(const orv::string& typed, int usage, resip::NameAddr& address) const;
    /// Reads a URI, or a name with a URI, as it stands.
    static bool readAddress(const orv::string& text, resip::NameAddr& address);

    /// Lets the application add headers to a message before it is sent. A handler that throws and a
    /// header that cannot be written are reported, and cost nothing else.
    using Adornment = std::function<void(SipAccountAdornmentEvent&)>;
    void adorn(resip::SipMessage& message, const Adornment& adornment);

    /// A server in trouble has sent this. True when the settings want the account to register anew
    /// after that, which it does.
    virtual bool handle5xx(const resip::SipMessage& response) = 0;

    // ---- Calls

    /// The first one has begun, and the last one has ended.
    virtual void newCallStarted() = 0;
    virtual void allCallsEnded() = 0;

protected:
    ~Account() = default;
};

}  // namespace SipAccount
}  // namespace Orvane
