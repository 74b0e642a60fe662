/*
 * Looks for paths with ICE over loopback, either between two streams or between one stream and a
 * bare socket for which the test writes the STUN messages itself. A stream needs names, passwords
 * and its role before setActiveDestination() gives it candidates; introduce() does this for a
 * pair, other tests do it by hand. The log then says "ice" or "ice failed", and a word sent as
 * media shows whether the path carries. Lines stay in the log, so a second success is awaited as
 * the second "ice". Sockets are emptied before a test counts what comes next.
 */
#include "Introduction.h"
#include "base/Clock.h"
#include "media/transport/DatagramSocket.h"
#include "media/transport/StunMessage.h"

namespace flowmanager {
namespace {

using reTurn::StunMessage;

// The password is that of the side being asked, for a request as for its response: the stream's
// own when we check it, the peer's when we answer in his name.
void send(DatagramSocket& socket, const StunMessage& message, const char* password,
          const resip::GenericIPAddress& to) {
    const std::string bytes = message.encode(password, true);
    socket.send({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()}, to);
}

/// As a browser sends it that controls.
void sendCheck(DatagramSocket& socket, const char* user, const char* password,
               const reTurn::StunTuple& to) {
    StunMessage request(StunMessage::Request, StunMessage::Binding);
    // The name of the receiver comes first, as in "ans1:off1" for a check sent to ans1.
    request.add(StunMessage::Username, user);
    // The number breaks the tie if both sides say that they control.
    request.addNumber64(StunMessage::IceControlling, 1);
    // Has no value; being there is what nominates the path. A stream that believes the check would
    // take this address for its media.
    request.add(StunMessage::UseCandidate, {});
    send(socket, request, password, to.getAddress());
}

TEST(Ice, FindsAPathForEachFlowAndAnotherWithoutLosingMedia) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    // Without RTCP there is one path to find, with it a second, and b's word then goes by that
    // one.
    for (const bool rtcp : {false, true}) {
        TestStream a(manager, {.mode = MediaStream::Ice, .rtcp = rtcp});
        TestStream b(manager, {.mode = MediaStream::Ice, .rtcp = rtcp});
        ASSERT_TRUE(a.log.waitFor("ready"));
        ASSERT_TRUE(b.log.waitFor("ready"));
        introduce(a, b, "1");
        ASSERT_TRUE(a.log.waitFor("ice"));
        ASSERT_TRUE(b.log.waitFor("ice"));
        a.send("one");
        b.send("two", rtcp);
        EXPECT_TRUE(b.log.waitFor("rtp one"));
        EXPECT_TRUE(a.log.waitFor(rtcp ? "rtcp two" : "rtp two"));

        // Other names and passwords make ICE start again while the call goes on.
        introduce(a, b, "2");
        // Sent without waiting for the new path: the old one must serve until then, and all
        // hundred have to arrive.
        for (int i = 0; i < 100; ++i) a.send("on");
        EXPECT_TRUE(b.log.waitFor("rtp on", 100));
        // The first "ice" is still in the log, so the second is what tells of the new path.
        EXPECT_TRUE(a.log.waitFor("ice", 2));
        EXPECT_TRUE(b.log.waitFor("ice", 2));
    }
}

TEST(Ice, TwoThatBothBelieveToControlAgree) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    for (int i = 0; i < 5; ++i) {
        TestStream a(manager, {.mode = MediaStream::Ice}), b(manager, {.mode = MediaStream::Ice});
        // The last argument gives both the controlling role. The tie-breakers decide who gives
        // way, and several rounds let it be the one or the other.
        introduce(a, b, "1", true);
        EXPECT_TRUE(a.log.waitFor("ice"));
        EXPECT_TRUE(b.log.waitFor("ice"));
    }
}

