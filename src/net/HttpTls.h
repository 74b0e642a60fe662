#pragma once

#include <curl/curl.h>

#include <string>

#include "security/OpenSsl.h"

namespace qesh {

/// Whom an HTTP client trusts over TLS, and who it is. Prepares the contexts that libcurl makes;
/// the name of the host is libcurl's to check.
struct HttpTls {
    std::string certificateFolder;       ///< of PEM files with further trusted roots
    bool certificateFolderOnly = false;  ///< do not trust the system's roots
    std::string clientCertificate;       ///< a PKCS#12 file with certificate and key
    std::string clientCertificatePassword;
    unsigned acceptedFailures = 0;  ///< resip::ChainCheck::Failure

    /// CURLE_OK, CURLE_SSL_CERTPROBLEM for the client certificate, or CURLE_FAILED_INIT.
    CURLcode prepare(SSL_CTX* context) const noexcept;
};

}  // namespace qesh
