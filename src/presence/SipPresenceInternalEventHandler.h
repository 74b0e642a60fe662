#pragma once

#include <map>

#include "SipPresenceManagerInterface.h"
#include "feature/FeatureEngine.h"

namespace Orvane {
namespace SipPresence {

/// Turns what one account hears of the event "presence" into states of contacts, and makes the
/// documents for the user's own states.
class SipPresenceInternalEventHandler final
    : public FeatureEngine<SipPresenceManagerInterface>,
      public EventSyncHandler<SipEvent::SipEventSubscriptionHandler>,
      public EventSyncHandler<SipEvent::SipEventPublicationHandler> {
public:
    SipPresenceInternalEventHandler(SipPresenceManagerInterface* module,
                                    SipAccount::Account& account);
    ~SipPresenceInternalEventHandler() override { leave(); }

    /// The module goes, and the subscriptions soon after it.
    void leave();

    /// An empty note says nothing.
    Presence createPresence(CannedStatus status, const orv::string& note) const;
    void preparePresence(SipEventSubscriptionHandle subscription, CannedStatus status);

private:
    void adornMasterProfile(resip::MasterProfile&) override {}
    void onRegistrationSuccess(const SipAccount::SipRegistrationSuccessEvent&) override;

    int onNewSubscription(SipEventSubscriptionHandle subscription,
                          const SipEvent::NewSubscriptionEvent& event) override;
    int onSubscriptionEnded(SipEventSubscriptionHandle subscription,
                            const SipEvent::SubscriptionEndedEvent& event) override;
    int onIncomingEventState(SipEventSubscriptionHandle subscription,
                             const SipEvent::IncomingEventStateEvent& event) override;
    int onSubscriptionStateChanged(SipEventSubscriptionHandle subscription,
                                   const SipEvent::SubscriptionStateChangedEvent& event) override;
    int onError(SipEventSubscriptionHandle subscription,
                const SipEvent::ErrorEvent& event) override;

    /// A server that has no document of a contact says nothing of him.
    void tellThatHeIsGone(SipEventSubscriptionHandle subscription);

    int onPublicationSuccess(SipEventPublicationHandle publication,
                             const SipEvent::PublicationSuccessEvent&) override;
    int onPublicationFailure(SipEventPublicationHandle publication,
                             const SipEvent::PublicationFailureEvent& event) override;
    int onPublicationRemove(SipEventPublicationHandle publication,
                            const SipEvent::PublicationRemoveEvent&) override;
    int onError(SipEventPublicationHandle publication,
                const SipEvent::PublicationErrorEvent& event) override;

    template <typename Member, typename Event>
    int tellPublisher(SipEventPublicationHandle publication, const char* name, Member member,
                      const Event& event);

    // Peers know our way of being reached and ourselves by these.
    const orv::string mTupleId, mPersonId;
    /// The contacts whose states the application has heard, by their subscriptions.
    std::map<SipEventSubscriptionHandle, orv::string> mShown;
};

}  // namespace SipPresence
}  // namespace Orvane
