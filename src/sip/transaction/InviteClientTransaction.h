/*
 * Declares the client side of an INVITE, a state machine driven by responses and timers. The base
 * class holds the request, and this class adds the state, the repeat interval and the ACK for
 * failures.
 */
#pragma once

#include "ClientTransaction.h"

namespace resip {

/// RFC 3261 figure 5, with the Accepted state of RFC 6026.
class InviteClientTransaction final : public ClientTransaction {
public:
    InviteClientTransaction(TransactionController& controller, std::unique_ptr<SipMessage> request,
                            TransactionUser* user)
        : ClientTransaction(controller, std::move(request), user) {}
    void onTimer(TransactionTimer timer) override;

private:
    enum class State { Calling, Proceeding, Completed, Accepted, Terminated };
    void onSent() override;
    void dispatch(std::unique_ptr<SipMessage> response) override;
    bool isTrying() const override { return mState == State::Calling; }
    void fail(std::unique_ptr<SipMessage> response) override;
    void enter(State next);
    void acknowledge(const SipMessage& response);

    State mState = State::Calling;
    // The current wait of timer A, set by `onSent` and doubled at each repeat.
    std::uint64_t mRetransmitMs = 0;
    // Null until the first response of 300 or above.
    std::unique_ptr<SipMessage> mAck;
};

}  // namespace resip
