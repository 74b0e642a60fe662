#pragma once

#include <orvane/SipAccountHandler.h>

#include "SipAccountHandlerInternal.h"
#include "phone/events/EventSource2.h"

namespace Orvane {
namespace SipAccount {

/// Who hears the events of a phone's accounts, by account.
using SipAccountEventSource = EventSource2<EventHandler<SipAccountHandler, SipAccountHandle>>;

/// One that says nothing of a connection.
inline SipAccountStatusChangedEvent makeStatus(
    SipAccountStatusChangedEvent::Status status,
    SipAccountStatusChangedEvent::Reason reason = SipAccountStatusChangedEvent::Reason_None) {
    SipAccountStatusChangedEvent event;
    event.accountStatus = status;
    event.reason = reason;
    event.ipVersionInUse = IpVersion_Auto;
    return event;
}

/// What the account must know of the calls that use it.
class SipAccountCalls {
public:
    virtual int getActiveCallCount(SipAccountHandle account) const = 0;
    /// Of all accounts together.
    virtual int getTotalActiveCallCount() const = 0;
    /// Whether the calls change to another network by dialling a code, and not by re-INVITE.
    virtual bool usesStarcodeHandover(SipAccountHandle account) const = 0;

protected:
    ~SipAccountCalls() = default;
};

/// The module that keeps the accounts, as they see it. On the phone's worker.
class SipAccountOwner {
public:
    virtual SipAccountEventSource& events() = 0;
    /// Null: there are no calls.
    virtual const SipAccountCalls* calls() const = 0;

    virtual void notifyAccountConfigured(SipAccountHandle account,
                                         const SipAccountConfiguredEvent& event) = 0;
    virtual void notifyAccountPreEnabled(SipAccountHandle account,
                                         const SipAccountPreEnabledEvent& event) = 0;
    /// Called by the account's destructor.
    virtual void accountDestroyed(SipAccountHandle account) = 0;

protected:
    ~SipAccountOwner() = default;
};

}  // namespace SipAccount
}  // namespace Orvane
