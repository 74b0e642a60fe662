#pragma once

#include <cstdint>

#include "DialogUsage.h"
#include "sip/message/NameAddr.h"
#include "sip/message/ParserContainer.h"

namespace resip {

/// One REGISTER dialog with its bindings, which it refreshes by itself.
class ClientRegistration : public DialogUsage {
public:
    /// Registers a further contact.
    virtual void addBinding(const NameAddr& contact) = 0;
    /// Removes our contacts at the registrar. `stopWhenDone` ends the usage then; otherwise
    /// `addBinding` may follow, also from inside `onRemoved`.
    virtual void removeMyBindings(bool stopWhenDone) = 0;
    /// Registers another contact and removes ours, with one REGISTER.
    virtual void replaceBinding(const NameAddr& contact) = 0;
    /// The next REGISTER removes these, too, which are ours from an earlier time.
    virtual void removeToo(const ParserContainer<NameAddr>& contacts) = 0;
    /// Sends a REGISTER now. `expires` 0 asks for the period asked for first.
    virtual void requestRefresh(std::uint32_t expires = 0) = 0;
    /// Ends the usage and sends nothing.
    virtual void stop() = 0;

    virtual const ParserContainer<NameAddr>& myContacts() const = 0;
    /// 0 once the bindings have expired.
    virtual std::uint32_t secondsToExpiry() const = 0;
    virtual std::uint32_t requestedExpires() const = 0;
};

class ClientRegistrationHandler {
public:
    virtual ~ClientRegistrationHandler() = default;

    /// Every 2xx with bindings, those to refreshes too.
    virtual void onSuccess(ClientRegistrationHandle, const SipMessage& response) = 0;
    /// Our bindings are gone at the registrar.
    virtual void onRemoved(ClientRegistrationHandle, const SipMessage& response) = 0;
    /// No server answered. Gives back after how many seconds to send the REGISTER again, at
    /// least 1; below 0 `onFailure` follows.
    virtual int onRequestRetry(ClientRegistrationHandle, int /*retrySeconds*/,
                               const SipMessage& /*response*/) {
        return -1;
    }
    /// The usage ends with this call. A 2xx: the registrar has dropped our contacts.
    virtual void onFailure(ClientRegistrationHandle, const SipMessage& response) = 0;
    /// The flow to the registrar is dead (RFC 5626). By default registers again.
    virtual void onFlowTerminated(ClientRegistrationHandle);
    /// The connection that carried the last REGISTER was closed, not by us.
    virtual void onRegistrationConnectionTerminated(ClientRegistrationHandle) {}
};

}  // namespace resip
