#include "EngineClock.h"

#include "base/Clock.h"

namespace webrtc {
inline namespace engine {

std::int64_t EngineClock::ms() {
    return static_cast<std::int64_t>(resip::Clock::monoMs());
}

std::int64_t EngineClock::ntpMs() {
    constexpr std::int64_t kUnixEpochSince1900 = 2'208'988'800'000;
    static const std::int64_t offset =
        static_cast<std::int64_t>(resip::Clock::wallMs() - resip::Clock::kUnixEpochMs) +
        kUnixEpochSince1900 - ms();
    return ms() + offset;
}

}  // namespace engine
}  // namespace webrtc
