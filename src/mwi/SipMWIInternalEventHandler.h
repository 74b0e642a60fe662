/*
 * Declares the engine that serves one account for the module. General subscription events come in
 * through private overrides and go out as message waiting events, while bodies with and without a
 * subscription meet in take().
 */
#pragma once

#include "SipMWIManagerInterface.h"
#include "feature/FeatureEngine.h"

namespace Orvane {
namespace SipMessageWaitingIndication {

/// Reads what the server of one account says of waiting messages.
class SipMWIInternalEventHandler final
    : public FeatureEngine<SipMWIManagerInterface>,
      public EventSyncHandler<SipEvent::SipEventSubscriptionHandler> {
public:
    SipMWIInternalEventHandler(SipMWIManagerInterface* module, SipAccount::Account& account);
    // Calls leave() again for the case that Release() did not, since the account would otherwise
    // keep a lambda that points to a dead object.
    ~SipMWIInternalEventHandler() override { leave(); }

    /// The module goes, and the subscriptions soon after it.
    void leave();

private:
    // This feature needs nothing in the SIP profile.
    void adornMasterProfile(resip::MasterProfile&) override {}

    int onNewSubscription(SipEventSubscriptionHandle subscription,
                          const SipEvent::NewSubscriptionEvent& event) override;
    int onSubscriptionEnded(SipEventSubscriptionHandle subscription,
                            const SipEvent::SubscriptionEndedEvent& event) override;
    int onSubscriptionStateChanged(SipEventSubscriptionHandle subscription,
                                   const SipEvent::SubscriptionStateChangedEvent& event) override;
    int onIncomingEventState(SipEventSubscriptionHandle subscription,
                             const SipEvent::IncomingEventStateEvent& event) override;
    // Returns true once it has answered the request, and false for a sender that is not a server
    // of the account.
    bool onUnsolicitedNotify(const resip::ServerOutOfDialogReqHandle& request,
                             const resip::SipMessage& notify);

    // The handle is 0 for a summary that belongs to no subscription.
    void take(SipEventSubscriptionHandle subscription, std::string_view summary);
};

}  // namespace SipMessageWaitingIndication
}  // namespace Orvane
