#pragma once

#include <curl/curl.h>
#include <orvane/Export.h>
#include <orvane/SslCipherOptions.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

using X509 = struct x509_st;  // of OpenSSL

namespace Orvane {

/// Sets up TLS for requests that are made with libcurl or curlpp directly:
///
///     request.setOpt(curlpp::options::SslCtxFunction(CurlPPSSL(ciphers, 0, "", false, "", "")));
///
/// One object may serve any number of transfers at once. Whether the certificate is for the host is
/// up to the request's own options.
class ORVANE_API CurlPPSSL {
public:
    /// `acceptedFailures` is a set of HTTPClient::acceptedCertFailures. Trusted are the roots of
    /// the system and those in `certFolder`, or with `certFolderOnly` the latter alone.
    /// `clientCertificate` names a PKCS#12 file.
    CurlPPSSL(SslCipherOptions cipherOptions, int acceptedFailures, const orv::string& certFolder,
              bool certFolderOnly, const orv::string& clientCertificate,
              const orv::string& clientCertificatePassword);
    CurlPPSSL(const CurlPPSSL&) = default;
    CurlPPSSL& operator=(const CurlPPSSL&) = default;
    virtual ~CurlPPSSL();

    /// For CURLOPT_SSL_CTX_FUNCTION: `context` is an OpenSSL SSL_CTX.
    virtual CURLcode operator()(void* context);

    /// Whom a certificate stands for.
    struct PeerName {
        int nameType = 0;  ///< 0 for an alternative name, 1 for the common name
        orv::string name;
    };
    /// Appends the DNS names and URIs of `certificate`. If `names` is still empty then, the common
    /// name does. Null adds nothing.
    static void getCertNames(const X509* certificate, orv::vector<PeerName>& names);
    /// The first of these names; "" without one.
    static orv::string getCertName(const X509* certificate);

private:
    orv::string certFolder;
    bool certFolderOnly;
    orv::string clientCertificate;
    orv::string clientCertificatePassword;
    int acceptedFailures;
    SslCipherOptions cipherOptions;
};

}  // namespace Orvane
