/*
 * Checks media flows between loopback addresses: where packets go, whose packets are let in, and
 * when the loss of a peer is noticed. Where streams are used, the reactors are made first, then a
 * FlowManager on their pool, then the streams, and they end in reverse. A stream gets its
 * destination, and its sender becomes ready a little later on another thread, so tests wait for
 * that before they send. What a stream receives or goes through is read from its log, as in "rtp
 * one". That something does not arrive is checked after a later packet has come through.
 */
#include <gmock/gmock.h>

#include <cerrno>
#include <deque>
#include <filesystem>
#include <optional>
#include <set>

#include "TestStream.h"
#include "media/transport/DatagramSocket.h"

namespace flowmanager {
namespace {

// There is no time limit: call it only for a flow that has been given a destination, or the test
// hangs instead of failing.
void waitUntilReady(const std::shared_ptr<FlowSender>& sender) {
    while (!sender->isReadyToSend()) std::this_thread::yield();
}

TEST(TransportReactors, StartAsTheyAreNeeded) {
    const auto threads = [] {
        using Entries = std::filesystem::directory_iterator;
        // The kernel keeps one entry in this directory for each thread of the process.
        return std::distance(Entries("/proc/self/task"), Entries());
    };
    const TestReactors reactors(3);
    std::vector<resip::Reactor*> given{reactors.pool->getReactor()};
    const auto before = threads();  // a sanitizer's own begins with the first
    given.push_back(reactors.pool->getReactor());
    EXPECT_EQ(threads(), before + 1);
    // Six requests to a pool of three: the fourth gets the first reactor again, the fifth the
    // second and the sixth the third.
    for (int i = 2; i < 6; ++i) given.push_back(reactors.pool->getReactor());
    EXPECT_EQ(std::set(given.begin(), given.end()).size(), 3u);
    EXPECT_TRUE(std::equal(given.begin(), given.begin() + 3, given.begin() + 3));
}

TEST(PlainFlow, CarriesMediaUntilItsEnd) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    // Only a has a flow for RTCP, so b's RTCP address stays the default one.
    TestStream a(manager, {.rtcp = true}), b(manager), c(manager);
    ASSERT_TRUE(a.log.waitFor("ready"));
    ASSERT_TRUE(b.log.waitFor("ready"));
    EXPECT_EQ(a.tuples.sessionRtp, a.rtpAddress());
    EXPECT_EQ(a.tuples.sessionRtcp, a.stream->rtcpFlow()->getLocalTuple());
    EXPECT_EQ(b.tuples.sessionRtcp, reTurn::StunTuple());

    // Held until the last line of the test, when the stream it came from is gone.
    const auto sender = a.stream->rtpFlow()->sender();
    EXPECT_FALSE(sender->isReadyToSend());
    a.send("too early");
    a.sendTo(b.rtpAddress());
    b.stream->setRtcpMux(true);
    b.sendTo(a.rtpAddress());
    c.sendTo(a.rtpAddress());
    waitUntilReady(sender);
    waitUntilReady(b.stream->rtpFlow()->sender());
    waitUntilReady(c.stream->rtpFlow()->sender());
    a.send("one");
    b.send("two");
    EXPECT_TRUE(b.log.waitFor("rtp one"));
    EXPECT_TRUE(a.log.waitFor("rtp two"));

    // RTCP takes the path of RTP once both share it.
    a.stream->setRtcpMux(true);
    // A receiver report of version 2 without any blocks: its length of 1 means two words of 32
    // bits, thus eight bytes with the SSRC. The 'r' behind them is what the log shows.
    a.stream->rtpFlow()->sender()->send(std::vector<std::uint8_t>{0x80, 201, 0, 1, 0, 0, 0, 1, 'r'},
                                        true);
    EXPECT_TRUE(b.log.waitFor("rtcp r"));

    // Each packet three times, and to somebody else too; then to him alone.
    const auto port = static_cast<std::uint16_t>(c.rtpAddress().getPort());
    a.stream->rtpFlow()->setRedundancyFactor(3);
    a.stream->rtpFlow()->addAdditionalDestinationWithQos("127.0.0.1", port, 46);
    a.stream->rtpFlow()->setHandler(nullptr);  // waits for what was posted before
    a.send("many");
    EXPECT_TRUE(b.log.waitFor("rtp many", 3));
    EXPECT_TRUE(c.log.waitFor("rtp many", 3));
    // Takes b out of the recipients; c, the additional one, still has to get all three copies.
    a.stream->rtpFlow()->pauseTxMedia("127.0.0.1",
                                      static_cast<std::uint16_t>(b.rtpAddress().getPort()));
    a.stream->rtpFlow()->setHandler(nullptr);
    a.send("paused");
    EXPECT_TRUE(c.log.waitFor("rtp paused", 3));

