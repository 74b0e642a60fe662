/*
 * Turns each callback's handle into the object that acts on it: a usage handle leads through its
 * app dialog to a `RemoteParticipant`, a dialog set handle to a `RemoteParticipantDialogSet` or
 * its first leg. The leg, its media or its transfer then does the work; some events are only
 * logged, and a few go straight on to the application. REFERs from others, whichever callback
 * brings them, meet in `onReferral`, which answers first and then either moves the call itself or
 * lets the application decide. Calls made for a REFER are kept in `mUnsent` until their INVITE.
 */
#include <algorithm>

#include "ConversationManager.h"
#include "DefaultDialogSet.h"
#include "RemoteParticipant.h"
#include "RemoteParticipantDialogSet.h"
#include "SdpRules.h"
#include "UserAgent.h"
#include "UserAgentLog.h"
#include "sip/dialog/DialogUsageManager.h"
#include "sip/message/SdpContents.h"

// The dialog layer's events, each on its way to the call that it is about.

namespace recon {
namespace {

/// Null for usages that are no calls of this room.
template <typename Usage>
RemoteParticipant* legOf(const resip::Handle<Usage>& usage) {
    // A handle may outlive its usage, so it is checked before anything is read through it.
    if (!usage.isValid()) return nullptr;
    const auto dialog = usage->getAppDialog();
    // The app dialog can be of another class than a call's leg, as `createAppDialogSet` gives
    // other requests a `DefaultDialogSet`. The cast then gives null, and callers must be ready for
    // that.
    return dialog.isValid() ? dynamic_cast<RemoteParticipant*>(dialog.get()) : nullptr;
}

/// The leg that an event is about, as above. `name` is the event's.
template <typename Usage>
RemoteParticipant* hear(const char* name, const resip::Handle<Usage>& usage,
                        const resip::SipMessage* message) {
    // An event without a leg leaves no line in the log here, unlike the dialog set overload below,
    // which logs in both cases.
    RemoteParticipant* const leg = legOf(usage);
    if (!leg) return nullptr;
    // Some events have no message, or may come without one: `onForkDestroyed` passes null, and
    // `onOfferRejected` passes on whatever pointer it got.
    if (message) {
        LOG_AT(Info, kUserAgentLog, name << ": handle=" << leg->handle() << ", " << *message);
    } else {
        LOG_AT(Info, kUserAgentLog, name << ": handle=" << leg->handle());
    }
    return leg;
}
template <typename Usage>
RemoteParticipant* hear(const char* name, const resip::Handle<Usage>& usage,
                        const resip::SipMessage& message) {
    // For events that are sure to have a message; the pointer overload does the work.
    return hear(name, usage, &message);
}

// Gives the whole call rather than one leg of it. An INVITE can fork into several dialogs, and
// events such as a redirect come before it is settled which of them counts.
RemoteParticipantDialogSet* callOf(const resip::AppDialogSetHandle& set) {
    return set.isValid() ? dynamic_cast<RemoteParticipantDialogSet*>(set.get()) : nullptr;
}

/// The leg of a call that no place has answered yet. Null when there is none.
RemoteParticipant* hear(const char* name, const resip::AppDialogSetHandle& set,
                        const resip::SipMessage& response) {
    // There is no dialog yet to find the leg by, so the way goes through the set. `firstLeg` may
    // give null, which is passed on to the caller.
    const RemoteParticipantDialogSet* const call = callOf(set);
    RemoteParticipant* const leg = call ? call->firstLeg() : nullptr;
    if (leg) {
        LOG_AT(Info, kUserAgentLog, name << ": handle=" << leg->handle() << ", " << response);
    } else {
        LOG_AT(Info, kUserAgentLog, name << "(AppDialogSetHandle): " << response);
    }
    return leg;
}

// Makes the function through which `onReferral` answers, for server requests and server
// subscriptions alike. 202 is the one status that accepts: 202 becomes `accept(202)`, while 403
// becomes `reject(403)`. The handle is captured by value, so the function does not depend on the
// caller's variable.
template <class Request>
auto answering(Request request) {
    return [=](int status) {
        request->send(status == 202 ? request->accept(202) : request->reject(status));
    };
}

}  // namespace

// Only an INVITE gets a set whose dialogs `legOf` can find as legs. A REFER outside of a dialog
// gets the default set, and its leg, if it has one, is found by `findTarget`.
std::unique_ptr<resip::AppDialogSet> ConversationManager::createAppDialogSet(
    const SipMessage& request) {
    if (request.method() == resip::INVITE) {
        return std::make_unique<RemoteParticipantDialogSet>(*this);
    }
    return std::make_unique<DefaultDialogSet>(*this);
}

// ---- Calls

void ConversationManager::onNewSession(resip::ClientInviteSessionHandle call, OfferAnswerType,
                                       const SipMessage& response) {
    if (auto* leg = hear("onNewSession(Client)", call, response)) leg->onNewSession(response);
}
void ConversationManager::onNewSession(resip::ServerInviteSessionHandle call, OfferAnswerType,
                                       const SipMessage& invite) {
    // Logged only. The leg starts to work with `onOffer`, or with `onOfferRequired` when the
    // INVITE has no description.
    hear("onNewSession(Server)", call, invite);
}
void ConversationManager::onFailure(resip::ClientInviteSessionHandle call,
                                    const SipMessage& response) {
    // Logged only: the leg learns of its end from `onTerminated`, which hands it the reason as
    // well.
    hear("onFailure", call, response);
}
void ConversationManager::onEarlyMedia(resip::ClientInviteSessionHandle call,
                                       const SipMessage& response, const resip::SdpContents& sdp) {
    if (auto* leg = hear("onEarlyMedia", call, response)) leg->onEarlyMedia(response, sdp);
}
void ConversationManager::onProvisional(resip::ClientInviteSessionHandle call,
                                        const SipMessage& response) {
    if (auto* leg = hear("onProvisional", call, response)) leg->onProvisional(response);
}
void ConversationManager::onConnected(resip::ClientInviteSessionHandle call,
                                      const SipMessage& response) {
    // The two `onConnected` differ in what they report. This one is the peer's acceptance of our
    // INVITE and becomes `onAccepted`; the other one is the ACK for a call that we took and
    // becomes `onAcknowledged`.
    if (auto* leg = hear("onConnected(Client)", call, response)) leg->onAccepted(response);
}
void ConversationManager::onConnected(resip::InviteSessionHandle call, const SipMessage& ack) {
    if (auto* leg = hear("onConnected", call, ack)) leg->onAcknowledged(ack);
}
void ConversationManager::onStaleCallTimeout(resip::ClientInviteSessionHandle call) {
    // It may ring for as long as the user has patience.
    if (const auto* leg = legOf(call)) {
        LOG_AT(Warning, kUserAgentLog, "onStaleCallTimeout: handle=" << leg->handle());
    }
}
void ConversationManager::onTerminated(resip::InviteSessionHandle call, TerminatedReason reason,
                                       const SipMessage* message) {
    // `message` may be null, for an end that no message caused, and the leg gets it as it is.
    // `legOf` is used in place of `hear`, so this event writes no line of its own here.
    if (auto* leg = legOf(call)) leg->onTerminated(reason, message);
}
void ConversationManager::onForkDestroyed(resip::ClientInviteSessionHandle call) {
    if (auto* leg = hear("onForkDestroyed", call, nullptr)) leg->onForkDestroyed();
}
void ConversationManager::onRedirected(resip::ClientInviteSessionHandle call,
                                       const SipMessage& response) {
    // Logged only. The call acts on redirects in `onRedirectReceived` and `onTryingNextTarget`,
    // which come for the dialog set.
    hear("onRedirected", call, response);
}

void ConversationManager::onAnswer(resip::InviteSessionHandle call, const SipMessage& message,
                                   const resip::SdpContents& answer) {
    if (auto* leg = hear("onAnswer", call, message)) leg->onAnswer(message, answer);
}
void ConversationManager::onOffer(resip::InviteSessionHandle call, const SipMessage& message,
                                  const resip::SdpContents& offer) {
    if (auto* leg = hear("onOffer", call, message)) leg->onOffer(message, offer);
}
void ConversationManager::onOfferRepeated(resip::InviteSessionHandle call,
                                          const SipMessage& message,
                                          const resip::SdpContents& offer) {
    // A repeated offer goes straight to the media and not through `onOffer`, so the leg does not
    // treat it as a new one.
    if (auto* leg = hear("onOfferRepeated", call, message)) leg->media().answerAgain(offer);
}
void ConversationManager::onRefreshed(resip::InviteSessionHandle call, const SipMessage& request) {
    // A refresh changes nothing in the leg. Only the application is told, and it knows the call by
    // its handle.
    if (const auto* leg = hear("onRefreshed", call, request)) {
        onParticipantRefreshed(leg->handle(), request);
    }
}
void ConversationManager::onRemoteSdpChanged(resip::InviteSessionHandle call,
                                             const SipMessage& message,
                                             const resip::SdpContents& sdp) {
    // `onMoved` takes the description first and the message second, the other way round than
    // `onAnswer` and `onOffer` of the leg.
    if (auto* leg = hear("onRemoteSdpChanged", call, message)) leg->media().onMoved(sdp, message);
}
void ConversationManager::onOfferRequired(resip::InviteSessionHandle call,
                                          const SipMessage& message) {
    if (auto* leg = hear("onOfferRequired", call, message)) leg->onOfferRequired(message);
}
void ConversationManager::onOfferWithdrawn(resip::InviteSessionHandle call) {
    if (auto* leg = hear("onOfferWithdrawn", call, nullptr)) leg->media().onWithdrawn();
}
void ConversationManager::onOfferRejected(resip::InviteSessionHandle call,
                                          const SipMessage* response) {
    // `response` may be null when no response was the cause, so whoever handles the refusal must
    // not read it unchecked.
    if (auto* leg = hear("onOfferRejected", call, response)) leg->media().onRefused(response);
}

void ConversationManager::onInfo(resip::InviteSessionHandle call, const SipMessage& info) {
    if (const auto* leg = hear("onInfo", call, info)) onParticipantInfo(leg->handle(), info);
}
void ConversationManager::onInfoFailure(resip::InviteSessionHandle call,
                                        const SipMessage& response) {
    const auto* leg = hear("onInfoFailure", call, response);
    if (leg) onParticipantInfoFailure(leg->handle(), response);
}
void ConversationManager::onMessage(resip::InviteSessionHandle call, const SipMessage& message) {
    hear("onMessage", call, message);
    // Stands outside of any check for a leg, because the request needs a final response whether or
    // not a call was found for it.
    call->rejectNIT(405);  // nobody would read it
}

// ---- Dialog sets

void ConversationManager::onTrying(resip::AppDialogSetHandle set, const SipMessage& response) {
    // A 100 creates no dialog, so this event comes with the set and not with a session. Nothing
    // depends on it but the log.
    hear("onTrying", set, response);
}

void ConversationManager::onNonDialogCreatingProvisional(resip::AppDialogSetHandle set,
                                                         const SipMessage& response) {
    RemoteParticipant* const leg = hear("onNonDialogCreatingProvisional", set, response);
    if (!leg) return;
    // A provisional response without a To tag belongs to no dialog, yet it can still carry a
    // description. A 183 with SDP is treated as early media, a 180 without a body as plain
    // progress, just as if they had come through `onEarlyMedia` and `onProvisional`. Without this
    // the caller would miss ringing or announcements from such servers.
    if (const auto* sdp = resip::SdpContents::find(response.getContents())) {
        leg->onEarlyMedia(response, *sdp);
    } else {
        leg->onProvisional(response);
    }
}

void ConversationManager::onRedirectReceived(resip::AppDialogSetHandle set,
                                             const SipMessage& response) {
    // The set is told and not a leg, since the next target is tried for the call as a whole.
    if (RemoteParticipantDialogSet* const call = callOf(set)) call->onRedirectReceived(response);
}

void ConversationManager::onTryingNextTarget(resip::AppDialogSetHandle set,
                                             const resip::NameAddr& target) {
    if (RemoteParticipantDialogSet* const call = callOf(set)) call->onTryingNextTarget(target);
}

// ---- Requests outside of calls

bool ConversationManager::onSuccess(resip::ClientOutOfDialogReqHandle, const SipMessage& response) {
    LOG_AT(Info, kUserAgentLog, "onSuccess(ClientOutOfDialogReqHandle): " << response);
    // False, as `onReceivedRequest` gives for what it does not deal with: nothing is done here
    // beyond the log.
    return false;
}

bool ConversationManager::onFailure(resip::ClientOutOfDialogReqHandle, const SipMessage& response) {
    LOG_AT(Info, kUserAgentLog, "onFailure(ClientOutOfDialogReqHandle): " << response);
    return false;
}

bool ConversationManager::onReceivedRequest(resip::ServerOutOfDialogReqHandle request,
                                            const SipMessage& message) {
    LOG_AT(Info, kUserAgentLog, "onReceivedRequest(ServerOutOfDialogReqHandle): " << message);
    // True means that the request has been dealt with here, and that is so for OPTIONS and REFER
    // only. Each path that gives true has also sent a response.
    if (message.method() == resip::OPTIONS) {
        answerOptions(*request, message);
        return true;
    }
    if (message.method() != resip::REFER) return false;
    // The empty handle says that there is no subscription, so nobody is told how the new call
    // goes. The leg is null when the REFER names no call of ours, and `onReferral` then treats the
    // sender as a stranger.
    onReferral(findTarget(message), {}, message, answering(request));
    return true;
}

void ConversationManager::answerOptions(resip::ServerOutOfDialogReq& request,
                                        const SipMessage& message) {
    const auto response = request.answerOptions();
    const auto profile = getIncomingConversationProfile(message);
    // The header is tested before it is read, as reading one that is missing or malformed would
    // fail. One entry for application/sdp is enough: "text/plain, application/sdp" gets a
    // description, "text/plain" alone does not.
    const bool wantsSdp =
        message.isWellFormed(resip::h_Accepts) &&
        std::any_of(
            message.header(resip::h_Accepts).begin(), message.header(resip::h_Accepts).end(),
            [](const resip::Mime& type) { return type == resip::Mime("application", "sdp"); });
    // Without a profile for the address there are no capabilities to describe. The response then
    // goes out without a body instead of failing.
    if (profile && wantsSdp) {
        const auto capabilities = makeCapabilities(*profile, *mUserAgent.getCodecFactory());
        response->setContents(&capabilities);
    }
    request.send(response);
}

// ---- REFER from others

RemoteParticipant* ConversationManager::findTarget(const SipMessage& refer) const {
    // Target-Dialog is how a request outside of a dialog names the call that it means. Null covers
    // all the other cases: no such header, no such session, or a session that is not one of our
    // legs.
    if (!refer.isWellFormed(resip::h_TargetDialog)) return nullptr;
    return legOf(mDum.findSession(refer.header(resip::h_TargetDialog)).first);
}

void ConversationManager::onRefer(resip::InviteSessionHandle call,
                                  resip::ServerSubscriptionHandle progress,
                                  const SipMessage& refer) {
    if (auto* const leg = hear("onRefer", call, refer)) {
        // `progress` is used twice: the answer to the REFER goes through it, and the new call
        // keeps it to report how it fares.
        onReferral(leg, progress, refer, answering(progress));
    }
}

void ConversationManager::onReferNoSub(resip::InviteSessionHandle call, const SipMessage& refer) {
    if (auto* const leg = hear("onReferNoSub", call, refer)) {
        // Capturing `call` by reference is enough because `onReferral` calls the function before
        // it returns and does not keep it. If it ever answered later, the capture would have to be
        // by value. The status is passed on as it is, refusals included.
        onReferral(leg, {}, refer, [&](int status) { call->acceptReferNoSub(status); });
    }
}

void ConversationManager::onNewSubscriptionFromRefer(resip::ServerSubscriptionHandle progress,
                                                     const SipMessage& refer) {
    LOG_AT(Info, kUserAgentLog, "onNewSubscriptionFromRefer(ServerSubscriptionHandle): " << refer);
    // This REFER came outside of a dialog but set up a subscription. So it needs both the search
    // by Target-Dialog and a handle for the reports.
    onReferral(findTarget(refer), progress, refer, answering(progress));
}

void ConversationManager::onReferral(RemoteParticipant* leg,
                                     resip::ServerSubscriptionHandle progress,
                                     const SipMessage& refer,
                                     const std::function<void(int)>& answer) {
    // The checks run from the message to the sender to the load, and each refusal returns at once,
    // so that exactly one answer goes out: 400 for an unusable Refer-To, 403 for a stranger while
    // those are not allowed, 480 for a leg with too many referrals open, and 202 otherwise.
    // Nothing is created before the 202, so a refused REFER leaves nothing to clean up.
    if (!refer.isWellFormed(resip::h_ReferTo)) {
        LOG_AT(Warning, kUserAgentLog, "Received refer w/out a Refer-To: " << refer);
        return answer(400);
    }
    if (!leg && !isOutOfDialogReferAllowed()) return answer(403);
    if (leg && leg->hasManyReferrals()) return answer(480);
    answer(202);
    // The account's server moves calls in this way. Anybody else could make the phone dial.
    if (leg && !progress.isValid() && leg->set().isServersOwn(refer)) {
        // All three conditions must hold. A REFER from the server that does want reports still
        // goes to the application, as does one that has no leg.
        return followReferral(*leg, refer);
    }
    RemoteParticipant& referral = takeReferral(refer, progress);
    if (!leg) return onOutOfDialogReferParticipant(referral.handle(), refer);
    // The leg must know of the referral before the application does, which may accept or reject it
    // from within the event. The count behind `hasManyReferrals` would otherwise lag behind.
    leg->addReferral(referral);
    onRequestOutgoingParticipant(referral.handle(), leg->handle(), refer);
}

RemoteParticipant& ConversationManager::takeReferral(const SipMessage& refer,
                                                     resip::ServerSubscriptionHandle progress) {
    Invitation invitation;
    // The message is copied, because the decision may come long after this event and its `refer`
    // are gone.
    invitation.refer = std::make_shared<SipMessage>(refer);
    invitation.progress = progress;
    // The list owns the new call while it waits. It gets a handle of its own, by which the
    // application answers or rejects it, and the default outgoing profile, since there may be no
    // leg to take one from.
    mUnsent.push_back(std::make_unique<RemoteParticipantDialogSet>(
        *this, getNewParticipantHandle(), getDefaultOutgoingConversationProfile(),
        std::move(invitation)));
    // The reference is to the leg and not to a slot of the vector, so it stays good when `mUnsent`
    // grows.
    RemoteParticipant& leg = *mUnsent.back()->firstLeg();
    leg.waitForDecision();
    return leg;
}

void ConversationManager::followReferral(RemoteParticipant& leg, const SipMessage& refer) {
    Invitation invitation;
    // The successor takes over privacy, profile and media settings from the leg. A caller who was
    // anonymous stays so towards the new target, without the application being asked.
    invitation.options.anonymous = leg.set().isAnonymous();
    invitation.refer = std::make_shared<SipMessage>(refer);
    // Handle 0, where `takeReferral` draws a new one: the application is not asked about this call
    // and gets no new handle from here.
    auto call = std::make_unique<RemoteParticipantDialogSet>(*this, 0, leg.set().profile(),
                                                             std::move(invitation));
    RemoteParticipant& successor = *call->firstLeg();
    successor.media().setSettings(leg.media().settings());
    successor.setPredecessor(leg);
    // The old leg falls silent before its place is handed over, so the two do not send media at
    // the same time.
    leg.media().silence();
    leg.moveTo(successor);
    // The list must own the call before `invite`, as `takeUnsent` finds only what is in it. `call`
    // is empty after the move, hence the way through `back()`. `successor` still points to the
    // same leg.
    mUnsent.push_back(std::move(call));
    mUnsent.back()->invite();
}

// ---- What becomes of our own REFERs

void ConversationManager::onReferRejected(resip::InviteSessionHandle call,
                                          const SipMessage& response) {
    if (auto* leg = hear("onReferRejected", call, response)) leg->transfer().onRejected(response);
}
void ConversationManager::onReferAccepted(resip::InviteSessionHandle call,
                                          resip::ClientSubscriptionHandle,
                                          const SipMessage& response) {
    // The subscription's handle is not needed yet: each later NOTIFY brings it along to
    // `onReferNotify`.
    if (auto* leg = hear("onReferAccepted", call, response)) leg->transfer().onAccepted(response);
}

void ConversationManager::onNewSubscription(resip::ClientSubscriptionHandle progress,
                                            const SipMessage& notify) {
    // Logged only, and not accepted here. The state that the NOTIFY carries is handled in the
    // update event that follows.
    hear("onNewSubscription(ClientSub)", progress, notify);
}
void ConversationManager::onUpdateActive(resip::ClientSubscriptionHandle progress,
                                         const SipMessage& notify, bool) {
    // Active, pending and extension states all take the same path. The name serves the log alone,
    // and the transfer reads what it needs from the NOTIFY.
    onReferNotify("onUpdateActive(ClientSub)", progress, notify);
}
void ConversationManager::onUpdatePending(resip::ClientSubscriptionHandle progress,
                                          const SipMessage& notify, bool) {
    onReferNotify("onUpdatePending(ClientSub)", progress, notify);
}
void ConversationManager::onUpdateExtension(resip::ClientSubscriptionHandle progress,
                                            const SipMessage& notify, bool) {
    onReferNotify("onUpdateExtension(ClientSub)", progress, notify);
}

void ConversationManager::onReferNotify(const char* name, resip::ClientSubscriptionHandle progress,
                                        const SipMessage& notify) {
    auto* const leg = hear(name, progress, notify);
    // Accepted before the leg sees it and even when there is no leg, because the peer waits for a
    // response to its NOTIFY in any case. It also means that the transfer may end things without
    // leaving the NOTIFY unanswered.
    progress->acceptUpdate();
    if (leg) leg->transfer().onNotify(progress, notify);
}

int ConversationManager::onRequestRetry(resip::ClientSubscriptionHandle progress, int,
                                        const SipMessage& response) {
    hear("onRequestRetry(ClientSub)", progress, response);
    // A negative value tells the dialog layer not to try again, so a failed subscription ends.
    return -1;
}
void ConversationManager::onTerminated(resip::ClientSubscriptionHandle progress,
                                       const SipMessage* message) {
    auto* const leg = hear("onTerminated(ClientSub)", progress, message);
    // `message` may be null here too. The handle goes along so that the transfer can tell which
    // subscription has ended.
    if (leg) leg->transfer().onSubscriptionEnded(progress, message);
}

// ---- Those who follow a REFER of theirs

void ConversationManager::onNewSubscription(resip::ServerSubscriptionHandle,
                                            const SipMessage& subscribe) {
    LOG_AT(Debug, kUserAgentLog,
           "ConversationManager::onNewSubscription(ServerSubscriptionHandle): " << subscribe);
}
void ConversationManager::onRefresh(resip::ServerSubscriptionHandle progress,
                                    const SipMessage& subscribe) {
    LOG_AT(Info, kUserAgentLog, "onRefresh(ServerSubscriptionHandle): " << subscribe);
    // The override takes the place of the base class's handling, so that has to be called from
    // here. Without it a refresh would be logged and nothing more.
    ServerSubscriptionHandler::onRefresh(progress, subscribe);
}
void ConversationManager::onNotifyRejected(resip::ServerSubscriptionHandle,
                                           const SipMessage& response) {
    // A peer that refuses our reports does not affect the call they are about: this is logged, and
    // the call goes on.
    LOG_AT(Warning, kUserAgentLog, "onNotifyRejected(ServerSubscriptionHandle): " << response);
}
void ConversationManager::onError(resip::ServerSubscriptionHandle, const SipMessage& message) {
    LOG_AT(Warning, kUserAgentLog, "onError(ServerSubscriptionHandle): " << message);
}
void ConversationManager::onExpired(resip::ServerSubscriptionHandle, SipMessage& notify) {
    // `notify` could still be changed before it goes out, but is left as the dialog layer made it.
    LOG_AT(Info, kUserAgentLog, "onExpired(ServerSubscriptionHandle): " << notify);
}
void ConversationManager::onExpiredByClient(resip::ServerSubscriptionHandle, const SipMessage&,
                                            SipMessage& notify) {
    LOG_AT(Info, kUserAgentLog, "onExpiredByClient(ServerSubscriptionHandle): " << notify);
}
void ConversationManager::onTerminated(resip::ServerSubscriptionHandle) {
    LOG_AT(Info, kUserAgentLog, "onTerminated(ServerSubscriptionHandle)");
}

}  // namespace recon
