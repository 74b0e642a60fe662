#pragma once

#include <orvane/SipMessageWaitingIndicationHandler.h>

namespace Orvane {

class Phone;

namespace SipMessageWaitingIndication {

struct SipMWISubscriptionSettings {
    std::uint32_t expiresSeconds = 3600;
};

/// Tells whether voice mail and other messages wait for an account (RFC 3842).
///
///     waiting->setHandler(account, &handler);  // before the account is enabled
///     const auto subscription = waiting->createSubscription(account);
///     waiting->applySubscriptionSettings(subscription, {});
///     waiting->start(subscription);
///
/// Many servers tell it unasked as well. Any thread.
class ORVANE_API SipMessageWaitingIndicationManager {
public:
    /// Null for a null phone and for one that ends.
    static SipMessageWaitingIndicationManager* getInterface(Phone* phone);

    /// Null removes the handler, which is out of use when this returns.
    virtual int setHandler(SipAccountHandle account,
                           SipMessageWaitingIndicationHandler* handler) = 0;
    virtual SipEventSubscriptionHandle createSubscription(SipAccountHandle account) = 0;
    /// Needed before `start`.
    virtual int applySubscriptionSettings(SipEventSubscriptionHandle subscription,
                                          const SipMWISubscriptionSettings& settings) = 0;
    virtual int start(SipEventSubscriptionHandle subscription) = 0;
    virtual int end(SipEventSubscriptionHandle subscription) = 0;

protected:
    virtual ~SipMessageWaitingIndicationManager() = default;
};

/// For those who number their subscriptions themselves:
/// `dynamic_cast<SipMWIManagerInternal*>(SipMessageWaitingIndicationManager::getInterface(phone))`.
class ORVANE_API SipMWIManagerInternal {
public:
    virtual SipEventSubscriptionHandle createSubscription(
        SipAccountHandle account, SipEventSubscriptionHandle subscription) = 0;

protected:
    virtual ~SipMWIManagerInternal() = default;
};

}  // namespace SipMessageWaitingIndication
}  // namespace Orvane
