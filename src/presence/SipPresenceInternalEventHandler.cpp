/*
 * Stands between the general SIP event modules and the presence handlers of the application, for
 * one account. It registers for the package "presence", turns each subscription or publication
 * event into its presence counterpart and passes that on. Incoming documents are parsed and
 * reduced to a canned status, and mShown remembers which contacts the application has heard of, so
 * that a vanished document can be told as offline. Ends of subscriptions and returns of the
 * account go to the module's Resubscription. In the other direction it builds the documents for
 * the user's own canned statuses.
 */
#include "SipPresenceInternalEventHandler.h"

#include <orvane/SipPresenceXml.h>

#include "CannedStatuses.h"
#include "base/Data.h"
#include "base/Log.h"
#include "phone/PhoneInterface.h"

namespace Orvane {
namespace SipPresence {
namespace {

constexpr const char* kPackage = "presence";
// Eighteen of the 32 hex digits of an MD5 sum, that is 72 of its 128 bits.
constexpr std::size_t kIdLength = 18;

/// The same after every start: servers then put the latest document in the place of one that the
/// last start left behind. Others they merge, and contacts cannot tell which of the states counts.
orv::string idOf(const char* what, const SipAccount::Account& account) {
    // The leading word keeps the tuple and the person of one account apart, and the device UUID
    // keeps two devices of the same address apart. Changing any of the three parts changes the ids
    // that servers already know.
    const std::string name =
        what + std::string(account.address()) + std::string(account.phone()->getDeviceUuid());
    return resip::Data(name).md5Hex().toString().substr(0, kIdLength);
}

}  // namespace

SipPresenceInternalEventHandler::SipPresenceInternalEventHandler(
    SipPresenceManagerInterface* module, SipAccount::Account& account)
    : FeatureEngine(module, account),
      mTupleId(idOf("tuple ", account)),
      mPersonId(idOf("person ", account)) {
    // Both modules now hold a pointer to this engine. leave() has to name the same account and
    // package to take it back.
    module->events().setHandlerInternal(this, account.handle(), kPackage);
    module->publications().setHandlerInternal(this, account.handle(), kPackage);
}

// Called by the module's Release() and by the destructor, so it can run twice for one engine. With
// mModule null there is nothing left to unregister from, and it does nothing.
void SipPresenceInternalEventHandler::leave() {
    if (!mModule) return;
    mModule->events().removeHandlerInternal(this, mAccount.handle(), kPackage);
    mModule->publications().removeHandlerInternal(this, mAccount.handle(), kPackage);
}

// ---- The user's own state

Presence SipPresenceInternalEventHandler::createPresence(CannedStatus status,
                                                         const orv::string& note) const {
    Presence presence;
    presence.entity = mAccount.address();
    presence.tuples.push_back({});
    presence.tuples[0].id = mTupleId;
    presence.persons.push_back({});
    presence.persons[0].id = mPersonId;
    // The one tuple and the one person are already in place, with their lasting ids, when the
    // canned status is written into them. The note comes after it, so it is applied to what the
    // status has left there.
    applyCannedStatus(status, presence, mModule->cannedStatusMapping());
    applyNote(presence, note);
    return presence;
}

void SipPresenceInternalEventHandler::preparePresence(SipEventSubscriptionHandle subscription,
                                                      CannedStatus status) {
    // Sends nothing to the peer. The application receives the document, may change it, and can
    // pass it to accept() or notify() itself.
    fireAbout(subscription, "SipPresenceSubscriptionHandler::onPresenceReadyToSend",
              &SipPresenceSubscriptionHandler::onPresenceReadyToSend,
              PresenceReadyToSendEvent{createPresence(status, "")});
}

// ---- Subscriptions

void SipPresenceInternalEventHandler::onRegistrationSuccess(
    const SipAccount::SipRegistrationSuccessEvent&) {
    // The counterpart of onCutOff() below: what was lost along with the account can be taken up
    // again now.
    if (mModule) mModule->resubscription().onAccountBack(mAccount.handle());
}

int SipPresenceInternalEventHandler::onNewSubscription(
    SipEventSubscriptionHandle subscription, const SipEvent::NewSubscriptionEvent& event) {
    fireAbout(subscription, "SipPresenceSubscriptionHandler::onNewSubscription",
              &SipPresenceSubscriptionHandler::onNewSubscription,
              NewPresenceSubscriptionEvent{event.subscriptionType, event.remoteAddress,
                                           event.remoteDisplayName, event.account});
    // Only a peer who subscribes to the user is a watcher. Our own subscriptions to contacts are
    // left out here.
    if (event.subscriptionType == SipEvent::SipSubscriptionType_Incoming) {
        mModule->resubscription().onWatcher(event.account, event.remoteAddress);
    }
    return 0;
}

int SipPresenceInternalEventHandler::onSubscriptionEnded(
    SipEventSubscriptionHandle subscription, const SipEvent::SubscriptionEndedEvent& event) {
    // Three cases. Any reason but Unknown is a real end, and onEnded() gets the whole event.
    // Unknown is taken to mean that the subscription went down with its account: if the account
    // was switched off on purpose it is forgotten, otherwise onCutOff() keeps the address for
    // later.
    Resubscription& resubscription = mModule->resubscription();
    const bool isWithAccount = event.endReason == SipEvent::SipSubscriptionEndReason_Unknown;
    if (!isWithAccount) {
        resubscription.onEnded(mAccount.handle(), subscription, event);
    } else if (mAccount.isSwitchedOff()) {
        resubscription.forget(subscription);
    } else {
        resubscription.onCutOff(mAccount.handle(), subscription, event.remoteAddress);
    }
    // Asked only after the calls above, since they decide the answer. While the subscription may
    // still come back, its contact stays in mShown, so that an empty document afterwards can still
    // be told as offline.
    if (resubscription.isForgotten(subscription)) mShown.erase(subscription);
    fireAbout(subscription, "SipPresenceSubscriptionHandler::onSubscriptionEnded",
              &SipPresenceSubscriptionHandler::onSubscriptionEnded,
              PresenceSubscriptionEndedEvent{0, event.endReason, event.statusCode});
    return 0;
}

int SipPresenceInternalEventHandler::onIncomingEventState(
    SipEventSubscriptionHandle subscription, const SipEvent::IncomingEventStateEvent& event) {
    const orv::string& text = event.eventState.content;
    // No content is not an error but news of its own: the server has no document of this contact.
    if (text.empty()) {
        tellThatHeIsGone(subscription);
        return 0;
    }
    const XmlRoot document(text.view().data(), static_cast<unsigned int>(text.size()));
    // Text that is not XML changes nothing: the application hears no event, mShown stays as it
    // was, and the sender of this event gets kFailed.
    if (!document.root()) {
        LOG_AT(Warning, LogSubsystem::SIP_PRESENCE,
               "SipPresenceInternalEventHandler::onIncomingEventState failed due to invalid "
               "presence XML");
        return kFailed;
    }
    IncomingPresenceStatusEvent status;
    XmlParser().parse(document.root(), status.presence);  // whatever could be read
    // Must come before the loop below, which blanks the canned notes: the status is worked out
    // from the document as it arrived. The raw text in status.xml keeps those notes as well.
    status.cannedStatus = cannedStatusFromPresence(status.presence, mModule->cannedStatusMapping());
    status.hasXml = true;
    status.xml = text;
    for (Person& person : status.presence.persons) {
        for (Note& note : person.notes) {
            // Emptied in place and not erased, so the loop stays valid and the other notes keep
            // their positions. What remains are the notes that are not canned.
            if (isCannedNote(note)) note = {};
        }
    }
    // Each later document overwrites the entity, so the offline event will name the contact as the
    // last document did.
    mShown[subscription] = status.presence.entity;
    fireAbout(subscription, "SipPresenceSubscriptionHandler::onIncomingPresenceStatus",
              &SipPresenceSubscriptionHandler::onIncomingPresenceStatus, status);
    return 0;
}

/// His phone has died, or he has signed off while we were away. What the application never heard of
/// need not end.
void SipPresenceInternalEventHandler::tellThatHeIsGone(SipEventSubscriptionHandle subscription) {
    // Looks up and removes in one step. After a document and then two empty ones, the first empty
    // one reports offline and the second finds no entry and stays silent.
    const auto shown = mShown.extract(subscription);
    if (shown.empty()) return;
    IncomingPresenceStatusEvent status;
    status.presence.entity = shown.mapped();
    // hasXml is not set, as there is no document behind this status, only the entity remembered
    // from the last one.
    status.cannedStatus = CannedStatus_AppearOffline;
    fireAbout(subscription, "SipPresenceSubscriptionHandler::onIncomingPresenceStatus",
              &SipPresenceSubscriptionHandler::onIncomingPresenceStatus, status);
}

int SipPresenceInternalEventHandler::onSubscriptionStateChanged(
    SipEventSubscriptionHandle subscription, const SipEvent::SubscriptionStateChangedEvent& event) {
    fireAbout(subscription, "SipPresenceSubscriptionHandler::onSubscriptionStateChanged",
              &SipPresenceSubscriptionHandler::onSubscriptionStateChanged,
              PresenceSubscriptionStateChangedEvent{event.subscriptionState});
    return 0;
}

int SipPresenceInternalEventHandler::onError(SipEventSubscriptionHandle subscription,
                                             const SipEvent::ErrorEvent& event) {
    fireAbout(subscription, "SipPresenceSubscriptionHandler::onError",
              &SipPresenceSubscriptionHandler::onError, ErrorEvent{event.errorText});
    return 0;
}

// ---- Publications

template <typename Member, typename Event>
int SipPresenceInternalEventHandler::tellPublisher(SipEventPublicationHandle publication,
                                                   const char* name, Member member,
                                                   const Event& event) {
    // All four publication callbacks end here. The handlers are chosen by the account and told
    // which publication is meant, and the 0 returned does not depend on whether anybody listens.
    mModule->publicationEvents().fireEvent({}, name, member, mAccount.handle(), publication, event);
    return 0;
}

int SipPresenceInternalEventHandler::onPublicationSuccess(
    SipEventPublicationHandle publication, const SipEvent::PublicationSuccessEvent&) {
    return tellPublisher(publication, "SipPresencePublicationHandler::onPublicationSuccess",
                         &SipPresencePublicationHandler::onPublicationSuccess,
                         PresencePublicationSuccessEvent());
}

int SipPresenceInternalEventHandler::onPublicationFailure(
    SipEventPublicationHandle publication, const SipEvent::PublicationFailureEvent& event) {
    return tellPublisher(publication, "SipPresencePublicationHandler::onPublicationFailure",
                         &SipPresencePublicationHandler::onPublicationFailure,
                         PresencePublicationFailureEvent{event.reason});
}

int SipPresenceInternalEventHandler::onPublicationRemove(SipEventPublicationHandle publication,
                                                         const SipEvent::PublicationRemoveEvent&) {
    return tellPublisher(publication, "SipPresencePublicationHandler::onPublicationRemove",
                         &SipPresencePublicationHandler::onPublicationRemove,
                         PresencePublicationRemoveEvent());
}

// Shares its name with the callback for subscriptions. The type of the event tells the two apart.
int SipPresenceInternalEventHandler::onError(SipEventPublicationHandle publication,
                                             const SipEvent::PublicationErrorEvent& event) {
    return tellPublisher(publication, "SipPresencePublicationHandler::onError",
                         &SipPresencePublicationHandler::onError,
                         PresencePublicationErrorEvent{event.errorText});
}

}  // namespace SipPresence
}  // namespace Orvane
