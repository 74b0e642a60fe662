#include "Clock.h"

#include <atomic>
#include <ctime>

namespace resip::Clock {
namespace {

std::uint64_t microsOf(clockid_t clock) {
    timespec now;
    ::clock_gettime(clock, &now);
    return static_cast<std::uint64_t>(now.tv_sec) * 1'000'000 +
           static_cast<std::uint64_t>(now.tv_nsec) / 1000;
}

std::atomic<std::uint64_t> skippedMicros{0};

}  // namespace

std::uint64_t wallMicros() {
    return microsOf(CLOCK_REALTIME) + kUnixEpochMs * 1000;
}
std::uint64_t wallMs() {
    return wallMicros() / 1000;
}
std::uint64_t monoMicros() {
    // It goes on while the machine sleeps, and so do registrations at their servers.
    return microsOf(CLOCK_BOOTTIME) + skippedMicros.load(std::memory_order_relaxed);
}
std::uint64_t monoMs() {
    return monoMicros() / 1000;
}

void skip(std::uint64_t ms) {
    skippedMicros += ms * 1000;
}

}  // namespace resip::Clock
