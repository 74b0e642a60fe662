/*
 * Offers message waiting as a thin layer over the general event manager. It fixes the event
 * package and the body type, and it subscribes an account to its own address. Accounts are
 * admitted as they are about to be enabled, and Release() disconnects their engines before the
 * module itself goes.
 */
#include "SipMWIManagerInterface.h"

#include "SipMWIInternalEventHandler.h"
#include "feature/CallLog.h"

namespace Orvane {
namespace SipMessageWaitingIndication {

SipMessageWaitingIndicationManager* SipMessageWaitingIndicationManager::getInterface(Phone* phone) {
    return SipMWIManagerInterface::get(phone, "SipMWIManagerInterface");
}

SipMWIManagerInterface::SipMWIManagerInterface(PhoneInterface* phone,
                                               SipAccount::SipAccountInterface* accounts)
    : FeatureModule(phone, accounts, {"SipMWIManager"}),
      mPhone(phone),
      mEvents(SipEvent::SipEventManagerInterface::get(phone,
                                                      SipEvent::SipEventManagerInterface::kName)),
      mPreEnabled(accounts->subscribeAccountPreEnabled(
          [this](SipAccountHandle account, const SipAccount::SipAccountPreEnabledEvent&) {
              // The constructor of an engine calls events(), so mEvents has to be set before
              // accounts can be admitted.
              admit(account, "setHandler");
          })) {}

void SipMWIManagerInterface::Release() {
    // leave() still uses the event manager through the module, so it must run before the base
    // class releases anything.
    for (const auto& [account, engine] : engines()) engine->leave();
    FeatureModule::Release();
}

int SipMWIManagerInterface::setHandler(SipAccountHandle account,
                                       SipMessageWaitingIndicationHandler* handler) {
    return setHandlerFor(account, handler);
}

int SipMWIManagerInterface::applySubscriptionSettings(SipEventSubscriptionHandle subscription,
                                                      const SipMWISubscriptionSettings& settings) {
    LOG_CALL(SIP_MWI, subscription << ", SipMWISubscriptionSettings");
    SipEvent::SipEventSubscriptionSettings all;
    all.eventPackage = "message-summary";
    all.expiresSeconds = settings.expiresSeconds;
    // This is the one body type that parseMessageSummary() reads.
    all.supportedMimeTypes.push_back({"application", "simple-message-summary"});
    return mEvents->applySubscriptionSettings(subscription, all);
}

int SipMWIManagerInterface::start(SipEventSubscriptionHandle subscription) {
    LOG_CALL(SIP_MWI, subscription);
    // The lambda keeps a copy of the handle, as it may run after start() has returned. If no
    // account is found, it starts nothing, and the result of start() does not tell.
    return post([=, this] {
        const auto* const account = accounts().getAccount(mEvents->accountOf(subscription));
        if (!account) return;
        // The account's own address is the target and has to be added before the subscription
        // starts.
        mEvents->addParticipantImpl(subscription, account->address(), false);
        mEvents->start(subscription);
    });
}

}  // namespace SipMessageWaitingIndication
}  // namespace Orvane
