#include "WaitableTimer.h"

#include <thread>

namespace Orvane::Utils {

WaitableTimer::WaitableTimer(int periodMs)
    : mPeriod(periodMs), mNext(std::chrono::steady_clock::now() + 10 * mPeriod) {}

int WaitableTimer::wait() {
    std::this_thread::sleep_until(mNext);
    // One tick may be pending while the thread works, like an event that stays set; older ones
    // are lost.
    mNext = std::max(mNext + mPeriod, std::chrono::steady_clock::now());
    return 0;
}

}  // namespace Orvane::Utils
