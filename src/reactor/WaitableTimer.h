#pragma once

#include <chrono>

namespace Orvane::Utils {

/// Paces a sampling thread: its first tick comes ten periods after construction, then one every
/// period. Ticks that the thread was late for are skipped.
class WaitableTimer {
public:
    explicit WaitableTimer(int periodMs);
    /// Sleeps until the next tick.
    int wait();

private:
    const std::chrono::milliseconds mPeriod;
    std::chrono::steady_clock::time_point mNext;
};

}  // namespace Orvane::Utils
