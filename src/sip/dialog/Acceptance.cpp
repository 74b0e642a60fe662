#include "Acceptance.h"

#include <algorithm>

#include "base/Clock.h"
#include "base/Timer.h"

namespace resip {

void Acceptance::begin(std::shared_ptr<SipMessage> response) {
    mResponse = std::move(response);
    mWaitMs = 0;
    mDeadlineMs = Clock::monoMs() + 64 * Timer::T1;
}

bool Acceptance::endWith(const SipMessage& ack) {
    const bool isMeant = mResponse && std::as_const(*mResponse).header(h_CSeq).sequence() ==
                                          ack.header(h_CSeq).sequence();
    if (isMeant) mResponse.reset();
    return isMeant;
}

std::shared_ptr<SipMessage> Acceptance::repeat() const {
    return Clock::monoMs() < mDeadlineMs ? mResponse : nullptr;
}

std::uint64_t Acceptance::nextWaitMs(std::uint64_t leastMs) {
    mWaitMs = mWaitMs ? std::min<std::uint64_t>(2 * mWaitMs, Timer::T2) : Timer::T1.load();
    mWaitMs = std::max(mWaitMs, leastMs);
    const std::uint64_t now = Clock::monoMs();
    return std::min(mWaitMs, std::max(mDeadlineMs, now) - now);
}

}  // namespace resip
