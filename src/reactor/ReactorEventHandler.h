#pragma once

#include <cstdint>

#include "base/FdSet.h"

namespace resip {

/// Something with sockets or a timer that a reactor serves, on the reactor's thread.
class ReactorEventHandler {
public:
    static constexpr std::uint32_t kNoLimit = 0xFFFFFFFF;

    virtual ~ReactorEventHandler() = default;

    /// After every wait, ready or not: look at your own sockets in the set and at the clock.
    virtual void process(FdSet& fds) = 0;
    /// Before every wait: add the sockets that matter now.
    virtual void buildFdSet(FdSet& fds) = 0;
    /// Milliseconds until `process` is needed whatever the sockets do; 0 asks for the next turn.
    virtual std::uint32_t timeTillNext() = 0;
    virtual const char* name() const = 0;
};

/// Hears how long a reactor is about to sleep.
class ReactorSelectTimeoutHandler {
public:
    virtual ~ReactorSelectTimeoutHandler() = default;
    virtual void onSelectTimeout(std::uint32_t ms) = 0;
};

}  // namespace resip
