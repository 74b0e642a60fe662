#pragma once

#include <cstdint>

namespace resip {

/// Wall time is for stamps alone and counts from 1601-01-01 UTC. Waits, expiries and retries use
/// the monotonic clock, which no change of the system's time moves, nor does it stop while the
/// machine sleeps.
namespace Clock {

inline constexpr std::uint64_t kUnixEpochMs = 11'644'473'600'000;

std::uint64_t wallMicros();
std::uint64_t wallMs();
std::uint64_t monoMicros();
std::uint64_t monoMs();

/// For tests of what waits for seconds: from now on the monotonic clock is ahead by so much more. A
/// loop that sleeps has to be woken to notice.
void skip(std::uint64_t ms);

}  // namespace Clock
}  // namespace resip
