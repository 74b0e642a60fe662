#include "ChainCheck.h"

#include <openssl/err.h>
#include <openssl/ssl.h>

namespace resip::ChainCheck {
namespace {

Failure failureOf(int error) {
    switch (error) {
        case X509_V_ERR_CERT_NOT_YET_VALID:
            return NotYetValid;
        case X509_V_ERR_CERT_HAS_EXPIRED:
            return Expired;
        case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
        case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY:
        case X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE:  // follows the one above
            return NotTrusted;
        default:
            return Other;
    }
}

/// Where a chain under check keeps what is accepted.
int acceptedIndex() {
    static const int index = X509_STORE_CTX_get_ex_new_index(0, nullptr, nullptr, nullptr, nullptr);
    return index;
}

/// OpenSSL reports one error after the other, as long as each is accepted.
int goOn(int isValid, X509_STORE_CTX* chain) {
    if (isValid) return 1;
    const auto accepted =
        reinterpret_cast<std::uintptr_t>(X509_STORE_CTX_get_ex_data(chain, acceptedIndex()));
    return (accepted & failureOf(X509_STORE_CTX_get_error(chain))) != 0;
}

/// Goes on whatever it is, and notes it.
int note(int isValid, X509_STORE_CTX* chain) {
    auto* const found = static_cast<unsigned*>(X509_STORE_CTX_get_ex_data(chain, acceptedIndex()));
    if (!isValid) *found |= failureOf(X509_STORE_CTX_get_error(chain));
    return 1;
}

int verify(X509_STORE_CTX* chain, void* accepted) {
    if (accepts(chain, static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(accepted)))) return 1;
    // Whoever goes by the first error shall find that the chain was refused, not a detail of why.
    ERR_clear_error();
    return 0;
}

}  // namespace

bool accepts(X509_STORE_CTX* chain, unsigned acceptedFailures) {
    X509_STORE_CTX_set_ex_data(chain, acceptedIndex(),
                               reinterpret_cast<void*>(std::uintptr_t{acceptedFailures}));
    X509_STORE_CTX_set_verify_cb(chain, &goOn);
    if (X509_verify_cert(chain) != 1) return false;
    X509_STORE_CTX_set_error(chain, X509_V_OK);
    return true;
}

unsigned failures(X509_STORE_CTX* chain) {
    unsigned found = 0;
    X509_STORE_CTX_set_ex_data(chain, acceptedIndex(), &found);
    X509_STORE_CTX_set_verify_cb(chain, &note);
    if (X509_verify_cert(chain) != 1 && !found) found = Other;
    return found;
}

void install(SSL_CTX* context, unsigned acceptedFailures) {
    // The set itself is the argument: nothing has to outlive the connections.
    SSL_CTX_set_cert_verify_callback(context, &verify,
                                     reinterpret_cast<void*>(std::uintptr_t{acceptedFailures}));
}

}  // namespace resip::ChainCheck