TEST(Ice, BeginsAnewAfterItHasFailed) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    reTurn::asio_error_code error;
    // Bound but not read: checks vanish there without an answer and without the error that a
    // closed port would bring, so ICE has to give up by itself.
    const auto silent = DatagramSocket::bind(*resip::GenericIPAddress::parse("127.0.0.1"), error);
    TestStream a(manager, {.mode = MediaStream::Ice}), b(manager, {.mode = MediaStream::Ice});
    const reTurn::StunTuple address(reTurn::StunTuple::UDP, silent->localAddress());
    // Other names than those that introduce() sets for "1", so that the later introduction is a
    // new start and no repetition.
    a.stream->setIceUsernameAndPassword("off0:ans0", "off0-password");
    a.stream->rtpFlow()->setIceRole(true);
    a.stream->rtpFlow()->setActiveDestination(
        "127.0.0.1", static_cast<std::uint16_t>(address.getPort()),
        {{.address = address, .foundation = "1", .component = 1}}, {}, false);
    ASSERT_TRUE(a.log.waitFor("ice failed"));
    // Media go where the description says.
    EXPECT_TRUE(a.stream->rtpFlow()->sender()->isReadyToSend());
    // Now there is a peer who answers. The failure must not stick: the next description begins a
    // new search.
    introduce(a, b, "1");
    EXPECT_TRUE(a.log.waitFor("ice"));
    a.send("one");
    EXPECT_TRUE(b.log.waitFor("rtp one"));
}

/// A relay may have had room for RTP alone.
TEST(Ice, RtpDoesWithoutRtcp) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    reTurn::asio_error_code error;
    const auto silent = DatagramSocket::bind(*resip::GenericIPAddress::parse("127.0.0.1"), error);
    const reTurn::StunTuple nowhere(reTurn::StunTuple::UDP, silent->localAddress());
    TestStream a(manager, {.mode = MediaStream::Ice, .rtcp = true});
    TestStream b(manager, {.mode = MediaStream::Ice, .rtcp = true});
    // The last argument names the silent socket as the place for RTCP. "ice" must be reported all
    // the same, as RTP has its path.
    introduce(a, b, "1", false, nullptr, nowhere);
    ASSERT_TRUE(a.log.waitFor("ice"));
    ASSERT_TRUE(b.log.waitFor("ice"));
    a.send("one");
    EXPECT_TRUE(b.log.waitFor("rtp one"));

    // He goes on naming them: looking again would end in another offer, and that in his next
    // answer.
    const auto isAsked = [&] {
        // Takes one packet out with each call. The loop below uses this to remove earlier checks,
        // which would otherwise pass for new ones.
        std::uint8_t buffer[1500];
        resip::GenericIPAddress source;
        return !silent->receive(buffer, source, error).empty();
    };
    while (isAsked()) continue;
    // The same address as before, for component 2 alone, as a later description would repeat it.
    a.stream->rtcpFlow()->setActiveDestination("127.0.0.1",
                                               static_cast<std::uint16_t>(nowhere.getPort()),
                                               {{.address = nowhere, .component = 2}}, {}, false);
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    // Nothing in 200 ms: an address that has already failed is not tried again.
    EXPECT_FALSE(isAsked());
}

TEST(Ice, PeerMayNameItsAddressesLater) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    TestStream a(manager, {.mode = MediaStream::Ice}), b(manager, {.mode = MediaStream::Ice});
    introduce(a, b, "1", false, "0.0.0.0");
    EXPECT_TRUE(a.log.waitFor("ice"));
    EXPECT_TRUE(b.log.waitFor("ice"));
}

/// As web pages do that may not tell all their addresses.
TEST(Ice, PeerMayAnswerFromAnotherAddress) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    TestStream a(manager, {.mode = MediaStream::Ice});
    TestStream b(manager, {.mode = MediaStream::Ice, .address = "0.0.0.0"});
    const reTurn::StunTuple named(reTurn::StunTuple::UDP, "127.0.0.2", b.rtpAddress().getPort());
    b.stream->setIcePassword("ans1-password");  // it does not look for us yet
    a.stream->setIceUsernameAndPassword("ans1:off1", "ans1-password");
    a.stream->rtpFlow()->setIceRole(true);
    a.stream->rtpFlow()->setActiveDestination(
        "127.0.0.2", 9, {{.address = named, .foundation = "1", .component = 1}}, {}, false);
    // For this time a checks while b does nothing but answer. Answers from the unexpected address
    // must not make a give up, as the count at the end shows.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    introduce(a, b, "1", false, "127.0.0.2");
    EXPECT_TRUE(a.log.waitFor("ice"));
    EXPECT_TRUE(b.log.waitFor("ice"));
    a.send("one");
    EXPECT_TRUE(b.log.waitFor("rtp one"));
    const auto heard = a.log.lines();
    EXPECT_EQ(std::count(heard.begin(), heard.end(), "ice failed"), 0);
}

