#pragma once

namespace resip {

namespace SecurityTypes {

/// The protocol versions that a TLS context may speak.
enum SSLType : int {
    TLS_DEFAULT = -1,  ///< stands for TLS_HIGHEST
    NoSSL = 0,
    SSLv2 = 1,  ///< refused
    SSLv3 = 2,  ///< refused
    TLSv1_0 = 3,
    TLSv1_1 = 4,
    TLSv1_2 = 5,
    TLSv1_3 = 6,               ///< or higher
    TLS_HIGHEST = 1000,        ///< TLS 1.0 or higher, as far as OpenSSL allows it
    TLS_NON_DEPRECATED = 1001  ///< TLS 1.2 or higher
};

/// The role of a TLS context.
enum ContextKind : int {
    Tls = 1,
    TlsClient = 2,
    TlsServer = 3,
    Dtls = 11,
    DtlsClient = 12,
    DtlsServer = 13
};

}  // namespace SecurityTypes
}  // namespace resip
