/*
 * Checks that a host lookup leads a plain IPv4 address through a known NAT64 gateway, and leaves
 * loopback and IPv6 addresses as they are.
 */
#include "sessions/HostLookup.h"

#include "OwnNetwork.h"
#include "TestPhone.h"
#include "dns/IpSynth.h"

namespace Orvane {
namespace {

TEST(HostLookup, LeadsThroughTheGatewayWhereNothingElseDoes) {
    if (!resip::enterEmptyNetwork()) GTEST_SKIP() << "needs a network of its own";
    resip::Nat64Discovery::known().conclude(
        {.records = {{.address = *resip::GenericIPAddress::parse("2001:db8:64::c000:aa")}}});
    Using<TestPhone> alice("alice");
    for (const auto& [host, reached] : {std::pair{"203.0.113.5", "2001:db8:64::cb00:7105"},
                                        {"127.0.0.1", "127.0.0.1"},
                                        {"2001:db8::1", "2001:db8::1"}}) {
        std::optional<resip::GenericIPAddress> found;
        Sessions::lookUpHost(*PhoneInterface::from(alice->phone), host, 2855,
                             [&](const auto& address) { found = address; });
        // The callback must have run before lookUpHost() returned, or `found` is still empty.
        EXPECT_EQ(found, resip::GenericIPAddress::parse(reached, 2855)) << host;
    }
}

}  // namespace
}  // namespace Orvane
