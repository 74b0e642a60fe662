#include "ThreadPriority.h"

#include <linux/capability.h>
#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace resip {
namespace {

/// Whoever asks in vain is refused, but in some sandboxes that is the end of the process
/// (`SystemCallFilter=~@resources` of systemd).
bool mayRaiseThreads(__rlimit_resource limit) {
    rlimit allowed{};
    ::getrlimit(limit, &allowed);
    __user_cap_header_struct thisThread{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct held[_LINUX_CAPABILITY_U32S_3] = {};
    ::syscall(SYS_capget, &thisThread, held);
    return allowed.rlim_cur > 0 || held[0].effective & 1u << CAP_SYS_NICE;
}

}  // namespace

void raiseThisThread(int niceness) {
    if (!mayRaiseThreads(RLIMIT_NICE)) return;
    ::setpriority(PRIO_PROCESS, static_cast<id_t>(::gettid()), niceness);
}

void putThisThreadInRealTime() {
    if (!mayRaiseThreads(RLIMIT_RTPRIO)) return;
    sched_param lowest{};
    lowest.sched_priority = ::sched_get_priority_min(SCHED_RR);
    ::pthread_setschedparam(::pthread_self(), SCHED_RR, &lowest);
}

}  // namespace resip
