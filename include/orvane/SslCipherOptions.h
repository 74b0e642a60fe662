#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>

namespace Orvane {

/// The kinds of TLS connection that a phone opens.
enum SslCipherUsage : unsigned int {
    SslCipherUsage_HTTP = 0,
    SslCipherUsage_SIP = 1,  ///< accounts and peer connections
    SslCipherUsage_XMPP = 2,
    SslCipherUsage_WebSocket = 3,
    SslCipherUsage_Reserved = 4,  ///< read by nobody but the application
};

enum TLSVersion : int {
    TLSVersion_Default = -1,  ///< stands for TLSVersion_Highest
    TLSVersion_None = 0,
    TLSVersion_SSLv2 = 1,  ///< refused
    TLSVersion_SSLv3 = 2,  ///< refused
    TLSVersion_TLSv1_0 = 3,
    TLSVersion_TLSv1_1 = 4,
    TLSVersion_TLSv1_2 = 5,
    TLSVersion_TLSv1_3 = 6,           ///< or higher
    TLSVersion_Highest = 1000,        ///< negotiates TLS 1.0 or higher
    TLSVersion_NonDeprecated = 1001,  ///< negotiates TLS 1.2 or higher
};

/// Lists for the OpenSSL library, best first.
ORVANE_API extern const orv::string kAeadCipherList;
ORVANE_API extern const orv::string kForwardSecretCipherList;
ORVANE_API extern const orv::string kForwardSecretLegacyCipherList;  ///< with SHA-1
ORVANE_API extern const orv::string kDefaultCipherList;  ///< with plain RSA key exchange
ORVANE_API extern const orv::string kAeadCipherAliasList;

/// Which ciphers and TLS versions each kind of connection may use. A plain value: the phone keeps a
/// copy, and connections read it when they are set up.
class ORVANE_API SslCipherOptions {
public:
    SslCipherOptions();

    orv::string getCiphers(SslCipherUsage usage) const;
    TLSVersion getTLSVersion(SslCipherUsage usage) const;

    /// OpenSSL names with ":" between them, those of TLS 1.3 among the others.
    void setCiphers(SslCipherUsage usage, const orv::string& ciphers);
    void setTLSVersion(SslCipherUsage usage, TLSVersion version);

private:
    static constexpr unsigned int kUsages = 5;
    static bool isKnown(SslCipherUsage usage);

    orv::string mCiphers[kUsages];
    TLSVersion mVersions[kUsages];
};

}  // namespace Orvane
