#include "ChainCheck.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <string>

#include "base/GenericIPAddress.h"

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

bool namesHost(std::string_view name, std::string_view host) {
    if (name.starts_with("*.") && name.size() > 2) {
        const auto point = host.find('.');
        return point != std::string_view::npos && point > 0 &&
               equalsNoCase(name.substr(1), host.substr(point));
    }
    return equalsNoCase(name, host);
}

bool allowsHost(X509_STORE_CTX* chain, std::string_view host) {
    if (GenericIPAddress::parse(Data(host))) return true;
    std::string name(host);
    if (name.starts_with('*')) name[0] = 'x';  // or OpenSSL sees no host in it
    const OpenSslPtr<X509> probe(X509_new());
    X509_NAME_add_entry_by_NID(
        X509_get_subject_name(probe.get()), NID_commonName, V_ASN1_UTF8STRING,
        reinterpret_cast<const unsigned char*>(name.data()), static_cast<int>(name.size()), -1, 0);
    const auto* const authorities = X509_STORE_CTX_get0_chain(chain);
    for (int i = 1; i < sk_X509_num(authorities); ++i) {
        auto* const limits = static_cast<NAME_CONSTRAINTS*>(X509_get_ext_d2i(
            sk_X509_value(authorities, i), NID_name_constraints, nullptr, nullptr));
        const bool allows = !limits || NAME_CONSTRAINTS_check_CN(probe.get(), limits) == X509_V_OK;
        NAME_CONSTRAINTS_free(limits);
        if (!allows) return false;
    }
    return true;
}

void install(SSL_CTX* context, unsigned acceptedFailures) {
    // The set itself is the argument: nothing has to outlive the connections.
    SSL_CTX_set_cert_verify_callback(context, &verify,
                                     reinterpret_cast<void*>(std::uintptr_t{acceptedFailures}));
}

}  // namespace resip::ChainCheck
