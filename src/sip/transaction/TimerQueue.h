#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <map>

#include "base/Clock.h"

namespace resip {

/// What is due when, on the monotonic clock.
template <typename Event>
class TimerQueue {
public:
    /// The event may come a thirtieth of its time later, together with others: thousands end here
    /// each minute that nobody waits for, and each of them alone would wake the thread.
    void add(std::uint64_t ms, Event event) {
        const auto step = std::bit_floor(std::max<std::uint64_t>(ms / 32, 1));
        const auto due = std::max((Clock::monoMs() + ms + step - 1) / step * step, mEarliest);
        // Of two that are due together the older comes first.
        mEvents.emplace(due, std::move(event));
    }

    /// Milliseconds until the next event; 0: now.
    std::uint32_t untilNext() const {
        if (mEvents.empty()) return 0xFFFFFFFF;
        const auto now = Clock::monoMs();
        const auto due = mEvents.begin()->first;
        return due <= now
                   ? 0
                   : static_cast<std::uint32_t>(std::min<std::uint64_t>(due - now, 0xFFFFFFFE));
    }

    /// Hands over what is due, in order. What `handle` adds waits for the next call.
    template <typename Handler>
    void process(Handler handle) {
        const auto now = Clock::monoMs();
        mEarliest = now + 1;
        while (!mEvents.empty() && mEvents.begin()->first <= now) {
            auto entry = mEvents.extract(mEvents.begin());
            handle(entry.mapped());
        }
        mEarliest = 0;
    }

private:
    /// Many thousands wait for half a minute here. A sorted tree touches few of them when one is
    /// added or taken; a heap moves through all its memory.
    std::multimap<std::uint64_t, Event> mEvents;
    std::uint64_t mEarliest = 0;  ///< while events are being handled
};

}  // namespace resip
