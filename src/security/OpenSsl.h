#pragma once

#include <memory>
#include <shared_mutex>

// The headers of OpenSSL are for source files alone.
using SSL = struct ssl_st;
using SSL_CTX = struct ssl_ctx_st;
using X509 = struct x509_st;
using X509_STORE_CTX = struct x509_store_ctx_st;
using EVP_PKEY = struct evp_pkey_st;

namespace resip {

struct OpenSslDelete {
    void operator()(SSL* ssl) const noexcept;
    void operator()(SSL_CTX* context) const noexcept;
    void operator()(X509* certificate) const noexcept;
    void operator()(EVP_PKEY* key) const noexcept;
};

template <typename T>
using OpenSslPtr = std::unique_ptr<T, OpenSslDelete>;

/// For long work with OpenSSL. A program that used OpenSSL before it loaded us has it clean up at
/// exit; that waits until nobody holds it. Not held: the program ends.
std::shared_lock<std::shared_mutex> holdOpenSsl();

/// Writes the errors that this thread has collected to the log, and forgets them.
void logOpenSslErrors();

}  // namespace resip
