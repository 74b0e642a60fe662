#include "OpenSsl.h"

#include <openssl/err.h>
#include <openssl/ssl.h>

#include "base/Log.h"

namespace resip {
namespace {

// An application may call exit() at any moment. OpenSSL would then clean up under the feet of our
// threads, one of which makes a key.
[[maybe_unused]] const int keptUntilTheEnd = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

std::shared_mutex& users() {
    static auto* const users = new std::shared_mutex;
    return *users;
}
// From the start: whoever holds it for the first time may come after the cleanup.
[[maybe_unused]] const int waitsForUsers = OPENSSL_atexit([] { users().lock(); });

}  // namespace

std::shared_lock<std::shared_mutex> holdOpenSsl() {
    return std::shared_lock(users(), std::try_to_lock);
}

void OpenSslDelete::operator()(SSL* ssl) const noexcept {
    SSL_free(ssl);
}
void OpenSslDelete::operator()(SSL_CTX* context) const noexcept {
    SSL_CTX_free(context);
}
void OpenSslDelete::operator()(X509* certificate) const noexcept {
    X509_free(certificate);
}
void OpenSslDelete::operator()(EVP_PKEY* key) const noexcept {
    EVP_PKEY_free(key);
}

void logOpenSslErrors() {
    LOG_AT(Err, Subsystem::RESIP, "Dumping OpenSSL error stack:");
    while (const auto error = ERR_get_error()) {
        char text[256];
        ERR_error_string_n(error, text, sizeof text);
        LOG_AT(Err, Subsystem::RESIP, "OpenSSL error stack: " << text);
    }
}

}  // namespace resip
