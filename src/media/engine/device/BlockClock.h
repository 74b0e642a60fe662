#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

namespace webrtc {
inline namespace engine {

/// A thread that calls every 10 ms by absolute times, so that it neither drifts nor loses a block
/// when the machine was busy. The heart of all devices that have no clock of their own.
class BlockClock {
public:
    ~BlockClock() { stop(); }

    /// The system cuts the name to 15 characters.
    void start(const std::string& threadName, std::function<void()> block);

    /// No call comes afterwards. Waits for one that is under way, never for the next.
    void stop();
    bool running() const { return mThread.joinable(); }

private:
    std::mutex mMutex;  ///< for the wait between two calls
    std::condition_variable mStopping;
    bool mStop = false;
    std::thread mThread;
};

}  // namespace engine
}  // namespace webrtc
