/*
 * Keeps each direction closed, running on the device, or marked for retry, with a clock calling
 * the client in the device's place. Opening and closing act only when the state differs; a restart
 * stops and starts what is open, and a change of device does so only for a direction marked for
 * retry. A device must have been handed over by `use` before a direction is opened or changed.
 */
#include "DeviceControl.h"

#include "../EngineClock.h"
#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {
namespace {

void warnIfSlow(AudioDevice::Direction direction, std::int64_t ms) {
    constexpr int kSlow = 3;
    // Whole seconds count: 2999 ms gives 2 and stays quiet, 3000 ms gives 3 and warns.
    const int seconds = static_cast<int>(ms / 1000);
    if (seconds < kSlow) return;
    Trace::write(TraceKind::Warning, "AudioDevice", -1,
                 "Took %d seconds to invoke %s()! This is abnormal and can lead to delays in call "
                 "setup. Try: a) Removing or disabling unecessary audio devices on the system, or "
                 "b) Upgrading audio device driver of current audio device",
                 seconds, direction == AudioDevice::Record ? "InitMicrophone" : "InitSpeaker");
}

}  // namespace

// Both directions close while the device still exists, since stopping calls it. A second call, as
// from the destructor, finds them closed and does nothing.
void DeviceControl::end() {
    close(AudioDevice::Record);
    close(AudioDevice::Playout);
    mDevice.reset();
}

void DeviceControl::open(AudioDevice::Direction direction) {
    if (!isOpen(direction)) start(direction);
}

void DeviceControl::close(AudioDevice::Direction direction) {
    if (isOpen(direction)) stop(direction);
}

bool DeviceControl::change(AudioDevice::Direction direction, int index) {
    const bool wasOpen = isOpen(direction);
    const char* const operation =
        direction == AudioDevice::Record ? "SetRecordingDevice()" : "SetPlayoutDevice()";
    const char* const subject = direction == AudioDevice::Record ? "recording" : "playout";
    const auto trace = [&](TraceKind kind, const char* format) {
        Trace::write(kind, "AudioDevice", -1, format, operation, subject);
    };
    if (wasOpen) trace(TraceKind::Info, "%s device is modified while %s is active...");
    const bool chosen = mDevice->choose(direction, index) == 0;
    if (wasOpen) trace(TraceKind::Info, "%s %s is now being restored...");
    // A running device takes the choice without a restart. Only a direction that lives on the
    // clock is started anew, also when the choice was refused, and may fail again.
    if (hasFailed(direction)) {
        restart(direction);
        if (hasFailed(direction)) {
            trace(TraceKind::Error, "%s failed to start %s. Marked for retry.");
        }
    }
    return chosen;
}

void DeviceControl::restart(AudioDevice::Direction direction) {
    // A closed direction stays closed: a restart never opens one.
    if (!isOpen(direction)) return;
    stop(direction);
    start(direction);
}

void DeviceControl::start(AudioDevice::Direction direction) {
    const std::int64_t began = EngineClock::ms();
    const int result = mDevice->start(direction, mClient);
    warnIfSlow(direction, EngineClock::ms() - began);
    if (result == 0) {
        mState[direction] = Running;
        return;
    }
    // The failure is not returned. The direction counts as open from here on, and `hasFailed`
    // tells the difference.
    mState[direction] = MarkedForRetry;
    if (direction == AudioDevice::Record) {
        mClocks[direction].start("VoiceRecord",
                                 [this] { mClient.recorded(std::array<std::int16_t, 480>{}, 0); });
    } else {
        mClocks[direction].start("VoicePlayout", [this] {
            std::array<std::int16_t, 480> unheard;
            mClient.playout(unheard, 0);
        });
    }
}

void DeviceControl::stop(AudioDevice::Direction direction) {
    // A device that did not start is not told to stop. Stopping a clock that never ran does
    // nothing, so both cases share the next line.
    if (mState[direction] == Running) mDevice->stop(direction);
    mClocks[direction].stop();
    mState[direction] = Closed;
}

}  // namespace engine
}  // namespace webrtc
