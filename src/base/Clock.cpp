#include "Clock.h"

#include <chrono>

namespace resip::Clock {
namespace {

template <typename Source>
std::uint64_t microsOf() {
    const auto now = Source::now().time_since_epoch();
    return static_cast<std::uint64_t>(
        std::chrono::duration_cast<std::chrono::microseconds>(now).count());
}

}  // namespace

std::uint64_t wallMicros() {
    return microsOf<std::chrono::system_clock>() + kUnixEpochMs * 1000;
}
std::uint64_t wallMs() {
    return wallMicros() / 1000;
}
std::uint64_t monoMicros() {
    return microsOf<std::chrono::steady_clock>();
}
std::uint64_t monoMs() {
    return monoMicros() / 1000;
}

}  // namespace resip::Clock
