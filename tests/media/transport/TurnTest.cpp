// Through the relay of another maker's TURN server.

#include <openssl/evp.h>

#include <atomic>
#include <deque>
#include <thread>

#include "Coturn.h"
#include "Introduction.h"
#include "base/Clock.h"
#include "media/transport/DatagramSocket.h"
#include "media/transport/StunMessage.h"

namespace flowmanager {
namespace {

using resip::Coturn;

// Two streams talk through their relays for two rounds. The first shows that allocations are
// renewed and given back, the second that a stream notices when the server has forgotten it. Two
// streams with a wrong login follow.
TEST(Turn, RelayCarriesMediaAsLongAsItIsWanted) {
    if (!Coturn::isInstalled()) GTEST_SKIP() << "needs coturn";
    const int port = resip::freePort();
    // No more allocations than four flows have.
    const std::vector<std::string> arguments{"--listening-ip=127.0.0.1", "--listening-ip=::1",
                                             "--relay-ip=127.0.0.1", "--user-quota=4"};
    auto server = std::make_unique<Coturn>(port, arguments);
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    auto sockets = std::make_unique<TurnSocketFactory>();
    // The first round lasts four seconds, 200 packets at 20 ms, so whatever is due every 300 ms
    // comes about 13 times in it.
    sockets->periods = {.allocationMs = 300, .peerMs = 300, .retryMs = 300, .inUseMs = 300};
    manager.setTurnSocketFactory(std::move(sockets));
    // The address serves as the local one and as the server's. Thus a reaches the server over IPv4
    // and b over IPv6, while both have their relays on 127.0.0.1.
    const auto options = [&](const std::string& address, const std::string& password) {
        return TestStreamOptions{.mode = MediaStream::TurnAllocation,
                                 .rtcp = true,
                                 .address = address,
                                 .server = address,
                                 .serverPort = static_cast<std::uint16_t>(port),
                                 .user = Coturn::kUser,
                                 .password = password};
    };

    // The second round gets relays only if the first has given its own back.
    for (int round = 0; round < 2; ++round) {
        TestStream a(manager, options("127.0.0.1", Coturn::kPassword));
        TestStream b(manager, options("::1", Coturn::kPassword));
        ASSERT_TRUE(a.log.waitFor("ready")) << round;
        ASSERT_TRUE(b.log.waitFor("ready")) << round;
        EXPECT_EQ(a.tuples.sessionRtp, a.tuples.relayRtp);
        // RTCP is expected on the port after that of RTP, so the two relays have to be allocated
        // as a pair.
        EXPECT_EQ(a.tuples.relayRtcp.getPort(), a.tuples.relayRtp.getPort() + 1);
        // Each sends to the other's relay, so a packet passes through the server twice. Both
        // directions are needed: a TURN relay drops what comes from an address its owner has not
        // permitted.
        a.sendTo(b.tuples.relayRtp);
        b.sendTo(a.tuples.relayRtp);
        // Meanwhile the server takes no old nonce any more.
        const int packets = round == 0 ? 200 : 20;
        for (int i = 0; i < packets; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            a.send("on");
            b.send("on");
        }
        // Ten packets may be lost, as some can arrive before the way is open: 190 of 200 must come
        // in the first round and 10 of 20 in the second.
        EXPECT_TRUE(a.log.waitFor("rtp on", packets - 10));
        EXPECT_TRUE(b.log.waitFor("rtp on", packets - 10));
        if (round == 0) {
            // Two streams with RTP and RTCP use all four allocations of the quota. They are let go
            // here so that the server has time to free them before the next round asks.
            a.stream = nullptr;
            b.stream = nullptr;
            std::this_thread::sleep_for(std::chrono::milliseconds(1500));  // it is in no hurry
            continue;
        }

        // The old server must have left the port before the new one takes it. Assigning the new
        // one directly would start it while the old one still runs.
        server = nullptr;
        server = std::make_unique<Coturn>(port, arguments);
        // The new server knows none of the old allocations, so the next renewal is refused.
        EXPECT_TRUE(a.log.waitFor("relay lost"));
    }
    TestStream c(manager, options("127.0.0.1", "wrong"));
    EXPECT_TRUE(c.log.waitFor("error 401"));
    // Nor is anybody let in where OpenSSL's settings forbid the digest that logs in.
    EVP_set_default_properties(nullptr, "fips=yes");
    // The password is right this time, but without the digest no key can be made from it. The
    // stream has to report a failed login and not wait for ever.
    TestStream d(manager, options("127.0.0.1", Coturn::kPassword));
    EXPECT_TRUE(d.log.waitFor("error 401"));
    // The setting holds for the whole process, so it is put back for the tests that follow. Only
    // EXPECT checks stand in between, which do not leave the function early.
    EVP_set_default_properties(nullptr, "");
}

/// A way to a server of this host that takes 300 ms, and as long back. For one flow.
class Satellite {
public:
    // Socket 0 faces the client and is bound to the public port; socket 1 is connected to the
    // server. The thread starts last, when both are ready.
    explicit Satellite(int server) {
        const sockaddr_in ends[] = {resip::loopback(port), resip::loopback(server)};
        ::bind(mSockets[0], reinterpret_cast<const sockaddr*>(&ends[0]), sizeof ends[0]);
        ::connect(mSockets[1], reinterpret_cast<const sockaddr*>(&ends[1]), sizeof ends[1]);
        mThread = std::thread([this] { run(); });
    }
    // The thread has to end before its sockets are closed. It looks at the flag about every 5 ms,
    // and packets still on their way are dropped.
    ~Satellite() {
        mEnds = true;
        mThread.join();
        for (const int fd : mSockets) ::close(fd);
    }

