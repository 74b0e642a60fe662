#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "AudioDevice.h"
#include "platform/SoundServer.h"

namespace webrtc {
inline namespace engine {

/// The microphones and speakers of the system's sound server.
///
/// Each direction has a thread that opens its device and goes at its pace. While there is none, or
/// the server does not answer, the thread goes on by the clock and tries again: a call outlives all
/// that.
class SoundServerDevice final : public AudioDevice {
public:
    /// `onLost` is called on the server's thread when the connection breaks. `isFast` asks for 10
    /// ms in the speaker instead of 20, from its next opening.
    SoundServerDevice(std::function<void()> onLost, const std::atomic<bool>& isFast);
    ~SoundServerDevice() override;

    int start(Direction direction, Client& client) override;
    void stop(Direction direction) override;
    std::vector<Info> list(Direction direction) const override;
    int choose(Direction direction, int index) override;
    int setVolume(Direction direction, unsigned volume) override;
    int volume(Direction direction, unsigned& volume) const override;
    bool hasMicrophone() const override { return true; }

private:
    struct Way {
        std::string guid;  // empty: the default
        std::thread thread;
        std::atomic<bool> stop{false};
    };
    void run(Direction direction, Client& client);

    const std::shared_ptr<Orvane::SoundServer> mServer = Orvane::SoundServer::shared();
    const std::atomic<bool>& mIsFast;
    int mWatch;
    std::array<Way, 2> mWays;
};

}  // namespace engine
}  // namespace webrtc
