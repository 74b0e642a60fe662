#include "DeadlineTimer.h"

#include <cstdio>

#include "base/Clock.h"

namespace resip {

DeadlineTimer::DeadlineTimer(Reactor* reactor) : mReactor(reactor) {}

DeadlineTimer::~DeadlineTimer() {
    // On the reactor's own thread even when it is stopping: the last turn may still walk the map.
    if (mReactor->isCurrentThread() || mReactor->isRunning()) {
        mReactor->safeUnregisterEventHandler(this);
    }
}

void DeadlineTimer::async_wait(DeadlineTimerHandler* handler, unsigned short timerId,
                               void* userData) {
    mExpiryMs = Clock::monoMs() + mDurationMs;
    mHandler = handler;
    mTimerId = timerId;
    mUserData = userData;
    if (mReactor->isCurrentThread()) {
        mReactor->registerEventHandler(this);
    } else {
        mReactor->post(makeReadCallback(&Reactor::registerEventHandler, mReactor, this));
    }
}

void DeadlineTimer::cancel() {
    mDurationMs = 0;
    mHandler = nullptr;
    mReactor->safeUnregisterEventHandler(this);
}

void DeadlineTimer::process(FdSet&) {
    if (!mHandler || Clock::monoMs() < mExpiryMs) return;
    // Before the call: the handler may arm the timer again, or delete it.
    mReactor->unregisterEventHandler(this);
    mHandler->onTimer(mTimerId, mUserData);
}

std::uint32_t DeadlineTimer::timeTillNext() {
    if (!mHandler) return kNoLimit;
    const auto now = Clock::monoMs();
    return now < mExpiryMs ? static_cast<std::uint32_t>(mExpiryMs - now) : 0;
}

const char* DeadlineTimer::name() const {
    if (!mHandler) return "DeadlineTimer(stopped)";
    std::snprintf(mName, sizeof mName, "DeadlineTimer%u", mTimerId);
    return mName;
}

}  // namespace resip
