#pragma once

#include <array>
#include <memory>

#include "AudioDevice.h"
#include "BlockClock.h"

namespace webrtc {
inline namespace engine {

/// Opens, closes and changes the engine's device, each direction for itself. Where the device does
/// not start, a clock takes its place: calls, files and tones go on, and the next change or restart
/// tries again.
class DeviceControl {
public:
    explicit DeviceControl(AudioDevice::Client& client) : mClient(client) {}
    ~DeviceControl() { end(); }

    void use(std::unique_ptr<AudioDevice> device) { mDevice = std::move(device); }

    /// Closes both directions and gives the device up.
    void end();

    /// Null until `use`, and after `end`.
    AudioDevice* device() const { return mDevice.get(); }

    /// What is open stays so.
    void open(AudioDevice::Direction direction);
    void close(AudioDevice::Direction direction);
    bool isOpen(AudioDevice::Direction direction) const { return mState[direction] != Closed; }

    /// A clock stands in for the device.
    bool hasFailed(AudioDevice::Direction direction) const {
        return mState[direction] == MarkedForRetry;
    }

    /// False when the device cannot be chosen; the direction goes on with the one before.
    bool change(AudioDevice::Direction direction, int index);
    void restart(AudioDevice::Direction direction);

private:
    enum State { Closed, Running, MarkedForRetry };
    void start(AudioDevice::Direction direction);
    void stop(AudioDevice::Direction direction);

    AudioDevice::Client& mClient;
    std::unique_ptr<AudioDevice> mDevice;
    std::array<State, 2> mState{};
    std::array<BlockClock, 2> mClocks;
};

}  // namespace engine
}  // namespace webrtc
