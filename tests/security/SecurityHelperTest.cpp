#include "security/SecurityHelper.h"

#include <gtest/gtest.h>
#include <openssl/ssl.h>

namespace resip {
namespace {

TEST(SecurityHelper, ARefusedCipherTextLeavesAContextThatCanTalk) {
    const auto count = [](const char* ciphers) {
        const auto context = SecurityHelper::createContext(SecurityTypes::TLS_NON_DEPRECATED,
                                                           ciphers, SecurityTypes::Dtls, {});
        const std::unique_ptr<SSL, decltype(&SSL_free)> ssl(SSL_new(context.get()), SSL_free);
        auto* const usable = SSL_get1_supported_ciphers(ssl.get());
        const int result = sk_SSL_CIPHER_num(usable);
        sk_SSL_CIPHER_free(usable);
        return result;
    };
    EXPECT_EQ(count("ECDHE-RSA-AES128-GCM-SHA256"), 1);
    for (const char* refused : {"", "NO-SUCH-CIPHER", ":"}) EXPECT_GT(count(refused), 5) << refused;
}

}  // namespace
}  // namespace resip