    const int port = resip::freePort();

private:
    struct Packet {
        std::uint64_t dueMs;
        // Index of the socket it came in by; it leaves by the other one, 1 - from.
        int from;
        std::string bytes;
    };

    // One thread does both directions. Every 5 ms it takes at most one packet from each socket
    // without blocking, then sends what is due. The client's address is that of its latest packet,
    // which is why this serves one flow only.
    void run() {
        sockaddr_in client{};
        socklen_t length = sizeof client;
        for (std::deque<Packet> packets; !mEnds; ::usleep(5000)) {
            for (const int from : {0, 1}) {
                char buffer[1500];
                const auto size =
                    ::recvfrom(mSockets[from], buffer, sizeof buffer, MSG_DONTWAIT,
                               from == 0 ? reinterpret_cast<sockaddr*>(&client) : nullptr,
                               from == 0 ? &length : nullptr);
                if (size <= 0) continue;
                packets.push_back({resip::Clock::monoMs() + 300, from,
                                   std::string(buffer, static_cast<std::size_t>(size))});
            }
            // Every packet waits equally long, so the queue is in order of time and only its front
            // needs a look. The packet is removed after the body, which still refers to it.
            for (; !packets.empty() && packets.front().dueMs <= resip::Clock::monoMs();
                 packets.pop_front()) {
                const auto& [due, from, bytes] = packets.front();
                ::sendto(mSockets[1 - from], bytes.data(), bytes.size(), 0,
                         from == 1 ? reinterpret_cast<const sockaddr*>(&client) : nullptr,
                         from == 1 ? length : 0);
            }
        }
    }

    const int mSockets[2] = {::socket(AF_INET, SOCK_DGRAM, 0), ::socket(AF_INET, SOCK_DGRAM, 0)};
    std::atomic<bool> mEnds{false};
    std::thread mThread;
};

// A request and its answer take at least 600 ms here. The first allocation is refused because it
// lacks the server's nonce, so a relay needs two of them, more than a second. The stream must not
// say "ready" without it, although ICE could start with the other addresses.
TEST(Turn, RelayMayBeFarAway) {
    if (!Coturn::isInstalled()) GTEST_SKIP() << "needs coturn";
    const int port = resip::freePort();
    const Coturn server(port, {"--listening-ip=127.0.0.1", "--relay-ip=127.0.0.1"});
    const Satellite way(port);
    const TestReactors reactors(1);
    FlowManager manager(*reactors.pool);
    // RTCP stays off, since the satellite carries a single flow.
    const TestStream a(manager, {.mode = MediaStream::Ice,
                                 .server = "127.0.0.1",
                                 .serverPort = static_cast<std::uint16_t>(way.port),
                                 .user = Coturn::kUser,
                                 .password = Coturn::kPassword,
                                 .turn = true});
    ASSERT_TRUE(a.log.waitFor("ready"));
    EXPECT_NE(a.tuples.relayRtp.getPort(), 0);
}

/// Some peers are silent until each of our addresses has answered them, or has not for a long time.
TEST(Turn, RelayAnswersChecksThoughMediaGoAnotherWay) {
    if (!Coturn::isInstalled()) GTEST_SKIP() << "needs coturn";
    const int port = resip::freePort();
    const Coturn server(port, {"--listening-ip=127.0.0.1", "--relay-ip=127.0.0.1"});
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    TestStream a(manager, {.mode = MediaStream::Ice,
                           .server = "127.0.0.1",
                           .serverPort = static_cast<std::uint16_t>(port),
                           .user = Coturn::kUser,
                           .password = Coturn::kPassword,
                           .turn = true});
    TestStream b(manager, {.mode = MediaStream::Ice});
    ASSERT_TRUE(a.log.waitFor("ready"));
    introduce(a, b, "1");
    ASSERT_TRUE(a.log.waitFor("ice"));
    // Both ends are on this host, so the direct way wins and the relay of a carries no media.
    EXPECT_EQ(a.local.type, reTurn::IceCandidate::Host);

    reTurn::asio_error_code error;
    // A third socket plays the silent peer. Its port is new to a, but a TURN permission goes by
    // the IP address alone, and b has the same one.
    const auto peer = DatagramSocket::bind(*resip::GenericIPAddress::parse("127.0.0.1"), error);
    reTurn::StunMessage check(reTurn::StunMessage::Request, reTurn::StunMessage::Binding);
    // In a check the name of the receiver comes first, and the receiver's password signs it. This
    // one is therefore meant for a.
    check.add(reTurn::StunMessage::Username, "off1:ans1");
    const std::string bytes = check.encode("off1-password", true);
    bool isAnswered = false;
    // Datagrams may be lost, so the check is repeated, 20 times at most and 50 ms apart. Any
    // packet that comes back counts as the answer.
    for (int i = 0; i < 20 && !isAnswered; ++i) {
        peer->send({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()},
                   a.tuples.relayRtp.getAddress());
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        std::uint8_t buffer[1500];
        resip::GenericIPAddress source;
        isAnswered = !peer->receive(buffer, source, error).empty();
    }
    EXPECT_TRUE(isAnswered);
}

}  // namespace
}  // namespace flowmanager
