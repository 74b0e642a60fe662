/*
 * Checks the address helpers against tables of fixed cases and against the machine that runs the
 * test. The tables cover the hosts of subnets, the order of IPv6 addresses and the stripping of
 * ports. The checks of the host itself rest on its loopback addresses and on ones it should not
 * own. One test builds a network with ip commands and is skipped where that fails.
 */
#include <arpa/inet.h>
#include <orvane/IpHelpers.h>
#include <orvane/Result.h>

#include "OwnNetwork.h"
#include "net/InternetAddress.h"

namespace Orvane {
namespace {

in_addr ipv4(const char* text) {
    return {inet_addr(text)};
}

TEST(IpHelpers, ListsTheHostsOfASubnet) {
    const in_addr own = ipv4("192.168.1.77");
    struct Case {
        const char* address;
        const char* mask;
        // 0 sets no limit. An excluded address does not use it up: with limit 77 the list runs
        // from .1 to .78 without .77, which makes 77 hosts, and the result is -1 since the subnet
        // has more.
        unsigned int limit;
        const in_addr* excluded;
        std::size_t count;
        const char* last;
        int result;
    };
    for (const auto& c : std::initializer_list<Case>{
             {"192.168.1.77", "255.255.255.0", 0, nullptr, 254, "192.168.1.254", 0},
             {"192.168.1.77", "255.255.255.0", 0, &own, 253, "192.168.1.254", 0},
             {"192.168.1.77", "255.255.255.0", 77, &own, 77, "192.168.1.78", -1},
             {"10.255.255.9", "255.255.255.252", 0, nullptr, 2, "10.255.255.10", 0},
             {"10.0.0.1", "255.255.255.254", 0, nullptr, 0, "", 0},
             {"255.255.255.255", "255.255.255.255", 9, nullptr, 0, "", 0},
         }) {
        // The list starts with one entry to show that the call replaces the contents: the first
        // case must give 254 hosts, not 255, and the mask ending in 254 must leave none.
        orv::vector<in_addr> hosts{own};
        EXPECT_EQ(
            IpHelpers::getSubnetIpRange(ipv4(c.address), ipv4(c.mask), hosts, c.limit, c.excluded),
            c.result);
        ASSERT_EQ(hosts.size(), c.count) << c.address << "/" << c.mask;
        EXPECT_STREQ(hosts.empty() ? "" : inet_ntoa(hosts.back()), c.last);
    }
}

TEST(IpHelpers, KnowsTheAddressesOfThisHost) {
    EXPECT_EQ(IpHelpers::getPreferredLocalIpAddress("127.0.0.9"), "127.0.0.1");
    EXPECT_EQ(IpHelpers::getPreferredLocalIpAddress("255.255.255.255"), "");
    EXPECT_EQ(IpHelpers::getPreferredLocalIpAddress("example.org"), "");

    EXPECT_TRUE(IpHelpers::isAvailableIpAddress("::1"));
    EXPECT_FALSE(IpHelpers::isAvailableIpAddress("192.0.2.1"));
    const orv::string preferred = IpHelpers::getPreferredLocalIpAddress();
    EXPECT_TRUE(preferred.empty() || IpHelpers::isAvailableIpAddress(preferred)) << preferred;

    // No netmask looks like this, so the check after the failed call can tell an untouched mask
    // from a written one.
    in_addr mask = ipv4("1.2.3.4");
    EXPECT_EQ(IpHelpers::getSubnetMask(ipv4("192.0.2.1"), mask), kFailed);
    EXPECT_STREQ(inet_ntoa(mask), "1.2.3.4");
    EXPECT_EQ(IpHelpers::getSubnetMask(ipv4("127.0.0.1"), mask), 0);
    EXPECT_STREQ(inet_ntoa(mask), "255.0.0.0");
}

/// As in mobile networks with IPv6 alone, beside the bridge of some containers.
TEST(IpHelpers, LooksForTheInternetByIpv6Too) {
    // The chain stops at the first failure, so no ip command runs unless enterEmptyNetwork() has
    // succeeded. With nodad the address can be used at once, without waiting for the detection of
    // duplicates.
    const bool isReady =
        resip::enterEmptyNetwork() &&
        std::system(
            "ip link add containers type veth peer name mobile && "
            "ip address add 172.17.0.1/16 dev containers && ip link set containers up && "
            "ip address add 2001:db8:1::2/64 dev mobile nodad && ip link set mobile up && "
            "ip route add default via 2001:db8:1::1") == 0;
    if (!isReady) GTEST_SKIP() << "needs a network of its own";
    EXPECT_EQ(addressTowardsInternet(), "2001:db8:1::2");
}

TEST(IpHelpers, KnowsTheNextIpv6AddressOfANetwork) {
    // The first case holds although ::a is lower than ::b, so a successor need not be the higher
    // number. It fails once the third group, and with it the network, differs.
    for (const auto& [address, former, isNext] :
         std::initializer_list<std::tuple<const char*, const char*, bool>>{
             {"2001:db8:1::a", "2001:db8:1::b", true},
             {"2001:db8:1::a", "2001:db8:2::a", false},
             {"192.0.2.1", "192.0.2.2", false},
             {"", "", false},
         }) {
        EXPECT_EQ(isSuccessor(address, former), isNext) << address << " after " << former;
    }
}

TEST(IpHelpers, StripsPortsAndNoPartOfAnAddress) {
    // A single colon starts a port, even with nothing behind it. Text with more colons stays
    // whole, brackets and port included.
    for (const auto& [host, stripped] : std::initializer_list<std::pair<const char*, const char*>>{
             {"192.0.2.1:5060", "192.0.2.1"},
             {"example.org", "example.org"},
             {"example.org:", "example.org"},
             {"fe80::1", "fe80::1"},
             {"[::1]:5060", "[::1]:5060"},
         }) {
        EXPECT_EQ(IpHelpers::stripPort(host), stripped);
    }
}

}  // namespace
}  // namespace Orvane
