/*
 * Prepares an OpenSSL context for libcurl: it adds the trusted roots, loads the client's
 * certificate if one is named, demands a verified peer and installs the chain check with the
 * failures to accept. The outcome is a libcurl code. Standard exceptions are logged and turned
 * into such a code, since one that left a noexcept method would end the process.
 */
#include "HttpTls.h"

#include <openssl/err.h>
#include <openssl/pkcs12.h>
#include <openssl/ssl.h>

#include "base/LogSubsystem.h"
#include "security/ChainCheck.h"
#include "security/XWinSecurity.h"

using Orvane::LogSubsystem;

namespace qesh {
namespace {

void checkOpenSslVersion() {
    // The initialiser of a static runs once, even with several threads, so a mismatch is logged
    // once per process. It does not stop the set-up.
    [[maybe_unused]] static const bool once = [] {
        const unsigned long version = OpenSSL_version_num();
        if (version != OPENSSL_VERSION_NUMBER) {
            LOG_AT(Err, LogSubsystem::PHONE,
                   "OpenSSL runtime does not match headers from compilation, "
                       << version << " vs " << OPENSSL_VERSION_NUMBER);
        }
        return true;
    }();
}

bool useClientCertificate(SSL_CTX* context, const std::string& file, const std::string& password) {
    // A file that does not open leaves this null, and the null carries through to the one check
    // below.
    const std::unique_ptr<BIO, decltype(&BIO_free)> in(BIO_new_file(file.c_str(), "rb"), BIO_free);
    const std::unique_ptr<PKCS12, decltype(&PKCS12_free)> pair(
        in ? d2i_PKCS12_bio(in.get(), nullptr) : nullptr, PKCS12_free);
    EVP_PKEY* key = nullptr;
    X509* certificate = nullptr;
    STACK_OF(X509)* between = nullptr;
    if (!pair || !PKCS12_parse(pair.get(), password.c_str(), &key, &certificate, &between)) {
        return false;
    }
    // PKCS12_parse hands all three objects to the caller. The context takes references of its own,
    // so ours can go on every way out.
    const resip::OpenSslPtr<EVP_PKEY> ownedKey(key);
    const resip::OpenSslPtr<X509> ownedCertificate(certificate);
    const auto freeAll = [](STACK_OF(X509) * all) { sk_X509_pop_free(all, X509_free); };
    const std::unique_ptr<STACK_OF(X509), decltype(freeAll)> ownedBetween(between, freeAll);
    // The certificate comes first: the key is checked against it, and the chain is attached to it.
    return key && certificate && SSL_CTX_use_certificate(context, certificate) == 1 &&
           SSL_CTX_use_PrivateKey(context, key) == 1 && SSL_CTX_set1_chain(context, between) == 1;
}

}  // namespace

CURLcode HttpTls::prepare(SSL_CTX* context) const noexcept {
    try {
        checkOpenSslVersion();
        resip::XWinSecurity::lendRoots(context, certificateFolder, certificateFolderOnly);
        const bool hasIdentity =
            clientCertificate.empty() ||
            useClientCertificate(context, clientCertificate, clientCertificatePassword);
        // OpenSSL's error queue belongs to the thread. Entries left from the set-up could be taken
        // for errors of a later connection, so they go before either return.
        ERR_clear_error();
        if (!hasIdentity) return CURLE_SSL_CERTPROBLEM;
        // Without this mode a client carries on with the handshake even when the chain fails.
        SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
        resip::ChainCheck::install(context, acceptedFailures);
        return CURLE_OK;
    } catch (const std::exception& error) {
        LOG_AT(Err, LogSubsystem::PHONE, "TLS set-up for HTTP: " << error.what());
        return CURLE_FAILED_INIT;
    }
}

}  // namespace qesh
