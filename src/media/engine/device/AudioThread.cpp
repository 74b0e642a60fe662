/*
 * Prepares the calling thread for sound: its name first, then its real-time priority.
 */
#include "AudioThread.h"

#include "base/ThreadIf.h"
#include "base/ThreadPriority.h"

namespace webrtc {
inline namespace engine {

void AudioThread::begin(const char* name) {
    resip::nameThisThread(name);
    resip::putThisThreadInRealTime();
}

}  // namespace engine
}  // namespace webrtc
