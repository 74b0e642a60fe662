#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace resip {

/// A lock that its holder may take again.
class Mutex {
public:
    void lock() { mMutex.lock(); }
    void unlock() { mMutex.unlock(); }
    bool tryLock() { return mMutex.try_lock(); }
    bool tryLockFor(int ms) { return mMutex.try_lock_for(std::chrono::milliseconds(ms)); }

private:
    std::recursive_timed_mutex mMutex;
};

using RecursiveMutex = Mutex;

/// Holds a mutex for the length of a scope.
class [[nodiscard]] Lock {
public:
    explicit Lock(Mutex& mutex) : mMutex(mutex) { mMutex.lock(); }
    ~Lock() { mMutex.unlock(); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

private:
    Mutex& mMutex;
};

/// Wakes threads that wait while they hold a mutex exactly once. Wake-ups without a cause happen:
/// callers test their condition in a loop.
class Condition {
public:
    void wait(Mutex& mutex) { mCondition.wait(mutex); }
    /// True when signalled, false when `ms` milliseconds passed first.
    bool wait(Mutex& mutex, int ms) {
        return mCondition.wait_for(mutex, std::chrono::milliseconds(ms)) ==
               std::cv_status::no_timeout;
    }
    void signal() { mCondition.notify_one(); }
    void broadcast() { mCondition.notify_all(); }

private:
    std::condition_variable_any mCondition;
};

}  // namespace resip
