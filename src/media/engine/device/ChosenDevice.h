#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "platform/SoundServer.h"

namespace webrtc {
inline namespace engine {

/// The microphone or the speaker that was chosen, on the way to be open, or open. While it is
/// missing the default one serves, and the chosen one again as soon as it is back. Belongs to one
/// thread.
class ChosenDevice {
public:
    enum class State {
        Absent,   ///< no server, or no device that opens
        Opening,  ///< or the server hangs
        Running,
    };

    /// An empty `guid` is the default device.
    ChosenDevice(Orvane::SoundServer& server, Orvane::SoundDirection direction, std::string guid,
                 Orvane::SoundStream::Options options);

    /// True when so many samples can be read or written. Waits for that while the device runs, and
    /// otherwise returns at once: the caller goes on by the clock.
    bool wait(std::size_t samples);

    /// After a successful `wait`.
    Orvane::SoundStream& stream() { return *mStream; }
    State state() const { return mState; }

private:
    using Clock = std::chrono::steady_clock;
    void look();

    Orvane::SoundServer& mServer;
    const Orvane::SoundDirection mDirection;
    const std::string mChosen;
    const Orvane::SoundStream::Options mOptions;

    State mState = State::Absent;
    std::string mServing;
    std::unique_ptr<Orvane::SoundStream> mStream;  ///< null while it is absent
    Clock::time_point mNextLook{}, mNextOpening{};
};

}  // namespace engine
}  // namespace webrtc
