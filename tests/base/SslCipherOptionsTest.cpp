/*
 * Pins the built-in cipher lists and checks the settings kept for each usage. The lists are
 * compared by their number of names and their length, so an edit to one usually shows up here. The
 * settings are read first as defaults, then after changes, and at last for numbers that stand for
 * no usage.
 */
#include <gtest/gtest.h>
#include <orvane/SslCipherOptions.h>

#include <algorithm>

namespace {

using namespace Orvane;

TEST(SslCipherOptions, Lists) {
    struct Case {
        const orv::string& list;
        int names;
        unsigned int size;
    };
    for (const auto& c : std::initializer_list<Case>{{kAeadCipherList, 9, 242},
                                                     {kForwardSecretCipherList, 15, 386},
                                                     {kForwardSecretLegacyCipherList, 19, 466},
                                                     {kDefaultCipherList, 27, 598},
                                                     {kAeadCipherAliasList, 2, 15}}) {
        // Colons separate the names, so 26 of them make 27 names.
        EXPECT_EQ(std::count(c.list.begin(), c.list.end(), ':') + 1, c.names) << c.list;
        EXPECT_EQ(c.list.size(), c.size) << c.list;
    }
}

TEST(SslCipherOptions, KeepsAListAndAVersionForEachUsage) {
    SslCipherOptions options;
    EXPECT_EQ(options.getCiphers(SslCipherUsage_XMPP), kDefaultCipherList);
    EXPECT_EQ(options.getCiphers(SslCipherUsage_WebSocket), kAeadCipherList);
    EXPECT_EQ(options.getTLSVersion(SslCipherUsage_WebSocket), TLSVersion_NonDeprecated);
    EXPECT_EQ(options.getTLSVersion(SslCipherUsage_Reserved), TLSVersion_TLSv1_2);

    // A copy taken before the changes has to keep the old values, which is checked at the end of
    // this part.
    const SslCipherOptions before = options;
    options.setCiphers(SslCipherUsage_SIP, "");
    options.setTLSVersion(SslCipherUsage_SIP, TLSVersion_TLSv1_3);
    options.setTLSVersion(SslCipherUsage_WebSocket, TLSVersion_Default);
    EXPECT_EQ(options.getCiphers(SslCipherUsage_SIP), "");
    EXPECT_EQ(options.getTLSVersion(SslCipherUsage_SIP), TLSVersion_TLSv1_3);
    // TLSVersion_Default is not read back as it was set but comes out as TLSVersion_Highest.
    EXPECT_EQ(options.getTLSVersion(SslCipherUsage_WebSocket), TLSVersion_Highest);
    EXPECT_EQ(before.getCiphers(SslCipherUsage_SIP), kDefaultCipherList);

    // For such numbers the setters change nothing and the getters give fixed answers, so "x" does
    // not come back.
    for (const int unknown : {5, -1}) {
        const auto usage = static_cast<SslCipherUsage>(unknown);
        options.setCiphers(usage, "x");
        options.setTLSVersion(usage, TLSVersion_None);
        EXPECT_EQ(options.getCiphers(usage), "");
        EXPECT_EQ(options.getTLSVersion(usage), TLSVersion_Highest);
    }
}

}  // namespace
