/*
 * Checks which protocol versions a TLS context made by the helper allows, by asking OpenSSL for
 * the context's limits. Versions and kinds it does not offer must throw.
 */
#include "net/BoostTlsHelper.h"

#include <gtest/gtest.h>

#include <boost/asio/ssl/context.hpp>

namespace Orvane {
namespace {

using namespace resip::SecurityTypes;

TEST(BoostTlsHelper, AllowsTheVersionsThatAreAskedFor) {
    // A limit of 0 is OpenSSL's way of saying that there is none. TLSv1_2 is pinned from both
    // sides, while TLSv1_3 is only a lower limit.
    const struct {
        SSLType type;
        int lowest, highest;
    } cases[] = {
        {TLS_HIGHEST, TLS1_VERSION, 0},
        {TLS_NON_DEPRECATED, TLS1_2_VERSION, 0},
        {TLSv1_2, TLS1_2_VERSION, TLS1_2_VERSION},
        {TLSv1_3, TLS1_3_VERSION, 0},
    };
    for (const auto& c : cases) {
        for (const ContextKind kind : {Tls, TlsClient, TlsServer}) {
            const auto context = BoostTlsHelper::createTlsContext(c.type, "DEFAULT", kind);
            SSL_CTX* const handle = context->native_handle();
            EXPECT_EQ(SSL_CTX_get_min_proto_version(handle), c.lowest) << c.type;
            EXPECT_EQ(SSL_CTX_get_max_proto_version(handle), c.highest) << c.type;
        }
    }
    EXPECT_THROW(BoostTlsHelper::createTlsContext(TLSv1_1, "DEFAULT", TlsClient),
                 std::invalid_argument);
    EXPECT_THROW(BoostTlsHelper::createTlsContext(TLSv1_2, "DEFAULT", DtlsClient),
                 std::invalid_argument);
    // Unlike a wrong version, a cipher text that matches nothing does not throw.
    EXPECT_NO_THROW(BoostTlsHelper::createTlsContext(TLSv1_2, "no such cipher", TlsClient));
}

}  // namespace
}  // namespace Orvane
