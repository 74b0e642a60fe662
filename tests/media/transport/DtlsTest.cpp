/*
 * Plays calls with DTLS and SRTP between streams of one process over loopback, and checks who gets
 * keys, who is refused, and whether media pass. Reactors come first, then managers on them, then
 * streams. secure() gives a stream the fingerprint to expect and its part as client or server;
 * introduce() or sendTo() tells it where the other is. Results are read as lines of a stream's
 * log, such as "dtls", "dtls failed 1" or "rtp one", which come in time and have to be waited for.
 * Where single packets matter, a bare DatagramSocket plays the peer or a relay.
 */
#include "Introduction.h"
#include "media/transport/DatagramSocket.h"
#include "media/transport/MediaKeys.h"
#include "media/transport/StunMessage.h"

namespace flowmanager {
namespace {

// `address` must be a valid literal, as the result of parse() is used without a look. Callers ask
// localAddress() for the port.
std::shared_ptr<DatagramSocket> bind(const char* address) {
    reTurn::asio_error_code error;
    return DatagramSocket::bind(*resip::GenericIPAddress::parse(address), error);
}

/// What comes within two seconds.
std::span<const std::uint8_t> receive(DatagramSocket& socket, std::span<std::uint8_t> buffer) {
    resip::GenericIPAddress source;
    reTurn::asio_error_code error;
    std::span<const std::uint8_t> received;
    // 200 looks, 10 ms apart, make the two seconds. The result points into the caller's buffer,
    // which must live as long as it is used; empty means that nothing came.
    for (int i = 0; i < 200 && received.empty(); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        received = socket.receive(buffer, source, error);
    }
    return received;
}

/// Keys come before descriptions now and then, and what is sent between the two is lost.
bool getsThrough(const std::string& word, TestStream& from, TestStream& to) {
    // Gives up after 1000 tries, which take at least ten seconds. The whole log is searched, so a
    // line from an earlier call counts too: whoever wants proof of something new needs a word not
    // yet used with this receiver.
    for (int i = 0; i < 1000; ++i) {
        from.send(word);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        const auto lines = to.log.lines();
        if (std::find(lines.begin(), lines.end(), "rtp " + word) != lines.end()) return true;
    }
    return false;
}

TEST(Dtls, KeysPassWithTheRightCertificateAlone) {
    const TestReactors reactors;
    FlowManager first(*reactors.pool), second(*reactors.pool);
    // Hosted services give their users such names.
    first.initializeDtlsFactory(
        "3f2c9a1e-7b4d-4c8e-9f10-2a6b5c7d8e9f,9@customer-0042.pbx.example.org", 1001, "", "");
    const char* const strict = "DEFAULT:@SECLEVEL=3";  // as some systems have it for everybody
    // The second manager gets this strict list, the first one none, and the two must still agree
    // on a handshake.
    second.initializeDtlsFactory("b@example.org", 1001, strict, "");

    for (const bool ice : {false, true}) {
        const auto mode = ice ? MediaStream::Ice : MediaStream::NoNatTraversal;
        // The first ones are there before the keys.
        TestStream a(first, {.mode = mode, .rtcp = true});
        TestStream b(second, {.mode = mode, .rtcp = true});
        // SHA-256 has 32 bytes: 64 hexadecimal digits and 31 colons between them make 95
        // characters.
        EXPECT_EQ(first.getMyCertFingerprint().size(), 95U);
        ASSERT_TRUE(a.log.waitFor("ready"));
        ASSERT_TRUE(b.log.waitFor("ready"));
        secure(a, second.getMyCertFingerprint(), true);
        // The answerer's ClientHello is faster than its description.
        introduce(b, a, "1");
        introduce(a, b, "1");
        // Not until here does b learn which certificate to expect. A ClientHello that came before
        // must not have spoilt the handshake.
        secure(b, first.getMyCertFingerprint(), false);
        ASSERT_TRUE(a.log.waitFor("dtls")) << ice;
        ASSERT_TRUE(b.log.waitFor("dtls")) << ice;
        a.send("one");
        b.send("two", true);
        EXPECT_TRUE(b.log.waitFor("rtp one"));
        EXPECT_TRUE(a.log.waitFor("rtcp two"));
        a.stream = nullptr;
        EXPECT_TRUE(b.log.waitFor("dtls failed 2"));  // it has said goodbye
    }

    TestStream a(first), b(second);
    secure(a, second.getMyCertFingerprint(), true);
    // b is told the fingerprint of its own manager, while a shows the certificate of the first.
    // The handshake must end in "dtls failed 1", as against the 2 that follows a goodbye, and b
    // may not send without keys.
    secure(b, second.getMyCertFingerprint(), false);
    introduce(a, b, "1");
    EXPECT_TRUE(b.log.waitFor("dtls failed 1"));
    EXPECT_FALSE(b.stream->rtpFlow()->sender()->isReadyToSend());
}

/// A server in the middle of the call puts another relay there, with the same certificate.
TEST(Dtls, PeerThatMovesGetsAnotherHandshake) {
    const TestReactors reactors;
    FlowManager first(*reactors.pool), second(*reactors.pool);
    first.initializeDtlsFactory("a@example.org", 1001, "", "");
    second.initializeDtlsFactory("b@example.org", 1001, "", "");
    const resip::Data ours = first.getMyCertFingerprint(), theirs = second.getMyCertFingerprint();
    // Both peers belong to the same manager and so show the same certificate; to a, the change
    // from one to the other is a change of address alone.
    TestStream a(first), before(second), after(second);
    ASSERT_TRUE(a.log.waitFor("ready"));
    for (TestStream* const peer : {&before, &after}) {
        ASSERT_TRUE(peer->log.waitFor("ready"));
        secure(*peer, ours, false);
        peer->sendTo(a.rtpAddress());
        const auto address = peer->rtpAddress();
        const auto flow = a.stream->rtpFlow();
        flow->setRemoteSDPFingerprint(theirs);
        // The second call names the new address. It must lead to a new handshake although the
        // fingerprint is still the one that a knows.
        flow->createDtlsClient(address.getAddress().addressText(),
                               static_cast<std::uint16_t>(address.getPort()));
        a.sendTo(address);
        // The second argument is the number of such lines to wait for. The line of the first round
        // is still in the log, so waiting for one would succeed at once in the second.
        ASSERT_TRUE(a.log.waitFor("dtls", peer == &before ? 1 : 2));
        EXPECT_TRUE(a.log.waitFor("way", peer == &before ? 1 : 2)) << "pictures begin anew there";
        const std::string word = peer == &before ? "before" : "after";
        // A word for each round, since getsThrough() would find the old one in the log of a.
        EXPECT_TRUE(getsThrough(word, a, *peer));
        EXPECT_TRUE(getsThrough(word, *peer, a));
    }
}

/// Many peers go on with the keys that they have, and with their counters.
TEST(Dtls, KeysOutliveAChangeOfOurAddress) {
    const TestReactors reactors;
    FlowManager first(*reactors.pool), second(*reactors.pool);
    first.initializeDtlsFactory("a@example.org", 1001, "", "");
    second.initializeDtlsFactory("b@example.org", 1001, "", "");
    const resip::Data ours = first.getMyCertFingerprint(), theirs = second.getMyCertFingerprint();
    for (const bool isDtls : {true, false}) {
        const auto agree = [&](TestStream& one, const resip::Data& fingerprint, bool isClient) {
            if (isDtls) return secure(one, fingerprint, isClient);
            // Without DTLS the fingerprint and the role do not matter: both sides take the same 30
            // bytes for both directions, 16 of key and 14 of salt.
            const SrtpKey key{AesCm128Tag80, std::string(30, 'k')};
            one.stream->createInboundSRTPSession(key);
            one.stream->createOutboundSRTPSession(key);
        };
        TestStream peer(second);
        // Six packets are left up to 65535, and the ten calls below send at least ten, so the
        // number passes zero. SRTP counts such turns outside the packet and includes the count in
        // its check, so a successor that starts counting at nothing would refuse what the peer
        // sends.
        peer.sequence = 65'530;  // begins anew every 22 minutes, which the keys remember
        ASSERT_TRUE(peer.log.waitFor("ready"));
        // Stands outside the loop: the peer agrees on keys once, and later hears of nothing but
        // another address.
        agree(peer, ours, true);
        MediaKeys keys;
        for (const std::string word : {"before", "after"}) {
            TestStream us(first);
            // In the first round there is nothing to inherit. In the second the keys must be there
            // before agree() names the same certificate or key again.
            us.stream->inheritKeys(keys);
            ASSERT_TRUE(us.log.waitFor("ready"));
            agree(us, theirs, false);
            us.sendTo(peer.rtpAddress());
            peer.sendTo(us.rtpAddress());
            ASSERT_TRUE(getsThrough(word, us, peer)) << word << (isDtls ? ", DTLS" : ", SDES");
            // From the second call on the word is already in the log, so each further call sends a
            // packet and succeeds at the next look. What counts here is that the sequence number
            // moves on.
            for (int i = 0; i < 10; ++i) {
                ASSERT_TRUE(getsThrough(word, peer, us)) << word << (isDtls ? ", DTLS" : ", SDES");
            }
            // Taken while the stream still lives, after the number has passed zero; `us` ends with
            // this round, the keys stay for the next.
            keys = us.stream->handOverKeys();
        }
    }
}

/// Jami names another key in each answer, and goes on with the one before.
TEST(Srtp, PeersAreHeardByTheKeyThatTheyUse) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    for (const SrtpCryptoSuite suite : {AesCm128Tag80, AesGcm128}) {
        const auto key = [&](char letter) {
            // The length includes the salt and differs by suite: 30 bytes for AES-CM, 28 for
            // AES-GCM.
            const auto length = MediaStream::getSrtpCryptoPolicy(suite).cipherKeyLength;
            return SrtpKey{suite, std::string(length, letter)};
        };
        TestStream us(manager), peer(manager), successor(manager);
        for (TestStream* one : {&us, &peer, &successor}) ASSERT_TRUE(one->log.waitFor("ready"));
        peer.stream->createOutboundSRTPSession(key('a'));
        peer.sendTo(us.rtpAddress());
        // The peer sends with 'a' all the time. After 'b' and 'c' have been named, too, he must
        // still be heard by the key of the first round; the letter itself is the word, new each
        // time.
        for (const char named : {'a', 'b', 'c'}) {
            us.stream->createInboundSRTPSession(key(named));
            ASSERT_TRUE(getsThrough({named}, peer, us)) << suite;
        }
        us.stream->createInboundSRTPSession(key('d'));
        // The successor does use the key named last. Once he has been heard by it, the older ones
        // are over.
        successor.stream->createOutboundSRTPSession(key('d'));
        successor.sendTo(us.rtpAddress());
        ASSERT_TRUE(getsThrough("next", successor, us)) << suite;
        // "late" goes out before "again", so when "again" has been heard, "late" has had its turn.
        // That spares a wait of arbitrary length for something that must not come.
        peer.send("late");
        ASSERT_TRUE(getsThrough("again", successor, us)) << suite;
        EXPECT_EQ(std::ranges::count(us.log.lines(), "rtp late"), 0) << suite;
    }
}

TEST(Dtls, StrangersDoNotKeepThePeerAway) {
    const TestReactors reactors(2);
    FlowManager manager(*reactors.pool);
    manager.initializeDtlsFactory("a@example.org", 1001, "", "");
    const resip::Data fingerprint = manager.getMyCertFingerprint();

    // A ClientHello, to be sent again by many.
    std::array<std::uint8_t, 1500> buffer;
    // Points into `buffer`, which therefore lives outside the block and must not be written to
    // while the strangers send from it.
    std::span<const std::uint8_t> hello;
    {
        // The listener plays the server to get a real ClientHello from the caller. Both are gone
        // after the block; the bytes remain.
        const auto listener = bind("127.0.0.1");
        TestStream caller(manager);
        secure(caller, fingerprint, true);
        caller.sendTo(reTurn::StunTuple(reTurn::StunTuple::UDP, listener->localAddress()));
        hello = receive(*listener, buffer);
        ASSERT_FALSE(hello.empty());
    }

    // RFC 6347 4.1: "handshake failure", before there are keys.
    const std::vector<std::uint8_t> alert{21, 0xfe, 0xfd, 0, 0, 0, 0, 0, 0, 0, 1, 0, 2, 2, 40};
    // a waits as a server and gets foreign ClientHellos, b begins as a client and gets foreign
    // alerts. plain has no DTLS at all, and must not take a ClientHello as a reason to stop its
    // media.
    TestStream a(manager), b(manager), plain(manager), friendly(manager);
    // By ICE we know the peer's ports, too: its neighbours behind a NAT are strangers.
    TestStream c(manager, {.mode = MediaStream::Ice}), d(manager, {.mode = MediaStream::Ice});
    ASSERT_TRUE(c.log.waitFor("ready") && d.log.waitFor("ready"));
    ASSERT_TRUE(a.log.waitFor("ready"));
    introduce(plain, friendly, "1");
    std::atomic<bool> ends{false};
    std::thread strangers([&] {
        // Fifty sockets have fifty ports, so a sees as many different callers, none of them at the
        // address of its peer.
        std::vector<std::shared_ptr<DatagramSocket>> sockets(50);
        for (auto& socket : sockets) socket = bind("127.0.0.2");
        const auto neighbour = bind("127.0.0.1");
        while (!ends) {
            for (const auto& socket : sockets) {
                socket->send(hello, a.rtpAddress().getAddress());
                socket->send(hello, plain.rtpAddress().getAddress());
                socket->send(alert, b.rtpAddress().getAddress());
            }
            // A hundred alerts with pauses of 100 µs fill at least 10 ms, so that d hears them all
            // through its handshake, and not in one burst.
            for (int i = 0; i < 100; ++i) {
                neighbour->send(alert, d.rtpAddress().getAddress());
                std::this_thread::sleep_for(std::chrono::microseconds(100));
            }
        }
    });
    secure(a, fingerprint, false);
    secure(b, fingerprint, true);
    // Lets the strangers be first: a and b know their certificates by now, but not yet each other.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    introduce(a, b, "1");
    secure(c, fingerprint, false);
    secure(d, fingerprint, true);
    introduce(c, d, "1");
    // EXPECT and not ASSERT from the start of the thread to its end: an ASSERT would return early,
    // and a std::thread destroyed before join() ends the whole program.
    EXPECT_TRUE(c.log.waitFor("dtls"));
    EXPECT_TRUE(d.log.waitFor("dtls"));
    EXPECT_TRUE(a.log.waitFor("dtls"));
    EXPECT_TRUE(b.log.waitFor("dtls"));
    plain.send("there");
    friendly.send("back");
    EXPECT_TRUE(friendly.log.waitFor("rtp there"));
    EXPECT_TRUE(plain.log.waitFor("rtp back"));
    ends = true;
    strangers.join();
}

/// Many desktops let in only what answers something of their own.
TEST(Dtls, FirewallIsOpenedForThePeerWhoBegins) {
    const TestReactors reactors(1);
    FlowManager manager(*reactors.pool);
    manager.initializeDtlsFactory("a@example.org", 1001, "", "");
    const auto peer = bind("127.0.0.1");
    TestStream one(manager);
    // As a server it has no ClientHello to send, so something else must go out first: a STUN
    // request, which parse() below has to recognise.
    secure(one, manager.getMyCertFingerprint(), false);
    one.sendTo(reTurn::StunTuple(reTurn::StunTuple::UDP, peer->localAddress()));
    for (int i = 0; i < 2; ++i) {  // the first may get lost
        std::array<std::uint8_t, 1500> buffer;
        const auto check = reTurn::StunMessage::parse(receive(*peer, buffer));
        ASSERT_TRUE(check);
        EXPECT_EQ(check->getClass(), reTurn::StunMessage::Request);
    }
}

/// Media relays begin at the address of our description, which a router has made useless.
TEST(Dtls, PeerWhoHasBegunElsewhereBeginsAnew) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    manager.initializeDtlsFactory("a@example.org", 1001, "", "");
    const resip::Data fingerprint = manager.getMyCertFingerprint();
    for (const bool isFirstLate : {false, true}) {
        // One socket stands between the two and tells them apart by their source address. Neither
        // learns where the other really is.
        const auto relay = bind("127.0.0.1");
        const reTurn::StunTuple relayed(reTurn::StunTuple::UDP, relay->localAddress());
        TestStream us(manager), peer(manager);
        secure(us, fingerprint, false);
        secure(peer, fingerprint, true);
        us.sendTo(relayed);
        peer.sendTo(relayed);
        ASSERT_TRUE(us.log.waitFor("ready") && peer.log.waitFor("ready"));

        std::vector<std::uint8_t> first;  // of the peer, until we ask him for another
        bool isAsked = false;
        // Looks without waiting, since the loop that asks must go on carrying packets.
        const auto isDone = [](TestStream& one) {
            return std::ranges::count(one.log.lines(), "dtls") > 0;
        };
        for (int i = 0; i < 500 && !(isDone(us) && isDone(peer)); ++i) {
            std::array<std::uint8_t, 1500> buffer;
            resip::GenericIPAddress source;
            reTurn::asio_error_code error;
            const auto packet = relay->receive(buffer, source, error);
            if (packet.empty()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
            // Anything else, such as the STUN requests of a waiting server, ends here, so that
            // DTLS has to manage alone.
            if (!dtls::DtlsSocket::isDtls(packet)) continue;
            if (source == us.rtpAddress().getAddress()) {
                // Our first DTLS packet shows that we want him to begin again. With isFirstLate
                // his old packet reaches us now, by itself and ahead of the new one; otherwise it
                // stays in `first`.
                if (isFirstLate && !isAsked) relay->send(std::exchange(first, {}), source);
                isAsked = true;
                relay->send(packet, peer.rtpAddress().getAddress());
            } else if (!isAsked) {
                // Overwrites: of what he repeats while nobody answers, the last one is kept.
                first.assign(packet.begin(), packet.end());
            } else {
                // If the old packet is still there, the new one is put behind it and both travel
                // as one datagram: 150 and 170 bytes would arrive as 320. After that `first` is
                // empty, and packets go through one by one.
                first.insert(first.end(), packet.begin(), packet.end());  // some send both at once
                relay->send(std::exchange(first, {}), us.rtpAddress().getAddress());
            }
        }
        EXPECT_TRUE(isDone(us)) << isFirstLate;
        EXPECT_TRUE(isDone(peer)) << isFirstLate;
    }
}

TEST(Dtls, FlowForRtcpIsSilentWhenItIsGivenUp) {
    const TestReactors reactors(1);
    FlowManager manager(*reactors.pool);
    manager.initializeDtlsFactory("a@example.org", 1001, "", "");
    const auto rtp = bind("127.0.0.1"), rtcp = bind("127.0.0.1");
    TestStream caller(manager, {.rtcp = true});
    secure(caller, manager.getMyCertFingerprint(), true);
    // With this the flow for RTCP is given up. It gets a destination all the same, and must not
    // send a ClientHello there.
    caller.stream->setRtcpMux(true);
    caller.stream->rtcpFlow()->setActiveDestination(
        "127.0.0.1", static_cast<std::uint16_t>(rtcp->localAddress().getPort()), {}, {}, false);
    caller.sendTo(reTurn::StunTuple(reTurn::StunTuple::UDP, rtp->localAddress()));
    std::array<std::uint8_t, 1500> buffer;
    // The flow for RTCP had its destination before this one. Once RTP has sent something, a single
    // look at the other socket is enough.
    EXPECT_FALSE(receive(*rtp, buffer).empty());
    resip::GenericIPAddress source;
    reTurn::asio_error_code error;
    EXPECT_TRUE(rtcp->receive(buffer, source, error).empty());
}

TEST(Dtls, StreamsMayEndAtAnyMoment) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    manager.initializeDtlsFactory("a@example.org", 1001, "", "");
    const resip::Data fingerprint = manager.getMyCertFingerprint();
    for (int i = 0; i < 100; ++i) {
        const TestStreamOptions options{.mode = MediaStream::Ice, .rtcp = i % 2 == 0};
        TestStream a(manager, options), b(manager, options);
        secure(a, fingerprint, true);
        secure(b, fingerprint, false);
        introduce(a, b, "1");
        // From 0 to 29.7 ms, so that the end falls into different stages of ICE and of the
        // handshake.
        std::this_thread::sleep_for(std::chrono::microseconds(300 * i));
        // In every third round the flows go before their stream does, and in the others together
        // with it.
        if (i % 3 == 0) b.stream->resetFlows();
        a.stream = nullptr;
        // What a has been told, without the lines that may come late. The log belongs to the
        // TestStream and can be read after its stream has ended.
        const auto news = [&] {
            auto lines = a.log.lines();
            // Flows end a moment later.
            std::erase_if(lines, [](auto& line) { return line == "way" || line == "destroyed"; });
            return lines;
        };
        const auto before = news();
        b.stream = nullptr;
        // When b ends, too, that must not reach a any more: another line would mean a call on
        // behalf of a stream that is gone.
        EXPECT_EQ(news(), before);
    }
}

}  // namespace
}  // namespace flowmanager
