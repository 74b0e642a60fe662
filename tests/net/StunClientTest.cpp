/*
 * Asks a local dnsmasq for the STUN servers of several domains and compares the answers, in
 * whatever order they come, with one table.
 */
#include "net/StunClient.h"

#include "sip/Dnsmasq.h"

namespace Orvane {
namespace {

TEST(StunClient, FindsTheServerOfADomain) {
    if (!resip::Dnsmasq::isInstalled()) GTEST_SKIP() << "needs dnsmasq";
    // The lower priority number wins, though it is listed second: first.test with 10 goes before
    // second.test with 20. A record without a target says that the domain does not offer the
    // service.
    const resip::Dnsmasq server({"--srv-host=_stun._udp.test,second.test,3480,20",
                                 "--srv-host=_stun._udp.test,first.test,3479,10",
                                 "--srv-host=_stun._udp.refused.test"});
    const auto dns = std::make_shared<resip::DnsStub>(resip::onlyServers({server.address()}));
    StunClient client(dns);
    std::map<std::string, std::string> found;
    const std::map<std::string, std::string> expected{
        {"test", "first.test:3479"}, {"test:5060", "first.test:3479"}, {"refused.test", ":0"},
        {"none.test", ":0"},         {"192.0.2.1:5060", ":0"},         {"2001:db8::1", ":0"},
    };
    for (const auto& [domain, none] : expected) {
        // The callback keeps its own copy of the domain, as it may run after the loop has moved
        // on.
        client.resolveStunServer(domain, [&found, domain = domain](const auto& stun) {
            found[domain] = stun.host.toString() + ":" + std::to_string(stun.port);
        });
    }
    EXPECT_TRUE(resip::drive(*dns, [&] { return found.size() == expected.size(); }));
    EXPECT_EQ(found, expected);
}

}  // namespace
}  // namespace Orvane
