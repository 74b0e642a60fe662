/*
 * Declares the module that stands between the public message waiting interface and the general
 * event manager. Both use the same subscription handles, so creating and ending a subscription are
 * plain calls to the event manager, whereas settings and the start need work of their own. The
 * expected order is to create a subscription, apply its settings, start it and at last end it.
 */
#pragma once

#include <orvane/SipMessageWaitingIndicationManager.h>

#include "events/SipEventManagerInterface.h"
#include "feature/FeatureModule.h"

namespace Orvane {
namespace SipMessageWaitingIndication {

// Declared only, because the header of the engine includes this one.
class SipMWIInternalEventHandler;

// Prints the name of the type and nothing of its content: an ErrorEvent appears as "ErrorEvent".
// The operators are in the namespace of the events, where argument-dependent lookup finds them.
#define EVENT_NAME(Event)                                              \
    inline std::ostream& operator<<(std::ostream& out, const Event&) { \
        return out << #Event;                                          \
    }
EVENT_NAME(NewMWISubscriptionEvent)
EVENT_NAME(MWISubscriptionEndedEvent)
EVENT_NAME(MWISubscriptionStateChangedEvent)
EVENT_NAME(IncomingMWIStatusEvent)
EVENT_NAME(ErrorEvent)
#undef EVENT_NAME

/// The module behind SipMessageWaitingIndicationManager. Its subscriptions are those of
/// SipEventManager. While it lives, every account is served from the moment it is enabled.
class SipMWIManagerInterface final
    : public FeatureModule<SipMWIManagerInterface, SipMessageWaitingIndicationHandler,
                           SipMWIInternalEventHandler>,
      public SipMessageWaitingIndicationManager,
      public SipMWIManagerInternal {
public:
    SipMWIManagerInterface(PhoneInterface* phone, SipAccount::SipAccountInterface* accounts);

    PhoneInterface* phone() const { return mPhone; }
    SipEvent::SipEventManagerInterface& events() const { return *mEvents; }
    void Release() override;

    // ---- SipMessageWaitingIndicationManager

    int setHandler(SipAccountHandle account, SipMessageWaitingIndicationHandler* handler) override;
    SipEventSubscriptionHandle createSubscription(SipAccountHandle account) override {
        return mEvents->createSubscription(account);
    }
    int applySubscriptionSettings(SipEventSubscriptionHandle subscription,
                                  const SipMWISubscriptionSettings& settings) override;
    int start(SipEventSubscriptionHandle subscription) override;
    // The caller cannot choose the reason; the event manager is given NoResource each time.
    int end(SipEventSubscriptionHandle subscription) override {
        return mEvents->end(subscription, SipEvent::SipSubscriptionTerminateReason_NoResource, -1);
    }

    // ---- SipMWIManagerInternal

    SipEventSubscriptionHandle createSubscription(
        SipAccountHandle account, SipEventSubscriptionHandle subscription) override {
        // Here the caller brings the handle, while the public form gets one from the event
        // manager.
        return mEvents->createSubscription(account, subscription);
    }

private:
    // Private, so that holders of this class cannot delete it; they call Release().
    ~SipMWIManagerInterface() override = default;

    PhoneInterface* const mPhone;
    // Neither this nor mPhone is deleted here, so both must outlive the module.
    SipEvent::SipEventManagerInterface* const mEvents;
    // As the last member it is destroyed first, before the pointers on which the lambda's work
    // relies.
    const std::shared_ptr<const void> mPreEnabled;  ///< keeps us told of accounts
};

}  // namespace SipMessageWaitingIndication
}  // namespace Orvane
