#pragma once

#include <sched.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <string>

namespace resip {

/// Gives the process, and what it starts, a network of its own: 127.0.0.1 and nothing else.
inline bool enterEmptyNetwork() {
    const std::string user = std::to_string(::getuid()), group = std::to_string(::getgid());
    if (::unshare(CLONE_NEWNET) != 0) {
        if (::unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return false;
        // As its root, or else the programs that it starts may do nothing there.
        std::ofstream("/proc/self/setgroups") << "deny";
        std::ofstream("/proc/self/uid_map") << "0 " << user << " 1";
        std::ofstream("/proc/self/gid_map") << "0 " << group << " 1";
    }
    return std::system("ip link set lo up") == 0;
}

/// Some peers do not use 127.0.0.1. This one has an address that they take.
inline constexpr const char* kOwnAddress = "10.9.9.1";
inline bool enterOwnNetwork() {
    return enterEmptyNetwork() && std::system("ip address add 10.9.9.1/32 dev lo") == 0;
}

}  // namespace resip
