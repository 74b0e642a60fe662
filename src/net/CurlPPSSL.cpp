/*
 * Sets up the OpenSSL context that libcurl hands over for a connection, and reads names from
 * certificates. The call operator first applies the TLS version and the ciphers, then passes the
 * folder, the client certificate and the accepted failures to HttpTls, whose result goes back to
 * libcurl. Anything but CURLE_OK ends the attempt to connect.
 */
#include <orvane/CurlPPSSL.h>

#include <utility>

#include "HttpTls.h"
#include "base/LogSubsystem.h"
#include "security/Certificate.h"
#include "security/SecurityHelper.h"

namespace Orvane {

CurlPPSSL::CurlPPSSL(SslCipherOptions ciphers, int failures, const orv::string& folder,
                     bool folderOnly, const orv::string& certificate, const orv::string& password)
    : certFolder(folder),
      certFolderOnly(folderOnly),
      clientCertificate(certificate),
      clientCertificatePassword(password),
      acceptedFailures(failures),
      cipherOptions(std::move(ciphers)) {}

CurlPPSSL::~CurlPPSSL() = default;

CURLcode CurlPPSSL::operator()(void* data) {
    auto* const context = static_cast<SSL_CTX*>(data);
    try {
        resip::SecurityHelper::configure(context,
                                         static_cast<resip::SecurityTypes::SSLType>(
                                             cipherOptions.getTLSVersion(SslCipherUsage_HTTP)),
                                         cipherOptions.getCiphers(SslCipherUsage_HTTP).c_str(),
                                         resip::SecurityTypes::TlsClient);
    } catch (const std::exception&) {  // a TLS version that there is not; it is in the log
        // libcurl is C code, so the exception must not leave this callback; the error code ends
        // the transfer instead.
        return CURLE_FAILED_INIT;
    }
    const qesh::HttpTls tls{certFolder.c_str(), certFolderOnly, clientCertificate.c_str(),
                            clientCertificatePassword.c_str(),
                            static_cast<unsigned>(acceptedFailures)};
    return tls.prepare(context);
}

void CurlPPSSL::getCertNames(const X509* certificate, orv::vector<PeerName>& names) {
    if (!certificate) return;
    for (const resip::Data& name : resip::Certificate::alternativeNames(*certificate)) {
        names.push_back({0, name});
    }
    // The subject stands in only while the vector is still empty, so names that the caller had in
    // it already keep the subject out too.
    if (names.empty()) names.push_back({1, resip::Certificate::subject(*certificate)});
}

orv::string CurlPPSSL::getCertName(const X509* certificate) {
    orv::vector<PeerName> names;
    getCertNames(certificate, names);
    // A null certificate leaves the vector empty and so gives an empty string.
    return names.empty() ? orv::string() : names[0].name;
}

}  // namespace Orvane
