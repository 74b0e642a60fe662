#pragma once

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <string>

namespace resip {

/// Leaves what the system's processes share, as its root or, elsewhere, as a root of its own.
inline bool leave(int shared) {
    const std::string user = std::to_string(::getuid()), group = std::to_string(::getgid());
    if (::unshare(shared) != 0) {
        if (::unshare(CLONE_NEWUSER | shared) != 0) return false;
        // As its root, or else the programs that it starts may do nothing there.
        std::ofstream("/proc/self/setgroups") << "deny";
        std::ofstream("/proc/self/uid_map") << "0 " << user << " 1";
        std::ofstream("/proc/self/gid_map") << "0 " << group << " 1";
    }
    return true;
}

/// Gives the process, and what it starts, a network of its own: 127.0.0.1 and nothing else.
inline bool enterEmptyNetwork() {
    return leave(CLONE_NEWNET) && std::system("ip link set lo up") == 0;
}

/// The process, and what it starts, know these hosts and no others: "::1 name", a line each.
inline bool knowHosts(const std::string& hosts) {
    const std::string file = testing::TempDir() + "hosts-" + std::to_string(::getpid());
    std::ofstream(file) << hosts;
    const bool isDone = leave(CLONE_NEWNS) && ::mount("", "/", "", MS_REC | MS_PRIVATE, "") == 0 &&
                        ::mount(file.c_str(), "/etc/hosts", "", MS_BIND, "") == 0;
    ::unlink(file.c_str());
    return isDone;
}

/// Some peers do not use 127.0.0.1. This one has an address that they take.
inline constexpr const char* kOwnAddress = "10.9.9.1";
inline bool enterOwnNetwork() {
    return enterEmptyNetwork() && std::system("ip address add 10.9.9.1/32 dev lo") == 0;
}

/// Two hosts in that network whose datagrams reach kOwnAddress, but not each other. `kind`: only
/// such are stopped.
inline constexpr const char* kSecluded[] = {"10.9.9.2", "10.9.9.3"};
inline bool addSecludedHosts(const std::string& kind = "meta l4proto udp") {
    return std::system(("ip address add 10.9.9.2/32 dev lo && ip address add 10.9.9.3/32 dev lo &&"
                        "nft 'table ip wall { set hosts { type ipv4_addr; elements = { 10.9.9.2, "
                        "10.9.9.3 } "
                        "}; chain in { type filter hook input priority 0; "
                        "ip saddr @hosts ip daddr @hosts " +
                        kind + " drop; }; }'")
                           .c_str()) == 0;
}

}  // namespace resip
