/*
 * Seals texts with JwtUtils, as raw bytes and as base64, opens them again with the private key in
 * SealedFor, and checks that unfit keys are refused without touching the output.
 */
#include "net/JwtUtils.h"

#include "net/SealedFor.h"

namespace Orvane {
namespace {

using resip::Data;
using Key = resip::OpenSslPtr<EVP_PKEY>;

TEST(JwtUtils, SealsForTheServerAlone) {
    const SealedFor server;
    const Data key = server.publicPem();
    const JwtUtils::InitialisationVector vector{1, 2, 3};
    // Before the ciphertext come 129 bytes: 32 of lengths, 33 of public key and 64 of MAC. The
    // ciphertext fills whole blocks of 16, so 17 bytes take 32 and the envelope 161.
    const struct {
        std::size_t length, sealedLength;
    } cases[] = {{0, 129}, {16, 145}, {17, 161}, {5000, 5137}};
    for (const auto& c : cases) {
        const std::string plaintext(c.length, 'x');
        Data sealed, text;
        ASSERT_EQ(JwtUtils::encryptWithPublicKey(key, plaintext, sealed, false, vector), 0);
        EXPECT_EQ(sealed.size(), c.sealedLength);
        EXPECT_EQ(server.open(sealed, {1, 2, 3}), plaintext);
        ASSERT_EQ(JwtUtils::encryptWithPublicKey(key, plaintext, text, true, vector), 0);
        EXPECT_EQ(server.open(text.fromBase64(), {1, 2, 3}), plaintext);
        EXPECT_EQ(text.find("\n"), Data::npos);
    }

    const Key otherCurve(EVP_EC_gen("P-384")), rsa(EVP_RSA_gen(2048));
    // The P-384 key is well formed, but its compressed point takes 49 bytes where the envelope has
    // 33.
    for (const Data& bad :
         {SealedFor::pemOf(*otherCurve), SealedFor::pemOf(*rsa), Data("no key"), Data("/tmp")}) {
        Data sealed = "untouched";
        EXPECT_EQ(JwtUtils::encryptWithPublicKey(bad, "x", sealed, true), -1);
        EXPECT_EQ(sealed, "untouched");
    }
}

}  // namespace
}  // namespace Orvane
