#include "AudioThread.h"

#include <pthread.h>
#include <sched.h>

#include "base/ThreadIf.h"

namespace webrtc {
inline namespace engine {

void AudioThread::begin(const char* name) {
    resip::nameThisThread(name);
    sched_param lowest{};
    lowest.sched_priority = ::sched_get_priority_min(SCHED_RR);
    ::pthread_setschedparam(::pthread_self(), SCHED_RR, &lowest);
}

}  // namespace engine
}  // namespace webrtc
