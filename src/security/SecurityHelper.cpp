/*
 * Makes or adjusts an SSL_CTX: first the protocol versions, then optional DH parameters, then the
 * ciphers. createContext picks the OpenSSL method for the kind and passes the new context to
 * configure, which takes the same steps on a context made elsewhere. Versions and DH parameters
 * that cannot be used end in an exception, while a refused cipher text is only logged. When
 * configure throws, the steps done before stay in the context.
 */
#include "SecurityHelper.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>

#include <stdexcept>
#include <tuple>

#include "base/LocalFile.h"
#include "base/Log.h"

namespace resip {
namespace {

using namespace SecurityTypes;

// The limits for one SSLType. OpenSSL numbers TLS and DTLS versions differently, so a row holds a
// pair for each.
struct Range {
    SSLType type;
    int lowest;
    int highest;  ///< 0: no limit
    int lowestDatagram;
    int highestDatagram;
    const char* text;
};

// NoSSL has its lowest version above its highest, so that no version fits. There is no DTLS 1.1,
// so TLSv1_1 shares the datagram limits of TLSv1_0. SSLv2 and SSLv3 have no row, which is how
// setVersions comes to refuse them.
constexpr Range kRanges[] = {
    {NoSSL, TLS1_3_VERSION, TLS1_VERSION, DTLS1_2_VERSION, DTLS1_VERSION,
     "Disabling all TLS versions"},
    {TLSv1_0, TLS1_VERSION, TLS1_VERSION, DTLS1_VERSION, DTLS1_VERSION, "Enabling TLS 1.0"},
    {TLSv1_1, TLS1_1_VERSION, TLS1_1_VERSION, DTLS1_VERSION, DTLS1_VERSION, "Enabling TLS 1.1"},
    {TLSv1_2, TLS1_2_VERSION, TLS1_2_VERSION, DTLS1_2_VERSION, DTLS1_2_VERSION, "Enabling TLS 1.2"},
    {TLSv1_3, TLS1_3_VERSION, 0, DTLS1_2_VERSION, 0, "Enabling TLS 1.3"},
    {TLS_HIGHEST, TLS1_VERSION, 0, DTLS1_VERSION, 0,
     "Enabling SSL version negotiation - TLS 1.0 and above"},
    {TLS_NON_DEPRECATED, TLS1_2_VERSION, 0, DTLS1_2_VERSION, 0,
     "Enabling SSL version negotiation - TLS 1.2 and above"},
};

const SSL_METHOD* methodOf(ContextKind kind) {
    switch (kind) {
        case Tls:
            return TLS_method();
        case TlsClient:
            return TLS_client_method();
        case TlsServer:
            return TLS_server_method();
        case Dtls:
            return DTLS_method();
        case DtlsClient:
            return DTLS_client_method();
        case DtlsServer:
            return DTLS_server_method();
    }
    // Reached only by a number cast to ContextKind that is none of its values, such as 4.
    throw std::invalid_argument("Unsupported SecurityTypes::ContextKind");
}

void setVersions(SSL_CTX* context, SSLType type, bool isDatagram) {
    // TLS_DEFAULT has no row of its own, so it must be replaced before the search.
    if (type == TLS_DEFAULT) type = TLS_HIGHEST;
    const auto range = std::find_if(std::begin(kRanges), std::end(kRanges),
                                    [type](const Range& one) { return one.type == type; });
    if (range == std::end(kRanges)) {
        LOG_AT(Err, Subsystem::RESIP, "Unsupported SSL version specified: " << int{type});
        throw std::invalid_argument("Unsupported SecurityTypes::SSLType");
    }
    LOG_AT(Debug, Subsystem::RESIP, range->text);
    SSL_CTX_set_min_proto_version(context, isDatagram ? range->lowestDatagram : range->lowest);
    // Set even when it is 0, which lifts a limit that the context had before.
    SSL_CTX_set_max_proto_version(context, isDatagram ? range->highestDatagram : range->highest);
}

void setDhParameters(SSL_CTX* context, const Data& parameters) {
    std::string pem = parameters.toString();
    if (!parameters.startsWith("-----BEGIN DH PARAMETERS-----")) {
        pem = Orvane::readFile(pem);
    }
    const std::unique_ptr<BIO, decltype(&BIO_free)> text(
        BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())), BIO_free);
    OpenSslPtr<EVP_PKEY> key(text ? PEM_read_bio_Parameters(text.get(), nullptr) : nullptr);
    // On success the context owns the key, so it is released to avoid a second free; on failure it
    // stays ours, and `key` frees it.
    if (key && SSL_CTX_set0_tmp_dh_pkey(context, key.get())) {
        std::ignore = key.release();
        return;
    }
    const std::string problem = "Could not load DH params from '" + parameters.toString() + "'";
    LOG_AT(Err, Subsystem::RESIP, problem);
    logOpenSslErrors();
    throw std::runtime_error(problem);
}

/// The suites up to TLS 1.2; the later ones have a list of their own.
std::string cipherList(SSL_CTX* context) {
    std::string names;
    const auto* const ciphers = SSL_CTX_get_ciphers(context);
    for (int i = 0; i < sk_SSL_CIPHER_num(ciphers); ++i) {
        const SSL_CIPHER* const cipher = sk_SSL_CIPHER_value(ciphers, i);
        if (std::string_view(SSL_CIPHER_get_version(cipher)) == "TLSv1.3") continue;
        names.append(names.empty() ? "" : ":").append(SSL_CIPHER_get_name(cipher));
    }
    return names;
}

/// A text that names no suite leaves the list that was there.
void setCiphers(SSL_CTX* context, const Data& ciphers) {
    if (ciphers.empty()) return;
    LOG_AT(Debug, Subsystem::RESIP, "Enabling ciphers: " << ciphers);
    // Kept as text before the attempt, because a refused one may already have emptied the list.
    const std::string before = cipherList(context);
    if (SSL_CTX_set_cipher_list(context, ciphers.c_str())) return;
    SSL_CTX_set_cipher_list(context, before.c_str());
    LOG_AT(Err, Subsystem::RESIP, "SSL_CTX_set_cipher_list failed for cipher string " << ciphers);
    logOpenSslErrors();
}

}  // namespace

OpenSslPtr<SSL_CTX> SecurityHelper::createContext(SSLType type, const Data& ciphers,
                                                  ContextKind kind, const Data& dhParameters) {
    OpenSslPtr<SSL_CTX> context(SSL_CTX_new(methodOf(kind)));
    if (!context) {
        LOG_AT(
            Err, Subsystem::RESIP,
            "SSL_CTX_new failed for SSL type: " << int{kind} << ", dumping OpenSSL error stack:");
        logOpenSslErrors();
        throw std::runtime_error("SSL_CTX_new failed for SecurityTypes::SSLType");
    }
    // If this throws, `context` still frees what was made.
    configure(context.get(), type, ciphers, kind, dhParameters);
    return context;
}

void SecurityHelper::configure(SSL_CTX* context, SSLType type, const Data& ciphers,
                               ContextKind kind, const Data& dhParameters) {
    // The datagram kinds start at Dtls = 11 and the TLS ones end at 3, so a new kind has to keep
    // to its side.
    setVersions(context, type, kind >= Dtls);
    if (!dhParameters.empty()) setDhParameters(context, dhParameters);
    setCiphers(context, ciphers);
}

}  // namespace resip
