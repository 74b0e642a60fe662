#pragma once

#include <array>

#include "base/Data.h"
#include "security/OpenSsl.h"

namespace Orvane {

/// Seals what only the authentication server may read. Any thread.
///
/// The envelope is ECIES: the lengths of key, MAC, plaintext and body, 64 bits each, little-endian;
/// a P-256 key made for this envelope, as a compressed point; HMAC-SHA512 of the body; the body,
/// AES-256-CBC padded with zeros. SHA-512 of the shared secret gives the keys, first that of AES.
class JwtUtils {
public:
    /// Agreed with the server. It may be the same for all envelopes: no two have the same key.
    using InitialisationVector = std::array<unsigned char, 16>;

    /// `key` is the server's public key as PEM text, or the name of a file with it. 0, or -1 with
    /// `sealed` untouched.
    static int encryptWithPublicKey(const resip::Data& key, const resip::Data& plaintext,
                                    resip::Data& sealed, bool asBase64,
                                    const InitialisationVector& vector = {});

    /// Null when the text holds no public key.
    static resip::OpenSslPtr<EVP_PKEY> createPublicECkey(const resip::Data& pem);
    /// "" when the file cannot be read.
    static resip::Data loadCertFromFile(const resip::Data& file);
};

}  // namespace Orvane
