/*
 * Carries out the application's presence calls on top of the SIP event and publication modules.
 * Calls with a canned status go through postFor(), which finds the account's engine, lets it build
 * the document and hands that to the module concerned. Calls with a finished Presence need no
 * engine and are encoded and passed on directly. Subscriptions to contacts are also made known to
 * mResubscription, which has to learn of settings, lists and deliberate ends in the same order as
 * the event module. Failures inside posted work reach the application through fireError(), not
 * through return values.
 */
#include "SipPresenceManagerInterface.h"

#include <orvane/SipPresenceEventManager.h>
#include <orvane/SipPresenceXml.h>

#include <sstream>

#include "CannedStatuses.h"
#include "SipPresenceInternalEventHandler.h"
#include "feature/CallLog.h"

namespace Orvane {
namespace SipPresence {
namespace {

constexpr int kUsage = 2;  ///< of AddressTransformContext

// Everything but the body. provisionalAccept() sends it like this, and stateOf() adds the content.
SipEvent::SipEventState emptyState() {
    SipEvent::SipEventState state;
    state.mimeType = "application";
    state.mimeSubType = "pidf+xml";
    state.eventPackage = "presence";
    state.expires = 3600;
    return state;
}

SipEvent::SipEventState stateOf(const Presence& presence) {
    std::ostringstream text;
    XmlEncoder(text).encode(presence);
    SipEvent::SipEventState state = emptyState();
    state.content = text.str();
    // Counts bytes and not characters, as a content length must, so it has to be taken from the
    // encoded text.
    state.contentLength = static_cast<int>(state.content.size());
    return state;
}

}  // namespace

using Engine = SipPresenceInternalEventHandler;

SipPresenceManager* SipPresenceManager::getInterface(Phone* phone) {
    auto* const manager = SipPresenceManagerInterface::get(phone, "SipPresenceManagerInterface");
    // Its queues know every subscription from the first one on.
    if (manager) SipPresenceEventManager::getInterface(manager);
    return manager;
}

SipPresenceManagerInterface::SipPresenceManagerInterface(PhoneInterface* phone,
                                                         SipAccount::SipAccountInterface* accounts)
    : FeatureModule(
          phone, accounts,
          {.feature = "SipPresenceManager", .lateHandlers = "SipPresenceManagerInterface"}),
      mPhone(phone),
      mEvents(SipEvent::SipEventManagerInterface::get(phone,
                                                      SipEvent::SipEventManagerInterface::kName)),
      mPublications(SipEvent::SipEventPublicationManagerInterface::get(
          phone, SipEvent::SipEventPublicationManagerInterface::kName)),
      mConfiguration(SipPresenceConfigurationManager::getInterface(phone)),
      mPublicationEvents(phone->getSdkReactor(), callbackFifo(), false, LogSubsystem::SIP_PRESENCE),
      mResubscription(phone->getSdkReactor(), *mEvents),
      mPreEnabled(accounts->subscribeAccountPreEnabled(
          [this](SipAccountHandle account, const SipAccount::SipAccountPreEnabledEvent&) {
              // Runs for each account about to be enabled, whether or not the application has set
              // a handler, so an engine need not wait for setHandler().
              admit(account, "setHandler");
          })) {}

void SipPresenceManagerInterface::onEngineGone(SipAccountHandle account) {
    // Comes before the base class lets the engine go, so that no resubscription is left for an
    // account without one.
    mResubscription.forgetAccount(account);
    FeatureModule::onEngineGone(account);
}

void SipPresenceManagerInterface::Release() {
    // The event and publication modules hold pointers to the engines, so these sign off first,
    // while the module and its map of engines still exist.
    for (const auto& [account, engine] : engines()) engine->leave();
    FeatureModule::Release();
}

int SipPresenceManagerInterface::setHandler(SipAccountHandle account,
                                            SipPresenceSubscriptionHandler* handler) {
    return setHandlerFor(account, handler);
}

int SipPresenceManagerInterface::setPublicationHandler(SipAccountHandle account,
                                                       SipPresencePublicationHandler* handler) {
    // A null handler removes the earlier one. admit() is told which of the two it is by its last
    // argument.
    return mPublicationHandlers.set(account, handler, [=, this] {
        return admit(account, "setPublicationHandler", handler != nullptr);
    });
}

template <typename Module, typename Work>
int SipPresenceManagerInterface::postFor(const Module* owner, unsigned int handle, const char* kind,
                                         const std::string& operation, Work work) {
    // Handle and engine are looked up when the work runs, not when the application calls. The
    // returned value therefore tells only how posting went.
    return post([=, this] {
        const std::string what = "SipPresenceManagerInterface::" + operation + " was called";
        const SipAccountHandle account = owner->accountOf(handle);
        const auto engine = engines().find(account);
        // With publish() and an unknown handle 7, the account is 0 and the text reads
        // "SipPresenceManagerInterface::publish was called with invalid publication handle: 7". A
        // valid account without an engine gets the second message. Account 0 is looked up among
        // the engines too, but this test comes first.
        if (!account) {
            fireError(what + " with invalid " + kind + " handle: " + std::to_string(handle));
        } else if (engine == engines().end()) {
            fireError(what + ", but no SipPresenceInternalEventHandler was found for account: " +
                      std::to_string(account));
        } else {
            work(*engine->second);
        }
    });
}

// Whatever is posted here does its work at once. Posted there again, it would come too late when
// the application disables the account right afterwards.

// ---- The user's own state

SipEventPublicationHandle SipPresenceManagerInterface::createPublication(
    SipAccountHandle account, const SipPresencePublicationSettings& settings) {
    LOG_CALL(SIP_PRESENCE, account << ", SipPresencePublicationSettings");
    SipEvent::SipEventPublicationSettings all;
    all.eventPackage = "presence";
    all.expiresSeconds = settings.expiresSeconds;
    all.supportedMimeTypes.push_back({"application", "pidf+xml"});
    // The handle is returned at once, while the target follows in posted work. The account is
    // checked only there, so with a wrong one the caller still gets what this call returned and
    // hears of the mistake as an error event.
    const SipEventPublicationHandle publication = mPublications->createPublication(account, all);
    post([=, this] {
        const auto* const owner = accounts().getAccount(account);
        if (owner) {
            // The target is the account's own address, because users publish their own state.
            mPublications->addTargetImpl(publication, owner->address());
        } else {
            fireError("Invalid account handle for SipPresenceManager::createPublication");
        }
    });
    return publication;
}

int SipPresenceManagerInterface::publish(SipEventPublicationHandle publication, CannedStatus status,
                                         const StatusUpdateParameters& parameters) {
    LOG_CALL(SIP_PRESENCE, publication << ", " << status << ", StatusUpdateParameters");
    // The document is made inside the posted work, so the mapping that is set at that moment
    // counts. The note is copied into the closure and need not outlive the call.
    return postFor(mPublications, publication, "publication", "publish", [=, this](Engine& engine) {
        mPublications->publishImpl(publication,
                                   stateOf(engine.createPresence(status, parameters.note)));
    });
}

int SipPresenceManagerInterface::publish(SipEventPublicationHandle publication,
                                         const Presence& presence) {
    LOG_CALL(SIP_PRESENCE, publication << ", Presence");
    // Encoded right here, on the caller's thread, and sent as the application wrote it: its own
    // ids stay, and neither mapping nor note is applied.
    return mPublications->publish(publication, stateOf(presence));
}

int SipPresenceManagerInterface::endPublish(SipEventPublicationHandle publication) {
    LOG_CALL(SIP_PRESENCE, publication);
    return mPublications->end(publication);
}

// ---- Contacts

int SipPresenceManagerInterface::applySubscriptionSettings(
    SipEventSubscriptionHandle subscription, const SipPresenceSubscriptionSettings& settings) {
    LOG_CALL(SIP_PRESENCE, subscription << ", SipPresenceSubscriptionSettings");
    // The closure holds a copy of the settings, so the caller may change or drop its own
    // afterwards.
    return post([=, this] { mResubscription.setSettings(subscription, settings); });
}

int SipPresenceManagerInterface::addParticipant(SipEventSubscriptionHandle subscription,
                                                const orv::string& targetAddress) {
    LOG_CALL(SIP_PRESENCE, subscription << ", " << targetAddress);
    return post([=, this] {
        const auto* const account = accounts().getAccount(mEvents->accountOf(subscription));
        resip::NameAddr address;
        // The address is replaced only if the account is found and can read it. Otherwise the text
        // goes on exactly as the application gave it, and the event module has to judge it.
        const bool isKnown = account && account->readTarget(targetAddress, kUsage, address);
        mEvents->addParticipantImpl(
            subscription, isKnown ? orv::string(address.uri().text()) : targetAddress, false);
    });
}

int SipPresenceManagerInterface::setEventServer(SipEventSubscriptionHandle subscription,
                                                const orv::string& server) {
    return post([=, this] {
        // Marked as a list before the server is added, and in the same piece of work, so that
        // nothing else posted can see the one without the other.
        mResubscription.setList(subscription);
        mEvents->addParticipantImpl(subscription, server, true);
    });
}

int SipPresenceManagerInterface::end(SipEventSubscriptionHandle subscription) {
    LOG_CALL(SIP_PRESENCE, subscription);
    // Forgotten before it is ended. The application wants this subscription gone, and its end must
    // not be taken for a loss that calls for a new one.
    post([=, this] { mResubscription.forget(subscription); });
    return mEvents->end(subscription, SipEvent::SipSubscriptionTerminateReason_NoResource, -1);
}

int SipPresenceManagerInterface::refresh(SipEventSubscriptionHandle subscription) {
    LOG_CALL(SIP_PRESENCE, subscription);
    return post([=, this] {
        // Account 0 means that the event module no longer knows the subscription. There is nothing
        // to refresh then, and it has to be set up again from what mResubscription remembers.
        if (mEvents->accountOf(subscription)) {
            mEvents->refresh(subscription);
        } else {
            mResubscription.resubscribe(subscription);
        }
    });
}

// ---- Those who watch the user

int SipPresenceManagerInterface::reject(SipEventSubscriptionHandle subscription,
                                        unsigned int responseCode) {
    LOG_CALL(SIP_PRESENCE, subscription << ", " << responseCode);
    return mEvents->reject(subscription, responseCode);
}

int SipPresenceManagerInterface::accept(SipEventSubscriptionHandle subscription,
                                        CannedStatus status,
                                        const StatusUpdateParameters& parameters) {
    LOG_CALL(SIP_PRESENCE, subscription << ", " << status << ", StatusUpdateParameters");
    // The handle leads to the account, and the account to the engine, so the watcher gets the ids
    // of the very account it subscribed to.
    return postFor(mEvents, subscription, "subscription", "accept", [=, this](Engine& engine) {
        mEvents->acceptImpl(subscription, stateOf(engine.createPresence(status, parameters.note)));
    });
}

int SipPresenceManagerInterface::accept(SipEventSubscriptionHandle subscription,
                                        const Presence& presence) {
    LOG_CALL(SIP_PRESENCE, subscription << ", Presence");
    return mEvents->accept(subscription, stateOf(presence));
}

int SipPresenceManagerInterface::provisionalAccept(SipEventSubscriptionHandle subscription) {
    // Names the type of the document but carries none, so a watcher learns nothing of the user's
    // state before the application has decided.
    return mEvents->provisionalAccept(subscription, emptyState());
}

int SipPresenceManagerInterface::notify(SipEventSubscriptionHandle subscription,
                                        CannedStatus status,
                                        const StatusUpdateParameters& parameters) {
    LOG_CALL(SIP_PRESENCE, subscription << ", " << status << ", StatusUpdateParameters");
    // Reaches the one watcher behind this subscription. Several watchers take one call each.
    return postFor(mEvents, subscription, "subscription", "notify", [=, this](Engine& engine) {
        mEvents->notifyImpl(subscription, stateOf(engine.createPresence(status, parameters.note)),
                            nullptr);
    });
}

int SipPresenceManagerInterface::notify(SipEventSubscriptionHandle subscription,
                                        const Presence& presence) {
    LOG_CALL(SIP_PRESENCE, subscription << ", Presence");
    return mEvents->notify(subscription, stateOf(presence));
}

int SipPresenceManagerInterface::preparePresence(SipEventSubscriptionHandle subscription,
                                                 CannedStatus status) {
    LOG_CALL(SIP_PRESENCE, subscription << ", " << status);
    // Needs nothing of the module itself, only the engine. The answer comes later, as
    // onPresenceReadyToSend.
    return postFor(mEvents, subscription, "subscription", "preparePresence",
                   [=](Engine& engine) { engine.preparePresence(subscription, status); });
}

}  // namespace SipPresence
}  // namespace Orvane
