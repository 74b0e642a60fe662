#include "BlockClock.h"

#include <chrono>

#include "base/ThreadIf.h"

namespace webrtc {
inline namespace engine {

void BlockClock::start(const std::string& threadName, std::function<void()> block) {
    stop();
    mStop = false;
    mThread = std::thread([this, threadName, block = std::move(block)] {
        resip::nameThisThread(threadName.c_str());
        auto next = std::chrono::steady_clock::now();
        while (!mStop) {
            block();
            next += std::chrono::milliseconds(10);
            std::this_thread::sleep_until(next);
        }
    });
}

void BlockClock::stop() {
    mStop = true;
    if (mThread.joinable()) mThread.join();
}

}  // namespace engine
}  // namespace webrtc
