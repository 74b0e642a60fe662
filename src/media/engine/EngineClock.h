#pragma once

#include <cstdint>

namespace webrtc {
inline namespace engine {

/// The clock of both media engines. Any thread.
namespace EngineClock {

/// Monotonic.
std::int64_t ms();

/// Since 1900, as RTCP counts. Set by the wall clock at its first use and monotonic from then on.
std::int64_t ntpMs();

}  // namespace EngineClock
}  // namespace engine
}  // namespace webrtc
