/*
 * Holds the cipher lists and keeps, for each usage, one list and one TLS version. The constructor
 * fills both arrays with defaults, and the getters and setters index them by usage. Each of these
 * asks `isKnown` first, so an unknown usage is logged and never reaches an array.
 */
#include <orvane/SslCipherOptions.h>

#include "LogSubsystem.h"

namespace Orvane {

// Static initialisers elsewhere may already construct options, so the lists come before them all.

[[gnu::init_priority(101)]] const orv::string kAeadCipherList =
    "TLS_AES_256_GCM_SHA384:TLS_CHACHA20_POLY1305_SHA256:TLS_AES_128_GCM_SHA256:"
    "ECDHE-RSA-AES256-GCM-SHA384:ECDHE-RSA-AES128-GCM-SHA256:"
    "DHE-RSA-AES256-GCM-SHA384:DHE-RSA-AES128-GCM-SHA256:"
    "ECDHE-ECDSA-AES256-GCM-SHA384:ECDHE-ECDSA-AES128-GCM-SHA256";

// Objects of equal priority in one file are constructed in the order they are defined. Each list
// that builds on another must therefore stand below it, or it would copy a string that does not
// exist yet.
[[gnu::init_priority(101)]] const orv::string kForwardSecretCipherList =
    kAeadCipherList +
    ":ECDHE-RSA-AES256-SHA384:ECDHE-RSA-AES128-SHA256:DHE-RSA-AES256-SHA256:DHE-RSA-AES128-SHA256:"
    "ECDHE-ECDSA-AES256-SHA384:ECDHE-ECDSA-AES128-SHA256";

[[gnu::init_priority(101)]] const orv::string kForwardSecretLegacyCipherList =
    kForwardSecretCipherList +
    ":DHE-RSA-AES256-SHA:DHE-RSA-AES128-SHA:ECDHE-RSA-AES256-SHA:ECDHE-RSA-AES128-SHA";

[[gnu::init_priority(101)]] const orv::string kDefaultCipherList =
    kForwardSecretCipherList +
    ":ECDHE-RSA-AES256-SHA:ECDHE-RSA-AES128-SHA:"
    "AES256-GCM-SHA384:AES128-GCM-SHA256:AES256-SHA256:AES128-SHA256:AES256-SHA:AES128-SHA:"
    "ECDHE-ECDSA-AES256-SHA:ECDHE-ECDSA-AES128-SHA:DHE-RSA-AES256-SHA:DHE-RSA-AES128-SHA";

// These are OpenSSL's names for groups of ciphers, not single suites.
[[gnu::init_priority(101)]] const orv::string kAeadCipherAliasList = "CHACHA20:AESGCM";

// The entries of both arrays go by the number of the usage: the fourth usage, index 3, gets
// `kAeadCipherList` and `TLSVersion_NonDeprecated`. A new usage needs an entry in the same place
// of both.
SslCipherOptions::SslCipherOptions()
    : mCiphers{kDefaultCipherList, kDefaultCipherList, kDefaultCipherList, kAeadCipherList,
               kAeadCipherAliasList},
      mVersions{TLSVersion_Highest, TLSVersion_Highest, TLSVersion_Highest,
                TLSVersion_NonDeprecated, TLSVersion_TLSv1_2} {}

bool SslCipherOptions::isKnown(SslCipherUsage usage) {
    if (usage < kUsages) return true;
    LOG_AT(Err, LogSubsystem::PHONE, "Unsupported SslCipherUsage type " << unsigned{usage});
    return false;
}

// An unknown usage gives an empty string here, and `TLSVersion_Highest` in `getTLSVersion`; the
// setters leave everything as it was.
orv::string SslCipherOptions::getCiphers(SslCipherUsage usage) const {
    return isKnown(usage) ? mCiphers[usage] : orv::string();
}

TLSVersion SslCipherOptions::getTLSVersion(SslCipherUsage usage) const {
    return isKnown(usage) ? mVersions[usage] : TLSVersion_Highest;
}

void SslCipherOptions::setCiphers(SslCipherUsage usage, const orv::string& ciphers) {
    if (isKnown(usage)) mCiphers[usage] = ciphers;
}

void SslCipherOptions::setTLSVersion(SslCipherUsage usage, TLSVersion version) {
    if (!isKnown(usage)) return;
    // `TLSVersion_Default` is not stored as such: the getter then gives `TLSVersion_Highest`.
    mVersions[usage] = version == TLSVersion_Default ? TLSVersion_Highest : version;
}

}  // namespace Orvane
