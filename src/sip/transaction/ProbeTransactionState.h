#pragma once

#include "ClientTransaction.h"

namespace resip {

/// Finds out whether a destination answers at all: sends an OPTIONS at once to each of its
/// addresses of one IP version. The first final response of any of them, or the first failure to
/// send, ends it.
class ProbeTransactionState final : public ClientTransaction {
public:
    /// It carries X-Connectivity-Probe-V4 or -V6. The copies are numbered in that header.
    static bool isProbeRequest(const SipMessage& message);

    ProbeTransactionState(TransactionController& controller, std::unique_ptr<SipMessage> request,
                          TransactionUser* user)
        : ClientTransaction(controller, std::move(request), user) {}
    void onTimer(TransactionTimer timer) override;
    void onSendFailed(TransportFailure reason, int detail) override;

private:
    enum class State { Dns, Probing, Completed };

    void useTargets() override;
    void onSent() override { mState = State::Probing; }
    void dispatch(std::unique_ptr<SipMessage> response) override;
    bool isTrying() const override { return mState != State::Completed; }
    void fail(std::unique_ptr<SipMessage> response) override { finish(std::move(response)); }
    void finish(std::unique_ptr<SipMessage> response);

    State mState = State::Dns;
};

}  // namespace resip
