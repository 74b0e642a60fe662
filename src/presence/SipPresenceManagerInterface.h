/*
 * Declares the module that joins the public presence interface to the shared machinery for
 * features. Short calls are forwarded here straight to the event or publication module, and those
 * that need an engine, a posted step or an encoded document are defined elsewhere. The engines
 * reach back through the accessors to the same two modules, to the mapping, to the publication
 * handlers and to the one Resubscription that all accounts share. The order of the members at the
 * end matters, since some are built from those before them.
 */
#pragma once

#include <orvane/SipPresenceManager.h>

#include "Resubscription.h"
#include "events/SipEventPublicationManagerInterface.h"
#include "feature/FeatureModule.h"

namespace Orvane {
namespace SipPresence {

// Only declared, because the header that defines it includes this one.
class SipPresenceInternalEventHandler;

// Gives an event a form for streams that consists of its name alone, so addresses, notes and
// documents do not get into what is written. The functions are inline because several sources
// include this header, and the macro is undefined again after its last use.
#define EVENT_NAME(Event, name)                                        \
    inline std::ostream& operator<<(std::ostream& out, const Event&) { \
        return out << name;                                            \
    }
// ErrorEvent further down is written with its namespace, since SipEvent has an ErrorEvent too.
EVENT_NAME(NewPresenceSubscriptionEvent, "NewPresenceSubscriptionEvent")
EVENT_NAME(PresenceSubscriptionEndedEvent, "PresenceSubscriptionEndedEvent")
EVENT_NAME(IncomingPresenceStatusEvent, "IncomingPresenceStatusEvent")
EVENT_NAME(PresenceSubscriptionStateChangedEvent, "PresenceSubscriptionStateChangedEvent")
EVENT_NAME(PresenceReadyToSendEvent, "PresenceReadyToSendEvent")
EVENT_NAME(ErrorEvent, "SipPresence::ErrorEvent")
EVENT_NAME(PresencePublicationSuccessEvent, "PresencePublicationSuccessEvent")
EVENT_NAME(PresencePublicationFailureEvent, "PresencePublicationFailureEvent")
EVENT_NAME(PresencePublicationRemoveEvent, "PresencePublicationRemoveEvent")
EVENT_NAME(PresencePublicationErrorEvent, "PresencePublicationErrorEvent")
#undef EVENT_NAME

/// The module behind SipPresenceManager. Its subscriptions and publications are those of the room
/// `events`. While it lives, every account is served from the moment it is enabled.
class SipPresenceManagerInterface final
    : public FeatureModule<SipPresenceManagerInterface, SipPresenceSubscriptionHandler,
                           SipPresenceInternalEventHandler>,
      public SipPresenceManager,
      public SipPresenceManagerInternal {
public:
    using PublicationEvents = EventHandler<SipPresencePublicationHandler>;

    SipPresenceManagerInterface(PhoneInterface* phone, SipAccount::SipAccountInterface* accounts);

    // ---- For the engines

    SipEvent::SipEventManagerInterface& events() const { return *mEvents; }
    // Dereferenced without a test, like mEvents above: both have to be there from construction on.
    SipEvent::SipEventPublicationManagerInterface& publications() const { return *mPublications; }
    PublicationEvents& publicationEvents() { return mPublicationEvents; }
    Resubscription& resubscription() { return mResubscription; }
    // Asked anew each time, so a changed mapping takes effect with the next document, in either
    // direction.
    int cannedStatusMapping() const { return mConfiguration->getCannedStatusMapping(); }
    void onEngineGone(SipAccountHandle account) override;
    void Release() override;

    // The event module uses this to settle on the same phone as its manager.
    PhoneInterface* phone() const { return mPhone; }

    // ---- SipPresenceManager

    int setHandler(SipAccountHandle account, SipPresenceSubscriptionHandler* handler) override;
    int setPublicationHandler(SipAccountHandle account,
                              SipPresencePublicationHandler* handler) override;

    SipEventPublicationHandle createPublication(
        SipAccountHandle account, const SipPresencePublicationSettings& settings) override;
    int publish(SipEventPublicationHandle publication, CannedStatus status,
                const StatusUpdateParameters& parameters) override;
    // The forms without parameters pass default ones, here and for accept() and notify(), so there
    // is one path for canned statuses.
    int publish(SipEventPublicationHandle publication, CannedStatus status) override {
        return publish(publication, status, {});
    }
    int publish(SipEventPublicationHandle publication, const Presence& presence) override;
    int endPublish(SipEventPublicationHandle publication) override;
    int refreshPublish(SipEventPublicationHandle publication) override {
        return mPublications->refresh(publication);
    }

    // Not posted from here, as the caller needs the handle at once for the calls that follow.
    SipEventSubscriptionHandle createSubscription(SipAccountHandle account) override {
        return mEvents->createSubscription(account);
    }
    int applySubscriptionSettings(SipEventSubscriptionHandle subscription,
                                  const SipPresenceSubscriptionSettings& settings) override;
    int addParticipant(SipEventSubscriptionHandle subscription,
                       const orv::string& targetAddress) override;
    int setEventServer(SipEventSubscriptionHandle subscription, const orv::string& server) override;
    int start(SipEventSubscriptionHandle subscription) override {
        return mEvents->start(subscription);
    }
    int end(SipEventSubscriptionHandle subscription) override;
    int refresh(SipEventSubscriptionHandle subscription) override;

    int reject(SipEventSubscriptionHandle subscription, unsigned int responseCode) override;
    int accept(SipEventSubscriptionHandle subscription, CannedStatus status,
               const StatusUpdateParameters& parameters) override;
    int accept(SipEventSubscriptionHandle subscription, CannedStatus status) override {
        return accept(subscription, status, {});
    }
    int accept(SipEventSubscriptionHandle subscription, const Presence& presence) override;
    int provisionalAccept(SipEventSubscriptionHandle subscription) override;
    int notify(SipEventSubscriptionHandle subscription, CannedStatus status,
               const StatusUpdateParameters& parameters) override;
    int notify(SipEventSubscriptionHandle subscription, CannedStatus status) override {
        return notify(subscription, status, {});
    }
    int notify(SipEventSubscriptionHandle subscription, const Presence& presence) override;
    int preparePresence(SipEventSubscriptionHandle subscription, CannedStatus status) override;

    // ---- SipPresenceManagerInternal

    SipEventSubscriptionHandle createSubscription(
        SipAccountHandle account, SipEventSubscriptionHandle subscription) override {
        // Here the caller brings the handle, so a subscription can be set up under a number that
        // is already known.
        return mEvents->createSubscription(account, subscription);
    }

private:
    // Private, so code that holds this type ends the module through Release() and not with delete.
    ~SipPresenceManagerInterface() override = default;

    /// Posts what `operation` does with the engine of whose subscription or publication that is.
    template <typename Module, typename Work>
    int postFor(const Module* owner, unsigned int handle, const char* kind,
                const std::string& operation, Work work);

    // None of these four pointers is owned, and the destructor leaves what they point to alone.
    PhoneInterface* const mPhone;
    SipEvent::SipEventManagerInterface* const mEvents;
    SipEvent::SipEventPublicationManagerInterface* const mPublications;
    SipPresenceConfigurationManager* const mConfiguration;
    // Has to stand before mPublicationHandlers, which takes a reference to it.
    PublicationEvents mPublicationEvents;
    AppHandlers<SipPresencePublicationHandler> mPublicationHandlers{*this, mPublicationEvents};
    // Built from *mEvents, so it has to stay below that member.
    Resubscription mResubscription;
    // Declared last, so it is built last and destroyed first. An account can thus not be announced
    // to a module whose other members are not yet there or already gone.
    const std::shared_ptr<const void> mPreEnabled;  ///< keeps us told of accounts
};

}  // namespace SipPresence
}  // namespace Orvane
