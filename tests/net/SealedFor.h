/*
 * Opens envelopes with a P-256 private key, calling OpenSSL directly and not JwtUtils. An envelope
 * is four 8-byte lengths, the sender's 33-byte public key, a 64-byte MAC and the ciphertext.
 * open() derives a secret from the two keys, splits its SHA-512 into a cipher key and a MAC key,
 * compares the MAC and decrypts. A mismatch is reported as a test failure but does not end the
 * method.
 */
#pragma once

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/pem.h>
#include <openssl/sha.h>

#include <cstring>

#include "base/Data.h"
#include "security/OpenSsl.h"

namespace Orvane {

/// The owner of a key, for whom JwtUtils seals.
class SealedFor {
public:
    resip::Data publicPem() const { return pemOf(*mKey); }
    static resip::Data pemOf(EVP_PKEY& key) {
        BIO* const out = BIO_new(BIO_s_mem());
        PEM_write_bio_PUBKEY(out, &key);
        char* text = nullptr;
        const long length = BIO_get_mem_data(out, &text);
        // The text lies in the memory of the BIO, so the result has to be built before BIO_free.
        const resip::Data pem(text, static_cast<std::size_t>(length));
        BIO_free(out);
        return pem;
    }

    /// The plaintext of an envelope.
    std::string open(std::string_view envelope, const unsigned char (&vector)[16] = {}) const {
        // The envelope must hold at least its 32 bytes of lengths, which are read first. ASSERT
        // would not compile here, as it needs a function that returns void.
        EXPECT_EQ(lengthAt(envelope, 0), 33u);
        EXPECT_EQ(lengthAt(envelope, 1), 64u);
        const std::string_view mac = envelope.substr(32 + 33, 64);
        const std::string_view body = envelope.substr(32 + 33 + 64);
        EXPECT_EQ(lengthAt(envelope, 3), body.size());

        const resip::OpenSslPtr<EVP_PKEY> sender(EVP_PKEY_new());
        // An encoded point does not name its curve, so the empty key takes that from ours before
        // the point is set.
        EVP_PKEY_copy_parameters(sender.get(), mKey.get());
        EXPECT_EQ(EVP_PKEY_set1_encoded_public_key(sender.get(), bytes(envelope.substr(32)), 33),
                  1);
        EVP_PKEY_CTX* const derivation = EVP_PKEY_CTX_new(mKey.get(), nullptr);
        unsigned char secret[32], keys[64], expectedMac[64];
        std::size_t length = sizeof secret;
        EVP_PKEY_derive_init(derivation);
        EVP_PKEY_derive_set_peer(derivation, sender.get());
        EVP_PKEY_derive(derivation, secret, &length);
        EVP_PKEY_CTX_free(derivation);
        SHA512(secret, length, keys);
        HMAC(EVP_sha512(), keys + 32, 32, bytes(body), body.size(), expectedMac, nullptr);
        EXPECT_EQ(mac, std::string_view(reinterpret_cast<char*>(expectedMac), 64));

        std::string plaintext(body.size() + 16, '\0');
        int written = 0;
        EVP_CIPHER_CTX* const cipher = EVP_CIPHER_CTX_new();
        EVP_DecryptInit_ex(cipher, EVP_aes_256_cbc(), nullptr, keys, vector);
        // With padding on, OpenSSL would hold back the last block for a final call, which is not
        // made here. The filler is cut off by the length at index 2 instead: 17 bytes of text
        // arrive as 32 and leave as 17.
        EVP_CIPHER_CTX_set_padding(cipher, 0);
        EVP_DecryptUpdate(cipher, reinterpret_cast<unsigned char*>(plaintext.data()), &written,
                          bytes(body), static_cast<int>(body.size()));
        EVP_CIPHER_CTX_free(cipher);
        return plaintext.substr(0, lengthAt(envelope, 2));
    }

private:
    static const unsigned char* bytes(std::string_view text) {
        return reinterpret_cast<const unsigned char*>(text.data());
    }
    static std::uint64_t lengthAt(std::string_view envelope, std::size_t index) {
        std::uint64_t length = 0;
        // The view may start at any address, so the bytes are copied rather than read through a
        // cast pointer. They count in the byte order of the host.
        std::memcpy(&length, envelope.data() + 8 * index, 8);
        return length;
    }

    const resip::OpenSslPtr<EVP_PKEY> mKey{EVP_EC_gen("P-256")};
};

}  // namespace Orvane
