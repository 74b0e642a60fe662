#pragma once

#include <cstdint>

namespace reTurn {

/// When a TURN client renews what the server forgets otherwise (RFC 8656).
struct TurnPeriods {
    std::uint32_t allocationMs = 3'600'000;  ///< or 5/8 of the granted lifetime, if that is sooner
    std::uint32_t peerMs = 240'000;          ///< permissions last 5 minutes, channels 10
    std::uint32_t retryMs = 10'000;          ///< after a failure
    /// While media go by the allocation: a server that has been started anew forgets it, and says
    /// so only when asked.
    std::uint32_t inUseMs = 5'000;
};

}  // namespace reTurn
