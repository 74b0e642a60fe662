/*
 * Declares the state machine for a client request that is neither INVITE nor ACK, with overrides
 * for sending, responses, failures and timers.
 */
#pragma once

#include "ClientTransaction.h"

namespace resip {

/// RFC 3261 figure 6.
class NonInviteClientTransaction final : public ClientTransaction {
public:
    NonInviteClientTransaction(TransactionController& controller,
                               std::unique_ptr<SipMessage> request, TransactionUser* user)
        : ClientTransaction(controller, std::move(request), user) {}
    void onTimer(TransactionTimer timer) override;

private:
    enum class State { Trying, Proceeding, Completed, Terminated };
    void onSent() override;
    void dispatch(std::unique_ptr<SipMessage> response) override;
    // Proceeding no longer counts as trying here, while a probe counts as trying in every state
    // before Completed.
    bool isTrying() const override { return mState == State::Trying; }
    void fail(std::unique_ptr<SipMessage> response) override;
    void enter(State next);

    State mState = State::Trying;
    std::uint64_t mRetransmitMs = 0;
};

}  // namespace resip
