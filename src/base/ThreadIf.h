#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>

namespace resip {

/// Base of an object that has a thread of its own.
class ThreadIf {
public:
    ThreadIf() = default;
    /// The thread must have ended, or been joined, before a derived class is gone.
    virtual ~ThreadIf();
    ThreadIf(const ThreadIf&) = delete;
    ThreadIf& operator=(const ThreadIf&) = delete;

    /// Starts the thread, once. It calls `thread()`, which may delete the object.
    virtual void run();
    /// Asks the thread to end; it looks at `isShutdown` or sleeps in `waitForShutdown`.
    virtual void shutdown();
    /// Sleeps until `shutdown`, at most `ms` milliseconds. True once it was asked for.
    virtual bool waitForShutdown(int ms) const;
    bool isShutdown() const;

    /// Waits for the thread to end; one caller does. On that very thread: lets it go instead.
    void join();

protected:
    virtual void thread() = 0;

private:
    std::thread mThread;
    bool mShutdown = false;
    mutable std::mutex mMutex;
    mutable std::condition_variable mCondition;
};

/// Names the calling thread for debuggers and /proc, cut to what the system takes.
void nameThisThread(const char* name);

/// The system's number of the calling thread.
unsigned int thisThreadId();

}  // namespace resip
