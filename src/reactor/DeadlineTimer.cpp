#include "DeadlineTimer.h"

#include "base/Clock.h"

namespace resip {

DeadlineTimer::~DeadlineTimer() {
    if (mReactor->isCurrentThread()) {
        disarm();
    } else {
        mReactor->execute(makeReadCallback(&DeadlineTimer::disarm, this));
    }
}

void DeadlineTimer::async_wait(DeadlineTimerHandler* handler, unsigned short timerId,
                               void* userData) {
    const auto due = Clock::monoMs() + mDurationMs;
    const Alarm alarm{handler, timerId, userData};
    if (mReactor->isCurrentThread()) {
        arm(due, alarm);
    } else {
        mReactor->post(makeReadCallback(&DeadlineTimer::arm, this, due, alarm));
    }
}

void DeadlineTimer::cancel() {
    if (mReactor->isCurrentThread()) {
        disarm();
    } else {
        mReactor->post(makeReadCallback(&DeadlineTimer::disarm, this));
    }
}

void DeadlineTimer::arm(std::uint64_t dueMs, Alarm alarm) {
    disarm();
    mAlarm = alarm;
    auto& queue = mReactor->mTimers;
    if (mNode) {
        mNode.key() = dueMs;
        mPlace = queue.insert(std::move(mNode));
    } else {
        mPlace = queue.emplace(dueMs, Reactor::Due{nullptr, this});
    }
    mArmed = true;
}

void DeadlineTimer::disarm() {
    if (!std::exchange(mArmed, false)) return;
    mNode = mReactor->mTimers.extract(mPlace);
}

void DeadlineTimer::fire() {
    disarm();
    const Alarm alarm = mAlarm;  // the handler may delete this timer
    alarm.handler->onTimer(alarm.timerId, alarm.userData);
}

}  // namespace resip
