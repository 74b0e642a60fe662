#pragma once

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

/// Has every connection of `context` checked so.
void install(SSL_CTX* context, unsigned acceptedFailures);

}  // namespace ChainCheck
}  // namespace resip
