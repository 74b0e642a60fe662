#pragma once

#include <atomic>
#include <cstdint>

namespace resip {

/// The timers of SIP transactions in milliseconds (RFC 3261, table 4). They serve every stack of
/// the process; any thread may set one, which leaves the others as they are.
struct Timer {
    using Value = std::atomic<std::uint64_t>;

    static inline Value T1{500};
    static inline Value T2{4000};
    static inline Value T4{5000};
    static inline Value TB{32'000};
    static inline Value TD{32'000};
    static inline Value TF{32'000};
    static inline Value TH{32'000};
};

}  // namespace resip
