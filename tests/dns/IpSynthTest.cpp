/*
 * Checks how a NAT64 prefix is read from the address that a gateway gives for ipv4only.arpa, and
 * how IPv4 addresses are put behind that prefix and taken out again. The second test runs the
 * discovery through real stubs. Its result is shared by all stubs of the process, a failure
 * included, so the test has to reset it between its steps and at its end.
 */
#include "dns/IpSynth.h"

#include "sip/Dnsmasq.h"

namespace resip {
namespace {

GenericIPAddress ip(const char* text) {
    return *GenericIPAddress::parse(text);
}

TEST(IpSynth, ReadsThePrefixFromTheWellKnownName) {
    struct Case {
        const char* answer;  ///< for 192.0.0.170 or 192.0.0.171
        const char* prefix;
        int length;
        const char* synthesized;  ///< from 203.0.113.5
    };
    // From 64 to 71 the bits stay zero, so shorter prefixes split the IPv4 address around byte 8.
    // With length 40, cb 00 71 fill bytes 5 to 7 and 05 lands in byte 9: 2001:db8:1cb:71:5::.
    for (const auto& c : std::initializer_list<Case>{
             {"2001:db8:c000:aa::", "2001:db8::", 32, "2001:db8:cb00:7105::"},
             {"2001:db8:1c0:0:aa::", "2001:db8:100::", 40, "2001:db8:1cb:71:5::"},
             {"2001:db8:122:c000:0:ab00::", "2001:db8:122::", 48, "2001:db8:122:cb00:71:500::"},
             {"2001:db8:122:3c0:0:aa::", "2001:db8:122:300::", 56, "2001:db8:122:3cb:0:7105::"},
             {"2001:db8:122:344:c0:0:ab00:0", "2001:db8:122:344::", 64,
              "2001:db8:122:344:cb:71:500:0"},
             {"64:ff9b::c000:aa", "64:ff9b::", 96, "64:ff9b::cb00:7105"},
         }) {
        const auto prefix = Nat64Prefix::findIn(ip(c.answer));
        ASSERT_TRUE(prefix) << c.answer;
        EXPECT_EQ(prefix->length(), c.length);
        EXPECT_EQ(prefix->address(), ip(c.prefix));
        const auto synthesized = prefix->embed(ip("203.0.113.5"));
        ASSERT_TRUE(synthesized) << c.answer;
        EXPECT_EQ(*synthesized, ip(c.synthesized));
        EXPECT_EQ(IpSynthTools::matchesPrefixAndExtractIpv4(*synthesized, c.length, ip(c.prefix)),
                  ip("203.0.113.5"));
        EXPECT_FALSE(IpSynthTools::matchesPrefix(ip("2001:db9::1"), c.length, ip(c.prefix)));
    }
    EXPECT_FALSE(Nat64Prefix::findIn(ip("2001:db8::1")));
    EXPECT_FALSE(IpSynthTools::matchesPrefix(ip("::1"), 0, ip("::")));
}

TEST(IpSynth, AsksOnceForEachNetwork) {
    if (!Dnsmasq::isInstalled()) GTEST_SKIP() << "needs dnsmasq";
    Dnsmasq gateway({"--host-record=ipv4only.arpa,64:ff9b::c000:aa"});
    const DnsStub behindGateway(onlyServers({gateway.address()}));
    Dnsmasq gone({});
    gone.stop();
    const DnsStub offline(onlyServers({gone.address()}));

    bool timedOut = false;
    EXPECT_FALSE(isNat64Network(offline, timedOut));
    EXPECT_TRUE(timedOut && isDns64DiscoveryTimedOut());
    EXPECT_FALSE(isNat64Network(behindGateway, timedOut));
    resetDns64PrefixCache();
    EXPECT_FALSE(isDns64DiscoveryTimedOut());
    const Tuple server("203.0.113.5", 3478, TransportType::UDP);
    // The order matters: the first stub finds the prefix, and the second, which reaches no server,
    // succeeds only with what was remembered.
    for (const DnsStub* stub : {&behindGateway, &offline}) {
        const auto synthesized = synthesizeIpv6(*stub, server, timedOut);
        ASSERT_TRUE(synthesized);
        EXPECT_EQ(*synthesized, Tuple("64:ff9b::cb00:7105", 3478, TransportType::UDP));
    }
    resetDns64PrefixCache();
}

}  // namespace
}  // namespace resip
