#include "ChosenDevice.h"

namespace webrtc {
inline namespace engine {

using namespace std::chrono_literals;

void ChosenDevice::choose(std::string guid) {
    mChosen = std::move(guid);
    mNextLook = {};
}

bool ChosenDevice::wait(std::size_t samples) {
    constexpr auto kPatience = 100ms;
    if (Clock::now() >= mNextLook) look();
    if (!mStream) return false;
    const bool isInTime =
        mHasDevice && mStream->wait(samples, mState == State::Running ? kPatience : 0ms);
    if (mStream->state() == Orvane::SoundStream::State::Gone) {
        mStream.reset();
        mState = State::Absent;
        mNextLook = mNextOpening;
        return false;  // also when the device goes just after it was in time
    }
    mState = isInTime ? State::Running : State::Opening;
    return isInTime;
}

void ChosenDevice::look() {
    constexpr auto kInterval = 500ms, kUntilConnected = 50ms;
    const std::string kDefault;
    const std::string serving = mServer.isMissing(mDirection, mChosen) ? kDefault : mChosen;
    mNextLook = Clock::now() + kInterval;
    // In the place of a missing microphone the server gives what the speaker plays.
    const bool hasDevice = !mServer.isMissing(mDirection, kDefault);
    if (mStream && hasDevice == mHasDevice && serving == mServing) return;

    const auto previous = std::exchange(mStream, mServer.open(mDirection, serving, mOptions));
    mHasDevice = hasDevice;
    mServing = serving;
    mState = mStream ? State::Opening : State::Absent;
    mNextOpening = mNextLook;
    if (!mStream) mNextLook = Clock::now() + kUntilConnected;
}

}  // namespace engine
}  // namespace webrtc
