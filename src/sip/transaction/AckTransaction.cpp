#include "AckTransaction.h"

#include "base/Timer.h"

namespace resip {

void AckTransaction::onSent() {
    // There may be no connection yet, and never one to this address.
    isReliable() ? startTimer(TransactionTimer::F, Timer::TF) : end();
}

void AckTransaction::onSendFailed(TransportFailure reason, int detail) {
    const bool wasConnected = reason == TransportFailure::ConnectionUnknown ||
                              reason == TransportFailure::ConnectionException ||
                              reason == TransportFailure::FlowGone;
    // If it has got lost all the same, the 2xx comes again.
    wasConnected ? end() : ClientTransaction::onSendFailed(reason, detail);
}

}  // namespace resip
