#include "AckTransaction.h"

#include "base/Timer.h"

namespace resip {

void AckTransaction::onSent() {
    if (!mayBecomeDatagram()) return end();
    startTimer(TransactionTimer::F, Timer::TF);
}

}  // namespace resip
