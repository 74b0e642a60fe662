#include "DeviceControl.h"

#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {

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
    if (wasOpen) {
        trace(TraceKind::Info, "%s device is modified while %s is active...");
        stop(direction);
    }
    const bool chosen = mDevice->choose(direction, index) == 0;
    if (wasOpen) {
        trace(TraceKind::Info, "%s %s is now being restored...");
        start(direction);
        if (mState[direction] == MarkedForRetry) {
            trace(TraceKind::Error, "%s failed to start %s. Marked for retry.");
        }
    }
    return chosen;
}

void DeviceControl::restart(AudioDevice::Direction direction) {
    if (!isOpen(direction)) return;
    stop(direction);
    start(direction);
}

void DeviceControl::start(AudioDevice::Direction direction) {
    if (mDevice->start(direction, mClient) == 0) {
        mState[direction] = Running;
        return;
    }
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
    if (mState[direction] == Running) mDevice->stop(direction);
    mClocks[direction].stop();
    mState[direction] = Closed;
}

}  // namespace engine
}  // namespace webrtc