    // From here on the log shows only what the shutdown brings, which has to be the single line
    // "destroyed".
    b.log.clear();
    b.stream->shutdown();
    // Gives the stream up without deleting it here.
    b.stream.release();
    EXPECT_TRUE(b.log.waitFor("destroyed"));
    EXPECT_EQ(b.log.lines().size(), 1U);
    a.stream = nullptr;
    sender->send(std::vector<std::uint8_t>(12), false);  // a sender outlives its flow
}

TEST(PlainFlow, LeadsToTheLatestDestinationWhileAFormerOneIsLookedUp) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    // Lets the name be resolved without a DNS server.
    manager.updateStaticDnsCache("former.test", {resip::Tuple("127.0.0.1", 0)});
    TestStream a(manager), former(manager), latest(manager);
    ASSERT_TRUE(a.log.waitFor("ready"));
    const auto port = static_cast<std::uint16_t>(former.rtpAddress().getPort());
    a.stream->rtpFlow()->setActiveDestination("former.test", port, {}, {}, false);
    a.sendTo(latest.rtpAddress());
    // Leaves time for the answer about the former name to come in after the newer destination was
    // set. It must not take over then, nor when the way is looked at again.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    a.stream->setRtcpMux(true);  // looks at the way anew
    a.stream->rtpFlow()->setHandler(nullptr);
    a.send("one");
    EXPECT_TRUE(latest.log.waitFor("rtp one"));
}

// Follows who is let in as speakers change. The peer, first and stranger share an address and
// differ by port; distant has another address. Whoever speaks keeps the others out until he has
// been silent for a while, and once the peer has spoken, distant stays out even then.
TEST(PlainFlow, NobodyElseSpeaksForThePeer) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    TestStream a(manager, {.address = "127.0.0.3"});
    TestStream peer(manager), first(manager), stranger(manager);
    TestStream distant(manager, {.address = "127.0.0.2"});
    a.sendTo(peer.rtpAddress());
    peer.sendTo(a.rtpAddress());
    first.sendTo(a.rtpAddress());
    stranger.sendTo(a.rtpAddress());
    distant.sendTo(a.rtpAddress());
    waitUntilReady(a.stream->rtpFlow()->sender());
    waitUntilReady(peer.stream->rtpFlow()->sender());
    waitUntilReady(first.stream->rtpFlow()->sender());
    waitUntilReady(stranger.stream->rtpFlow()->sender());
    waitUntilReady(distant.stream->rtpFlow()->sender());
    // Nobody from the peer's address has spoken yet, so another address is still heard.
    distant.send("before him");
    EXPECT_TRUE(a.log.waitFor("rtp before him"));
    for (const char* const text : {"from", "another port"}) {  // the peer itself may do that
        first.send(text);
        EXPECT_TRUE(a.log.waitFor(std::string("rtp ") + text));
        stranger.send("false");
        distant.send("false");
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(600));  // he listens
    // 600 ms after the last packet of first this is still refused. After 500 ms more, 1100 in all,
    // the same stranger gets in, so the refused packet has not spoiled his turn.
    stranger.send("false");
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    stranger.send("in a silence");
    EXPECT_TRUE(a.log.waitFor("rtp in a silence"));
    // The former speaker needs no silence to return.
    first.send("back");
    EXPECT_TRUE(a.log.waitFor("rtp back"));
    for (const char* const text : {"one", "two"}) {
        peer.send(text);
        EXPECT_TRUE(a.log.waitFor(std::string("rtp ") + text));
        stranger.send("false");
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));  // he holds the call
    // After the same 1100 ms the silence opens the way only to another port of the peer's address.
    // The stranger's packet is sent second, so that its arrival shows that the one before it was
    // dropped.
    distant.send("false");
    stranger.send("another port of his");
    EXPECT_TRUE(a.log.waitFor("rtp another port of his"));
    EXPECT_THAT(a.log.lines(), testing::Not(testing::Contains("rtp false")));
}

/// His description names the address that he has at home. Nobody else can draw our sound to
/// himself.
TEST(PlainFlow, AnswersWhoIsBehindANat) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    TestStream a(manager, {.address = "127.0.0.3"}), peer(manager);
    TestStream stranger(manager, {.address = "127.0.0.2"});
    a.stream->setPeerHost(peer.rtpAddress().getAddress());
    a.sendTo(reTurn::StunTuple(reTurn::StunTuple::UDP, "10.255.255.1", 4000));
    peer.sendTo(a.rtpAddress());
    stranger.sendTo(a.rtpAddress());
    for (const TestStream* const one : {&a, &peer, &stranger}) {
        waitUntilReady(one->stream->rtpFlow()->sender());
    }
    stranger.send("first");
    EXPECT_TRUE(a.log.waitFor("rtp first"));
    a.send("lost");
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));  // the stranger says no more
    peer.send("hello");
    EXPECT_TRUE(a.log.waitFor("rtp hello"));
    a.stream->rtpFlow()->setHandler(nullptr);  // waits until the way is there
    a.send("answer");
    EXPECT_TRUE(peer.log.waitFor("rtp answer"));
    EXPECT_THAT(stranger.log.lines(), testing::Not(testing::Contains("rtp lost")));
}

