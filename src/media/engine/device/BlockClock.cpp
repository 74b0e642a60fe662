/*
 * Calls a function every 10 ms on a thread of its own. Deadlines advance by a fixed step, so late
 * calls are made up for by calls without a wait between them.
 */
#include "BlockClock.h"

#include <chrono>

#include "AudioThread.h"

namespace webrtc {
inline namespace engine {

void BlockClock::start(const std::string& threadName, std::function<void()> block) {
    // Assigning to a std::thread that is still joinable would end the process.
    stop();
    mStop = false;
    mThread = std::thread([this, threadName, block = std::move(block)] {
        using namespace std::chrono_literals;
        AudioThread::begin(threadName.c_str());
        auto next = std::chrono::steady_clock::now();
        std::unique_lock lock(mMutex);
        while (!mStop) {
            lock.unlock();
            block();
            next += 10ms;
            // A process that has slept for long does not make up for it.
            const auto now = std::chrono::steady_clock::now();
            // A call that ends 300 ms behind is followed by about 30 in a row; one 600 ms behind
            // starts afresh from now.
            if (now - next > 500ms) next = now;
            lock.lock();
            mStopping.wait_until(lock, next, [this] { return mStop; });
        }
    });
}

void BlockClock::stop() {
    {
        // Without the lock the notification could fall between the thread's look at the flag and
        // its sleep, and be lost.
        const std::lock_guard lock(mMutex);
        mStop = true;
    }
    mStopping.notify_one();
    if (mThread.joinable()) mThread.join();
}

}  // namespace engine
}  // namespace webrtc
