/*
 * Translates between crypto suites, their SDP codes and their key lengths by one table. The enum
 * value is the index, so the rows must keep the enum's order.
 */
#include "SrtpCryptoSuite.h"

#include "MediaStream.h"

namespace flowmanager {
namespace {

struct Suite {
    const char* text;
    int sdpCode;
    // Master key and salt together, in bytes: 16 + 14 = 30 for AES_CM_128, 32 + 12 = 44 for
    // AES_256_GCM.
    std::size_t keyLength;
};

constexpr Suite kSuites[] = {
    {"SRTP_AES_CM_128_HMAC_SHA1_32", 2, 30}, {"SRTP_AES_CM_128_HMAC_SHA1_80", 1, 30},
    {"SRTP_AES_256_CM_HMAC_SHA1_32", 5, 46}, {"SRTP_AES_256_CM_HMAC_SHA1_80", 4, 46},
    {"SRTP_AES_192_CM_HMAC_SHA1_32", 7, 38}, {"SRTP_AES_192_CM_HMAC_SHA1_80", 6, 38},
    {"SRTP_AEAD_AES_128_GCM", 8, 28},        {"SRTP_AEAD_AES_256_GCM", 9, 44},
    {"SRTP_CRYPTO_SUITE_INVALID", 0, 30},
};

}  // namespace

const char* srtpCryptoSuiteToString(SrtpCryptoSuite suite) {
    return kSuites[suite].text;
}

SrtpCryptoSuite MediaStream::fromSdpCryptoSuite(int code) {
    // The last row is not searched, so an unknown code, 0 included, gives InvalidCryptoSuite.
    for (int suite = AesCm128Tag32; suite < InvalidCryptoSuite; ++suite) {
        if (kSuites[suite].sdpCode == code) return static_cast<SrtpCryptoSuite>(suite);
    }
    return InvalidCryptoSuite;
}

int MediaStream::toSdpCryptoSuite(SrtpCryptoSuite suite) {
    return kSuites[suite].sdpCode;
}

SrtpCryptoPolicy MediaStream::getSrtpCryptoPolicy(SrtpCryptoSuite suite) {
    return {kSuites[suite].keyLength};
}

}  // namespace flowmanager
