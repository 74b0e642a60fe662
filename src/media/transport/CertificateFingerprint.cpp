/*
 * Writes a certificate's SHA-256 digest as upper-case hexadecimal pairs with colons between them,
 * so that a byte of 0x1B becomes "1B".
 */
#include "CertificateFingerprint.h"

#include <openssl/evp.h>
#include <openssl/x509.h>

namespace dtls {

resip::Data fingerprintOf(const X509& certificate) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    // Empty text tells the caller that there is no digest.
    if (X509_digest(&certificate, EVP_sha256(), digest, &size) != 1) return {};
    static constexpr char kDigits[] = "0123456789ABCDEF";
    resip::Data text;
    for (unsigned i = 0; i < size; ++i) {
        if (i > 0) text += ':';
        text += kDigits[digest[i] >> 4];
        text += kDigits[digest[i] & 15];
    }
    return text;
}

}  // namespace dtls
