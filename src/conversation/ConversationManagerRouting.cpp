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
    if (!usage.isValid()) return nullptr;
    const auto dialog = usage->getAppDialog();
    return dialog.isValid() ? dynamic_cast<RemoteParticipant*>(dialog.get()) : nullptr;
}

template <typename Usage, typename Event>
void tell(const resip::Handle<Usage>& usage, Event event) {
    if (RemoteParticipant* const leg = legOf(usage)) event(*leg);
}

RemoteParticipantDialogSet* callOf(const resip::AppDialogSetHandle& set) {
    return set.isValid() ? dynamic_cast<RemoteParticipantDialogSet*>(set.get()) : nullptr;
}

}  // namespace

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
    tell(call, [&](auto& leg) { leg.onNewSession(response); });
}
void ConversationManager::onNewSession(resip::ServerInviteSessionHandle, OfferAnswerType,
                                       const SipMessage&) {}
void ConversationManager::onFailure(resip::ClientInviteSessionHandle, const SipMessage&) {}
void ConversationManager::onEarlyMedia(resip::ClientInviteSessionHandle call,
                                       const SipMessage& response, const resip::SdpContents& sdp) {
    tell(call, [&](auto& leg) { leg.onEarlyMedia(response, sdp); });
}
void ConversationManager::onProvisional(resip::ClientInviteSessionHandle call,
                                        const SipMessage& response) {
    tell(call, [&](auto& leg) { leg.onProvisional(response); });
}
void ConversationManager::onConnected(resip::ClientInviteSessionHandle call,
                                      const SipMessage& response) {
    tell(call, [&](auto& leg) { leg.onAccepted(response); });
}
void ConversationManager::onConnected(resip::InviteSessionHandle call, const SipMessage& ack) {
    tell(call, [&](auto& leg) { leg.onAcknowledged(ack); });
}
void ConversationManager::onStaleCallTimeout(resip::ClientInviteSessionHandle call) {
    // It may ring for as long as the user has patience.
    tell(call, [&](auto& leg) {
        LOG_AT(Warning, kUserAgentLog, "participant " << leg.handle() << " rings and rings");
    });
}
void ConversationManager::onTerminated(resip::InviteSessionHandle call, TerminatedReason reason,
                                       const SipMessage* message) {
    tell(call, [&](auto& leg) { leg.onTerminated(reason, message); });
}
void ConversationManager::onForkDestroyed(resip::ClientInviteSessionHandle call) {
    tell(call, [&](auto& leg) { leg.onForkDestroyed(); });
}
void ConversationManager::onRedirected(resip::ClientInviteSessionHandle, const SipMessage&) {}

void ConversationManager::onAnswer(resip::InviteSessionHandle call, const SipMessage& message,
                                   const resip::SdpContents& answer) {
    tell(call, [&](auto& leg) { leg.onAnswer(message, answer); });
}
void ConversationManager::onOffer(resip::InviteSessionHandle call, const SipMessage& message,
                                  const resip::SdpContents& offer) {
    tell(call, [&](auto& leg) { leg.onOffer(message, offer); });
}
void ConversationManager::onRemoteSdpChanged(resip::InviteSessionHandle call,
                                             const SipMessage& message,
                                             const resip::SdpContents& sdp) {
    tell(call, [&](auto& leg) { leg.media().onMoved(sdp, message); });
}
void ConversationManager::onOfferRequired(resip::InviteSessionHandle call,
                                          const SipMessage& message) {
    tell(call, [&](auto& leg) { leg.onOfferRequired(message); });
}
void ConversationManager::onOfferRejected(resip::InviteSessionHandle call,
                                          const SipMessage* response) {
    tell(call, [&](auto& leg) { leg.media().onRefused(response); });
}

void ConversationManager::onInfo(resip::InviteSessionHandle call, const SipMessage& info) {
    tell(call, [&](auto& leg) { onParticipantInfo(leg.handle(), info); });
}
void ConversationManager::onInfoFailure(resip::InviteSessionHandle call,
                                        const SipMessage& response) {
    tell(call, [&](auto& leg) { onParticipantInfoFailure(leg.handle(), response); });
}
void ConversationManager::onMessage(resip::InviteSessionHandle call, const SipMessage&) {
    call->rejectNIT(405);  // nobody would read it
}

// ---- Dialog sets

void ConversationManager::onNonDialogCreatingProvisional(resip::AppDialogSetHandle set,
                                                         const SipMessage& response) {
    RemoteParticipantDialogSet* const call = callOf(set);
    RemoteParticipant* const leg = call ? call->firstLeg() : nullptr;
    if (!leg) return;
    if (const auto* sdp = resip::SdpContents::find(response.getContents())) {
        leg->onEarlyMedia(response, *sdp);
    } else {
        leg->onProvisional(response);
    }
}

void ConversationManager::onRedirectReceived(resip::AppDialogSetHandle set,
                                             const SipMessage& response) {
    if (RemoteParticipantDialogSet* const call = callOf(set)) call->onRedirectReceived(response);
}

// ---- Requests outside of calls

bool ConversationManager::onReceivedRequest(resip::ServerOutOfDialogReqHandle request,
                                            const SipMessage& message) {
    if (message.method() == resip::OPTIONS) {
        answerOptions(*request, message);
        return true;
    }
    if (message.method() != resip::REFER) return false;
    if (!message.isWellFormed(resip::h_ReferTo)) {
        request->send(request->reject(400));
    } else if (RemoteParticipant* const leg = findTarget(message)) {
        request->send(request->accept(202));
        onReferral(*leg, {}, message);
    } else if (isOutOfDialogReferAllowed()) {
        request->send(request->accept(202));
        onOutOfDialogReferParticipant(takeReferral(message, {}).handle(), message);
    } else {
        request->send(request->reject(403));
    }
    return true;
}