/// A peer whose part the test plays itself.
void leadTo(const DatagramSocket& peer, TestStream& stream) {
    // The port of the description is not that of the candidate, so whatever reaches the peer has
    // come by way of the candidate.
    stream.stream->rtpFlow()->setActiveDestination(
        "127.0.0.1", 9,
        {{.address = {reTurn::StunTuple::UDP, peer.localAddress()},
          .foundation = "1",
          .component = 1}},
        {}, false);
}

TEST(Ice, PeerMayHearOfUsLater) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    reTurn::asio_error_code error;
    const auto peer = DatagramSocket::bind(*resip::GenericIPAddress::parse("127.0.0.1"), error);
    TestStream a(manager, {.mode = MediaStream::Ice});
    // First the password by which others check us, then the peer's name and password for our own
    // checks.
    a.stream->setIcePassword("off-password");
    a.stream->setIceUsernameAndPassword("ans:off", "ans-password");
    a.stream->rtpFlow()->setIceRole(true);
    leadTo(*peer, a);
    // Answers checks until there is one that nominates, or until there were so many.
    const auto answer = [&](int most, bool knowsUs) {
        // Counts answered requests, not packets or looks. True means that the last one answered
        // carried a nomination. There is no limit of time, so call it while the stream still has
        // checks to send.
        for (int answers = 0; answers < most;) {
            std::uint8_t buffer[1500];
            resip::GenericIPAddress source;
            const auto bytes = peer->receive(buffer, source, error);
            if (bytes.empty()) {
                std::this_thread::sleep_for(std::chrono::milliseconds(5));
                continue;
            }
            const auto check = StunMessage::parse(bytes);
            if (!check || check->getClass() != StunMessage::Request) continue;
            ++answers;
            // Made from the request, because the sender knows a response by the transaction it
            // belongs to.
            StunMessage response(knowsUs ? StunMessage::Success : StunMessage::Error, *check);
            if (knowsUs) {
                // Tells the stream under which address it was seen, which ICE needs to form a
                // valid pair.
                response.addAddress(StunMessage::XorMappedAddress, source);
            } else {
                response.addError(401, "Unauthorized");
            }
            send(*peer, response, knowsUs ? "ans-password" : "", source);
            if (check->has(StunMessage::UseCandidate)) return true;
        }
        return false;
    };
    // He refuses four checks, like one who has not got our description yet. None of them may
    // nominate, and the stream must go on asking.
    EXPECT_FALSE(answer(4, false));
    // Now he knows us. Within ten answers the stream has to make its choice.
    EXPECT_TRUE(answer(10, true));
    EXPECT_TRUE(a.log.waitFor("ice"));
    // It has forgotten our choice when it begins itself.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    std::uint8_t buffer[1500];
    resip::GenericIPAddress source;
    // Old checks must be out of the way, or answer() below would take one of them for the reply to
    // his own check.
    while (!peer->receive(buffer, source, error).empty()) {
    }
    const auto sendOwn = [&] {
        StunMessage check(StunMessage::Request, StunMessage::Binding);
        check.add(StunMessage::Username, "off:ans");
        // He leaves control to us, so his check cannot nominate: that has to come from the stream
        // again.
        check.addNumber64(StunMessage::IceControlled, 1);
        send(*peer, check, "off-password", a.rtpAddress().getAddress());
    };
    sendOwn();
    // One answer is allowed, so the very next check must carry the nomination.
    EXPECT_TRUE(answer(1, true));
    // Some servers check at each word of ours.
    int words = 0;
    // Fifty checks in at least 250 ms. Each may be answered, but must not draw a check of ours in
    // return, or two such sides would keep each other busy.
    for (int i = 0; i < 50; ++i) {
        sendOwn();
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        for (auto bytes = peer->receive(buffer, source, error); !bytes.empty();
             bytes = peer->receive(buffer, source, error)) {
            const auto message = StunMessage::parse(bytes);
            // Responses do not count, as they are due to him; requests are the stream's own doing.
            if (message && message->getClass() == StunMessage::Request) ++words;
        }
    }
    EXPECT_LT(words, 5);
    // A router forgets who only listens to a peer that never checks.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    while (!peer->receive(buffer, source, error).empty()) {
    }
    bool isKeptOpen = false;
    for (int i = 0; !isKeptOpen && i < 60; ++i) {
        // The first byte has the version bits of RTP; the rest is zero. It reaches the stream as
        // media, not as a check.
        const std::uint8_t packet[20] = {0x80};
        peer->send(packet, a.rtpAddress().getAddress());
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        // Moves the clock on instead of waiting, so that the stream's longer intervals pass within
        // a few rounds.
        resip::Clock::skip(1000);
        // Any packet will do. The stream has no media to send here, so it must send something of
        // its own accord to keep the way open.
        isKeptOpen = !peer->receive(buffer, source, error).empty();
    }
    EXPECT_TRUE(isKeptOpen);
}

