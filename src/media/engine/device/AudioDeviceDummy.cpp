/*
 * Stands in for a sound card with one BlockClock for each direction. The record clock hands the
 * client blocks of zeros, and the playout clock asks for blocks and drops them, so both go on at
 * 10 ms a block with a delay of 0.
 */
#include "AudioDeviceDummy.h"

#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {
namespace {

void trace(const char* text) {
    Trace::write(TraceKind::ModuleCall, "AudioDevice", -1, "%s", text);
}

}  // namespace

AudioDeviceDummy::~AudioDeviceDummy() {
    trace("AudioDummy terminate");
}

int AudioDeviceDummy::start(Direction direction, Client& client) {
    if (direction == Record) {
        trace("AudioDeviceDummy StartRecording()");
        mRecord.start("AudioDeviceDummy_Record",
                      [&client] { client.recorded(std::array<std::int16_t, 480>{}, 0); });
    } else {
        trace("AudioDeviceDummy StartPlayout()");
        mPlayout.start("AudioDeviceDummy_Playout", [&client] {
            std::array<std::int16_t, 480> unheard;
            client.playout(unheard, 0);
        });
    }
    return 0;
}

// Returns once the clock's thread has ended, so the client may be destroyed afterwards.
void AudioDeviceDummy::stop(Direction direction) {
    trace(direction == Record ? "AudioDeviceDummy StopRecording"
                              : "AudioDeviceDummy StopPlayout()");
    (direction == Record ? mRecord : mPlayout).stop();
}

}  // namespace engine
}  // namespace webrtc
