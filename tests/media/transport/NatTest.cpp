// Two ends in networks of their own, each behind an address translator that gives every
// destination another port.

#include <sched.h>
#include <sys/prctl.h>
#include <sys/wait.h>

#include "Coturn.h"
#include "Introduction.h"
#include "OwnNetwork.h"
#include "dns/IpSynth.h"

namespace flowmanager {
namespace {

using resip::Coturn;

// The bridge of the test carries this address and coturn both listens and relays on it, so a
// relayed candidate is known by it.
constexpr const char* kServer = "198.51.100.1";

// The braces make the redirection cover a whole chain of commands, not just the last one. Where
// the parts are joined by &&, true means that each of them succeeded; a tool that is not installed
// gives false as well.
bool run(const std::string& command) {
    return std::system(("{ " + command + "; } >/dev/null 2>&1").c_str()) == 0;
}

/// A network with the address 10.0.0.`number`, and 198.51.100.`number` towards the others.
class Network {
public:
    explicit Network(int number) : mNumber(std::to_string(number)) {
        // A network namespace lasts as long as something is in it. The child enters a new one and
        // then only sleeps, so that its process id serves as a handle for nsenter, for `ip link`
        // and for /proc. If it may not enter one it exits, and connect() fails.
        mKeeper = ::fork();
        if (mKeeper == 0) {
            ::prctl(PR_SET_PDEATHSIG, SIGKILL);
            if (::unshare(CLONE_NEWNET) == 0) ::pause();
            ::_exit(1);
        }
    }
    // SIGKILL ends the pause, and waitpid() takes the child away so that no zombie stays. Whatever
    // has sockets in this network should be gone by now.
    ~Network() {
        ::kill(mKeeper, SIGKILL);
        ::waitpid(mKeeper, nullptr, 0);
    }

    bool connect(bool isBehindNat) {
        const std::string pid = std::to_string(mKeeper);
        const std::string inside = "nsenter -t " + pid + " -n ";
        const std::string outer = "out" + mNumber;
        // The keeper may not have left this network yet.
        for (int i = 0; i < 100 && run("test $(readlink /proc/self/ns/net) = $(readlink /proc/" +
                                       pid + "/ns/net)");
             ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return run("ip link add " + outer + " type veth peer name eth0 netns " + pid +
                   " && ip link set " + outer + " master world up") &&
               run(inside + "ip link set lo up && " + inside + "ip link set eth0 up && " + inside +
                   "ip address add " + publicAddress() + "/24 dev eth0 && " + inside +
                   "ip address add " + privateAddress() + "/32 dev lo") &&
               (!isBehindNat || run(inside +
                                    "nft 'add table ip nat; add chain ip nat out { type nat hook "
                                    "postrouting priority 100; }; add rule ip nat out ip saddr " +
                                    privateAddress() + " oifname eth0 masquerade fully-random'"));
    }
    std::string publicAddress() const { return "198.51.100." + mNumber; }
    std::string privateAddress() const { return "10.0.0." + mNumber; }

    /// Reactors whose sockets are in this network.
    std::unique_ptr<TestReactors> reactors() const {
        std::unique_ptr<TestReactors> made;
        // setns() moves only the calling thread, and a thread begins in the network of the one
        // that starts it. A thread of its own therefore goes there, and the test's thread stays
        // where it is.
        std::thread([&] {
            const int there =
                ::open(("/proc/" + std::to_string(mKeeper) + "/ns/net").c_str(), O_RDONLY);
            EXPECT_EQ(::setns(there, CLONE_NEWNET), 0);
            ::close(there);
            made = std::make_unique<TestReactors>(1);
            // A reactor's thread starts when it is first asked for, so that has to happen in here.
            // As the pool has just one, later requests get the same.
            made->pool->getReactor();
        }).join();
        return made;
    }

private:
    const std::string mNumber;
    pid_t mKeeper;
};

// The order of the members matters. isConnected is computed from the network before it, and at the
// end the stream goes first, then its manager, the reactors and at last the network they used.
// Without a connection the pointers stay null, so isConnected has to be checked before anything
// else.
struct End {
    End(int number, bool isBehindNat) : network(number), isConnected(network.connect(isBehindNat)) {
        if (!isConnected) return;
        reactors = network.reactors();
        manager = std::make_unique<FlowManager>(*reactors->pool);
        stream = std::make_unique<TestStream>(
            *manager, TestStreamOptions{.mode = MediaStream::Ice,
                                        .address = isBehindNat ? network.privateAddress()
                                                               : network.publicAddress(),
                                        .server = kServer,
                                        .serverPort = 3478,
                                        .user = Coturn::kUser,
                                        .password = Coturn::kPassword,
                                        .turn = true});
    }

    // Call it once both ends have logged "ready", as it reads the addresses the peer has gathered.
    // The controlling end is "a": it sets "a-password" for itself and uses "b:a" with "b-password"
    // towards the other, which is just what "b" has set.
    void follow(const End& peer, bool controlling) {
        const std::string ours = controlling ? "a" : "b", theirs = controlling ? "b" : "a";
        stream->stream->setIcePassword(ours + "-password");
        stream->stream->setIceUsernameAndPassword(theirs + ":" + ours, theirs + "-password");
        const auto flow = stream->stream->rtpFlow();
        flow->setIceRole(controlling);
        const RtpRtcpTuples& tuples = peer.stream->tuples;
        // The destination itself leads nowhere, so a way can only come from the three candidates:
        // the peer's own address, the one the server sees, and the relay's.
        flow->setActiveDestination(
            "0.0.0.0", 0,
            {{.address = tuples.localRtp, .foundation = "1", .component = 1},
             {.address = tuples.reflexiveRtp, .foundation = "2", .component = 1},
             {.address = tuples.relayRtp, .foundation = "3", .component = 1}},
            {}, true);
    }

