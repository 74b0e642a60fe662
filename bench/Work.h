#pragma once

#include <sys/types.h>

#include <filesystem>
#include <fstream>
#include <string>

/// What the threads of a process have worked, in seconds. Those that have ended are left out.
inline double workOf(pid_t process) {
    double nanoseconds = 0;
    const auto threads = "/proc/" + std::to_string(process) + "/task";
    for (const auto& thread : std::filesystem::directory_iterator(threads)) {
        double worked = 0;
        std::ifstream(thread.path() / "schedstat") >> worked;
        nanoseconds += worked;
    }
    return nanoseconds / 1e9;
}
