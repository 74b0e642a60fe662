#pragma once

#include <sched.h>

#include <cstdlib>

namespace resip {

/// Some peers do not use 127.0.0.1. This gives the process, and what it starts, a network of its
/// own with an address that they take.
inline constexpr const char* kOwnAddress = "10.9.9.1";
inline bool enterOwnNetwork() {
    if (::unshare(CLONE_NEWNET) != 0 && ::unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return false;
    return std::system("ip link set lo up && ip address add 10.9.9.1/32 dev lo") == 0;
}

}  // namespace resip
