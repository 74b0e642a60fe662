/*
 * Builds the sealed envelope from the server's public key and a plaintext. A key pair made for the
 * call and the server's key yield a shared secret, its hash yields the AES and MAC keys, and the
 * encrypted body is then authenticated and packed behind its lengths. Each step returns an empty
 * value on failure and the next one passes that on, so a single check decides before any output is
 * written. Nothing is kept between calls.
 */
#include "JwtUtils.h"

#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/pem.h>
#include <openssl/sha.h>

#include <fstream>
#include <optional>

#include "base/LocalFile.h"
#include "base/LogSubsystem.h"

using resip::Data;

namespace Orvane {
namespace {

// Splits the 64 bytes of SHA-512: 0 to 31 encrypt, 32 to 63 key the MAC.
constexpr std::size_t kAesKey = 32;
constexpr std::size_t kBlock = 16;

using Keys = std::array<unsigned char, SHA512_DIGEST_LENGTH>;  ///< that of AES, that of the MAC

template <typename T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

const unsigned char* bytesOf(const Data& data) {
    return reinterpret_cast<const unsigned char*>(data.data());
}

void appendLength(Data& envelope, std::uint64_t length) {
    // Shifting gives the same bytes on every machine: 64 becomes 40 00 00 00 00 00 00 00 in
    // hexadecimal.
    for (int i = 0; i < 8; ++i, length >>= 8) envelope += static_cast<char>(length & 0xFF);
}

/// "" for a key that is not on a curve.
Data compressedPoint(EVP_PKEY* key) {
    unsigned char point[133];  // P-521, uncompressed
    std::size_t length = 0;
    // Must come before the key is read, since it sets the form of the octets. A P-256 point then
    // takes 33 bytes: one for the sign of y and 32 for x.
    EVP_PKEY_set_utf8_string_param(key, OSSL_PKEY_PARAM_EC_POINT_CONVERSION_FORMAT,
                                   OSSL_PKEY_EC_POINT_CONVERSION_FORMAT_COMPRESSED);
    if (!EVP_PKEY_get_octet_string_param(key, OSSL_PKEY_PARAM_PUB_KEY, point, sizeof point,
                                         &length)) {
        return {};
    }
    return {reinterpret_cast<char*>(point), length};
}

/// Fails when the keys are on different curves.
std::optional<Keys> deriveKeys(EVP_PKEY* own, EVP_PKEY* server) {
    const Owned<EVP_PKEY_CTX> derivation(EVP_PKEY_CTX_new(own, nullptr), EVP_PKEY_CTX_free);
    // The size of an x coordinate on P-256, the curve of our own key. `length` goes in as the room
    // and comes out as the bytes written.
    unsigned char secret[32];
    std::size_t length = sizeof secret;
    if (!derivation || EVP_PKEY_derive_init(derivation.get()) != 1 ||
        EVP_PKEY_derive_set_peer(derivation.get(), server) != 1 ||
        EVP_PKEY_derive(derivation.get(), secret, &length) != 1) {
        return {};
    }
    Keys keys;
    SHA512(secret, length, keys.data());
    return keys;
}

std::optional<Data> encrypt(const Data& plaintext, const Keys& keys,
                            const JwtUtils::InitialisationVector& vector) {
    // Rounds up to whole blocks: 20 bytes become 32, while 16 stay 16. The zeros cannot be told
    // from data, which is why the envelope carries the plaintext's length.
    const std::size_t size = (plaintext.size() + kBlock - 1) / kBlock * kBlock;
    const Data padded = plaintext + std::string(size - plaintext.size(), '\0');
    std::string body(size + kBlock, '\0');  // OpenSSL asks for a block more
    auto* const out = reinterpret_cast<unsigned char*>(body.data());
    int length = 0;
    const Owned<EVP_CIPHER_CTX> cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    // The size is compared with INT_MAX before the cast to int below.
    if (!cipher || size > INT_MAX ||
        !EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_cbc(), nullptr, keys.data(), vector.data()) ||
        !EVP_CIPHER_CTX_set_padding(cipher.get(), 0) ||
        !EVP_EncryptUpdate(cipher.get(), out, &length, bytesOf(padded), static_cast<int>(size))) {
        return {};
    }
    // With whole blocks and OpenSSL's padding off, the update has written everything, so no final
    // call is needed and the spare block is cut.
    body.resize(size);
    return body;
}

}  // namespace

int JwtUtils::encryptWithPublicKey(const Data& key, const Data& plaintext, Data& sealed,
                                   bool asBase64, const InitialisationVector& vector) {
    // The key is tried as a file name first; if that yields nothing, it is taken as the PEM text
    // itself.
    const Data file = loadCertFromFile(key);
    const auto server = createPublicECkey(file.empty() ? key : file);
    const resip::OpenSslPtr<EVP_PKEY> own(EVP_EC_gen("P-256"));
    const auto keys = server && own ? deriveKeys(own.get(), server.get()) : std::nullopt;
    const auto body = keys ? encrypt(plaintext, *keys, vector) : std::nullopt;
    // A key that did not parse leaves errors in this thread's OpenSSL queue, where later calls
    // could find them.
    ERR_clear_error();
    if (!body) return -1;

    unsigned char mac[SHA512_DIGEST_LENGTH];
    // The MAC is over the encrypted body, so a receiver can check it before decrypting.
    HMAC(EVP_sha512(), keys->data() + kAesKey, kAesKey, bytesOf(*body), body->size(), mac, nullptr);

    const Data point = compressedPoint(own.get());
    Data envelope;
    // For 20 bytes of plaintext these are 33, 64, 20 and 32, and the binary envelope has 32 + 33 +
    // 64 + 32 = 161 bytes.
    for (const std::size_t length : {point.size(), sizeof mac, plaintext.size(), body->size()}) {
        appendLength(envelope, length);
    }
    envelope += point;
    envelope.append(reinterpret_cast<char*>(mac), sizeof mac);
    envelope += *body;
    sealed = asBase64 ? envelope.toBase64() : envelope;
    return 0;
}

resip::OpenSslPtr<EVP_PKEY> JwtUtils::createPublicECkey(const Data& pem) {
    // The BIO reads the text in place without a copy; it is gone before `pem` can be.
    const Owned<BIO> text(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())), BIO_free_all);
    return resip::OpenSslPtr<EVP_PKEY>(
        text ? PEM_read_bio_PUBKEY(text.get(), nullptr, nullptr, nullptr) : nullptr);
}

Data JwtUtils::loadCertFromFile(const Data& file) {
    const std::string path = file.toString();
    // Opened only for the log. The level is low because PEM text passed as a key comes through
    // here as well.
    if (!std::ifstream(path)) {
        LOG_AT(Debug, LogSubsystem::REMOTE_CONTROL,
               "JwtUtils::loadCertFromFile: could not open file: " << file);
    }
    return readFile(path);
}

}  // namespace Orvane