TEST(Ice, PeerMayLeaveTheChoiceToUsWithoutAWord) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    reTurn::asio_error_code error;
    const auto peer = DatagramSocket::bind(*resip::GenericIPAddress::parse("127.0.0.1"), error);
    TestStream a(manager, {.mode = MediaStream::Ice});
    a.stream->setIceUsernameAndPassword("off:ans", "off-password");
    // Not in control, the stream would have to wait for a nomination, and this peer sends none and
    // no checks either.
    a.stream->rtpFlow()->setIceRole(false);
    leadTo(*peer, a);
    // Sends a word, then empties the socket. What cannot be parsed as STUN is the word itself, and
    // the answer is yes; STUN gets a success, which keeps the checks alive.
    const auto isHeard = [&] {
        a.send("one");
        std::uint8_t buffer[1500];
        resip::GenericIPAddress source;
        for (auto bytes = peer->receive(buffer, source, error); !bytes.empty();
             bytes = peer->receive(buffer, source, error)) {
            const auto check = StunMessage::parse(bytes);
            if (!check) return true;
            StunMessage response(StunMessage::Success, *check);
            response.addAddress(StunMessage::XorMappedAddress, source);
            send(*peer, response, "off-password", source);
        }
        return false;
    };
    for (int i = 0; i < 1000 && !isHeard(); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    // Asked once more after the loop: the media must go on arriving, and a loop that ran out fails
    // here.
    EXPECT_TRUE(isHeard());
}

/// It names candidates and answers there, but neither checks ours nor listens there.
TEST(Ice, PeerMayHaveItsMediaElsewhere) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    reTurn::asio_error_code error;
    // Nobody reads or answers at this socket, so checks to the candidate lead to nothing.
    const auto candidate =
        DatagramSocket::bind(*resip::GenericIPAddress::parse("127.0.0.1"), error);
    TestStream a(manager, {.mode = MediaStream::Ice}), peer(manager);
    a.stream->setIceUsernameAndPassword("off:ans", "off-password");
    a.stream->rtpFlow()->setIceRole(false);
    // The description leads to the port of `peer`, the candidate to the other socket. Media must
    // end up at the former.
    a.stream->rtpFlow()->setActiveDestination(
        "127.0.0.1", static_cast<std::uint16_t>(peer.rtpAddress().getPort()),
        {{.address = {reTurn::StunTuple::UDP, candidate->localAddress()},
          .foundation = "1",
          .component = 1}},
        {}, false);
    peer.sendTo(a.rtpAddress());
    // The peer's media are all that comes from him. The stream has to become ready without a
    // successful check, within 200 rounds.
    for (int i = 0; i < 200 && !a.stream->rtpFlow()->sender()->isReadyToSend(); ++i) {
        peer.send("one");
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    a.send("two");
    EXPECT_TRUE(peer.log.waitFor("rtp two"));
}

TEST(Ice, IsNoHammerForOthers) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    reTurn::asio_error_code error;
    const auto victim = DatagramSocket::bind(*resip::GenericIPAddress::parse("0.0.0.0"), error);
    const auto port = static_cast<unsigned>(victim->localAddress().getPort());
    std::vector<reTurn::IceCandidate> candidates;
    for (int i = 2; i < 202; ++i) {
        candidates.push_back(
            {.address = {reTurn::StunTuple::UDP, "127.0.0." + std::to_string(i), port},
             .foundation = "1",
             .component = 1});
    }
    TestStream a(manager, {.mode = MediaStream::Ice});
    ASSERT_TRUE(a.log.waitFor("ready"));
    a.stream->setIceUsernameAndPassword("off:ans", "off-password");
    a.stream->rtpFlow()->setIceRole(false);
    a.stream->rtpFlow()->setActiveDestination("127.0.0.2", 9, candidates, {}, false);
    int packets = 0;
    for (bool isOver = false; !isOver;) {
        // Looked up before the socket is emptied, so that the last round still counts what was
        // sent up to the failure. "ready" was awaited above, hence back() has a line to return.
        isOver = a.log.lines().back() == "ice failed";
        std::uint8_t buffer[1500];
        resip::GenericIPAddress source;
        while (!victim->receive(buffer, source, error).empty()) ++packets;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    // More than 100 shows that the candidates were really tried. 1000 is five packets for each of
    // the 200: a description may not make us send without bound to addresses that others have
    // named.
    EXPECT_GT(packets, 100);
    EXPECT_LE(packets, 1000);
}

