/*
 * Runs an outgoing call from its INVITE until every place that rang is dealt with. A
 * ClientInvitation holds the INVITE and its state, from Preparing through Calling and Proceeding
 * to Answered, and opens a ClientInviteUsage, a fork, for each new To tag. Responses reach the
 * invitation first, which sorts them by status code and hands them to the fork. Ending an early
 * fork goes the other way, since a CANCEL stops the INVITE for all places at once. Handlers may
 * end the call while they are being told something, so state is checked again after many of these
 * calls.
 */
#include "ClientInviteUsage.h"

#include <algorithm>

#include "DumCore.h"
#include "Requests.h"
#include "UnwantedAnswer.h"
#include "base/Log.h"
#include "base/Timer.h"
#include "sip/message/Responses.h"
#include "sip/message/SipFragContents.h"

namespace resip {
namespace {

/// Whoever is called says how many places there are. Thousands would stop the whole phone.
constexpr std::size_t kMostPlaces = 100;

// Both headers have to be there, as onProvisional reads the RSeq number without asking again.
bool requires100rel(const SipMessage& response) {
    if (!response.isWellFormed(h_Requires) || !response.isWellFormed(h_RSeq)) return false;
    const auto& tags = response.header(h_Requires);
    return std::any_of(tags.begin(), tags.end(),
                       [](const TokenValue& tag) { return tag == "100rel"; });
}

int codeOf(const SipMessage& response) {
    return response.header(h_StatusLine).statusCode();
}

}  // namespace

// ---- One place

ClientInviteUsage::ClientInviteUsage(DialogSet& set, Dialog& dialog, ClientInvitation& invitation)
    : SessionFace(set, dialog, Role::Caller), mInvitation(invitation) {
    const SipMessage& invite = *invitation.request();
    mSessionTimer = invitation.sessionTimer();
    // Each fork keeps its own copy of the offer, because each place answers it separately. An
    // INVITE without one leaves the offer to the peer.
    if (const SdpContents* offer = SdpContents::find(invite.getContents())) {
        mOffers.propose(OfferAnswer::keep(*offer));
    }
}

// Tells of the session once, at whichever response comes first. It has to run before the SDP is
// taken: while our offer is still open, a description in the response is an answer, otherwise an
// offer.
void ClientInviteUsage::announce(const SipMessage& response) {
    if (std::exchange(mAnnounced, true)) return;
    const bool hasSdp = SdpContents::find(response.getContents());
    const auto type = !hasSdp                    ? OfferAnswerType::None
                      : mOffers.peerOwesAnswer() ? OfferAnswerType::Answer
                                                 : OfferAnswerType::Offer;
    tell([&](auto& handler) { handler.onNewSession(handle(), type, response); });
}

void ClientInviteUsage::onProvisional(const SipMessage& response) {
    const bool isReliable = requires100rel(response);
    if (isReliable) {
        // RFC 3262 4: repetitions are acknowledged by the PRACK under way, gaps not at all.
        const std::uint32_t number = response.header(h_RSeq).number();
        // Any number may come first. After 7, another 7 and a 9 are dropped, and only 8 goes on.
        if (mLastRSeq != 0 && number != mLastRSeq + 1) return;
        mLastRSeq = number;
    }
    learnFrom(response);
    announce(response);
    // Worked out before the handlers run. A reliable offer gets no PRACK here, since its PRACK has
    // to bring our answer; takeSdp sees to that.
    const bool offersSdp =
        mOffers.isSettled() && !mAgreedEarly && SdpContents::find(response.getContents());
    if (isReliable && !offersSdp) acknowledge(response, nullptr);
    // Comes after the PRACK: a cancelled call still has to acknowledge, or the peer goes on
    // repeating its response.
    if (mInvitation.isCancelled()) return;
    tell([&](auto& handler) { handler.onProvisional(handle(), response); });
    if (!mInvitation.isCancelled()) takeSdp(response, isReliable);
}

// A reliable answer settles the session. An unreliable one is only expected, which allows early
// media and leaves onAccepted something to fall back on. An offer counts only when reliable, and
// after an early agreement further descriptions are passed over.
void ClientInviteUsage::takeSdp(const SipMessage& response, bool isReliable) {
    const SdpContents* sdp = SdpContents::find(response.getContents());
    if (!sdp) return;
    if (mOffers.peerOwesAnswer() && isReliable) {
        mAgreedEarly = true;
        return takeAnswer(response, *sdp);
    }
    if (mOffers.peerOwesAnswer()) {
        mOffers.expect(*sdp);
        return tell([&](auto& handler) { handler.onEarlyMedia(handle(), response, *sdp); });
    }
    if (isReliable && !mAgreedEarly) {
        mAgreedEarly = true;
        takeOffer(response, *sdp);
    }
}

void ClientInviteUsage::onAccepted(const SipMessage& response) {
    if (mState != State::Early) return onResponse(response);  // our ACK was lost
    // A CANCEL cannot undo a 2xx, so such a call is acknowledged and then ended with BYE.
    const bool isUnwanted = mInvitation.isCancelled();
    mDialog.takeRoute(response);
    learnFrom(response);
    mState = State::Connected;
    if (isUnwanted) {
        // The CANCEL crossed the answer.
        acknowledge(response, nullptr);
        sendBye(Data());
        return mInvitation.endCancelled(*this, response);
    }
    const SdpContents* sdp = SdpContents::find(response.getContents());
    // When the 2xx brings the offer, the ACK has to carry our answer. It then waits for takeOffer;
    // in the other cases it goes out at once.
    const bool isOffer = sdp && mOffers.isSettled() && !mAgreedEarly;
    if (!isOffer) acknowledge(response, nullptr);
    startSessionTimer(response, true);
    announce(response);
    if (mState == State::Connected && isOffer) {
        takeOffer(response, *sdp);
    } else if (mState == State::Connected && mOffers.peerOwesAnswer()) {
        // Some answer in an unreliable 183 alone.
        const OfferAnswer::Sdp early = mOffers.remote();
        // After a 183 with an answer and a 200 without one, the answer of the 183 holds. With
        // neither, the call is hung up as an error.
        if (sdp) {
            takeAnswer(response, *sdp);
        } else if (early && !early->session().media().empty()) {
            takeAnswer(response, *early);
        } else {
            LOG_AT(Info, Subsystem::RESIP, "a call without a session description: " << response);
            sendBye(Data());
            return terminate(TerminatedReason::Error, &response);
        }
    }
    // Taking the SDP may have ended the call, and then nobody may hear that it is connected.
    if (mState != State::Connected) return;
    tell([&](auto& handler) { handler.onConnected(handle(), response); });
}

void ClientInviteUsage::onFailed(TerminatedReason reason, const SipMessage& response) {
    core().attempt([&] { tell([&](auto& handler) { handler.onFailure(handle(), response); }); });
    terminate(reason, &response);
}

void ClientInviteUsage::loseFork() {
    endWith([&](InviteSessionHandler& handler) { handler.onForkDestroyed(handle()); });
}

void ClientInviteUsage::onRequest(const SipMessage& request) {
    // A BYE before the answer ends this place alone; the INVITE goes on for the others.
    if (request.method() != BYE || mState != State::Early)
        return InviteSessionUsage::onRequest(request);
    transmit(mDialog.makeResponse(request, 200));
    loseFork();  // others may still answer
}

// A CANCEL cannot name a single place, so ending one early fork ends them all.
void ClientInviteUsage::endEarly(const Data& reason) {
    mInvitation.cancel(reason);
}

void ClientInviteUsage::endPickedUp() {
    mInvitation.cancelPickedUp();
}

void ClientInviteUsage::refuseCall(const std::function<void(SipMessage&)>&, int) {
    throw Exception("this is our own call: end it");
}

// ---- The INVITE

ClientInvitation::ClientInvitation(DialogSet& set, const NameAddr& target, const SdpContents* offer)
    : UsageOf(set) {
    const UserProfile& profile = *set.profile();
    NameAddr to = target;
    Uri uri = target.uri();  // as it may stand in a request line: RFC 3261 19.1.1
    // Headers embedded in the URI may not stand in a request line. They are cut off here and put
    // into the INVITE itself from the untouched target below.
    uri.clearEmbeddedHeaders();
    uri.removeParam("method");
    to.setUri(uri);
    mInvite = makeRequest(set, INVITE, to, uri);
    mInvite->addEmbeddedHeaders(target.uri());
    const TokenValue reliable("100rel");
    // 0 leaves reliable responses out, 3 requires and supports them, and other values only say
    // that they are supported.
    const int mode = profile.getUacReliableProvisionalMode();
    if (mode == 3) mInvite->header(h_Requires).push_back(reliable);
    // Some refuse whoever requires what he does not say that he supports.
    if (mode != 0) mInvite->header(h_Supporteds).push_back(reliable);
    mSessionTimer.addTo(*mInvite, *core().masterProfile, profile);
    mInvite->setContents(offer);
}

void ClientInvitation::send(std::shared_ptr<SipMessage> message) {
    mState = State::Calling;
    sendRequest(message);
}

// A list of its own, because callers end forks or open new ones while they go through it.
std::vector<ClientInviteUsage*> ClientInvitation::forks() const {
    std::vector<ClientInviteUsage*> found;
    for (const auto& usage : dialogSet().usages()) {
        auto* fork = dynamic_cast<ClientInviteUsage*>(usage.get());
        if (fork && !fork->isFinished()) found.push_back(fork);
    }
    return found;
}

ClientInviteUsage* ClientInvitation::forkFor(const SipMessage& response) {
    const Data tag = DialogId(response).remoteTag;
    for (ClientInviteUsage* fork : forks()) {
        if (fork->dialog().id().remoteTag == tag) return fork;
    }
    // Tags outlive their forks: a place that is already gone gets no second fork from a late
    // response. Nor does anyone once the end has been told.
    if (mEndTold || !mTags.insert(tag).second) return nullptr;
    Dialog& dialog = dialogSet().dialogFor(response);
    return &dialogSet().addUsage<ClientInviteUsage>(dialog, *this);
}

// With 100 tags known, the 101st place is turned away while the hundred go on.
bool ClientInvitation::isOneTooMany(const SipMessage& response) const {
    return mTags.size() >= kMostPlaces && !mTags.contains(DialogId(response).remoteTag);
}

void ClientInvitation::onResponse(const SipMessage& response) {
    if (response.method() != INVITE) return;  // what became of a CANCEL, the INVITE tells
    const int code = codeOf(response);
    if (code >= 300) return onFailure(response);
    if (code < 200) return onProvisional(response);
    // The first 2xx is let in even from one place too many. Other places may still answer, so the
    // invitation stays for 64 times T1, 32 seconds at the usual 500 ms.
    if (mState != State::Answered) {
        mState = State::Answered;
        stopTimer(kStale);
        stopTimer(kCancelUnanswered);
        startTimer(kForksEnd, 64 * resip::Timer::T1);
        reportProgress(response);
    } else if (isOneTooMany(response)) {
        return;
    }
    // A place without a fork still believes that it is in a call, so its answer has to be hung up.
    if (ClientInviteUsage* const fork = forkFor(response)) {
        fork->onAccepted(response);
    } else {
        UnwantedAnswer::hangUp(dialogSet(), response);
    }
}

void ClientInvitation::onProvisional(const SipMessage& response) {
    if (mState == State::Calling) {
        mState = State::Proceeding;
        // A CANCEL may not go out before the first provisional response (RFC 3261 9.1), so cancel
        // only left a mark while Calling.
        if (mCancelled) sendCancel();
    }
    if (mState != State::Proceeding) return;
    const Via& via = response.header(h_Vias).front();
    const auto seenAt = GenericIPAddress::parse(via.received());
    // The server saw us under another address than we gave, so it cannot open a connection to us
    // by the one in Via. The flow is kept for onConnectionTerminated.
    const bool isBehindOther = seenAt && seenAt != GenericIPAddress::parse(via.sentByHost());
    mOnlyWay = isBehindOther ? response.getSource() : Tuple();
    const std::uint64_t seconds = dialogSet().profile()->getDefaultStaleCallTime();
    // Zero turns this timer off. The profile counts in seconds and the timer in milliseconds: 180
    // becomes 180000.
    if (seconds && !mCancelled) startTimer(kStale, seconds * 1000);
    reportProgress(response);

    const int code = codeOf(response);
    const bool hasTag = response.header(h_To).hasParam("tag");
    if (code == 100 || !hasTag) {
        auto* handler = core().handlers.dialogSets;
        if (!handler) return;
        const auto app = dialogSet().app().getHandle();
        code == 100 ? handler->onTrying(app, response)
                    : handler->onNonDialogCreatingProvisional(app, response);
        return;
    }
    // After a CANCEL new places get no fork, but those already known are still heard.
    if (mCancelled && !mTags.contains(DialogId(response).remoteTag)) return;
    if (isOneTooMany(response)) return;
    ClientInviteUsage* const fork = forkFor(response);
    if (!fork) return;
    if (code == 199) {  // RFC 6228: this place has refused, others go on
        fork->loseFork();
    } else {
        fork->onProvisional(response);
    }
}

void ClientInvitation::onFailure(const SipMessage& response) {
    using Reason = InviteSessionHandler::TerminatedReason;
    const int code = codeOf(response);
    // The server wants a longer session interval. The INVITE goes out again as a new request,
    // hence the CSeq one higher, and the forks hear nothing of it.
    if (!mCancelled && mSessionTimer.raise(response)) {
        auto again = std::make_shared<SipMessage>(*mInvite);
        again->header(h_CSeq) = CSeq(again->header(h_CSeq).sequence() + 1, INVITE);
        mSessionTimer.addTo(*again, *core().masterProfile, *dialogSet().profile());
        onRequestRepeated(again);
        return sendRequest(again);
    }
    reportProgress(response);
    if (mCancelled) return endCancelled(response);
    const Reason reason = response.isFromWire() ? Reason::Rejected
                          : code == 408         ? Reason::Timeout
                                                : Reason::Error;
    for (ClientInviteUsage* fork : forksToEnd(response)) {
        // Asked again, since the handler of one fork may have ended another.
        if (!fork->isFinished()) fork->onFailed(reason, response);
    }
    finish();
}

void ClientInvitation::endCancelled(const SipMessage& response) {
    for (ClientInviteUsage* fork : forksToEnd(response)) endCancelled(*fork, response);
    finish();
}

void ClientInvitation::endCancelled(ClientInviteUsage& fork, const SipMessage& response) {
    // The first fork hears that the call was cancelled, the rest only that they are gone: of three
    // that ring, one gets onCancelled and two get onForkDestroyed. This also stops forkFor from
    // opening more.
    std::exchange(mEndTold, true) ? fork.loseFork() : fork.onCancelled(response);
}

std::vector<ClientInviteUsage*> ClientInvitation::forksToEnd(const SipMessage& response) {
    const auto left = forks();
    if (!left.empty()) return left;
    // The end has to be told even if no place is left. The failure then opens a fork of its own,
    // which a tag still remembered would prevent.
    mTags.clear();  // every place has refused on its own
    return {forkFor(response)};
}

void ClientInvitation::onRequestRepeated(const std::shared_ptr<SipMessage>& request) {
    // Has to be the INVITE sent last, since a CANCEL is built from it. The new one has had no
    // provisional response yet, so a CANCEL must wait again.
    mInvite = request;
    mState = State::Calling;
}

void ClientInvitation::onRedirected(const SipMessage& response) {
    for (ClientInviteUsage* fork : forks()) {
        core().attempt([&] {
            fork->tell([&](auto& handler) { handler.onRedirected(fork->handle(), response); });
        });
        fork->loseFork();
    }
    mTags.clear();  // the call begins anew
}

// Before sending there is nothing to take back. While Calling or Proceeding only the first call
// counts, and once Answered the mark makes onAccepted hang up on later answers.
void ClientInvitation::cancel(const Data& reason) {
    switch (mState) {
        case State::Preparing:
            return finish();
        case State::Calling:
        case State::Proceeding:
            if (std::exchange(mCancelled, true)) return;
            mReason = reason;
            if (mState == State::Proceeding) sendCancel();
            return;
        case State::Answered:
            mCancelled = true;  // whoever else answers now is told off
            return;
    }
}

void ClientInvitation::cancelPickedUp() {
    // A call that is already cancelled keeps its first reason.
    mIsPickedUp = !mCancelled;
    cancel("Call completed elsewhere");
}

void ClientInvitation::sendCancel() {
    stopTimer(kStale);
    const auto cancel = makeCancel(*mInvite);
    const Data& text = mReason.empty() ? dialogSet().endReason : mReason;
    if (!text.empty()) {
        TokenValue value("SIP");
        // Tells the phones that stop ringing that the call was answered elsewhere, so they need
        // not show it as missed.
        if (mIsPickedUp) value.setParam("cause", "200");  // RFC 3326 2
        value.setParam("text", text);
        cancel->header(h_Reasons).push_back(value);
    }
    const auto places = forks();
    if (!places.empty()) {
        places.front()->tell(
            [&](auto& handler) { handler.onReadyToSend(places.front()->session(), *cancel); });
    }
    sendRequest(cancel);
    // If no final response to the INVITE follows, onTimer ends the call with a 408 of our own.
    startTimer(kCancelUnanswered, 64 * resip::Timer::T1);
}

void ClientInvitation::onTimer(int timer) {
    switch (timer) {
        case kStale: {
            const auto places = forks();
            // With nobody ringing there is no handler to ask, so the call is cancelled here.
            // Otherwise the handlers decide.
            if (places.empty()) cancel(Data());
            for (ClientInviteUsage* fork : places) {
                core().attempt([&] {
                    fork->tell([&](auto& handler) { handler.onStaleCallTimeout(fork->handle()); });
                });
            }
            break;
        }
        case kForksEnd:
            for (ClientInviteUsage* fork : forks()) {
                // Places that have not answered by now are given up; connected ones live on
                // without the invitation.
                if (fork->isEarly()) fork->loseFork();
            }
            finish();
            break;
        case kCancelUnanswered:
            endCancelled(*makeResponse(*mInvite, 408));
            break;
        default:
            break;
    }
}

/// RFC 3261 18.2.2: the server would open another one, but a router or a balancer is in between.
void ClientInvitation::onConnectionTerminated(const Tuple& flow) {
    // mOnlyWay has no flow key unless the server saw us under another address, so other lost
    // connections change nothing.
    const bool isLost = mOnlyWay.flowKey() && mOnlyWay.flowKey() == flow.flowKey();
    if (!isLost || mState != State::Proceeding || mCancelled) return;
    // The phones should stop ringing although the response can no longer reach us; the 503 then
    // ends the forks on our side.
    sendCancel();
    const auto failure = makeResponse(*mInvite, 503, "The connection was lost while it rang");
    failure->setFailure(TransportFailure::FlowGone);
    onFailure(*failure);
}

void ClientInvitation::shutDown() {
    if (!core().hasStack()) return finish();
    cancel(Data());
    // Ends the wait for other answers through onTimer, without the 64 times T1.
    if (mState == State::Answered) startTimer(kForksEnd, 0);
}

bool ClientInvitation::isOver() const {
    // An answered call whose forks are gone counts as over even while the timer for late answers
    // runs.
    return isFinished() || (mState == State::Answered && forks().empty());
}

void ClientInvitation::reportProgress(const SipMessage& response) {
    if (!mProgress.isValid()) return;
    const StatusLine& line = response.header(h_StatusLine);
    SipFragContents progress;
    progress.message().header(h_StatusLine).setStatusCode(line.statusCode());
    progress.message().header(h_StatusLine).setReason(line.reason());
    // Whoever asked may have lost interest.
    core().attempt([&] {
        if (line.statusCode() < 200) {
            mProgress->send(mProgress->update(&progress));
        } else {
            // Emptied before the final report goes out, so a 2xx from another place is not
            // reported again.
            std::exchange(mProgress, {})->end(SubscriptionEnd::NoResource, &progress);
        }
    });
}

}  // namespace resip
