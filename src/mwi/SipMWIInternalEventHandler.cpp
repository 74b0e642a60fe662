/*
 * Brings an account's message waiting news to the handlers from two sources: subscriptions to one
 * event package, and NOTIFY requests that belong to no subscription. Both end in take(), which
 * parses the body and fires onIncomingMWIStatus. The other callbacks translate general
 * subscription events into the types of this feature. The constructor connects both sources and
 * leave() disconnects them, which must happen while the module and the account still exist.
 */
#include "SipMWIInternalEventHandler.h"

#include "MessageSummary.h"
#include "base/Log.h"

namespace Orvane {
namespace SipMessageWaitingIndication {
namespace {

// Setting and removing the handler need the same name, and the settings that
// SipMWIManagerInterface applies to a subscription must carry it too.
constexpr const char* kPackage = "message-summary";

}  // namespace

SipMWIInternalEventHandler::SipMWIInternalEventHandler(SipMWIManagerInterface* module,
                                                       SipAccount::Account& account)
    : FeatureEngine(module, account) {
    module->events().setHandlerInternal(this, account.handle(), kPackage);
    // The lambda holds a bare this, so leave() has to take it back before the object goes. Its
    // result tells the account whether the request was dealt with here.
    account.setMessageSummaryHandler([this](const auto& request, const resip::SipMessage& notify) {
        return onUnsolicitedNotify(request, notify);
    });
}

void SipMWIInternalEventHandler::leave() {
    // leave() can be called twice, by the module's Release() and by the destructor.
    if (!mModule) return;
    mModule->events().removeHandlerInternal(this, mAccount.handle(), kPackage);
    mAccount.setMessageSummaryHandler(nullptr);
}

// ---- What subscriptions tell

int SipMWIInternalEventHandler::onNewSubscription(SipEventSubscriptionHandle subscription,
                                                  const SipEvent::NewSubscriptionEvent& event) {
    LOG_AT(Debug, LogSubsystem::SIP_MWI,
           "SipMWIInternalEventHandler::onNewSubscription(): subscription: "
               << subscription << " account: " << event.account << " subscription-type: "
               << event.subscriptionType << " event-package: " << event.eventPackage
               << " remote-address: " << event.remoteAddress);
    // Others who subscribe to us are refused with the SIP status 489, Bad Event, and the handlers
    // hear nothing of them.
    if (event.subscriptionType != SipEvent::SipSubscriptionType_Outgoing) {
        return mModule->events().reject(subscription, 489);  // we have no messages for others
    }
    fireAbout(subscription, "SipMessageWaitingIndicationHandler::onNewSubscription",
              &SipMessageWaitingIndicationHandler::onNewSubscription,
              NewMWISubscriptionEvent{event.account});
    return 0;
}

int SipMWIInternalEventHandler::onSubscriptionEnded(SipEventSubscriptionHandle subscription,
                                                    const SipEvent::SubscriptionEndedEvent& event) {
    // The start of an incoming subscription was never announced, so its end is not either.
    if (event.subscriptionType != SipEvent::SipSubscriptionType_Outgoing) return 0;
    fireAbout(subscription, "SipMessageWaitingIndicationHandler::onSubscriptionEnded",
              &SipMessageWaitingIndicationHandler::onSubscriptionEnded,
              MWISubscriptionEndedEvent{event.endReason});
    return 0;
}

int SipMWIInternalEventHandler::onSubscriptionStateChanged(
    SipEventSubscriptionHandle subscription, const SipEvent::SubscriptionStateChangedEvent& event) {
    fireAbout(subscription, "SipMessageWaitingIndicationHandler::onSubscriptionStateChanged",
              &SipMessageWaitingIndicationHandler::onSubscriptionStateChanged,
              MWISubscriptionStateChangedEvent{event.subscriptionState});
    return 0;
}

int SipMWIInternalEventHandler::onIncomingEventState(
    SipEventSubscriptionHandle subscription, const SipEvent::IncomingEventStateEvent& event) {
    // A notification may come without a body. It says nothing of messages, and parsing it would
    // only log a warning.
    if (!event.eventState.content.empty()) take(subscription, event.eventState.content.view());
    return 0;
}

/// Anybody can write to our port; only the account's server knows. Providers send this from a host
/// of its own.
bool SipMWIInternalEventHandler::onUnsolicitedNotify(
    const resip::ServerOutOfDialogReqHandle& request, const resip::SipMessage& notify) {
    // With false the request has had no answer from here and stays with the account.
    if (!mAccount.isServerHost(notify.getSource().addressText())) return false;
    // The answer goes out before the body is read, so a malformed summary is accepted as well and
    // shows only in the log.
    request->send(request->accept());
    take(0, notify.rawBody());
    return true;
}

// The parser does not know the account, so it is filled in here. A ParseException ends here: a bad
// body costs one warning, and the handlers keep what they were told before.
void SipMWIInternalEventHandler::take(SipEventSubscriptionHandle subscription,
                                      std::string_view summary) {
    try {
        IncomingMWIStatusEvent event = parseMessageSummary(summary);
        event.account = mAccount.handle();
        fireAbout(subscription, "SipMessageWaitingIndicationHandler::onIncomingMWIStatus",
                  &SipMessageWaitingIndicationHandler::onIncomingMWIStatus, event);
    } catch (const resip::ParseException& error) {
        LOG_AT(Warning, LogSubsystem::SIP_MWI, "a message summary is malformed: " << error);
    }
}

}  // namespace SipMessageWaitingIndication
}  // namespace Orvane
