#pragma once

#include <cstdint>
#include <deque>

#include "base/Clock.h"

namespace Orvane {
namespace SipAccount {

/// How often something happened in the time before it happened last.
class TimedEventCounter {
public:
    explicit TimedEventCounter(std::uint64_t windowSeconds) : mWindowMs(windowSeconds * 1000) {}

    void addEvent() {
        const auto now = resip::Clock::monoMs();
        mTimes.push_back(now);
        while (mTimes.front() + mWindowMs < now) mTimes.pop_front();
    }
    std::size_t count() const noexcept { return mTimes.size(); }
    void clear() { mTimes.clear(); }

private:
    const std::uint64_t mWindowMs;
    std::deque<std::uint64_t> mTimes;
};

}  // namespace SipAccount
}  // namespace Orvane
