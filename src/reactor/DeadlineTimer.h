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

/// A one-shot timer of one reactor. Armed, it costs the reactor's turns nothing until it is due.
///
/// Its home is the reactor's thread. Calls from another thread take effect there, in their order,
/// and the destructor waits for that.
class DeadlineTimer final {
public:
    explicit DeadlineTimer(Reactor* reactor) : mReactor(reactor) {}
    ~DeadlineTimer();
    DeadlineTimer(const DeadlineTimer&) = delete;
    DeadlineTimer& operator=(const DeadlineTimer&) = delete;

    /// The delay that the next `async_wait` arms.
    void expires_from_now(std::uint32_t ms) { mDurationMs = ms; }
    /// Calls `handler` once when the delay has passed. Replaces what was armed before; the handler
    /// may arm the timer again from inside the call, or delete it.
    void async_wait(DeadlineTimerHandler* handler, unsigned short timerId, void* userData);
    void cancel();

private:
    friend class Reactor;
    struct Alarm {
        DeadlineTimerHandler* handler;
        unsigned short timerId;
        void* userData;
    };

    void arm(std::uint64_t dueMs, Alarm alarm);
    void disarm();
    void fire();

    Reactor* const mReactor;
    std::uint32_t mDurationMs = 0;
    Alarm mAlarm{};
    Reactor::TimerQueue::iterator mPlace{};  ///< counts while armed
    Reactor::TimerQueue::node_type mNode;  ///< kept while not armed: arming again allocates nothing
    bool mArmed = false;
};

}  // namespace resip
