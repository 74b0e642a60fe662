#pragma once

#include "ClientTransaction.h"

namespace resip {

/// The ACK of a 2xx: sent once each time the user says so, and never answered.
class AckTransaction final : public ClientTransaction {
public:
    AckTransaction(TransactionController& controller, std::unique_ptr<SipMessage> request)
        : ClientTransaction(controller, std::move(request), nullptr) {}
    void onTimer(TransactionTimer) override { end(); }
    void onSendFailed(TransportFailure reason, int detail) override;

private:
    void onSent() override;
    void dispatch(std::unique_ptr<SipMessage>) override {}
    bool isTrying() const override { return true; }
    void fail(std::unique_ptr<SipMessage>) override { end(); }
};

}  // namespace resip
