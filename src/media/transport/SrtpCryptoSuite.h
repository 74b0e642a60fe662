#pragma once

#include <cstddef>
#include <cstdint>

#include "base/Data.h"

namespace flowmanager {

enum SrtpCryptoSuite {
    AesCm128Tag32,
    AesCm128Tag80,
    AesCm256Tag32,
    AesCm256Tag80,
    AesCm192Tag32,
    AesCm192Tag80,
    AesGcm128,
    AesGcm256,
    InvalidCryptoSuite
};

/// For log lines.
const char* srtpCryptoSuiteToString(SrtpCryptoSuite suite);

struct SrtpCryptoPolicy {
    std::size_t cipherKeyLength;  ///< master key and salt, in bytes
};

/// A key as the crypto attribute of a session description carries it (RFC 4568).
struct SrtpKey {
    SrtpCryptoSuite suite = InvalidCryptoSuite;
    resip::Data key;  ///< master key, then salt
    std::uint32_t mki = 0;
    unsigned mkiLength = 0;  ///< bytes of it in each packet; 0: none

    friend bool operator==(const SrtpKey&, const SrtpKey&) = default;
};

}  // namespace flowmanager
