/*
 * Callers leave one function in mWaiting and post one callback. The reactor's thread takes the
 * function out, at once or when the timer fires. Replacing only swaps mWaiting, since the callback
 * already under way picks it up.
 */
#include "ThrottledInvoker.h"

#include "base/Clock.h"

namespace Orvane::Utils {

ThrottledInvoker::ThrottledInvoker(resip::Reactor* reactor, std::uint32_t intervalMs)
    : mReactor(reactor), mIntervalMs(intervalMs), mTimer(reactor) {}

bool ThrottledInvoker::invoke(std::function<void()> function, WhilePending whilePending) {
    if (!function) return false;
    std::lock_guard lock(mMutex);
    if (mWaiting) {
        if (whilePending == WhilePending::Refuse) return false;
        mWaiting = std::move(function);
        return true;
    }
    mWaiting = std::move(function);
    // With an interval of 100, 101 ms since the last run is enough, 100 is not.
    const bool atOnce = !mLastInvokeMs || resip::Clock::monoMs() - *mLastInvokeMs > mIntervalMs;
    mReactor->post(resip::makeReadCallback(
        atOnce ? &ThrottledInvoker::invokeNow : &ThrottledInvoker::startTimer, this));
    return true;
}

void ThrottledInvoker::startTimer() {
    mTimer.expires_from_now(mIntervalMs);
    mTimer.async_wait(this, 0, nullptr);
}

void ThrottledInvoker::invokeNow() {
    std::function<void()> function;
    {
        std::lock_guard lock(mMutex);
        mLastInvokeMs = resip::Clock::monoMs();
        function = std::exchange(mWaiting, nullptr);
    }
    // Called unlocked, so the function may itself call invoke.
    function();
}

}  // namespace Orvane::Utils
