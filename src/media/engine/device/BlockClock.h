#pragma once

#include <atomic>
#include <functional>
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

    /// No call comes afterwards.
    void stop();
    bool running() const { return mThread.joinable(); }

private:
    std::atomic<bool> mStop{false};
    std::thread mThread;
};

}  // namespace engine
}  // namespace webrtc
