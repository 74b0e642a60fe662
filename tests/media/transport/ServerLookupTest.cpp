/*
 * Runs real DNS, STUN and TURN servers on loopback and checks how the start of a stream ends when
 * its server is found, unknown, silent or unwilling to log us in. Each stream tells its outcome to
 * its log, and the tests wait there. The default name servers are set through a static function,
 * so they have to be in place before a stream looks up a name.
 */
#include "Coturn.h"
#include "TestStream.h"
#include "sip/Dnsmasq.h"

namespace flowmanager {
namespace {

TEST(ServerLookup, CallsGetTheirAddressesWhateverTheServerDoes) {
    if (!resip::Coturn::isInstalled() || !resip::Dnsmasq::isInstalled()) {
        GTEST_SKIP() << "needs coturn and dnsmasq";
    }
    // Knows stun.test alone; nowhere.test has no record here and none in the manager's cache.
    const resip::Dnsmasq names({"--host-record=stun.test,127.0.0.1"});
    resip::DnsStub::setDefaultNameServers({names.address()});
    const int port = resip::freePort(), nobody = resip::freePort();
    const resip::Coturn server(port, {"--listening-ip=127.0.0.1", "--relay-ip=127.0.0.1"});
    const int withoutTurn = resip::freePort();
    const resip::Coturn stun(withoutTurn, {"--listening-ip=127.0.0.1", "--stun-only"});
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    // The port is 0 in the cached addresses; the one to use comes from the stream's serverPort.
    manager.updateStaticDnsCache("known.test", {resip::Tuple("127.0.0.1", 0)});
    std::vector<resip::Tuple> silent;
    for (int i = 2; i < 12; ++i) silent.emplace_back("127.0.0." + std::to_string(i), 0);
    manager.updateStaticDnsCache("silent.test", silent);
    // The first address is silent and the second is the server's, so a stream that stops at the
    // first one fails.
    manager.updateStaticDnsCache("second.test", {silent[0], resip::Tuple("127.0.0.1", 0)});

    struct Case {
        MediaStream::NatTraversalMode mode;
        const char* host;
        int port;
        const char* outcome;
        bool isReflexive;  ///< and the server has told it
        const char* password = resip::Coturn::kPassword;
        bool isIceWanted = true;  ///< by the peer
    };
    // The mode decides what a failure means. TurnAllocation cannot do without its relay and ends
    // in an error, while StunBindDiscovery and Ice become ready with the addresses they have.
    const Case cases[] = {
        {MediaStream::StunBindDiscovery, "stun.test", port, "ready", true},
        {MediaStream::StunBindDiscovery, "known.test", port, "ready", true},
        {MediaStream::StunBindDiscovery, "nowhere.test", port, "ready", true},
        {MediaStream::StunBindDiscovery, "127.0.0.1", nobody, "ready", false},
        {MediaStream::StunBindDiscovery, "silent.test", nobody, "ready", false},
        {MediaStream::StunBindDiscovery, "second.test", port, "ready", true},
        {MediaStream::TurnAllocation, "nowhere.test", port, "error 11001", false},
        {MediaStream::TurnAllocation, "127.0.0.1", nobody, "error 8008", false},
        {MediaStream::TurnAllocation, "silent.test", nobody, "error 8008", false},
        {MediaStream::TurnAllocation, "second.test", port, "ready", true},
        // A peer may still find us.
        {MediaStream::Ice, "nowhere.test", port, "ready", true},
        {MediaStream::Ice, "127.0.0.1", nobody, "ready", true},
        {MediaStream::Ice, "127.0.0.1", withoutTurn, "ready", true},
        {MediaStream::Ice, "127.0.0.1", port, "ready", true, "wrong"},
        {MediaStream::Ice, "127.0.0.1", port, "ready", true, "wrong", false},
        {MediaStream::Ice, "127.0.0.1", port, "ready", true, "", false},
        {MediaStream::Ice, "nowhere.test", port, "ready", true, "", false},
    };
    std::vector<std::unique_ptr<TestStream>> streams;
    for (const Case& one : cases) {
        streams.push_back(std::make_unique<TestStream>(
            manager, TestStreamOptions{.mode = one.mode,
                                       .rtcp = true,
                                       .server = one.host,
                                       .serverPort = static_cast<std::uint16_t>(one.port),
                                       .user = resip::Coturn::kUser,
                                       .password = one.password,
                                       .turn = true}));
        // The stream exists already and its lookup may be under way when ICE is turned off.
        if (!one.isIceWanted) streams.back()->stream->disableIce();
    }
    // All streams were started above and run at the same time, so one limit holds for all the
    // waits of this loop together.
    const auto began = std::chrono::steady_clock::now();
    for (std::size_t i = 0; i < streams.size(); ++i) {
        const bool isNeeded = cases[i].mode == MediaStream::TurnAllocation;
        // A string_view compares the text; two plain pointers would compare only as addresses.
        const bool areMany = cases[i].host == std::string_view("silent.test");
        // Leaves three cases for the second loop: a relay at a port where nobody listens, and the
        // ten silent addresses in both modes. They have to run out of tries first. The other 14
        // must be through in five seconds.
        if (cases[i].port == nobody && (isNeeded || areMany)) continue;
        EXPECT_TRUE(streams[i]->log.waitFor(cases[i].outcome)) << i;
    }
    // A request that nobody answers is given up after eight, when nothing else will do.
    EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(5));
    for (std::size_t i = 0; i < streams.size(); ++i) {
        TestStream& stream = *streams[i];
        EXPECT_TRUE(stream.log.waitFor(cases[i].outcome)) << i;
        // One line means that no error follows a "ready", and that "ready" does not come twice.
        EXPECT_EQ(stream.log.lines().size(), 1U) << i;
        // Nothing translates addresses on loopback, so what a server reports equals the stream's
        // own address. The flag stands for that equality alone: it is also expected with Ice at a
        // port where nobody listens.
        EXPECT_EQ(stream.tuples.reflexiveRtp == stream.rtpAddress(), cases[i].isReflexive) << i;
    }
}

// One manager outlives two name servers, as a program does when its machine moves to another
// network. Each server knows only its own name and ends with its round, so the second lookup
// succeeds only if the manager asks the new address and does not hold on to the first.
TEST(ServerLookup, AsksTheNameServersOfThePresentNetwork) {
    if (!resip::Coturn::isInstalled() || !resip::Dnsmasq::isInstalled()) {
        GTEST_SKIP() << "needs coturn and dnsmasq";
    }
    const int port = resip::freePort();
    const resip::Coturn server(port, {"--listening-ip=127.0.0.1", "--stun-only"});
    const TestReactors reactors(1);
    FlowManager manager(*reactors.pool);
    for (const std::string host : {"office.test", "home.test"}) {
        const resip::Dnsmasq names({"--host-record=" + host + ",127.0.0.1"});
        resip::DnsStub::setDefaultNameServers({names.address()});
        const TestStream stream(manager, {.mode = MediaStream::StunBindDiscovery,
                                          .server = host,
                                          .serverPort = static_cast<std::uint16_t>(port)});
        EXPECT_TRUE(stream.log.waitFor("ready")) << host;
    }
}

}  // namespace
}  // namespace flowmanager
