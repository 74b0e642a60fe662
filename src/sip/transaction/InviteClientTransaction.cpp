/*
 * Runs an INVITE from sending to its end: it repeats the request over unreliable transports,
 * passes responses to the user and acknowledges failures itself. `dispatch` and `onTimer` decide
 * by `mState`, and `enter` makes each change of state and starts the timer that the new state
 * needs. Timers are not stopped here when the state changes, so the handlers of A, B and Cancelled
 * check the state first.
 */
#include "InviteClientTransaction.h"

#include "TransactionController.h"
#include "base/Timer.h"
#include "sip/transport/MessageDecorator.h"

namespace resip {

void InviteClientTransaction::onSent() {
    if (isReliable()) return;
    mRetransmitMs = Timer::T1;
    startTimer(TransactionTimer::A, mRetransmitMs);
}

void InviteClientTransaction::enter(State next) {
    mState = next;
    switch (next) {
        case State::Calling:
        case State::Proceeding:
            break;
        case State::Completed:
            // Over a reliable transport no repeated responses need absorbing, so the wait is 0.
            // The end still comes through `onTimer`, not from within `dispatch`.
            startTimer(TransactionTimer::D, isReliable() ? 0 : Timer::TD.load());
            break;
        case State::Accepted:
            // With T1 at 500 ms this is 32 s, in which further 2xx responses still reach the user.
            startTimer(TransactionTimer::M, 64 * Timer::T1);
            break;
        case State::Terminated:
            tellEnd();
            end();
            break;
    }
}

void InviteClientTransaction::onTimer(TransactionTimer timer) {
    switch (timer) {
        case TransactionTimer::A:
            if (mState != State::Calling || isReliable()) break;
            sendAgain();
            // Doubles without an upper limit: 500, 1000, 2000, 4000 ms and so on for a T1 of 500.
            // It stops when a response moves the state out of Calling.
            mRetransmitMs *= 2;
            startTimer(TransactionTimer::A, mRetransmitMs);
            break;
        case TransactionTimer::B:
            // Any provisional response ends the danger of this timeout, as the state is Proceeding
            // then and the callee may ring for long.
            if (mState == State::Calling) fail(makeTimeout());
            break;
        case TransactionTimer::Cancelled:
            if (mState == State::Proceeding) enter(State::Terminated);
            break;
        case TransactionTimer::D:
        case TransactionTimer::M:
            enter(State::Terminated);
            break;
        default:
            break;
    }
}

void InviteClientTransaction::fail(std::unique_ptr<SipMessage> response) {
    respond(std::move(response));
    enter(State::Terminated);
}

void InviteClientTransaction::dispatch(std::unique_ptr<SipMessage> response) {
    const int code = response->header(h_StatusLine).statusCode();
    switch (mState) {
        case State::Calling:
        case State::Proceeding:
            // Must come before `respond`, which takes the response away; `code` is read at the top
            // for the same reason. A 2xx gets no ACK here, since that is up to the user.
            if (code >= 300) acknowledge(*response);
            respond(std::move(response));
            // 180 leads to Proceeding, 200 to Accepted, 486 to Completed.
            enter(code < 200 ? State::Proceeding : code < 300 ? State::Accepted : State::Completed);
            break;
        case State::Completed:
            // Our ACK was lost, or a place answers that the CANCEL missed: proxies pass that on
            // even after a failure (RFC 3261 16.7), and the user hangs up.
            if (code >= 300) acknowledge(*response);
            if (code >= 200 && code < 300) respond(std::move(response));
            break;
        case State::Accepted:
            // Again, or from another fork: the user acknowledges each.
            if (code >= 200 && code < 300) respond(std::move(response));
            break;
        case State::Terminated:
            break;
    }
}

/// RFC 3261 17.1.1.3
void InviteClientTransaction::acknowledge(const SipMessage& response) {
    // Built at the first failure response and kept for repeats. Only To comes from the response,
    // as it carries the tag the server added; the rest comes from the INVITE.
    if (!mAck) {
        const SipMessage& invite = sentRequest();
        mAck = std::make_unique<SipMessage>();
        mAck->header(h_RequestLine) = invite.header(h_RequestLine);
        mAck->header(h_RequestLine).setMethod(ACK);
        // Just the topmost Via: its branch lets the server match the ACK to the INVITE.
        mAck->header(h_Vias).push_back(invite.header(h_Vias).front());
        if (invite.exists(h_Routes)) mAck->header(h_Routes) = invite.header(h_Routes);
        mAck->header(h_From) = invite.header(h_From);
        mAck->header(h_To) = response.header(h_To);
        mAck->header(h_CallID) = invite.header(h_CallID);
        mAck->header(h_CSeq) = CSeq(invite.header(h_CSeq).sequence(), ACK);
        mAck->header(h_MaxForwards).setNumber(70);
        const auto& decorator = invite.outboundDecorator();
        if (decorator && decorator->copyToStackFailureAcks()) mAck->setOutboundDecorator(decorator);
    }
    // Copies go out, so that sending leaves the kept ACK and the target as they are for the next
    // repeat.
    SipMessage ack(*mAck);
    Tuple destination = target();
    mController.selector().transmit(ack, destination, {});
}

}  // namespace resip
