#include "InviteSessionUsage.h"

#include <algorithm>

#include "DumCore.h"
#include "Requests.h"
#include "base/Clock.h"
#include "base/Log.h"
#include "base/Random.h"
#include "base/Timer.h"
#include "sip/message/Responses.h"

namespace resip {
namespace {

const SdpContents* sdpOf(const SipMessage& message) {
    return SdpContents::find(message.getContents());
}

bool allows(const SipMessage& message, MethodTypes method) {
    if (!message.isWellFormed(h_Allows)) return false;
    const auto& methods = message.header(h_Allows);
    return std::any_of(methods.begin(), methods.end(),
                       [&](const TokenValue& one) { return methodType(one.value()) == method; });
}

[[noreturn]] void refuseNow(const char* what) {
    throw DialogUsage::Exception(what);
}

}  // namespace

template <typename Interface>
InviteSessionUsage<Interface>::InviteSessionUsage(DialogSet& set, Dialog& dialog)
    : UsageOf<Interface>(set), mDialog(dialog), mRequests(*this), mTransfer(*this) {}

template <typename Interface>
const SdpContents& InviteSessionUsage<Interface>::orEmpty(const Sdp& sdp) {
    static const SdpContents kNone;
    return sdp ? *sdp : kNone;
}

template <typename Interface>
InviteSessionHandler* InviteSessionUsage<Interface>::selectHandler() {
    auto* selector = this->core().inviteSelector;
    return selector ? selector->selectHandler(session()) : nullptr;
}

template <typename Interface>
void InviteSessionUsage<Interface>::tell(const Event& event) {
    if (InviteSessionHandler* handler = selectHandler()) event(*handler);
}

template <typename Interface>
void InviteSessionUsage<Interface>::transmit(const std::shared_ptr<SipMessage>& message) {
    if (!mReported) {
        tell([&](InviteSessionHandler& handler) { handler.onReadyToSend(session(), *message); });
    }
    if (message->isRequest()) {
        this->sendRequest(message);
    } else {
        this->sendResponse(message);
    }
}

template <typename Interface>
void InviteSessionUsage<Interface>::send(std::shared_ptr<SipMessage> message) {
    transmit(message);
}

// ---- Offers and answers of the application

template <typename Interface>
void InviteSessionUsage<Interface>::provideOffer(const SdpContents& offer) {
    if (mLife == Life::Terminated) refuseNow("the call is over");
    if (mOffers.weOweOffer()) {
        // An incoming call waits for `provisional` or `accept`.
        const auto request = mOffers.propose(OfferAnswer::keep(offer));
        return mLife == Life::Early ? void() : answerWithSdp(*request, 200, &offer);
    }
    if (!mOffers.isSettled() || mOfferRequest || mOfferAgain)
        refuseNow("another offer is under way");
    if (mLife == Life::Accepted) refuseNow("the peer has not acknowledged the call yet");
    if (mLife == Life::Early && !(mPeerTakesUpdate && mAgreedEarly)) {
        refuseNow("the peer takes no new offer so early");
    }
    mGlareRetried = false;
    sendOffer(OfferAnswer::keep(offer));
}

template <typename Interface>
void InviteSessionUsage<Interface>::sendOffer(Sdp offer) {
    mOffers.propose(std::move(offer));
    mOfferRequest = mDialog.makeRequest(mLife == Life::Early ? UPDATE : INVITE);
    mOfferRequest->setContents(mOffers.proposed().get());
    mSessionTimer.addTo(*mOfferRequest, *this->core().masterProfile, *this->dialogSet().profile());
    transmit(mOfferRequest);
    const std::uint64_t seconds = this->dialogSet().profile()->getDefaultStaleReInviteTime();
    if (mOfferRequest->method() == INVITE && seconds) this->startTimer(kStaleOffer, seconds * 1000);
}

template <typename Interface>
void InviteSessionUsage<Interface>::provideAnswer(const SdpContents& answer) {
    if (mLife == Life::Terminated) refuseNow("the call is over");
    if (!mOffers.weOweAnswer()) refuseNow("nothing was offered");
    const auto message = mOffers.answer(answer);
    if (message->isResponse()) {
        acknowledge(*message, &answer);
    } else if (mLife != Life::Early || message->method() != INVITE) {
        answerWithSdp(*message, 200, &answer);
    }
}

template <typename Interface>
void InviteSessionUsage<Interface>::reject(int code, const Warning* warning) {
    refuseOffer(
        [&](SipMessage& response) {
            if (warning) response.header(h_Warnings).push_back(*warning);
        },
        code);
}

template <typename Interface>
void InviteSessionUsage<Interface>::reject415(const std::vector<Mime>& accepted) {
    refuseOffer(
        [&](SipMessage& response) {
            for (const Mime& type : accepted) response.header(h_Accepts).push_back(type);
        },
        415);
}

template <typename Interface>
void InviteSessionUsage<Interface>::refuseOffer(const std::function<void(SipMessage&)>& edit,
                                                int code) {
    if (code < 300 || code > 699) refuseNow("no refusal");
    if (mLife == Life::Terminated) refuseNow("the call is over");
    if (mLife == Life::Early && (!mOffers.waiting() || mOffers.waiting()->method() == INVITE)) {
        return refuseCall(edit, code);
    }
    if (!mOffers.waiting()) refuseNow("there is nothing to refuse");
    const auto message = mOffers.giveUp();
    if (message->method() == PRACK) {
        // RFC 3262 3 wants a 2xx for every PRACK: only the call itself can be refused.
        transmit(mDialog.makeResponse(*message, 200));
        return refuseCall(edit, code);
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

template <typename Interface>
void InviteSessionUsage<Interface>::answerWithSdp(const SipMessage& request, int code,
                                                  const SdpContents* sdp) {
    auto response = mDialog.makeResponse(request, code);
    addCapabilities(*response, *this->core().masterProfile, *this->dialogSet().profile());
    response->setContents(sdp);
    const bool setsTimer = request.method() == INVITE || request.method() == UPDATE;
    if (setsTimer) mSessionTimer.answer(*response, request, *this->core().masterProfile);
    if (request.method() == INVITE) {
        sendAccept(response);
    } else {
        transmit(response);
    }
    if (setsTimer) startSessionTimer(*response, false);
}

// ---- 2xx and ACK

template <typename Interface>
void InviteSessionUsage<Interface>::sendAccept(const std::shared_ptr<SipMessage>& response) {
    mAccept = response;
    mAcceptEveryMs = resip::Timer::T1;
    mAcceptUntil = Clock::monoMs() + 64 * resip::Timer::T1;
    transmit(response);
    this->startTimer(kRepeatAccept, mAcceptEveryMs);
}

template <typename Interface>
void InviteSessionUsage<Interface>::repeatAccept() {
    if (!mAccept) return;
    const auto now = Clock::monoMs();
    if (now >= mAcceptUntil) {
        mAccept.reset();
        sendBye(Data());
        return terminate(TerminatedReason::Timeout, nullptr);
    }
    this->sendResponse(mAccept);
    mAcceptEveryMs = std::min<std::uint64_t>(2 * mAcceptEveryMs, resip::Timer::T2);
    mAcceptEveryMs = std::max<std::uint64_t>(
        mAcceptEveryMs, this->dialogSet().profile()->getMinInvite200RetransmitInterval());
    this->startTimer(kRepeatAccept, std::min(mAcceptEveryMs, mAcceptUntil - now));
}

template <typename Interface>
void InviteSessionUsage<Interface>::acknowledge(const SipMessage& response,
                                                const SdpContents* sdp) {
    const std::uint32_t sequence = response.header(h_CSeq).sequence();
    const bool isFinal = response.header(h_StatusLine).statusCode() >= 200;
    auto request = mDialog.makeRequest(isFinal ? ACK : PRACK);
    if (isFinal) {
        request->header(h_CSeq) = CSeq(sequence, ACK);
        mAck = request;
    } else {
        request->header(h_RAck) = RAck(response.header(h_RSeq).number(), sequence, INVITE);
    }
    if (sdp) request->setContents(sdp);
    transmit(request);
}

template <typename Interface>
void InviteSessionUsage<Interface>::onAck(const SipMessage& request) {
    if (!mAccept || mAccept->header(h_CSeq).sequence() != request.header(h_CSeq).sequence()) {
        return;
    }
    mAccept.reset();
    this->stopTimer(kRepeatAccept);
    const bool begins = mLife == Life::Accepted;
    mLife = Life::Connected;
    if (mOffers.peerOwesAnswer() && !mOfferRequest) {
        if (const SdpContents* answer = sdpOf(request)) {
            takeAnswer(request, *answer);
        } else if (!begins) {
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
    if (begins && mLife == Life::Connected) {
        tell([&](InviteSessionHandler& handler) { handler.onConnected(session(), request); });
    }
    if (mEndOnceAcknowledged && mLife == Life::Connected) end(*mEndOnceAcknowledged);
}

// ---- What the peer offers and answers

template <typename Interface>
void InviteSessionUsage<Interface>::takeOffer(const SipMessage& message, const SdpContents& offer) {
    mOffers.receive(std::make_shared<SipMessage>(message));
    tell([&](InviteSessionHandler& handler) { handler.onOffer(session(), message, offer); });
}

template <typename Interface>
void InviteSessionUsage<Interface>::takeAnswer(const SipMessage& message,
                                               const SdpContents& answer) {
    mOffers.accept(answer);
    tell([&](InviteSessionHandler& handler) { handler.onAnswer(session(), message, answer); });
}

// ---- The end

template <typename Interface>
void InviteSessionUsage<Interface>::sendBye(const Data& reason) {
    mByeIsOpen = true;
    auto bye = mDialog.makeRequest(BYE);
    addReason(*bye, reason);
    transmit(bye);
}

template <typename Interface>
void InviteSessionUsage<Interface>::addReason(SipMessage& message, const Data& reason) const {
    const Data& text = reason.empty() ? this->dialogSet().endReason : reason;
    if (text.empty()) return;
    TokenValue value("SIP");
    value.setParam("text", text);
    message.header(h_Reasons).push_back(value);
}

template <typename Interface>
void InviteSessionUsage<Interface>::dropOffering(int code) {
    if (!mOffers.waiting()) return;
    const auto message = mOffers.giveUp();
    if (message->isResponse()) {
        if (message->header(h_StatusLine).statusCode() >= 200) acknowledge(*message, nullptr);
    } else if (mLife != Life::Early || message->method() != INVITE) {
        transmit(mDialog.makeResponse(*message, code));
    }
}

template <typename Interface>
void InviteSessionUsage<Interface>::endReplaced(const SipMessage& invite) {
    if (mLife != Life::Connected) return end(Data());
    dropOffering(487);
    sendBye(Data());
    terminateSoon(TerminatedReason::Replaced, &invite);
}

template <typename Interface>
void InviteSessionUsage<Interface>::end(const Data& reason) {
    switch (mLife) {
        case Life::Early:
            return endEarly(reason);
        case Life::Accepted:
            // RFC 3261 15: no BYE before the ACK.
            mEndOnceAcknowledged = reason;
            return;
        case Life::Connected:
            dropOffering(487);
            sendBye(reason);
            return terminateSoon(TerminatedReason::LocalBye);
        case Life::Terminated:
            return;
    }
}

template <typename Interface>
void InviteSessionUsage<Interface>::terminate(TerminatedReason reason, const SipMessage* message) {
    endWith(
        [&](InviteSessionHandler& handler) { handler.onTerminated(session(), reason, message); });
}

template <typename Interface>
void InviteSessionUsage<Interface>::endWith(const Event& lastWord) {
    mLife = Life::Terminated;
    if (!std::exchange(mReported, true)) this->core().attempt([&] { tell(lastWord); });
    if (mByeIsOpen) return;  // challenged, it has to go out again
    mDialog.set().removeDialog(mDialog);
    this->finish();
}

template <typename Interface>
void InviteSessionUsage<Interface>::terminateSoon(TerminatedReason reason,
                                                  const SipMessage* message) {
    mLife = Life::Terminated;
    mEndedBy = reason;
    if (message) mEndMessage = std::make_unique<SipMessage>(*message);
    this->startTimer(kReportEnd, 0);
}

template <typename Interface>
void InviteSessionUsage<Interface>::shutDown() {
    if (!this->core().hasStack()) return this->finish();
    if (mLife != Life::Terminated) end(Data());
}

template <typename Interface>
void InviteSessionUsage<Interface>::onBye(const SipMessage& request) {
    transmit(mDialog.makeResponse(request, 200));
    dropOffering(487);
    terminate(TerminatedReason::RemoteBye, &request);
}

// ---- Requests of the peer

template <typename Interface>
bool InviteSessionUsage<Interface>::claims(const SipMessage& request) const {
    if (DialogId(request) != mDialog.id()) return false;
    switch (request.method()) {
        case ACK:
        case BYE:
        case INFO:
        case INVITE:
        case MESSAGE:
        case PRACK:
        case REFER:
        case UPDATE:
            return mLife != Life::Terminated || request.method() == BYE;
        default:
            return false;
    }
}

template <typename Interface>
void InviteSessionUsage<Interface>::learnFrom(const SipMessage& message) {
    if (message.isWellFormed(h_Allows)) mPeerTakesUpdate = allows(message, UPDATE);
    if (message.method() == INVITE || message.method() == UPDATE) mDialog.refreshTarget(message);
}

template <typename Interface>
void InviteSessionUsage<Interface>::onRequest(const SipMessage& request) {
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

template <typename Interface>
void InviteSessionUsage<Interface>::onReinvite(const SipMessage& request) {
    if (mOfferRequest || mLife != Life::Connected) {
        return transmit(mDialog.makeResponse(request, 491));
    }
    if (!mOffers.isSettled()) {
        auto response = mDialog.makeResponse(request, 500);
        response->header(h_RetryAfter)
            .setNumber(static_cast<std::uint32_t>(Random::getRandom() % 11));
        return transmit(response);
    }
    learnFrom(request);
    if (const SdpContents* offer = sdpOf(request)) {
        if (mOffers.isRepeated(request)) return answerWithSdp(request, 200, mOffers.local().get());
        return takeOffer(request, *offer);
    }
    mOffers.receive(std::make_shared<SipMessage>(request));
    tell([&](InviteSessionHandler& handler) { handler.onOfferRequired(session(), request); });
}

template <typename Interface>
void InviteSessionUsage<Interface>::onUpdate(const SipMessage& request) {
    const SdpContents* offer = sdpOf(request);
    if (offer && (mOfferRequest || !mOffers.isSettled())) {
        return transmit(mDialog.makeResponse(request, mOfferRequest ? 491 : 500));
    }
    learnFrom(request);
    if (!offer) return answerWithSdp(request, 200, nullptr);
    if (mOffers.isRepeated(request)) return answerWithSdp(request, 200, mOffers.local().get());
    takeOffer(request, *offer);
}

/// Of a re-INVITE: the call goes on.
template <typename Interface>
void InviteSessionUsage<Interface>::onCancel(const SipMessage& request) {
    const auto& offering = mOffers.waiting();
    if (offering && offering->method() == INVITE &&
        offering->getTransactionId() == request.getTransactionId()) {
        dropOffering(487);
    }
}

template <typename Interface>
void InviteSessionUsage<Interface>::onAnswerTooLate(const Data& transactionId) {
    mRequests.onAnswerTooLate(transactionId);
    mTransfer.onAnswerTooLate(transactionId);
    if (mOffers.waiting() && mOffers.waiting()->getTransactionId() == transactionId) {
        mOffers.giveUp();
    }
}

// ---- Our requests

template <typename Interface>
void InviteSessionUsage<Interface>::sendInside(MethodTypes method, const Contents& body) {
    if (mLife == Life::Terminated) refuseNow("the call is over");
    mRequests.send(method, body);
}

template <typename Interface>
void InviteSessionUsage<Interface>::refer(const NameAddr& referTo, bool referSub) {
    if (mLife != Life::Connected) refuseNow("the call is not connected");
    mTransfer.refer(referTo, referSub);
}

template <typename Interface>
void InviteSessionUsage<Interface>::refer(const NameAddr& referTo, InviteSessionHandle toReplace) {
    if (mLife != Life::Connected) refuseNow("the call is not connected");
    mTransfer.refer(referTo, toReplace->getAppDialog()->dialogId());
}

template <typename Interface>
void InviteSessionUsage<Interface>::onRequestRepeated(const std::shared_ptr<SipMessage>& request) {
    if (mOfferRequest && mOfferRequest->method() == request->method()) mOfferRequest = request;
    if (request->method() == REFER) mTransfer.onRequestRepeated(request);
}

template <typename Interface>
void InviteSessionUsage<Interface>::onResponse(const SipMessage& response) {
    if (mLife == Life::Terminated) return onResponseAfterEnd(response);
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

/// The application hears no more, but the peer may still wait for an ACK.
template <typename Interface>
void InviteSessionUsage<Interface>::onResponseAfterEnd(const SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    if (response.method() == INVITE && code >= 200 && code < 300) {
        acknowledge(response, nullptr);
    } else if (response.method() == BYE && code >= 200) {
        mByeIsOpen = false;
        if (mReported) terminate(TerminatedReason::LocalBye, nullptr);
    }
}

template <typename Interface>
void InviteSessionUsage<Interface>::onOfferResponse(const SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    if (code < 200) return;
    const bool isInvite = response.method() == INVITE;
    if (!mOfferRequest ||
        response.header(h_CSeq).sequence() != mOfferRequest->header(h_CSeq).sequence()) {
        // Our ACK was lost.
        if (isInvite && code < 300 && mAck &&
            mAck->header(h_CSeq).sequence() == response.header(h_CSeq).sequence()) {
            transmit(mAck);
        }
        return;
    }
    mOfferRequest.reset();
    if (mOffers.peerOwesAnswer()) mOffers.giveUp();
    this->stopTimer(kStaleOffer);
    this->stopTimer(kCancelUnanswered);
    const bool isRefresh = std::exchange(mIsRefresh, false);
    code < 300 ? onOfferAccepted(response, isRefresh) : onOfferRefused(response, isRefresh);
}

template <typename Interface>
void InviteSessionUsage<Interface>::onOfferAccepted(const SipMessage& response, bool isRefresh) {
    if (response.method() == INVITE) acknowledge(response, nullptr);
    learnFrom(response);
    startSessionTimer(response, true);
    const SdpContents* const answer = sdpOf(response);
    if (isRefresh) {
        // The application has offered nothing, but the peer's media may have moved all the same.
        if (!answer || response.method() != INVITE || mOffers.isRepeated(response)) return;
        mOffers.accept(*answer);
        return tell([&](InviteSessionHandler& handler) {
            handler.onRemoteSdpChanged(session(), response, *answer);
        });
    }
    if (answer) return takeAnswer(response, *answer);
    tell([&](InviteSessionHandler& handler) { handler.onOfferRejected(session(), &response); });
}

template <typename Interface>
void InviteSessionUsage<Interface>::onOfferRefused(const SipMessage& response, bool isRefresh) {
    const int code = response.header(h_StatusLine).statusCode();
    if (code == 422 && mSessionTimer.raise(response)) {
        return isRefresh ? refreshSession() : sendOffer(mOffers.proposed());
    }
    if ((code == 408 || code == 481) && mLife == Life::Connected) {
        sendBye(Data());
        return terminate(code == 408 ? TerminatedReason::Timeout : TerminatedReason::Error,
                         &response);
    }
    // Until one is taken or the time is over.
    if (isRefresh) return this->startTimer(kRefresh, mSessionTimer.refreshAfterMs() / 4);
    if (code == 491 && !std::exchange(mGlareRetried, true)) {
        // RFC 3261 14.1: whoever made the call waits longer.
        const int wait =
            mMadeTheCall ? 2100 + Random::getRandom() % 1900 : Random::getRandom() % 2000;
        mOfferAgain = mOffers.proposed();
        return this->startTimer(kGlare, static_cast<std::uint64_t>(wait));
    }
    tell([&](InviteSessionHandler& handler) {
        handler.onOfferRejected(session(), code == 491 ? nullptr : &response);
    });
}

// ---- Time

template <typename Interface>
void InviteSessionUsage<Interface>::startSessionTimer(const SipMessage& message, bool weAsked) {
    if (weAsked) mSessionTimer.agree(message, true);
    this->stopTimer(kRefresh);
    this->stopTimer(kExpiry);
    if (!mSessionTimer.isOn() || mLife == Life::Early) return;
    if (mSessionTimer.weRefresh()) this->startTimer(kRefresh, mSessionTimer.refreshAfterMs());
    this->startTimer(kExpiry, mSessionTimer.expiresAfterMs());
}

template <typename Interface>
void InviteSessionUsage<Interface>::refreshSession() {
    if (mLife != Life::Connected || !mOffers.isSettled() || mOfferRequest) {
        return this->startTimer(kRefresh, 5000);
    }
    mIsRefresh = true;
    if (!mPeerTakesUpdate) return sendOffer(mOffers.local());
    mOfferRequest = mDialog.makeRequest(UPDATE);
    mSessionTimer.addTo(*mOfferRequest, *this->core().masterProfile, *this->dialogSet().profile());
    transmit(mOfferRequest);
}

template <typename Interface>
void InviteSessionUsage<Interface>::onTimer(int timer) {
    if (timer == kReportEnd) return terminate(mEndedBy, mEndMessage.get());
    if (mLife == Life::Terminated) return;
    switch (timer) {
        case kRepeatAccept:
            repeatAccept();
            break;
        case kStaleOffer:
            if (!mOfferRequest) break;
            transmit(makeCancel(*mOfferRequest));
            this->startTimer(kCancelUnanswered, 64 * resip::Timer::T1);
            break;
        case kCancelUnanswered:
            if (mOfferRequest) onOfferResponse(*makeResponse(*mOfferRequest, 408));
            break;
        case kGlare:
            if (!mOfferAgain) break;
            if (!mOffers.isSettled() || mOfferRequest || mLife == Life::Accepted) {
                this->startTimer(kGlare, 500);  // the peer's offer came first
                break;
            }
            sendOffer(std::exchange(mOfferAgain, nullptr));
            break;
        case kRefresh:
            refreshSession();
            break;
        case kExpiry:
            sendBye(Data());
            terminate(TerminatedReason::Timeout, nullptr);
            break;
        default:
            break;
    }
}

template class InviteSessionUsage<ClientInviteSession>;
template class InviteSessionUsage<ServerInviteSession>;

void InviteSessionHandler::onStaleCallTimeout(ClientInviteSessionHandle session) {
    session->end();
}

}  // namespace resip
