#pragma once

#include "Data.h"

namespace resip {

/// Random numbers that nobody can foresee, for keys as well as for ids. Any thread.
class Random {
public:
    /// 0 to INT_MAX.
    static int getRandom();
    static std::uint32_t getCryptoRandom();
    static Data getCryptoRandom(std::size_t bytes);

    /// Twice as many lower-case digits as `bytes`.
    static Data cryptoHex(std::size_t bytes) { return getCryptoRandom(bytes).hex(); }
    static Data randomHex(std::size_t bytes) { return cryptoHex(bytes); }
    static Data cryptoBase64(std::size_t bytes) { return getCryptoRandom(bytes).toBase64(); }
};

}  // namespace resip
