#pragma once

#include "Reactor.h"

namespace resip {

/// Hears that a timer is due, on the timer's reactor.
class DeadlineTimerHandler {
public:
    virtual void onTimer(unsigned short timerId, void* userData) = 0;

protected:
    ~DeadlineTimerHandler() = default;
};

/// A one-shot timer of one reactor. While it is armed only that reactor's thread touches it; an
/// owner on another thread gets rid of it with Reactor::safeDeleteEventHandler.
class DeadlineTimer final : public ReactorEventHandler {
public:
    explicit DeadlineTimer(Reactor* reactor);
    ~DeadlineTimer() override;

    /// The delay that the next `async_wait` arms.
    void expires_from_now(std::uint32_t ms) { mDurationMs = ms; }
    /// Calls `handler` once when the delay has passed. Replaces what was armed before; the handler
    /// may arm the timer again from inside the call.
    void async_wait(DeadlineTimerHandler* handler, unsigned short timerId, void* userData);
    void cancel();

    void process(FdSet& fds) override;
    void buildFdSet(FdSet&) override {}
    std::uint32_t timeTillNext() override;
    const char* name() const override;

private:
    Reactor* const mReactor;
    std::uint32_t mDurationMs = 0;
    std::uint64_t mExpiryMs = 0;
    DeadlineTimerHandler* mHandler = nullptr;  ///< null: not armed
    unsigned short mTimerId = 0;
    void* mUserData = nullptr;
    mutable char mName[24];
};

}  // namespace resip
