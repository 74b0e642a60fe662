#pragma once

#include <string_view>

#include "OpenSsl.h"

namespace resip {

/// The check of a peer's certificate chain that all TLS connections share.
namespace ChainCheck {

/// What may be wrong with a chain. Callers accept a set of these, 0 for none.
enum Failure : unsigned {
    NotYetValid = 1,
    Expired = 2,
    OtherHost = 4,   ///< for those who compare names; a chain never fails by it
    NotTrusted = 8,  ///< signed by itself, or by somebody unknown
    Other = 16,
    AnyFailure = 31
};

/// Whether all that is wrong with the chain is accepted: one accepted failure hides no other.
/// Afterwards the error of `chain` is the one that refused it, or X509_V_OK.
bool accepts(X509_STORE_CTX* chain, unsigned acceptedFailures = 0);

/// Checks the chain and tells all that is wrong with it, as a set.
unsigned failures(X509_STORE_CTX* chain);

/// Whether a name in a certificate is that of the host. "*." stands for one label.
bool namesHost(std::string_view name, std::string_view host);

/// False when an authority in the checked chain may not vouch for that host. OpenSSL itself asks
/// this only of DNS names and addresses, while hosts are named in URIs and other names as well.
bool allowsHost(X509_STORE_CTX* chain, std::string_view host);

/// Has every connection of `context` checked so.
void install(SSL_CTX* context, unsigned acceptedFailures);

}  // namespace ChainCheck
}  // namespace resip
