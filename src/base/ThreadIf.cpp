#include "ThreadIf.h"

#include <pthread.h>
#include <signal.h>
#include <unistd.h>

#include <cfenv>
#include <chrono>
#include <cstring>

namespace resip {
namespace {

/// A file that reaches the user's limit (`ulimit -f`) is like a full disk to this thread and those
/// that it starts. The signal would end the application, with all its calls.
void failInLargeFiles() {
    sigset_t signals;
    ::sigemptyset(&signals);
    ::sigaddset(&signals, SIGXFSZ);
    ::pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

}  // namespace

ThreadIf::~ThreadIf() {
    join();
}

void ThreadIf::run() {
    // The lock keeps a thread that deletes this object at once waiting, in `join`, until the
    // handle is stored.
    std::lock_guard lock(mMutex);
    mThread = std::thread([this] {
        // Applications that look for their own divisions by zero have each thread stop at one.
        std::fesetenv(FE_DFL_ENV);
        failInLargeFiles();
        thread();
    });
}

void ThreadIf::shutdown() {
    std::lock_guard lock(mMutex);
    mShutdown = true;
    mCondition.notify_all();
}

bool ThreadIf::waitForShutdown(int ms) const {
    std::unique_lock lock(mMutex);
    return mCondition.wait_for(lock, std::chrono::milliseconds(ms), [this] { return mShutdown; });
}

bool ThreadIf::isShutdown() const {
    std::lock_guard lock(mMutex);
    return mShutdown;
}

void ThreadIf::join() {
    std::thread thread;
    {
        std::lock_guard lock(mMutex);
        thread.swap(mThread);
    }
    if (!thread.joinable()) return;
    if (thread.get_id() == std::this_thread::get_id()) {
        thread.detach();
    } else {
        thread.join();
    }
}

void nameThisThread(const char* name) {
    char cut[16];  // what the kernel keeps, with the terminator
    std::strncpy(cut, name, sizeof cut - 1);
    cut[sizeof cut - 1] = '\0';
    ::pthread_setname_np(::pthread_self(), cut);
}

unsigned int thisThreadId() {
    static thread_local const auto id = static_cast<unsigned int>(::gettid());
    return id;
}

}  // namespace resip
