#pragma once

#include "OpenSsl.h"
#include "SecurityTypes.h"
#include "base/Data.h"

namespace resip {

/// Sets up the TLS contexts of everybody who speaks TLS, so that all accept the same versions and
/// ciphers. Certificates and the checks of peers are their own affair.
class SecurityHelper {
public:
    /// Throws std::invalid_argument for a version or a kind that there is not, and
    /// std::runtime_error for DH parameters that cannot be read.
    static OpenSslPtr<SSL_CTX> createContext(SecurityTypes::SSLType type, const Data& ciphers,
                                             SecurityTypes::ContextKind kind,
                                             const Data& dhParameters = {});

    /// The same for a context that somebody else has made. Ciphers that OpenSSL refuses are logged
    /// and leave the ones that were set. `dhParameters` is PEM text, or the name of a file with it.
    static void configure(SSL_CTX* context, SecurityTypes::SSLType type, const Data& ciphers,
                          SecurityTypes::ContextKind kind, const Data& dhParameters = {});
};

}  // namespace resip
