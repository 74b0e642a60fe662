/*
 * Runs any request other than INVITE: repeats it over unreliable transports until a final response
 * comes, then lingers in Completed to absorb late copies. Responses enter through `dispatch`,
 * timers through `onTimer`, and both change the state through `enter`.
 */
#include "NonInviteClientTransaction.h"

#include "base/Timer.h"

namespace resip {

void NonInviteClientTransaction::onSent() {
    if (isReliable()) return;
    mRetransmitMs = Timer::T1;
    startTimer(TransactionTimer::E, mRetransmitMs);
}

void NonInviteClientTransaction::enter(State next) {
    mState = next;
    if (next == State::Completed) {
        // Nothing may send the request again from here on; the `waiting` check in `onTimer` keeps
        // a late timer E from trying.
        forgetRequest();
        startTimer(TransactionTimer::K, isReliable() ? 0 : Timer::T4.load());
    }
    if (next == State::Terminated) end();
}

void NonInviteClientTransaction::onTimer(TransactionTimer timer) {
    const bool waiting = mState == State::Trying || mState == State::Proceeding;
    switch (timer) {
        case TransactionTimer::E:
            if (!waiting || isReliable()) break;
            sendAgain();
            // With T1 at 500 ms and T2 at 4000 the waits are 500, 1000, 2000, 4000, 4000. After a
            // provisional response it is T2 at once.
            mRetransmitMs = mState == State::Proceeding
                                ? Timer::T2.load()
                                : std::min<std::uint64_t>(2 * mRetransmitMs, Timer::T2);
            startTimer(TransactionTimer::E, mRetransmitMs);
            break;
        case TransactionTimer::F:
            if (waiting) fail(makeTimeout());
            break;
        case TransactionTimer::K:
            enter(State::Terminated);
            break;
        default:
            break;
    }
}

// Goes straight to Terminated, without Completed and its timer K.
void NonInviteClientTransaction::fail(std::unique_ptr<SipMessage> response) {
    respond(std::move(response));
    enter(State::Terminated);
}

void NonInviteClientTransaction::dispatch(std::unique_ptr<SipMessage> response) {
    if (mState != State::Trying && mState != State::Proceeding) return;
    const int code = response->header(h_StatusLine).statusCode();
    respond(std::move(response));
    enter(code < 200 ? State::Proceeding : State::Completed);
}

}  // namespace resip
