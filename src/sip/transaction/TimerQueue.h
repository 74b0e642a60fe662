#pragma once

#include <cstdint>
#include <queue>
#include <vector>

#include "base/Clock.h"

namespace resip {

/// What is due when, on the monotonic clock.
template <typename Event>
class TimerQueue {
public:
    void add(std::uint64_t ms, Event event) {
        mEntries.push({Clock::monoMs() + ms, mCount++, std::move(event)});
    }

    /// Milliseconds until the next event; 0: now.
    std::uint32_t untilNext() const {
        if (mEntries.empty()) return 0xFFFFFFFF;
        const auto now = Clock::monoMs();
        const auto due = mEntries.top().due;
        return due <= now
                   ? 0
                   : static_cast<std::uint32_t>(std::min<std::uint64_t>(due - now, 0xFFFFFFFE));
    }

    /// Hands over what is due, in order. What `handle` adds waits for the next call.
    template <typename Handler>
    void process(Handler handle) {
        const auto now = Clock::monoMs();
        const auto last = mCount;
        while (!mEntries.empty() && mEntries.top().due <= now && mEntries.top().order < last) {
            Event event = std::move(const_cast<Entry&>(mEntries.top()).event);
            mEntries.pop();
            handle(event);
        }
    }

private:
    struct Entry {
        std::uint64_t due;
        std::uint64_t order;  ///< of two that are due together the older comes first
        Event event;
        bool operator<(const Entry& other) const {
            return due != other.due ? due > other.due : order > other.order;
        }
    };
    std::priority_queue<Entry> mEntries;
    std::uint64_t mCount = 0;
};

}  // namespace resip