    Network network;
    const bool isConnected;
    std::unique_ptr<TestReactors> reactors;
    std::unique_ptr<FlowManager> manager;
    std::unique_ptr<TestStream> stream;
};

// Runs the same call twice. With both ends behind translators neither can foresee the other's
// port, and only the relay is left; with the second end on a public address the relay must not be
// chosen. The thread enters a new network first, so the server and the ends started afterwards
// find the bridge there.
TEST(Nat, RelayServesOnlyThoseWhoNeedIt) {
    if (!Coturn::isInstalled()) GTEST_SKIP() << "needs coturn";
    if (::unshare(CLONE_NEWNET) != 0 ||
        !run(std::string("ip link set lo up && ip link add world type bridge && ip address add ") +
             kServer +
             "/24 dev world && ip link set world up && "
             // Private addresses lead nowhere. The server ends an allocation when a route is
             // missing.
             "ip link add nowhere type bridge && ip link set nowhere up && "
             "ip route add 10.0.0.0/8 dev nowhere")) {
        GTEST_SKIP() << "needs networks of its own";
    }
    // Both ends log in as the same user, who may hold two allocations at a time. One round uses
    // them up, so the next depends on their release, for which the pause at the end of the loop is
    // there.
    const Coturn server(3478, {std::string("--listening-ip=") + kServer,
                               std::string("--relay-ip=") + kServer, "--user-quota=2"});
    // The rounds use the numbers 11 and 12, then 13 and 14, so that no interface name or address
    // is met twice.
    int number = 10;
    for (const bool isSecondBehindNat : {true, false}) {
        End a(++number, true), b(++number, isSecondBehindNat);
        ASSERT_TRUE(a.isConnected && b.isConnected);
        ASSERT_TRUE(a.stream->log.waitFor("ready"));
        ASSERT_TRUE(b.stream->log.waitFor("ready"));
        EXPECT_EQ(a.stream->tuples.relayRtp.getAddress().addressText(), kServer);
        a.follow(b, true);
        b.follow(a, false);
        ASSERT_TRUE(a.stream->log.waitFor("ice"));
        ASSERT_TRUE(b.stream->log.waitFor("ice"));
        const bool isRelayed = a.stream->local.type == reTurn::IceCandidate::Relay ||
                               b.stream->local.type == reTurn::IceCandidate::Relay;
        EXPECT_EQ(isRelayed, isSecondBehindNat);
        // Fifty packets each way within about a second, of which 45 have to arrive.
        for (int i = 0; i < 50; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            a.stream->send("on");
            b.stream->send("on");
        }
        EXPECT_TRUE(a.stream->log.waitFor("rtp on", 45));
        EXPECT_TRUE(b.stream->log.waitFor("rtp on", 45));
        a.stream = nullptr;
        b.stream = nullptr;
        std::this_thread::sleep_for(std::chrono::milliseconds(1500));  // the server is in no hurry
    }
}

TEST(Nat, PeersWithIpv4AreReachedThroughTheGateway) {
    // What stands behind the gateway has its IPv6 form as address here.
    constexpr const char* kOurs = "2001:db8::1";
    constexpr const char* kPeer = "203.0.113.5";
    // The last 32 bits are kPeer in hexadecimal: 203 is cb, 0 is 00, 113 is 71 and 5 is 05. No
    // gateway runs in this test; the address is simply on lo, so packets arrive only if the flow
    // turns kPeer into this form.
    constexpr const char* kPeerBehindGateway = "2001:db8:64::cb00:7105";
    if (!resip::enterEmptyNetwork() ||
        !run(std::string("ip address add ") + kOurs + "/128 dev lo && ip address add " +
             kPeerBehindGateway + "/128 dev lo")) {
        GTEST_SKIP() << "needs a network of its own";
    }
    resip::Nat64Discovery::known().conclude(
        {.records = {{.address = *resip::GenericIPAddress::parse("2001:db8:64::c000:aa")}}});
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    for (const auto mode : {MediaStream::NoNatTraversal, MediaStream::Ice}) {
        TestStream a(manager, {.mode = mode, .address = kOurs});
        TestStream b(manager, {.mode = mode, .address = kPeerBehindGateway});
        if (mode == MediaStream::Ice) {
            // Only a is given the IPv4 address; b learns a's IPv6 address as it is.
            introduce(a, b, "1", false, kPeer);
            ASSERT_TRUE(a.log.waitFor("ice"));
            ASSERT_TRUE(b.log.waitFor("ice"));
        } else {
            ASSERT_TRUE(a.log.waitFor("ready"));
            a.sendTo({reTurn::StunTuple::UDP, kPeer, b.rtpAddress().getPort()});
            a.stream->rtpFlow()->setHandler(nullptr);  // waits for what was posted before
        }
        for (int i = 0; i < 20; ++i) {
            a.send("one");
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        EXPECT_TRUE(b.log.waitFor("rtp one"));
    }
}

}  // namespace
}  // namespace flowmanager
