#pragma once

namespace resip {

/// Why a message could not be sent, or why the stack answers a request in place of a server. Of
/// several reasons a transaction keeps the highest.
enum class TransportFailure {
    None = 0,
    FlowGone = 1,
    General = 2,
    NoSocket = 3,
    BadConnect = 4,
    Shutdown = 5,
    ConnectionUnknown = 6,
    ConnectionException = 7,
    NoTransport = 8,
    NoRoute = 9,
    CertificateNameMismatch = 10,
    CertificateValidationFailure = 11,
    ProtocolMismatch = 12,  ///< the peer does not speak TLS
    NoSharedCipher = 13,
    ClientCertificateRequired = 14,  ///< the peer wants one, and we have none

    // Of requests alone
    NoDnsRecords,  ///< the name has no address that we can use
    NoDnsAnswer,   ///< no name server answers
    DnsTimeout,    ///< the look-up took longer than the request may
    NoAnswer,      ///< it was sent, and nobody answered
};

}  // namespace resip