/// In front of a peer: the others see him at `outside`.
class Router {
public:
    // Packets from inside all go to this address, whatever the sender wrote on them, so the peer
    // needs to know inside() alone.
    explicit Router(const reTurn::StunTuple& other) : mOther(other.getAddress()) {}
    ~Router() {
        // The flag comes before join(), or run() would not return. After that the sockets may go.
        mIsOff = true;
        mThread.join();
    }
    reTurn::StunTuple inside() const { return {reTurn::StunTuple::UDP, mInside->localAddress()}; }
    // Read without the lock: forget() alone changes mOutside, and the test calls both from one
    // thread.
    reTurn::StunTuple outside() const { return {reTurn::StunTuple::UDP, mOutside->localAddress()}; }
    /// Where they will see him once it has forgotten him.
    reTurn::StunTuple next() const { return {reTurn::StunTuple::UDP, mNext->localAddress()}; }
    /// He gets another port, and nothing comes in by the old one.
    void forget() {
        const std::lock_guard lock(mMutex);
        // The former socket closes with its last owner, and what is sent to its port is lost.
        // mNext stays, so next() and outside() are the same from here on, and a second call
        // changes nothing.
        mOutside = mNext;
    }

private:
    static std::shared_ptr<DatagramSocket> bind() {
        reTurn::asio_error_code error;
        return DatagramSocket::bind(*resip::GenericIPAddress::parse("127.0.0.1"), error);
    }
    void run() {
        std::uint8_t buffer[1500];
        // `peer` is whoever last sent something from inside. Until then its port is 0, and what
        // comes from outside is dropped, as a router does before anybody inside has spoken.
        resip::GenericIPAddress source, peer;
        reTurn::asio_error_code error;
        while (!mIsOff) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            // Taken after the pause and held for one pass, so that forget() finds its chance
            // during the pause and no socket is exchanged in the middle of a pass.
            const std::lock_guard lock(mMutex);
            for (auto out = mInside->receive(buffer, peer, error); !out.empty();
                 out = mInside->receive(buffer, peer, error)) {
                mOutside->send(out, mOther);
            }
            for (auto in = mOutside->receive(buffer, source, error); !in.empty();
                 in = mOutside->receive(buffer, source, error)) {
                if (peer.getPort() != 0) mInside->send(in, peer);
            }
        }
    }

    const resip::GenericIPAddress mOther;
    std::mutex mMutex;  ///< guards the sockets
    std::shared_ptr<DatagramSocket> mInside = bind(), mOutside = bind(), mNext = bind();
    std::atomic<bool> mIsOff{false};
    // Has to be the last member: the thread starts at once and uses all those above, which are
    // made in the order of their declaration.
    std::thread mThread{[this] { run(); }};
};

