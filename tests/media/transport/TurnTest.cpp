// Through the relay of another maker's TURN server.

#include <fstream>

#include "Introduction.h"
#include "Program.h"

namespace flowmanager {
namespace {

constexpr const char* kUser = "alice";
constexpr const char* kPassword = "secret";

class Coturn {
public:
    Coturn() {
        mServer = std::make_unique<resip::Program>(std::vector<std::string>{
            "turnserver", "-n", "--no-tls", "--no-dtls", "--no-cli", "--log-file=stdout",
            "--listening-ip=127.0.0.1", "--listening-ip=::1", "--relay-ip=127.0.0.1",
            "--listening-port=" + std::to_string(port), "--lt-cred-mech", "--stale-nonce=2",
            "--allow-loopback-peers", "--realm=example.org",
            std::string("--user=") + kUser + ":" + kPassword});
    }
    void stop() { mServer = nullptr; }

    const int port = resip::freePort();

private:
    std::unique_ptr<resip::Program> mServer;
};

TEST(Turn, RelayCarriesMediaAsLongAsItIsWanted) {
    if (!resip::Program::isInstalled("turnserver")) GTEST_SKIP() << "needs coturn";
    Coturn server;
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    auto sockets = std::make_unique<TurnSocketFactory>();
    sockets->periods = {.allocationMs = 300, .peerMs = 300, .retryMs = 300};
    manager.setTurnSocketFactory(std::move(sockets));
    const TestStreamOptions options{.mode = MediaStream::TurnAllocation,
                                    .rtcp = true,
                                    .server = "127.0.0.1",
                                    .serverPort = static_cast<std::uint16_t>(server.port),
                                    .user = kUser,
                                    .password = kPassword};
    TestStream a(manager, options), b(manager, options);
    ASSERT_TRUE(a.log.waitFor("ready"));
    ASSERT_TRUE(b.log.waitFor("ready"));
    EXPECT_EQ(a.tuples.sessionRtp, a.tuples.relayRtp);
    EXPECT_EQ(a.tuples.relayRtcp.getPort(), a.tuples.relayRtp.getPort() + 1);
    a.sendTo(b.tuples.relayRtp);
    b.sendTo(a.tuples.relayRtp);
    for (int i = 0; i < 200; ++i) {
        a.send("on");
        b.send("on");
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    EXPECT_TRUE(a.log.waitFor("rtp on", 190));
    EXPECT_TRUE(b.log.waitFor("rtp on", 190));
}

}  // namespace
}  // namespace flowmanager
