#pragma once

#include <array>
#include <atomic>
#include <thread>

#include "AudioDevice.h"
#include "ChosenDevice.h"

namespace webrtc {
inline namespace engine {

/// The microphones and speakers of the system's sound server.
///
/// Each direction has a thread that goes at its device's pace. While there is none, or the server
/// does not answer, the thread goes on by the clock: a call outlives all that.
class SoundServerDevice final : public AudioDevice {
public:
    /// `isFast` asks for 10 ms in the speaker instead of 20, from its next start. A speaker may
    /// take seconds to open: a call goes on meanwhile, other sounds are heard from their beginning.
    SoundServerDevice(const std::atomic<bool>& isFast, bool isForCalls)
        : mIsFast(isFast), mIsForCalls(isForCalls) {}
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
        std::mutex mutex;  // for the guid, when the owner writes and the thread reads it
        std::atomic<bool> isChosenAnew{false};
        std::thread thread;
        std::atomic<bool> stop{false};
    };
    /// The chosen device, or the default one while that is unplugged.
    std::string serving(Direction direction) const;
    void run(Direction direction, Client& client);
    void change(Direction direction, ChosenDevice& device);
    void awaitSpeaker(ChosenDevice& speaker, const Way& way) const;

    const std::shared_ptr<Orvane::SoundServer> mServer = Orvane::SoundServer::shared();
    const std::atomic<bool>& mIsFast;
    const bool mIsForCalls;
    std::array<Way, 2> mWays;
};

}  // namespace engine
}  // namespace webrtc