TEST(Ice, FollowsAPeerWhoseRouterForgetsHim) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    // Who controls decides who may choose the new path, so both ways are tried. The third case
    // gives a the later address in advance.
    struct Case {
        bool controls;
        bool hasNamedBoth;  ///< he has told where he will be: a second way to the network
    };
    for (const auto& [controls, hasNamedBoth] :
         {Case{false, false}, Case{true, false}, Case{true, true}}) {
        TestStream a(manager, {.mode = MediaStream::Ice}), b(manager, {.mode = MediaStream::Ice});
        ASSERT_TRUE(a.log.waitFor("ready"));
        ASSERT_TRUE(b.log.waitFor("ready"));
        Router router(a.rtpAddress());
        const auto meet = [](TestStream& one, const std::string& names, bool isControlling,
                             const reTurn::StunTuple& other,
                             std::vector<reTurn::IceCandidate> candidates = {}) {
            // The address in use goes in last, behind those that the caller has named.
            candidates.push_back({.address = other, .foundation = "1", .component = 1});
            // Works for names of one letter: "b:a" gives "a-password" as our own and "b-password"
            // as the other's.
            one.stream->setIcePassword(names.substr(2) + "-password");
            one.stream->setIceUsernameAndPassword(names, names.substr(0, 1) + "-password");
            one.stream->rtpFlow()->setIceRole(isControlling);
            one.stream->rtpFlow()->setActiveDestination("127.0.0.1",
                                                        static_cast<std::uint16_t>(other.getPort()),
                                                        std::move(candidates), {}, true);
        };
        std::vector<reTurn::IceCandidate> others;
        if (hasNamedBoth) {
            others.push_back({.address = router.next(), .foundation = "2", .component = 1});
        }
        // Each is told the router's side that faces it: a sees the peer at outside(), b sees a at
        // inside(). Neither gets the other's real address.
        meet(a, "b:a", controls, router.outside(), others);
        meet(b, "a:b", !controls, router.inside());
        ASSERT_TRUE(a.log.waitFor("ice"));
        ASSERT_TRUE(b.log.waitFor("ice"));
        const auto isHeard = [&](const std::string& word) {
            // 400 rounds of 20 ms are at least eight seconds, time enough to notice the loss and
            // find him again. Each stage needs its own word, as the log of b keeps the old ones.
            for (int i = 0; i < 400; ++i) {
                a.send(word);
                if (controls) b.send(word);  // or else he only listens
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
                const auto lines = b.log.lines();
                if (std::count(lines.begin(), lines.end(), "rtp " + word) > 0) return true;
            }
            return false;
        };
        EXPECT_TRUE(isHeard("before"));
        // Kept before forget(), after which outside() gives the new address.
        const reTurn::IceCandidate former{.address = router.outside(), .component = 1};
        router.forget();
        EXPECT_TRUE(isHeard("after")) << controls << hasNamedBoth;
        // He holds the call, and has not heard that he has moved.
        a.stream->rtpFlow()->setActiveDestination(
            "127.0.0.1", static_cast<std::uint16_t>(former.address.getPort()), {former},
            {{.address = a.rtpAddress(), .component = 1}}, false);
        // Leaves a time to act on the old address, which is named as the only candidate. Media
        // must not go back there, where nobody listens now.
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        EXPECT_TRUE(isHeard("again"));
    }
}

/// A check as somebody else may send it.
struct Check {
    const char* user;
    const char* password;
    // Whether the stream should respond; silence is expected for the others.
    bool isAnswered;
};

TEST(Ice, NobodyElseTakesTheMedia) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    reTurn::asio_error_code error;
    const auto attacker = DatagramSocket::bind(*resip::GenericIPAddress::parse("127.0.0.1"), error);
    TestStream a(manager, {.mode = MediaStream::Ice}), b(manager, {.mode = MediaStream::Ice});
    ASSERT_TRUE(a.log.waitFor("ready"));
    // Makes a the side called "ans1", whose peer is "off1". A proper check therefore names
    // "ans1:off1" and is signed with "ans1-password"; the cases below each depart from that,
    // except the last.
    a.stream->setIcePassword("ans1-password");
    a.stream->setIceUsernameAndPassword("off1:ans1", "off1-password");
    a.stream->rtpFlow()->setHandler(nullptr);  // waits for what was posted before

    for (const Check& check : {Check{"ans1:off1", "", false}, Check{"ans1:off1", "wrong", false},
                               Check{"other:off1", "ans1-password", false},
                               // Browsers mix an old name with a new one while descriptions travel,
                               // and an answer makes them believe in it.
                               Check{"ans1:off2", "ans1-password", false},
                               // Our peer's own, repeated from another address.
                               Check{"ans1:off1", "ans1-password", true}}) {
        sendCheck(*attacker, check.user, check.password, a.rtpAddress());
        // Time for an answer to arrive, since receive() does not wait. Each round takes its answer
        // out, so none is left over for the next.
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        std::uint8_t buffer[1500];
        resip::GenericIPAddress source;
        EXPECT_EQ(!attacker->receive(buffer, source, error).empty(), check.isAnswered)
            << check.user << ' ' << check.password;
    }
    // The last check was valid, was answered and asked for the media. With the real peer
    // introduced, they must nevertheless go to him.
    introduce(b, a, "1");
    ASSERT_TRUE(a.log.waitFor("ice"));
    EXPECT_EQ(a.remote.address, b.rtpAddress());
}

}  // namespace
}  // namespace flowmanager