void ConversationManager::answerOptions(resip::ServerOutOfDialogReq& request,
                                        const SipMessage& message) {
    const auto response = request.answerOptions();
    const auto profile = getIncomingConversationProfile(message);
    const bool wantsSdp =
        message.isWellFormed(resip::h_Accepts) &&
        std::any_of(
            message.header(resip::h_Accepts).begin(), message.header(resip::h_Accepts).end(),
            [](const resip::Mime& type) { return type == resip::Mime("application", "sdp"); });
    if (profile && wantsSdp) {
        const auto capabilities = makeCapabilities(*profile, *mUserAgent.getCodecFactory());
        response->setContents(&capabilities);
    }
    request.send(response);
}

// ---- REFER from others

RemoteParticipant* ConversationManager::findTarget(const SipMessage& refer) const {
    if (!refer.isWellFormed(resip::h_TargetDialog)) return nullptr;
    return legOf(mDum.findSession(refer.header(resip::h_TargetDialog)).first);
}

void ConversationManager::onRefer(resip::InviteSessionHandle call,
                                  resip::ServerSubscriptionHandle progress,
                                  const SipMessage& refer) {
    tell(call, [&](auto& leg) {
        if (!refer.isWellFormed(resip::h_ReferTo)) return progress->send(progress->reject(400));
        progress->send(progress->accept(202));
        onReferral(leg, progress, refer);
    });
}

void ConversationManager::onReferNoSub(resip::InviteSessionHandle call, const SipMessage& refer) {
    tell(call, [&](auto& leg) {
        const bool hasTarget = refer.isWellFormed(resip::h_ReferTo);
        call->acceptReferNoSub(hasTarget ? 202 : 400);
        if (hasTarget) onReferral(leg, {}, refer);
    });
}

void ConversationManager::onNewSubscriptionFromRefer(resip::ServerSubscriptionHandle progress,
                                                     const SipMessage& refer) {
    if (!refer.isWellFormed(resip::h_ReferTo)) {
        progress->send(progress->reject(400));
    } else if (RemoteParticipant* const leg = findTarget(refer)) {
        progress->send(progress->accept(202));
        onReferral(*leg, progress, refer);
    } else if (isOutOfDialogReferAllowed()) {
        progress->send(progress->accept(202));
        onOutOfDialogReferParticipant(takeReferral(refer, progress).handle(), refer);
    } else {
        progress->send(progress->reject(403));
    }
}

void ConversationManager::onReferral(RemoteParticipant& leg,
                                     resip::ServerSubscriptionHandle progress,
                                     const SipMessage& refer) {
    // The account's server moves calls in this way. Anybody else could make the phone dial.
    if (!progress.isValid() && mUserAgent.isFromServer(refer)) return followReferral(leg, refer);
    const ParticipantHandle asking = leg.handle();
    onRequestOutgoingParticipant(takeReferral(refer, progress).handle(), asking, refer);
}

RemoteParticipant& ConversationManager::takeReferral(const SipMessage& refer,
                                                     resip::ServerSubscriptionHandle progress) {
    Invitation invitation;
    invitation.refer = std::make_shared<SipMessage>(refer);
    invitation.progress = progress;
    mUnsent.push_back(std::make_unique<RemoteParticipantDialogSet>(
        *this, getNewParticipantHandle(), getDefaultOutgoingConversationProfile(),
        std::move(invitation)));
    RemoteParticipant& leg = *mUnsent.back()->firstLeg();
    leg.waitForDecision();
    return leg;
}

void ConversationManager::followReferral(RemoteParticipant& leg, const SipMessage& refer) {
    Invitation invitation;
    invitation.refer = std::make_shared<SipMessage>(refer);
    auto call = std::make_unique<RemoteParticipantDialogSet>(*this, 0, leg.set().profile(),
                                                             std::move(invitation));
    RemoteParticipant& successor = *call->firstLeg();
    successor.media().setSettings(leg.media().settings());
    successor.setPredecessor(leg);
    leg.media().silence();
    leg.moveTo(successor);
    mUnsent.push_back(std::move(call));
    invite(*mUnsent.back());
}

// ---- What becomes of our own REFERs

void ConversationManager::onReferRejected(resip::InviteSessionHandle call,
                                          const SipMessage& response) {
    tell(call, [&](auto& leg) { leg.transfer().onRejected(response); });
}
void ConversationManager::onReferAccepted(resip::InviteSessionHandle call,
                                          resip::ClientSubscriptionHandle,
                                          const SipMessage& response) {
    tell(call, [&](auto& leg) { leg.transfer().onAccepted(response); });
}

void ConversationManager::onReferNotify(resip::ClientSubscriptionHandle progress,
                                        const SipMessage& notify) {
    progress->acceptUpdate();
    tell(progress, [&](auto& leg) { leg.transfer().onNotify(notify); });
}
void ConversationManager::onTerminated(resip::ClientSubscriptionHandle progress,
                                       const SipMessage* message) {
    tell(progress, [&](auto& leg) { leg.transfer().onSubscriptionEnded(message); });
}

}  // namespace recon
