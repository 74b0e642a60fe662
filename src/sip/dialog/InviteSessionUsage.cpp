/*
 * Carries a dialog's call through SDP negotiation, session refresh and teardown. Peer messages
 * enter by method through onRequest and onResponse, application calls through the provide, reject,
 * refer and end methods, and delayed work through onTimer. They meet in shared state: mState,
 * mOffers for the message that waits for SDP, and mOwnOffer for our own INVITE or UPDATE inside
 * the dialog. That state is updated before a message is sent or a handler is called, because the
 * handler may call straight back in. Ending a connected call sends BYE first and reports the end
 * afterwards; the usage stays until that BYE is answered.
 */
#include "InviteSessionUsage.h"

#include <algorithm>

#include "DumCore.h"
#include "Requests.h"
#include "base/Log.h"
#include "base/Random.h"
#include "base/Timer.h"
#include "sip/message/Responses.h"

namespace resip {
namespace {

// Null means that the body holds no SDP, which callers read as a request for our offer or as a
// missing answer.
const SdpContents* sdpOf(const SipMessage& message) {
    return SdpContents::find(message.getContents());
}

// False covers a missing or malformed Allow header as well, so a caller that must tell "not
// listed" from "not said" has to check the header itself, as learnFrom does.
bool allows(const SipMessage& message, MethodTypes method) {
    if (!message.isWellFormed(h_Allows)) return false;
    const auto& methods = message.header(h_Allows);
    return std::any_of(methods.begin(), methods.end(),
                       [&](const TokenValue& one) { return methodType(one.value()) == method; });
}

// The static object gives callers a reference that stays valid even when nothing has been
// negotiated yet.
const SdpContents& orEmpty(const OfferAnswer::Sdp& sdp) {
    static const SdpContents kNone;
    return sdp ? *sdp : kNone;
}

[[noreturn]] void refuseNow(const char* what) {
    throw DialogUsage::Exception(what);
}

}  // namespace

// mRequests and mTransfer receive a half-built object: session() is still pure virtual here, so
// their constructors must not call back into it.
InviteSessionUsage::InviteSessionUsage(DialogSet& set, Dialog& dialog, Role role)
    : Usage(set), mDialog(dialog), mRole(role), mRequests(*this), mTransfer(*this) {}

const SdpContents& InviteSessionUsage::localSdp() const {
    return orEmpty(mOffers.local());
}

const SdpContents& InviteSessionUsage::remoteSdp() const {
    return orEmpty(mOffers.remote());
}

InviteSessionHandler* InviteSessionUsage::selectHandler() {
    auto* selector = core().handlers.calls;
    return selector ? selector->selectHandler(session()) : nullptr;
}

// The handler is looked up anew for each event; without a selector or a handler the event is
// dropped silently.
void InviteSessionUsage::tell(const Event& event) {
    if (InviteSessionHandler* handler = selectHandler()) event(*handler);
}

void InviteSessionUsage::transmit(const std::shared_ptr<SipMessage>& message) {
    // The handler sees the message before it leaves. Once the last word has been told it is not
    // called any more, yet sending still works, which a repeated BYE or a late ACK relies on.
    if (mState != State::Ended) {
        tell([&](InviteSessionHandler& handler) { handler.onReadyToSend(session(), *message); });
    }
    if (message->isRequest()) {
        sendRequest(message);
    } else {
        sendResponse(message);
    }
}

// ---- Offers and answers of the application

void InviteSessionUsage::provideOffer(const SdpContents& offer) {
    if (isTerminated()) refuseNow("the call is over");
    // The peer's INVITE came without SDP, so our offer travels in the 200 and the answer is due in
    // the ACK. While the call is Early the offer is only recorded.
    if (mOffers.weOweOffer()) {
        // An incoming call waits for `provisional` or `accept`.
        const auto request = mOffers.propose(OfferAnswer::keep(offer));
        return mState == State::Early ? void() : answerWithSdp(*request, 200, &offer);
    }
    // An offer in state Waiting after a 491 blocks a new one too, until forgetWaitingOffer drops
    // it or it has gone out and been answered.
    if (!mOffers.isSettled() || mOwnOffer.state() != OwnOffer::State::None) {
        refuseNow("another offer is under way");
    }
    if (mState == State::Accepted) refuseNow("the peer has not acknowledged the call yet");
    // Before the 2xx only an UPDATE can carry another offer, so the peer must have listed UPDATE
    // and a first reliable exchange must be complete.
    if (mState == State::Early && !(mPeerTakesUpdate && mAgreedEarly)) {
        refuseNow("the peer takes no new offer so early");
    }
    sendOffer(OwnOffer::State::Offering, OfferAnswer::keep(offer));
}

// The offer is registered in mOffers and mOwnOffer before transmit, so a handler that reacts to
// onReadyToSend already meets it as under way.
void InviteSessionUsage::sendOffer(OwnOffer::State state, OfferAnswer::Sdp offer) {
    mOffers.propose(std::move(offer));
    const auto request = mDialog.makeRequest(mState == State::Early ? UPDATE : INVITE);
    request->setContents(mOffers.proposed().get());
    mSessionTimer.addTo(*request, *core().masterProfile, *dialogSet().profile());
    mOwnOffer.begin(state, request);
    transmit(request);
    // Zero seconds switches the limit off; 40 become a timer of 40000 ms. An UPDATE gets none,
    // since the timer leads to a CANCEL, which is meant for INVITE.
    const std::uint64_t seconds = dialogSet().profile()->getDefaultStaleReInviteTime();
    if (request->method() == INVITE && seconds) startTimer(kStaleOffer, seconds * 1000);
}

// The kGlare timer may still fire afterwards; offerAgain then finds nothing Waiting and returns.
void InviteSessionUsage::forgetWaitingOffer() {
    if (mOwnOffer.state() == OwnOffer::State::Waiting) mOwnOffer.takeUp();
}

void InviteSessionUsage::provideAnswer(const SdpContents& answer) {
    if (isTerminated()) refuseNow("the call is over");
    if (!mOffers.weOweAnswer()) refuseNow("nothing was offered");
    const auto message = mOffers.answer(answer);
    // The carrier of the offer decides how the answer travels. An offer in a response is answered
    // in the ACK or PRACK, one in a request with a 200. For the INVITE of an Early call the answer
    // is only recorded here, because sending it would accept the call.
    if (message->isResponse()) {
        acknowledge(*message, &answer);
    } else if (mState != State::Early || message->method() != INVITE) {
        answerWithSdp(*message, 200, &answer);
    }
}

void InviteSessionUsage::reject(int code, const Warning* warning) {
    refuseOffer(
        [&](SipMessage& response) {
            if (warning) response.header(h_Warnings).push_back(*warning);
        },
        code);
}

void InviteSessionUsage::reject415(const std::vector<Mime>& accepted) {
    refuseOffer(
        [&](SipMessage& response) {
            for (const Mime& type : accepted) response.header(h_Accepts).push_back(type);
        },
        415);
}

// Both reject variants end here; `edit` adds their headers to whichever response is finally built.
void InviteSessionUsage::refuseOffer(const std::function<void(SipMessage&)>& edit, int code) {
    if (code < 300 || code > 699) refuseNow("no refusal");
    if (isTerminated()) refuseNow("the call is over");
    // With nothing waiting, or with the INVITE exchange itself waiting, the refusal concerns the
    // whole call. An UPDATE waiting in an Early call passes on, and only its offer is refused.
    if (mState == State::Early && (!mOffers.waiting() || mOffers.waiting()->method() == INVITE)) {
        return refuseCall(edit, code);
    }
    if (!mOffers.waiting()) refuseNow("there is nothing to refuse");
    const auto message = mOffers.giveUp();
    if (message->method() == PRACK) {
        // RFC 3262 3 wants a 2xx for every PRACK: only the call itself can be refused.
        transmit(mDialog.makeResponse(*message, 200));
        return mState == State::Early ? refuseCall(edit, code) : void();
    }
    if (message->isResponse()) {
        // An offer in a 2xx cannot be refused, only the call.
        acknowledge(*message, nullptr);
        return end(Data());
    }
    auto response = mDialog.makeResponse(*message, code);
    edit(*response);
    transmit(response);
}

// A null `sdp` sends no body, as for an UPDATE that merely refreshes.
void InviteSessionUsage::answerWithSdp(const SipMessage& request, int code,
                                       const SdpContents* sdp) {
    auto response = mDialog.makeResponse(request, code);
    addCapabilities(*response, *core().masterProfile, *dialogSet().profile());
    response->setContents(sdp);
    // The session timer writes its terms into the response, so this must come before sending; the
    // local timers start from the same response afterwards. A PRACK takes no part in this.
    const bool setsTimer = request.method() == INVITE || request.method() == UPDATE;
    if (setsTimer) {
        mSessionTimer.answer(*response, request, *core().masterProfile, *dialogSet().profile());
    }
    // A 2xx to an INVITE has to be repeated until its ACK arrives, hence the separate path.
    if (request.method() == INVITE) {
        sendAccept(response);
    } else {
        transmit(response);
    }
    if (setsTimer) startSessionTimer(*response, false);
}

// ---- 2xx and ACK

void InviteSessionUsage::sendAccept(const std::shared_ptr<SipMessage>& response) {
    // The transaction layer does not secure a 2xx to an INVITE end to end, so mAcceptance keeps
    // the response and supplies the growing or limited waits between repeats.
    mAcceptance.begin(response);
    transmit(response);
    startTimer(kRepeatAccept, mAcceptance.nextWaitMs());
}

// Repeats go straight to sendResponse, so the application sees onReadyToSend for the first copy
// only. A null from repeat() means that the attempts are used up, and the call ends with a
// timeout.
void InviteSessionUsage::repeatAccept() {
    if (!mAcceptance.isUnacknowledged()) return;
    if (const auto response = mAcceptance.repeat()) {
        sendResponse(response);
        return startTimer(
            kRepeatAccept,
            mAcceptance.nextWaitMs(dialogSet().profile()->getMinInvite200RetransmitInterval()));
    }
    mAcceptance.giveUp();
    // sendBye has to precede terminate: it sets mByeIsOpen, which makes endWith keep the dialog
    // until the BYE has its response.
    sendBye(Data());
    terminate(TerminatedReason::Timeout, nullptr);
}

void InviteSessionUsage::acknowledge(const SipMessage& response, const SdpContents* sdp) {
    const std::uint32_t sequence = response.header(h_CSeq).sequence();
    const bool isFinal = response.header(h_StatusLine).statusCode() >= 200;
    auto request = mDialog.makeRequest(isFinal ? ACK : PRACK);
    if (isFinal) {
        // An ACK carries the number of its INVITE, not a fresh one: a 200 with CSeq 7 INVITE gets
        // 7 ACK. It is kept in mAck because the peer may repeat the 2xx.
        request->header(h_CSeq) = CSeq(sequence, ACK);
        mAck = request;
    } else {
        // A PRACK names the response it confirms: RSeq 1 for CSeq 7 INVITE gives RAck 1 7 INVITE.
        request->header(h_RAck) = RAck(response.header(h_RSeq).number(), sequence, INVITE);
    }
    if (sdp) request->setContents(sdp);
    transmit(request);
}

void InviteSessionUsage::onAck(const SipMessage& request) {
    // An ACK that closes no open 2xx, such as a duplicate, changes nothing.
    if (!mAcceptance.endWith(request)) return;
    stopTimer(kRepeatAccept);
    // Read before mState is overwritten: it tells the ACK that starts the call from the ACK of a
    // later re-INVITE.
    const bool begins = mState == State::Accepted;
    mState = State::Connected;
    // The peer owes an answer here if our 2xx carried the offer. With a request of ours under way,
    // the owed answer belongs to that request and not to this ACK.
    if (mOffers.peerOwesAnswer() && !mOwnOffer.isUnderWay()) {
        if (const SdpContents* answer = sdpOf(request)) {
            takeAnswer(request, *answer);
        } else if (!begins) {
            // A re-INVITE whose offer stays unanswered leaves the running call as it was; the null
            // tells the handler that no response refused it.
            mOffers.giveUp();
            tell([&](InviteSessionHandler& handler) {
                handler.onOfferRejected(session(), nullptr);
            });
        } else {
            LOG_AT(Info, Subsystem::RESIP, "an offer that nobody answers ends the call");
            sendBye(Data());
            return terminate(TerminatedReason::Error, &request);
        }
    }
    // The state is checked again because the handler may have ended the call from within onAnswer.
    // The same holds for the postponed end below, after onConnected.
    if (begins && mState == State::Connected) {
        tell([&](InviteSessionHandler& handler) { handler.onConnected(session(), request); });
    }
    if (mEndOnceAcknowledged && mState == State::Connected) end(*mEndOnceAcknowledged);
}

// ---- What the peer offers and answers

void InviteSessionUsage::takeOffer(const SipMessage& message, const SdpContents& offer) {
    // The message is copied because the answer may come long after this call returns. Storing it
    // first lets the handler call provideAnswer from inside onOffer.
    mOffers.receive(std::make_shared<SipMessage>(message));
    tell([&](InviteSessionHandler& handler) { handler.onOffer(session(), message, offer); });
}

void InviteSessionUsage::takeRepeatedOffer(const SipMessage& request, const SdpContents& offer) {
    // If our current SDP was itself an answer, it fits the same offer again and goes out unasked.
    // If it was an offer, the application decides through onOfferRepeated.
    if (mOffers.isLocalAnswer()) return answerWithSdp(request, 200, mOffers.local().get());
    mOffers.receive(std::make_shared<SipMessage>(request));
    tell(
        [&](InviteSessionHandler& handler) { handler.onOfferRepeated(session(), request, offer); });
}

void InviteSessionUsage::takeAnswer(const SipMessage& message, const SdpContents& answer) {
    mOffers.accept(answer);
    tell([&](InviteSessionHandler& handler) { handler.onAnswer(session(), message, answer); });
}

// ---- The end

void InviteSessionUsage::sendBye(const Data& reason) {
    // Stays set until a final response to the BYE reaches onResponseAfterEnd, and holds back the
    // cleanup in endWith meanwhile.
    mByeIsOpen = true;
    auto bye = mDialog.makeRequest(BYE);
    addReason(*bye, reason);
    transmit(bye);
}

void InviteSessionUsage::addReason(SipMessage& message, const Data& reason) const {
    // The given reason wins over that of the dialog set; if both are empty, the message goes out
    // without a Reason header.
    const Data& text = reason.empty() ? dialogSet().endReason : reason;
    if (text.empty()) return;
    TokenValue value("SIP");
    value.setParam("text", text);
    message.header(h_Reasons).push_back(value);
}

// A waiting 2xx is acknowledged without SDP and a provisional response is left alone. A waiting
// request gets `code`, except for the INVITE of an Early call, whose final response is left to
// endEarly or refuseCall.
void InviteSessionUsage::dropOffering(int code) {
    if (!mOffers.waiting()) return;
    const auto message = mOffers.giveUp();
    if (message->isResponse()) {
        if (message->header(h_StatusLine).statusCode() >= 200) acknowledge(*message, nullptr);
    } else if (mState != State::Early || message->method() != INVITE) {
        transmit(mDialog.makeResponse(*message, code));
    }
}

// An Accepted call goes through end, which waits for the ACK. Only a Connected one reports
// Replaced, with the INVITE that took over.
void InviteSessionUsage::endReplaced(const SipMessage& invite) {
    if (mState == State::Early) return endPickedUp();
    if (mState != State::Connected) return end(Data());
    dropOffering(487);
    sendBye(Data());
    terminateSoon(TerminatedReason::Replaced, &invite);
}

void InviteSessionUsage::end(const Data& reason) {
    switch (mState) {
        case State::Early:
            return endEarly(reason);
        case State::Accepted:
            // RFC 3261 15: no BYE before the ACK.
            mEndOnceAcknowledged = reason;
            return;
        case State::Connected:
            // The peer's open request gets its final response before the BYE, so that no
            // transaction is left hanging.
            dropOffering(487);
            sendBye(reason);
            return terminateSoon(TerminatedReason::LocalBye);
        case State::Ending:
        case State::Ended:
            return;
    }
}

void InviteSessionUsage::terminate(TerminatedReason reason, const SipMessage* message) {
    endWith(
        [&](InviteSessionHandler& handler) { handler.onTerminated(session(), reason, message); });
}

// Can run twice for one call: first it tells the last word while our BYE is still open, then, once
// that is answered, it only removes the dialog. Setting Ended before the callback stops a handler
// that calls end() from starting over.
void InviteSessionUsage::endWith(const Event& lastWord) {
    const bool isFirst = std::exchange(mState, State::Ended) != State::Ended;
    if (isFirst) core().attempt([&] { tell(lastWord); });
    if (mByeIsOpen) return;  // challenged, it has to go out again
    mDialog.set().removeDialog(mDialog);
    finish();
}

// A zero timer moves the callback out of the application's own call, while isTerminated() is true
// at once. The message is copied because the caller's reference need not live until the timer
// fires.
void InviteSessionUsage::terminateSoon(TerminatedReason reason, const SipMessage* message) {
    mState = State::Ending;
    mLastWord = {reason, message ? std::make_unique<SipMessage>(*message) : nullptr};
    startTimer(kReportEnd, 0);
}

void InviteSessionUsage::shutDown() {
    // Without a stack no BYE can go out, so the usage finishes at once without a last word.
    if (!core().hasStack()) return finish();
    if (!isTerminated()) end(Data());
}

// A BYE that crosses ours is confirmed too. The usage then stays until our own BYE is answered,
// and the last word is not told twice.
void InviteSessionUsage::onBye(const SipMessage& request) {
    transmit(mDialog.makeResponse(request, 200));
    dropOffering(487);
    terminate(TerminatedReason::RemoteBye, &request);
}

// ---- Requests of the peer

bool InviteSessionUsage::claims(const SipMessage& request) const {
    if (DialogId(request) != mDialog.id()) return false;
    switch (request.method()) {
        case MESSAGE:  // whoever reads messages gets those inside a call as well
            if (core().handlers.serverPager) return false;
            [[fallthrough]];
        case ACK:
        case BYE:
        case INFO:
        case INVITE:
        case PRACK:
        case REFER:
        case UPDATE:
            // After the end only a BYE is still claimed, so that a peer hanging up at the same
            // moment gets its 200.
            return !isTerminated() || request.method() == BYE;
        default:
            return false;
    }
}

void InviteSessionUsage::learnFrom(const SipMessage& message) {
    // Without an Allow header the earlier knowledge stands; a message that leaves it out does not
    // withdraw UPDATE.
    if (message.isWellFormed(h_Allows)) mPeerTakesUpdate = allows(message, UPDATE);
    if (message.method() == INVITE || message.method() == UPDATE) mDialog.refreshTarget(message);
}

void InviteSessionUsage::onRequest(const SipMessage& request) {
    switch (request.method()) {
        case INVITE:
            return onReinvite(request);
        case UPDATE:
            return onUpdate(request);
        case ACK:
            return onAck(request);
        case BYE:
            return onBye(request);
        case INFO:
        case MESSAGE:
            return mRequests.onRequest(request);
        case REFER:
            return mTransfer.onRequest(request);
        default:
            transmit(mDialog.makeResponse(request, 481));
    }
}

void InviteSessionUsage::onReinvite(const SipMessage& request) {
    // The locally made 491 closes our own request as if the peer had refused it for glare. A first
    // offer goes to Waiting and is sent again later, while the peer's INVITE, which brings the new
    // address, can be taken now.
    if (mOwnOffer.isUnderWay() && mState == State::Connected && mDialog.hasMoved(request)) {
        // Ours went where the peer is no more. Until the proxy gave up on it, and the call with it,
        // both would hear nothing.
        onOfferResponse(*makeResponse(*mOwnOffer.request(), 491));
    }
    // Checked afresh, since the handler may have acted during the step above. Crossing offers get
    // 491; an earlier offer of the peer that we still have to answer gets 500 below.
    if (mOwnOffer.isUnderWay() || mState != State::Connected) {
        return transmit(mDialog.makeResponse(request, 491));
    }
    if (!mOffers.isSettled()) return putOff(request);
    // Only after the refusals: a request that we turn down must not change the peer's target or
    // abilities.
    learnFrom(request);
    if (const SdpContents* offer = sdpOf(request)) {
        // A new offer returns without onRefreshed, because the application has yet to answer it. A
        // repeated one counts as a mere refresh.
        if (!mOffers.isRepeated(request)) return takeOffer(request, *offer);
        takeRepeatedOffer(request, *offer);
    } else {
        // Without SDP the peer wants our offer in the 200, so the request waits in mOffers until
        // provideOffer.
        mOffers.receive(std::make_shared<SipMessage>(request));
        tell([&](InviteSessionHandler& handler) { handler.onOfferRequired(session(), request); });
    }
    tell([&](InviteSessionHandler& handler) { handler.onRefreshed(session(), request); });
}

/// The peer's last offer still waits for its answer.
void InviteSessionUsage::putOff(const SipMessage& request) {
    auto response = mDialog.makeResponse(request, 500);
    // The remainder spreads the retry over 0 to 10 seconds; a random 25 gives 3.
    response->header(h_RetryAfter).setNumber(static_cast<std::uint32_t>(Random::getRandom() % 11));
    transmit(response);
}

void InviteSessionUsage::onUpdate(const SipMessage& request) {
    const SdpContents* offer = sdpOf(request);
    // Only an UPDATE with SDP can collide with an offer. One without is answered even while offers
    // are open.
    if (offer && mOwnOffer.isUnderWay()) return transmit(mDialog.makeResponse(request, 491));
    if (offer && !mOffers.isSettled()) return putOff(request);
    learnFrom(request);
    if (!offer) {
        answerWithSdp(request, 200, nullptr);
    } else if (mOffers.isRepeated(request)) {
        takeRepeatedOffer(request, *offer);
    } else {
        return takeOffer(request, *offer);
    }
    tell([&](InviteSessionHandler& handler) { handler.onRefreshed(session(), request); });
}

/// Of a re-INVITE: the call goes on.
void InviteSessionUsage::onCancel(const SipMessage& request) {
    // The transaction id must match, so a CANCEL that arrives after the answer finds nothing
    // waiting and has no effect.
    const auto& offering = mOffers.waiting();
    if (offering && offering->method() == INVITE &&
        offering->getTransactionId() == request.getTransactionId()) {
        dropOffering(487);
        tell([&](InviteSessionHandler& handler) { handler.onOfferWithdrawn(session()); });
    }
}

// The id may belong to a request in any of the three places, so each is asked. Unlike onCancel,
// this sends no response and merely forgets the offer.
void InviteSessionUsage::onAnswerTooLate(const Data& transactionId) {
    mRequests.onAnswerTooLate(transactionId);
    mTransfer.onAnswerTooLate(transactionId);
    if (mOffers.waiting() && mOffers.waiting()->getTransactionId() == transactionId) {
        mOffers.giveUp();
        tell([&](InviteSessionHandler& handler) { handler.onOfferWithdrawn(session()); });
    }
}

// ---- Our requests

void InviteSessionUsage::sendInside(MethodTypes method, const Contents& body) {
    if (isTerminated()) refuseNow("the call is over");
    mRequests.send(method, body);
}

void InviteSessionUsage::refer(const NameAddr& referTo, bool referSub) {
    if (mState != State::Connected) refuseNow("the call is not connected");
    mTransfer.refer(referTo, referSub);
}

// `toReplace` is dereferenced for its dialog id, so the handle must still refer to a live call.
void InviteSessionUsage::refer(const NameAddr& referTo, InviteSessionHandle toReplace) {
    if (mState != State::Connected) refuseNow("the call is not connected");
    mTransfer.refer(referTo, toReplace->getAppDialog()->dialogId());
}

// A CANCEL and the matching of responses both work from the request held in mOwnOffer, so it has
// to learn of the one sent in its place.
void InviteSessionUsage::onRequestRepeated(const std::shared_ptr<SipMessage>& request) {
    mOwnOffer.onRepeated(request);
    if (request->method() == REFER) mTransfer.onRequestRepeated(request);
}

void InviteSessionUsage::onResponse(const SipMessage& response) {
    if (isTerminated()) return onResponseAfterEnd(response);
    switch (response.method()) {
        case INVITE:
        case UPDATE:
            return onOfferResponse(response);
        case INFO:
        case MESSAGE:
            return mRequests.onResponse(response);
        case REFER:
            return mTransfer.onResponse(response);
        default:
            return;
    }
}

/// The application hears no more, but the peer may still wait for an ACK, or a BYE in its turn.
void InviteSessionUsage::onResponseAfterEnd(const SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    // A 2xx can cross the end of the call; without an ACK the peer would go on repeating it.
    if (response.method() == INVITE && code >= 200 && code < 300) {
        acknowledge(response, nullptr);
    } else if (response.method() == BYE && code == 500 && !std::exchange(mByeIsRepeated, true)) {
        sendBye(Data());  // a later request may have overtaken it: RFC 3261 12.2.2
    } else if (response.method() == BYE && code >= 200) {
        // A second 500 lands here as well, because the BYE is repeated just once. In state Ending
        // the cleanup is left to the kReportEnd timer, which has yet to tell the last word.
        mByeIsOpen = false;
        if (mState == State::Ended) terminate(TerminatedReason::LocalBye, nullptr);
    }
}

void InviteSessionUsage::onOfferResponse(const SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    if (code < 200) return;
    // A 2xx that is not for the current request is matched by number: if mAck has 7, a 2xx with 7
    // gets the same ACK again and one with 8 a new one. Late refusals and UPDATE responses are
    // ignored.
    if (!mOwnOffer.isAnsweredBy(response)) {
        if (code >= 300 || response.method() != INVITE) return;
        const bool isRepeated =
            mAck && mAck->header(h_CSeq).sequence() == response.header(h_CSeq).sequence();
        // It was lost; or the peer took an offer after all that we had given up.
        return isRepeated ? transmit(mAck) : acknowledge(response, nullptr);
    }
    // Closing our request before any callback lets the handler make a new offer at once. The
    // proposed SDP must remain readable after giveUp(), since onOfferRefused sends it again or
    // sets it aside.
    const auto offer = mOwnOffer.end();
    if (mOffers.peerOwesAnswer()) mOffers.giveUp();
    stopTimer(kStaleOffer);
    stopTimer(kCancelUnanswered);
    code < 300 ? onOfferAccepted(response, offer) : onOfferRefused(response, offer);
}

void InviteSessionUsage::onOfferAccepted(const SipMessage& response, OwnOffer::State offer) {
    // The ACK comes first so that slow or throwing handlers cannot delay it.
    if (response.method() == INVITE) acknowledge(response, nullptr);
    learnFrom(response);
    startSessionTimer(response, true);
    const SdpContents* const answer = sdpOf(response);
    // A refresh by INVITE repeats our SDP, so the peer answers with its own; only a description
    // that differs from the known one is stored and reported.
    if (offer == OwnOffer::State::Refreshing) {
        // The application has offered nothing, but the peer's media may have moved all the same.
        if (!answer || response.method() != INVITE || mOffers.isRepeated(response)) return;
        mOffers.accept(*answer);
        return tell([&](InviteSessionHandler& handler) {
            handler.onRemoteSdpChanged(session(), response, *answer);
        });
    }
    if (answer) return takeAnswer(response, *answer);
    // A 2xx without SDP succeeds as a request but leaves our offer unanswered, which the
    // application learns as a rejection.
    tell([&](InviteSessionHandler& handler) { handler.onOfferRejected(session(), &response); });
}

// A refused refresh stays hidden from the application and is tried again after a twelfth of the
// normal delay: 900000 ms becomes 75000. The expiry timer keeps running, so this cannot go on
// forever.
void InviteSessionUsage::onOfferRefused(const SipMessage& response, OwnOffer::State offer) {
    const int code = response.header(h_StatusLine).statusCode();
    const bool isRefresh = offer == OwnOffer::State::Refreshing;
    // The refusal asked for other timer terms, so the same attempt goes out again under the raised
    // ones, keeping its kind.
    if (mSessionTimer.raise(response)) {
        return isRefresh ? refreshSession() : sendOffer(offer, mOffers.proposed());
    }
    // For a connected call these codes mean that the peer is out of reach or no longer knows the
    // dialog, so the call ends, not just the offer.
    if ((code == 408 || code == 481) && mState == State::Connected) {
        sendBye(Data());
        return terminate(code == 408 ? TerminatedReason::Timeout : TerminatedReason::Error,
                         &response);
    }
    if (isRefresh && response.method() == UPDATE && (code == 405 || code == 501)) {
        mPeerTakesUpdate = false;  // somebody on the way does not, whatever the peer says
        return refreshSession();
    }
    // Until one is taken or the time is over.
    if (isRefresh) return startTimer(kRefresh, mSessionTimer.refreshAfterMs() / 12);
    // With a random 5000 the caller waits 2100 + 1200 = 3300 ms and the callee 1000 ms; the ranges
    // do not overlap, so the two do not collide again. An OfferingAgain attempt is not held back a
    // second time but reported, with a null response.
    if (code == 491 && offer == OwnOffer::State::Offering) {
        // RFC 3261 14.1: whoever made the call waits longer.
        const int wait =
            mRole == Role::Caller ? 2100 + Random::getRandom() % 1900 : Random::getRandom() % 2000;
        mOwnOffer.wait(mOffers.proposed());
        return startTimer(kGlare, static_cast<std::uint64_t>(wait));
    }
    tell([&](InviteSessionHandler& handler) {
        handler.onOfferRejected(session(), code == 491 ? nullptr : &response);
    });
}

// ---- Time

void InviteSessionUsage::startSessionTimer(const SipMessage& message, bool weAsked) {
    // When the peer asked, answer() has already settled the terms. Both timers are stopped in
    // either case, so an old schedule does not outlive terms that switch the timer off.
    if (weAsked) mSessionTimer.agree(message, true);
    stopTimer(kRefresh);
    stopTimer(kExpiry);
    if (!mSessionTimer.isOn() || mState == State::Early) return;
    // Only the refreshing side needs kRefresh, but both sides watch for expiry.
    if (mSessionTimer.weRefresh()) startTimer(kRefresh, mSessionTimer.refreshAfterMs());
    startTimer(kExpiry, mSessionTimer.expiresAfterMs());
}

void InviteSessionUsage::refreshSession() {
    // While an exchange is open the refresh is put off by five seconds at a time; kExpiry still
    // limits the total wait.
    const bool isBusy = !mOffers.isSettled() || mOwnOffer.state() != OwnOffer::State::None;
    if (mState != State::Connected || isBusy) return startTimer(kRefresh, 5000);
    // Without UPDATE an INVITE has to carry our current SDP. The UPDATE below has no body and
    // leaves mOffers untouched.
    if (!mPeerTakesUpdate) return sendOffer(OwnOffer::State::Refreshing, mOffers.local());
    const auto request = mDialog.makeRequest(UPDATE);
    mSessionTimer.addTo(*request, *core().masterProfile, *dialogSet().profile());
    mOwnOffer.begin(OwnOffer::State::Refreshing, request);
    transmit(request);
}

void InviteSessionUsage::offerAgain() {
    if (mOwnOffer.state() != OwnOffer::State::Waiting) return;
    const bool isFree = mOffers.isSettled() && mState != State::Accepted;
    if (!isFree) return startTimer(kGlare, 500);  // the peer's offer came first
    // takeUp hands over the stored SDP and ends the Waiting state. OfferingAgain marks this as the
    // last automatic attempt.
    sendOffer(OwnOffer::State::OfferingAgain, mOwnOffer.takeUp());
}

void InviteSessionUsage::onTimer(int timer) {
    // Handled before the isTerminated check, which is already true in state Ending. The local copy
    // keeps the message alive during the callback, and emptying the member makes the report happen
    // once.
    if (timer == kReportEnd) {
        const auto lastWord = std::exchange(mLastWord, std::nullopt);
        return lastWord ? terminate(lastWord->reason, lastWord->message.get()) : void();
    }
    if (isTerminated()) return;
    switch (timer) {
        case kRepeatAccept:
            repeatAccept();
            break;
        case kStaleOffer:
            if (!mOwnOffer.isUnderWay()) break;
            // The CANCEL itself closes nothing; normally a final response to the INVITE follows.
            // If none comes within 64 * T1, 32 seconds with T1 at 500 ms, a local 408 takes its
            // place and ends a connected call.
            transmit(makeCancel(*mOwnOffer.request()));
            startTimer(kCancelUnanswered, 64 * resip::Timer::T1);
            break;
        case kCancelUnanswered:
            if (!mOwnOffer.isUnderWay()) break;
            onOfferResponse(*makeResponse(*mOwnOffer.request(), 408));
            break;
        case kGlare:
            offerAgain();
            break;
        case kRefresh:
            refreshSession();
            break;
        case kExpiry:
            // No refresh succeeded in time, so the peer is taken to be gone; the BYE goes out in
            // case it is not.
            sendBye(Data());
            terminate(TerminatedReason::Timeout, nullptr);
            break;
        default:
            break;
    }
}

// By default the same SDP is given again. It is copied because localSdp() returns a reference to
// state that provideAnswer changes.
void InviteSessionHandler::onOfferRepeated(InviteSessionHandle session, const SipMessage&,
                                           const SdpContents&) {
    session->provideAnswer(SdpContents(session->localSdp()));
}

// A handler that does not override this gives up the unanswered call.
void InviteSessionHandler::onStaleCallTimeout(ClientInviteSessionHandle session) {
    session->end();
}

}  // namespace resip
