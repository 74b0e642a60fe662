/*
 * Runs the server side of a request: works out where its responses go, keeps the bytes of the last
 * one for repeats and steps through the states for INVITE and for other requests. A response from
 * the user produces new bytes and may change the state, while a copy of the request brings the
 * kept bytes out again. The base class holds target and bytes; the two subclasses hold the state
 * and decide what is sent when. Timers repeat responses where needed and end the transaction.
 */
#include "ServerTransaction.h"

#include "TransactionController.h"
#include "base/Log.h"
#include "base/Timer.h"
#include "sip/message/Responses.h"

namespace resip {
namespace {

// A user that answers an INVITE within this time spares the peer the 100.
constexpr std::uint64_t kTryingMs = 200;
// Equals 64 times the 500 ms that RFC 3261 gives as default for T1, which is when the client stops
// waiting too.
constexpr std::uint64_t kUnansweredMs = 32'000;

int defaultPort(TransportType type) {
    return type == TransportType::TLS ? 5061 : 5060;
}

}  // namespace

Tuple ServerTransaction::responseTarget(const SipMessage& request) {
    Tuple target = request.getSource();
    if (target.getType() != TransportType::UDP) return target;
    const Via& via = request.header(h_Vias).front();
    if (via.rport()) return target;  // set to the port that the request came from
    // A request from port 40000 whose Via says 5070 is answered at 5070, and at 5060 when the Via
    // names no port.
    const int port = via.sentByPort() ? via.sentByPort() : defaultPort(target.getType());
    target.setPort(port);
    if (const Data maddr = via.param("maddr"); !maddr.empty()) {
        // Any other address could be that of a victim, who gets all our answers.
        const auto address = GenericIPAddress::parse(maddr, port);
        if (address && address->isMulticast()) {
            Tuple other(*address, target.getType());
            // The new tuple is built from an address and a type alone, so the transport that the
            // request came in on has to be carried over.
            other.setTransportKey(target.transportKey());
            return other;
        }
    }
    return target;
}

ServerTransaction::ServerTransaction(TransactionController& controller, const SipMessage& request,
                                     TransactionUser* user)
    : TransactionState(controller),
      mUser(user),
      mId(request.getTransactionId()),
      mTarget(responseTarget(request)) {
    // Over UDP the fallback stays null, so a failure there is only logged.
    if (!isReliable()) return;
    const Via& via = request.header(h_Vias).front();
    mTargetWithoutFlow = std::make_unique<Tuple>(mTarget);
    // Without the flow key the target is no longer tied to the old connection; host and port of
    // the Via say where a new one goes.
    mTargetWithoutFlow->setFlowKey(0);
    mTargetWithoutFlow->setTargetDomain(via.sentByHost());
    mTargetWithoutFlow->setPort(via.sentByPort() ? via.sentByPort()
                                                 : defaultPort(mTarget.getType()));
}

void ServerTransaction::send(SipMessage& response) {
    auto sent = mController.selector().transmit(response, mTarget, mKey);
    // Kept before the failure is looked at, because onSendFailed repeats these bytes and takes the
    // fallback only if there are some.
    mBytes = std::move(sent.bytes);
    if (sent.failure != TransportFailure::None) onSendFailed(sent.failure, 0);
}

void ServerTransaction::sendAgain() {
    // Does nothing before the first response, nor after forgetSent has dropped the bytes.
    if (hasSent()) mController.selector().retransmit(mTarget, mBytes, mKey);
}

void ServerTransaction::follow(const SipMessage& copy) {
    const Tuple& source = copy.getSource();
    // Ports are not compared, since a new connection normally comes from another one. A copy from
    // a different address does not redirect the responses.
    if (isReliable() && source.addressText() == mTarget.addressText()) mTarget = source;
}

void ServerTransaction::forgetSent() {
    // Over a stream they may still have to take another connection.
    if (!isReliable()) std::string().swap(mBytes);  // an assignment would keep the memory
}

void ServerTransaction::onSendFailed(TransportFailure reason, int) {
    // RFC 3263 5: the connection is gone, so open one to where the request says it came from.
    if (mTargetWithoutFlow && hasSent()) {
        // Taking the fallback away allows one attempt only: if that fails as well, the next call
        // gets to the log line below.
        mTarget = *std::exchange(mTargetWithoutFlow, nullptr);
        sendAgain();
        return;
    }
    // State and timers stay as they are; a failed response does not end the transaction here.
    LOG_AT(Info, Subsystem::RESIP,
           "no way back for a response to " << mTarget << ", reason " << static_cast<int>(reason));
}

void ServerTransaction::startTimer(TransactionTimer timer, std::uint64_t ms) {
    mController.startTimer(*this, timer, ms);
}

// Only tells the user. The caller has to enter Terminated itself.
void ServerTransaction::endUnanswered() {
    handUp(std::make_unique<TransactionTerminated>(mId, false), mUser);
}

// ---- INVITE

InviteServerTransaction::InviteServerTransaction(TransactionController& controller,
                                                 const SipMessage& request, TransactionUser* user)
    : ServerTransaction(controller, request, user),
      mRequest(std::make_unique<SipMessage>(request)) {}

void InviteServerTransaction::start() {
    startTimer(TransactionTimer::Trying, kTryingMs);
}

void InviteServerTransaction::onRequestAgain(const SipMessage& request) {
    if (request.method() != ACK) {
        follow(request);
        // In Accepted the user repeats its own 2xx, and in Confirmed the ACK has come, so a copy
        // is absorbed without an answer.
        if (mState == State::Proceeding || mState == State::Completed) sendAgain();
    } else if (mState == State::Completed) {
        enter(State::Confirmed);
    } else if (mState == State::Accepted) {
        // For a 2xx the ACK is the user's. Old clients, and careless ones, keep the branch.
        handUp(std::make_unique<SipMessage>(request), user());
    }
}

void InviteServerTransaction::onResponse(SipMessage& response) {
    answer(response);
    // Needed after each response in Accepted, as send stores the bytes anew for a repeated 2xx
    // too.
    if (mState == State::Accepted) forgetSent();
}

void InviteServerTransaction::answer(SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    switch (mState) {
        case State::Proceeding:
            send(response);
            // Any response makes the 100 needless: the Trying timer then finds no request and does
            // nothing.
            mRequest.reset();
            // A 180 leaves the state alone, so more responses may follow. A 200 leads to Accepted,
            // and a 486 to Completed, where the response is repeated until the ACK comes.
            if (code >= 200) enter(code < 300 ? State::Accepted : State::Completed);
            break;
        case State::Accepted:
            // The user repeats its 2xx until the ACK comes.
            if (code >= 200 && code < 300) send(response);
            break;
        // A final response stands: after a 486, a later 200 from the user is dropped.
        default:
            break;
    }
}

void InviteServerTransaction::enter(State next) {
    mState = next;
    switch (next) {
        case State::Proceeding:
            break;
        case State::Completed:
            // Limits the wait for the ACK on every transport; without it a peer that never sends
            // one would keep the transaction in Completed.
            startTimer(TransactionTimer::H, Timer::TH);
            // A stream does its own repeating, so timer G is for UDP alone.
            if (isReliable()) break;
            mRetransmitMs = Timer::T1;
            startTimer(TransactionTimer::G, mRetransmitMs);
            break;
        case State::Confirmed:
            // Over UDP further copies of the ACK may arrive and are absorbed for T4. Over a stream
            // the 0 still goes through the timer queue, so the end does not come inside this call.
            startTimer(TransactionTimer::I, isReliable() ? 0 : Timer::T4.load());
            break;
        case State::Accepted:
            startTimer(TransactionTimer::L, 64 * Timer::T1);
            break;
        case State::Terminated:
            end();
            break;
    }
}

void InviteServerTransaction::onTimer(TransactionTimer timer) {
    // Nothing here cancels a timer, so Trying, G and H check the state before they act.
    switch (timer) {
        case TransactionTimer::Trying:
            if (mState != State::Proceeding || !mRequest) break;
            // Goes to send directly, not through answer, so the state remains Proceeding and the
            // user can still give any response.
            send(*makeResponse(*std::exchange(mRequest, nullptr), 100));
            break;
        case TransactionTimer::G:
            if (mState != State::Completed) break;
            sendAgain();
            // With the defaults of RFC 3261, 500 ms for T1 and 4 s for T2, the gaps are 500, 1000,
            // 2000, 4000 and again 4000 ms, until the ACK or timer H.
            mRetransmitMs = std::min<std::uint64_t>(2 * mRetransmitMs, Timer::T2);
            startTimer(TransactionTimer::G, mRetransmitMs);
            break;
        case TransactionTimer::H:
            if (mState == State::Completed) enter(State::Terminated);
            break;
        case TransactionTimer::I:
        case TransactionTimer::L:
            enter(State::Terminated);
            break;
        default:
            break;
    }
}

// ---- Everything else

NonInviteServerTransaction::NonInviteServerTransaction(TransactionController& controller,
                                                       const SipMessage& request,
                                                       TransactionUser* user)
    : ServerTransaction(controller, request, user) {}

void NonInviteServerTransaction::start() {
    startTimer(TransactionTimer::Unanswered, kUnansweredMs);
}

void NonInviteServerTransaction::onRequestAgain(const SipMessage& request) {
    follow(request);
    // In Trying the user has not answered yet, so there is nothing to repeat.
    if (mState != State::Trying) sendAgain();
}

void NonInviteServerTransaction::onResponse(SipMessage& response) {
    // Provisional responses may come in any number, but after the first final one the rest are
    // dropped.
    if (mState != State::Trying && mState != State::Proceeding) return;
    const int code = response.header(h_StatusLine).statusCode();
    send(response);
    enter(code < 200 ? State::Proceeding : State::Completed);
}

void NonInviteServerTransaction::enter(State next) {
    mState = next;
    // Over UDP the transaction stays to answer copies of the request, for 32 s if T1 is 500 ms.
    if (next == State::Completed)
        startTimer(TransactionTimer::J, isReliable() ? 0 : 64 * Timer::T1);
    if (next == State::Terminated) end();
}

void NonInviteServerTransaction::onTimer(TransactionTimer timer) {
    const bool answered = mState == State::Completed;
    if (timer == TransactionTimer::J) enter(State::Terminated);
    // Proceeding counts as unanswered too: a provisional response alone does not keep the
    // transaction beyond this timer.
    if (timer == TransactionTimer::Unanswered && !answered) {
        endUnanswered();
        enter(State::Terminated);
    }
}

}  // namespace resip
