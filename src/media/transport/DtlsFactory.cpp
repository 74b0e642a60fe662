/*
 * Sets up the one OpenSSL context from which DtlsSocket makes its sessions, and takes the
 * fingerprint of the certificate that they show. Sessions inherit these settings when they are
 * made, so the constructor finishes them all or throws.
 */
#include "DtlsFactory.h"

#include <openssl/ssl.h>

#include <algorithm>
#include <stdexcept>

#include "CertificateFingerprint.h"
#include "security/SecurityHelper.h"

namespace dtls {
namespace {

// In the order of preference.
constexpr char kProfiles[] = "SRTP_AES128_CM_SHA1_80:SRTP_AES128_CM_SHA1_32";

}  // namespace

DtlsFactory::DtlsFactory(const resip::TlsIdentity& identity, int tlsVersion,
                         const resip::Data& ciphers, const resip::Data& dhParameters)
    : mContext(resip::SecurityHelper::createContext(
          static_cast<resip::SecurityTypes::SSLType>(tlsVersion), ciphers,
          resip::SecurityTypes::Dtls, dhParameters)),
      mFingerprint(fingerprintOf(*identity.certificate)) {
    SSL_CTX* const context = mContext.get();
    // Certificates are known by their fingerprints. A system that asks for more than this would
    // refuse our own, and that of most peers.
    constexpr int kUsualLevel = 2;
    // Has to come before the certificate is loaded, which is checked against this level. It only
    // ever lowers: 3 becomes 2, 1 stays 1.
    SSL_CTX_set_security_level(context, std::min(SSL_CTX_get_security_level(context), kUsualLevel));
    // The SRTP call returns 0 for success, unlike the two before it.
    if (SSL_CTX_use_certificate(context, identity.certificate.get()) != 1 ||
        SSL_CTX_use_PrivateKey(context, identity.key.get()) != 1 ||
        SSL_CTX_set_tlsext_use_srtp(context, kProfiles) != 0) {
        resip::logOpenSslErrors();
        throw std::runtime_error("a DTLS context that refuses its own certificate");
    }
    SSL_CTX_set_cookie_generate_cb(context, [](SSL*, unsigned char* cookie, unsigned* size) {
        *cookie = kCookie;
        *size = 1;
        return 1;
    });
    SSL_CTX_set_cookie_verify_cb(context, [](SSL*, const unsigned char*, unsigned) { return 1; });
    // No MTU is asked of the BIO, which could not tell: DtlsSocket sets its own for each session.
    SSL_CTX_set_options(context, SSL_OP_CIPHER_SERVER_PREFERENCE | SSL_OP_NO_QUERY_MTU);
}

}  // namespace dtls
