#include "ThreadPriority.h"

#include <linux/capability.h>
#include <linux/seccomp.h>
#include <pthread.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace resip {
namespace {

/// In some sandboxes whoever asks is ended (`SystemCallFilter=~@resources` of systemd). A child
/// finds out: nobody but us hears of its end, and it leaves no core.
bool endsWhoeverAsks() {
    if (::prctl(PR_GET_SECCOMP) != SECCOMP_MODE_FILTER) return false;
    const auto child = static_cast<pid_t>(::syscall(SYS_clone, 0, nullptr, nullptr, nullptr, 0));
    if (child == 0) {
        ::prctl(PR_SET_DUMPABLE, 0);
        ::setpriority(PRIO_PROCESS, 0, 0);
        const sched_param usual{};
        ::sched_setscheduler(0, SCHED_OTHER, &usual);
        ::syscall(SYS_exit_group, 0);
    }
    if (child < 0) return true;
    int status = 0;
    return TEMP_FAILURE_RETRY(::waitpid(child, &status, __WCLONE)) != child || status != 0;
}

/// Without a right to it nobody need ask.
bool mayRaiseThreads(__rlimit_resource limit) {
    rlimit allowed{};
    ::getrlimit(limit, &allowed);
    __user_cap_header_struct thisThread{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct held[_LINUX_CAPABILITY_U32S_3] = {};
    ::syscall(SYS_capget, &thisThread, held);
    if (allowed.rlim_cur == 0 && !(held[0].effective & 1u << CAP_SYS_NICE)) return false;
    static const bool isDeadly = endsWhoeverAsks();
    return !isDeadly;
}

}  // namespace

void raiseThisThread(int niceness) {
    if (!mayRaiseThreads(RLIMIT_NICE)) return;
    ::setpriority(PRIO_PROCESS, static_cast<id_t>(::gettid()), niceness);
}

void putThisThreadInRealTime() {
    // A program in real time has passed that on: the lowest of all places would be a step down.
    const int policy = ::sched_getscheduler(0);
    if (policy == SCHED_RR || policy == SCHED_FIFO || !mayRaiseThreads(RLIMIT_RTPRIO)) return;
    sched_param lowest{};
    lowest.sched_priority = ::sched_get_priority_min(SCHED_RR);
    ::pthread_setschedparam(::pthread_self(), SCHED_RR, &lowest);
}

}  // namespace resip
