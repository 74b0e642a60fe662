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
///
/// A wireless headset has a microphone only while a call records, from whatever there is. So a call
/// asks for one even where there is none, and leaves no device before it has asked for the next.
class ChosenDevice {
public:
    enum class State {
        Absent,   ///< no server, or no device that opens
        Opening,  ///< or the server hangs
        Running,
    };

    /// The default device, until another one is chosen.
    ChosenDevice(Orvane::SoundServer& server, Orvane::SoundDirection direction,
                 Orvane::SoundStream::Options options)
        : mServer(server), mDirection(direction), mOptions(options) {}

    /// An empty `guid` is the default device.
    void choose(std::string guid);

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
    const Orvane::SoundStream::Options mOptions;
    std::string mChosen;

    State mState = State::Absent;
    std::string mServing;
    bool mHasDevice = false;  ///< or else what the stream brings is no microphone's
    std::unique_ptr<Orvane::SoundStream> mStream;  ///< null while it is absent
    Clock::time_point mNextLook{}, mNextOpening{};
};

}  // namespace engine
}  // namespace webrtc
