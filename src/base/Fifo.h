#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

namespace resip {

/// An unbounded queue between threads that owns what it holds. Null entries are legal: they wake a
/// reader and carry nothing.
template <typename T>
class Fifo {
public:
    Fifo() = default;
    ~Fifo() { clear(); }
    Fifo(const Fifo&) = delete;
    Fifo& operator=(const Fifo&) = delete;

    /// Appends and wakes one reader. The queue owns the entry from here on.
    void add(T* entry) {
        std::unique_ptr<T> owned(entry);
        std::lock_guard lock(mMutex);
        mEntries.push_back(std::move(owned));
        // Under the lock, here and below: whoever wakes up may delete the queue.
        mCondition.notify_one();
    }

    /// Takes the oldest entry. `ms` 0 waits without limit, a negative value never waits. Null when
    /// nothing came, or when the entry itself is null.
    std::unique_ptr<T> getNext(int ms) {
        return getNext(ms, [](T*) {});
    }
    /// Calls `taken` with the entry before anybody can see that it has left the queue.
    template <typename Taken>
    std::unique_ptr<T> getNext(int ms, Taken taken) {
        std::unique_lock lock(mMutex);
        const auto generation = mInterruptsSeen;
        const auto ready = [&] {
            return !mEntries.empty() || mClosed || mInterrupts != generation;
        };
        if (ms == 0) {
            mCondition.wait(lock, ready);
        } else if (ms > 0) {
            mCondition.wait_for(lock, std::chrono::milliseconds(ms), ready);
        }
        if (ms >= 0) mInterruptsSeen = mInterrupts;
        if (mEntries.empty()) return nullptr;
        auto entry = std::move(mEntries.front());
        mEntries.pop_front();
        taken(entry.get());
        return entry;
    }

    /// Ends every wait that is under way. When there is none, the next one ends at once: its thread
    /// may have been about to wait.
    void interruptWaiters() {
        std::lock_guard lock(mMutex);
        ++mInterrupts;
        mCondition.notify_all();
    }

    /// Ends every wait, those to come as well. What is queued can still be taken.
    void close() {
        std::lock_guard lock(mMutex);
        mClosed = true;
        mCondition.notify_all();
    }

    std::size_t size() const {
        std::lock_guard lock(mMutex);
        return mEntries.size();
    }
    bool empty() const { return size() == 0; }

    /// Deletes what is queued, outside the lock.
    void clear() {
        std::deque<std::unique_ptr<T>> gone;
        std::lock_guard lock(mMutex);
        gone.swap(mEntries);
    }

    /// Deletes the entries that `matches`, in one pass; the others keep their order.
    template <typename Predicate>
    void removeIf(Predicate matches) {
        std::deque<std::unique_ptr<T>> gone;
        std::lock_guard lock(mMutex);
        std::deque<std::unique_ptr<T>> kept;
        for (auto& entry : mEntries) {
            (entry && matches(*entry) ? gone : kept).push_back(std::move(entry));
        }
        mEntries.swap(kept);
    }

private:
    mutable std::mutex mMutex;
    std::condition_variable mCondition;
    std::deque<std::unique_ptr<T>> mEntries;
    unsigned mInterrupts = 0;
    unsigned mInterruptsSeen = 0;  ///< by the latest reader that could wait
    bool mClosed = false;
};

}  // namespace resip