/// On a machine where many work, everybody has the same address.
TEST(PlainFlow, NoOtherUserOfTheMachineSpeaksForThePeer) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    TestStream a(manager), peer(manager), other(manager);
    a.sendTo(peer.rtpAddress());
    for (TestStream* const speaker : {&peer, &other}) {
        speaker->sendTo(a.rtpAddress());
        waitUntilReady(speaker->stream->rtpFlow()->sender());
    }
    waitUntilReady(a.stream->rtpFlow()->sender());
    peer.send("one");
    EXPECT_TRUE(a.log.waitFor("rtp one"));
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));  // he holds the call
    other.send("false");
    peer.send("two");
    EXPECT_TRUE(a.log.waitFor("rtp two"));
    EXPECT_THAT(a.log.lines(), testing::Not(testing::Contains("rtp false")));
}

// The loss has to be reported once, and only for a peer that was heard and then left for good. One
// that is merely silent, one that returns and one that never spoke must not cause it.
TEST(PlainFlow, NoticesWhenNobodyListensAnyMore) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    enum What { Leaves, ComesBack, IsMuted, WasNeverThere };
    struct Pair {
        Pair(FlowManager& manager, const std::string& address, What what)
            : what(what), we(manager, {.address = address}), peer(manager, {.address = address}) {}
        const What what;
        TestStream we, peer;
    };
    // A deque builds each pair where it stays, whereas a vector would have to move them as it
    // grows.
    std::deque<Pair> pairs;
    pairs.emplace_back(manager, "127.0.0.1", Leaves);
    pairs.emplace_back(manager, "::1", Leaves);
    pairs.emplace_back(manager, "127.0.0.1", ComesBack);
    pairs.emplace_back(manager, "127.0.0.1", IsMuted);
    pairs.emplace_back(manager, "127.0.0.1", WasNeverThere);
    for (auto& [what, we, peer] : pairs) {
        we.sendTo(peer.rtpAddress());
        peer.sendTo(we.rtpAddress());
        waitUntilReady(we.stream->rtpFlow()->sender());
        waitUntilReady(peer.stream->rtpFlow()->sender());
        if (what != WasNeverThere) peer.send("hello");
        EXPECT_TRUE(what == WasNeverThere || we.log.waitFor("rtp hello"));
        if (what == Leaves || what == WasNeverThere) peer.stream = nullptr;
    }
    Pair& away = pairs[2];
    // Read while the peer still exists, because the stream that replaces him has to take the same
    // port.
    const unsigned port = away.peer.rtpAddress().getPort();
    std::optional<TestStream> back;
    // 120 rounds of 100 ms are about 12 seconds. The one who comes back is gone from round 45 to
    // round 52, some 700 ms.
    for (int i = 0; i < 120; ++i) {
        if (i == 45) away.peer.stream = nullptr;
        if (i == 52) back.emplace(manager, TestStreamOptions{.port = port});
        for (Pair& pair : pairs) pair.we.send("on");
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    for (Pair& pair : pairs) {
        const auto lines = pair.we.log.lines();
        // The comparison yields 1 for those who leave and 0 for the others, which is the number of
        // lines expected.
        EXPECT_EQ(std::count(lines.begin(), lines.end(), "relay lost"), pair.what == Leaves)
            << pair.what;
    }
}

TEST(PlainFlow, PortThatIsTakenIsAnError) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    const TestStream first(manager);
    // The first stream still holds the port, so binding fails, and the system's error number
    // appears in the log.
    TestStream second(manager, {.port = first.rtpAddress().getPort()});
    EXPECT_TRUE(second.log.waitFor("error " + std::to_string(EADDRINUSE)));
}

TEST(PlainFlow, ALargePictureMayComeAtOnce) {
    reTurn::asio_error_code error;
    const auto anywhere = *resip::GenericIPAddress::parse("127.0.0.1");
    const auto camera = DatagramSocket::bind(anywhere, error);
    const auto phone = DatagramSocket::bind(anywhere, error);
    ASSERT_TRUE(camera && phone);
    std::vector<std::uint8_t> packet(1200);
    constexpr int kPackets = 150;  // as much as the system's own limit allows
    // Everything is sent before anything is read: 150 packets of 1200 bytes, 180,000 bytes in all,
    // have to fit into the receiving socket's buffer. A smaller buffer would drop the rest, and
    // the count would fall short.
    for (int i = 0; i < kPackets; ++i) camera->send(packet, phone->localAddress());
    int received = 0;
    resip::GenericIPAddress source;
    while (!phone->receive(packet, source, error).empty()) ++received;
    EXPECT_EQ(received, kPackets);
}

}  // namespace
}  // namespace flowmanager
