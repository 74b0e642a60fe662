/*
 * Tests the MSRP frame reader and URI parser on plain text, then whole sessions over loopback TCP.
 * The session tests keep a stack for Alice and one for Bob on a single reactor thread. The test's
 * own thread hands work over with run() and watches the sides' logs with until(), so sessions and
 * stacks are made, used and destroyed on the reactor's thread. Outcomes reach the tests as text in
 * each Side's log, which makes their order checkable. Later tests put raw sockets, a file mover or
 * a Kamailio relay in the place of one of the two stacks.
 */
#include <gtest/gtest.h>

#include <future>
#include <numeric>

#include "base/Random.h"
#include "msrp/FileMover.h"
#include "msrp/Frame.h"
#include "msrp/Stack.h"
#include "sip/Kamailio.h"

namespace Orvane::Msrp {
namespace {

using namespace std::chrono_literals;

// ---- Frames

struct Written final : FrameSink {
    // The fields are joined by single spaces even when empty, so a missing field shows as a gap.
    // Frame b has neither message id nor content type and is malformed, which gives "[0 b   ?  $]"
    // once onFrameEnd() has added the flag.
    bool onFrame(const Frame& frame) override {
        text += "[" + std::to_string(static_cast<int>(frame.kind)) + " " + frame.transactionId +
                " " + frame.messageId + " " + frame.contentType + (frame.isMalformed ? " ? " : " ");
        return true;
    }
    // No mark is left between pieces. A body that arrives in ten parts reads like one that arrives
    // whole, and the comparison for different steps depends on that.
    bool onBody(std::span<const char> bytes) override {
        text.append(bytes.data(), bytes.size());
        return true;
    }
    bool onFrameEnd(char flag) override {
        text += std::string(" ") + flag + "]";
        return true;
    }
    std::string text;
};

TEST(MsrpFrame, IsTheSameHoweverTheStreamIsCut) {
    // The body of the first frame holds a line that starts like the end line but stops at "d93",
    // so it has to come out as content. Frame ab checks a lower-case header name and the flag "+".
    // Frame b has a header line without a colon and frame c a range that starts at 0. Both are
    // reported as malformed, yet the reader goes on to the next frame.
    const std::string stream =
        "MSRP d93kswow SEND\r\nTo-Path: msrp://bob.example.com:8888/9di4ea;tcp\r\n"
        "From-Path: msrp://alice.example.com:7777/iau39;tcp\r\nMessage-ID: 12339sdqwer\r\n"
        "Byte-Range: 1-16/16\r\nContent-Type: text/plain;charset=utf-8\r\n\r\n"
        "Hi,\r\n-------d93\r\n!\r\n-------d93kswow$\r\n"
        "MSRP d93kswow 200 OK\r\nTo-Path: msrp://alice.example.com:7777/iau39;tcp\r\n"
        "From-Path: msrp://bob.example.com:8888/9di4ea;tcp\r\n-------d93kswow$\r\n"
        "MSRP ab SEND\r\nto-path: msrp://[::1]:1/x;tcp\r\nFrom-Path: "
        "msrp://a:2/y;tcp\r\n-------ab+\r\n"
        "MSRP b SEND\r\nnonsense\r\n-------b$\r\n"
        "MSRP c SEND\r\nByte-Range: 0-5/5\r\nMessage-ID: m\r\n-------c$\r\n";
    const std::string read =
        "[0 d93kswow 12339sdqwer text/plain;charset=utf-8 Hi,\r\n-------d93\r\n! $]"
        "[3 d93kswow    $][0 ab    +][0 b   ?  $][0 c m  ?  $]";
    // Step 1 cuts the stream at every possible place, inside line ends and end lines too. Step
    // 10'000 is longer than the stream, so substr() returns what there is and everything goes in
    // at once.
    for (const std::size_t step : {1, 2, 3, 7, 64, 10'000}) {
        Written sink;
        FrameReader reader(sink);
        for (std::size_t at = 0; at < stream.size(); at += step) {
            ASSERT_TRUE(reader.read(std::string_view(stream).substr(at, step)))
                << step << " " << at;
        }
        EXPECT_EQ(sink.text, read) << step;
    }
    // Unlike the malformed frames above, these make read() itself return false: a start that is
    // not MSRP, an end line with an unknown flag, and a header line that runs to 20'000 characters
    // without an end.
    for (const std::string& broken : {std::string("GET / HTTP/1.1\r\n\r\n"),
                                      std::string("MSRP a SEND\r\nX: y\r\n-------a?\r\n"),
                                      "MSRP a SEND\r\nX: " + std::string(20'000, 'x')}) {
        Written sink;
        EXPECT_FALSE(FrameReader(sink).read(broken)) << broken.substr(0, 40);
    }
}

TEST(MsrpUri, IsWrittenAsItWasRead) {
    for (const char* text :
         {"msrp://a.example:2855/s;tcp", "msrps://bob@[2001:db8::1]:9/x;tcp;y=z", "msrp://h;tcp"}) {
        EXPECT_EQ(Uri::parse(text).text(), text);
    }
    // Another scheme, a scheme in capitals and a port above 65535 all give an invalid Uri, not an
    // exception.
    for (const char* text : {"http://a/b", "MSRP://a:1/x;tcp", "msrp://a:70000/x;tcp"}) {
        EXPECT_FALSE(Uri::parse(text).isValid()) << text;
    }
}

// ---- Sessions

struct Text final : Source {
    explicit Text(std::string text) : text(std::move(text)) {}
    std::uint64_t size() const override { return text.size(); }
    // copy() returns how much it copied: less than the room near the end and 0 at the end itself.
    // An offset beyond the size would throw std::out_of_range.
    std::size_t read(std::uint64_t offset, std::span<char> room) override {
        return text.copy(room.data(), room.size(), offset);
    }
    std::string text;
};

/// One side, on the reactor's thread. It keeps what it is told.
struct Side final : SessionHandler {
    // Puts each piece at its offset and lets the text grow as needed, so the pieces need not come
    // in order. The text belongs to the map in Side, whose elements keep their place when others
    // are added, so the reference stays good while several messages arrive at once.
    struct Store final : Sink {
        explicit Store(std::string& text) : text(text) {}
        bool write(std::uint64_t offset, std::span<const char> bytes) override {
            if (text.size() < offset + bytes.size()) text.resize(offset + bytes.size());
            std::copy(bytes.begin(), bytes.end(),
                      text.begin() + static_cast<std::ptrdiff_t>(offset));
            return true;
        }
        std::string& text;
    };
    // Returning no sink refuses the message, which happens for ids that begin with "no". For the
    // others received[id] creates the entry at once, before a byte is written, so the presence of
    // a key tells that a message has begun.
    std::unique_ptr<Sink> onMessage(const std::string& id, const std::string&,
                                    std::optional<std::uint64_t>) override {
        return id.starts_with("no") ? nullptr : std::make_unique<Store>(received[id]);
    }
    void onReceived(const std::string& id, Outcome outcome) override { note("got ", id, outcome); }
    void onSent(const std::string& id, Outcome outcome) override { note("sent ", id, outcome); }
    void onLost() override { log += "lost "; }
    // Writes entries such as "sent a:0 ". In the tests below 0 follows delivery, 1 a refusal or
    // stop by the other side, 2 a cancel on one's own side, and 3 an end without either.
    void note(const char* what, const std::string& id, Outcome outcome) {
        log += what + id + ":" + std::to_string(static_cast<int>(outcome)) + " ";
    }
    std::map<std::string, std::string> received;
    std::string log;
    // Created with this Side as its handler, so it has to be reset on the reactor's thread while
    // the Side still exists.
    std::unique_ptr<Session> session;
};

class MsrpSessionTest : public testing::Test {
protected:
    // The stacks and sessions are created inside run(), because the reactor is already turning and
    // they belong to its thread.
    MsrpSessionTest() {
        reactor->addRef();
        reactor->start();
        run([&] {
            for (auto* stack : {&alices, &bobs})
                *stack = std::make_unique<Stack>(*reactor, Stack::Limits{1000, 8 << 20});
            alice.session = alices->createSession("127.0.0.1", alice);
            bob.session = bobs->createSession("127.0.0.1", bob);
        });
    }
    // Sessions go before the stacks that created them, all on the reactor's thread. Only then does
    // release() give back the reference that the constructor took with addRef().
    ~MsrpSessionTest() override {
        run([&] {
            alice.session.reset();
            bob.session.reset();
            alices.reset();
            bobs.reset();
        });
        reactor->release();
    }
    // Callers pass lambdas that fill local variables and read them right afterwards, so the work
    // must be finished when this returns. It is also called from within itself, as when send() is
    // used inside a run().
    void run(std::function<void()> work) {
        reactor->execute(resip::makeStaticReadCallback(std::move(work)));
    }
    // Bob gets Alice's path but no address, so he waits, while Alice gets his path and the address
    // to connect to. Both starts share one piece of work on the reactor's thread, so nothing from
    // Alice can be handled before Bob has been started.
    void connect() {
        run([&] {
            const Uri& to = bob.session->localUri();
            bobs->start(*bob.session, {alice.session->localUri()}, std::nullopt);
            alices->start(*alice.session, {to}, resip::Tuple("127.0.0.1", to.port));
        });
    }
    void send(Side& from, const std::string& id, std::string text) {
        run([&] { from.session->send(id, "text/plain", std::make_unique<Text>(std::move(text))); });
    }
    // Looks for the words anywhere in the log, so entries from earlier in the test count as well.
    // It copies the log on the reactor's thread every 5 ms. The first look comes before the time
    // is checked, and only the sleeps are counted: 10'000 allows 2000 of them. A failure carries
    // the whole log.
    testing::AssertionResult until(Side& side, const std::string& logged, int ms = 10'000) {
        for (std::string log;; ms -= 5) {
            run([&] { log = side.log; });
            if (log.find(logged) != log.npos) return testing::AssertionSuccess();
            if (ms <= 0) return testing::AssertionFailure() << log;
            std::this_thread::sleep_for(5ms);
        }
    }
    /// A stranger at Bob's port.
    int knock() {
        // The port is read on the reactor's thread. The socket is a plain blocking one and belongs
        // to the caller, who closes it.
        int port = 0;
        run([&] { port = static_cast<int>(bob.session->localUri().port); });
        const sockaddr_in address = resip::loopback(port);
        const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
        EXPECT_EQ(::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address),
                  0);
        return socket;
    }

    resip::Reactor* reactor = new resip::Reactor("msrp");
    std::unique_ptr<Stack> alices, bobs;
    Side alice, bob;
};

TEST_F(MsrpSessionTest, BothSendAtOnceAndEverythingArrivesWhole) {
    const std::string large = resip::Random::getCryptoRandom(3'000'000).toString();
    // Sent before either side is started, so the session has to keep it until there is a
    // connection.
    send(alice, "early", "waits for the connection");
    connect();
    // One run() queues both before the reactor can send anything. "between" therefore stands
    // behind three million bytes and can finish first only if the large message is sent in parts
    // that leave room for others.
    run([&] {
        send(alice, "a", large);
        send(alice, "between", "does not wait for the large one");
    });
    send(bob, "b", large);
    send(bob, "empty", "");
    for (const char* done : {"sent early:0", "sent between:0", "sent a:0", "got b:0"})
        EXPECT_TRUE(until(alice, done)) << done;
    for (const char* done : {"got a:0", "sent b:0", "sent empty:0"})
        EXPECT_TRUE(until(bob, done)) << done;
    run([&] {
        // Compared with == inside EXPECT_TRUE, so a failure does not print megabytes of random
        // bytes.
        EXPECT_TRUE(bob.received["a"] == large);
        EXPECT_TRUE(alice.received["b"] == large);
        EXPECT_EQ(bob.received["early"], "waits for the connection");
        EXPECT_LT(alice.log.find("sent between"), alice.log.find("sent a:"));
    });
}

TEST_F(MsrpSessionTest, EachMessageHasOneOutcomeWhateverEndsIt) {
    connect();
    // This one is delivered in spite of its id, since Side::onMessage() turns away only ids that
    // begin with "no". The two show that refusing one message leaves its neighbour alone.
    send(alice, "refused", std::string(200'000, 'x'));
    send(alice, "no thanks", std::string(200'000, 'x'));
    EXPECT_TRUE(until(alice, "sent no thanks:1"));
    EXPECT_TRUE(until(alice, "sent refused:0"));
    // Large enough to be still on its way when the cancel comes. The same holds for "stopped" and
    // "lost" below.
    send(alice, "cancelled", std::string(50'000'000, 'x'));
    run([&] { alice.session->cancel("cancelled"); });
    EXPECT_TRUE(until(alice, "sent cancelled:2"));
    send(alice, "stopped", std::string(50'000'000, 'x'));
    // Waits until Bob's onMessage() has made the entry. Before that he has nothing under this id
    // that he could cancel.
    for (bool begun = false; !begun;) run([&] { begun = bob.received.contains("stopped"); });
    run([&] { bob.session->cancel("stopped"); });
    EXPECT_TRUE(until(alice, "sent stopped:1"));
    EXPECT_TRUE(until(bob, "got stopped:2"));
    send(alice, "lost", std::string(50'000'000, 'x'));
    run([&] { bob.session.reset(); });
    // A single search for both entries checks their order too: the open message gets its outcome
    // before the session reports the loss.
    EXPECT_TRUE(until(alice, "sent lost:3 lost "));
}

TEST_F(MsrpSessionTest, SessionsShareAConnectionAndNothingElse) {
    Side other, stranger;
    run([&] {
        for (Side* side : {&other, &stranger}) {
            side->session = alices->createSession("127.0.0.1", *side);
        }
    });
    connect();
    Side second;
    run([&] {
        second.session = bobs->createSession("127.0.0.1", second);
        const Uri& to = second.session->localUri();
        bobs->start(*second.session, {other.session->localUri()}, std::nullopt);
        alices->start(*other.session, {to}, resip::Tuple("127.0.0.1", to.port));
        // Bob does not know that one.
        alices->start(*stranger.session, {Uri::ours("127.0.0.1", to.port)},
                      resip::Tuple("127.0.0.1", to.port));
    });
    // The stranger's path leads to Bob's port but names none of his sessions. That session alone
    // is lost.
    EXPECT_TRUE(until(stranger, "lost"));
    send(other, "b", "x");
    EXPECT_TRUE(until(other, "sent b:0"));
    // Ends only Bob's half of this pair. The next message to it is refused with 1, while the
    // connection stays up and still carries Alice's "a".
    run([&] { second.session.reset(); });
    send(other, "c", std::string(1'000'000, 'x'));
    EXPECT_TRUE(until(other, "sent c:1"));
    send(alice, "a", "x");
    EXPECT_TRUE(until(alice, "sent a:0"));
    run([&] {
        // The exact text shows that neither alice nor other heard "lost" when the sessions beside
        // them ended.
        EXPECT_EQ(alice.log + other.log, "sent a:0 sent b:0 sent c:1 ");
        other.session.reset();
        stranger.session.reset();
    });
}

/// The one before may have been silent for long, and the peer may be about to end it.
TEST_F(MsrpSessionTest, ASessionCanJoinAnOldConnection) {
    connect();
    send(alice, "a", "x");
    EXPECT_TRUE(until(alice, "sent a:0"));
    std::this_thread::sleep_for(1200ms);
    Side second, seconds, third, thirds;
    // Does what connect() does for a new pair. It touches sessions and stacks directly, so it has
    // to be called inside run().
    const auto join = [&](Side& caller, Side& called) {
        caller.session = alices->createSession("127.0.0.1", caller);
        called.session = bobs->createSession("127.0.0.1", called);
        const Uri& to = called.session->localUri();
        bobs->start(*called.session, {caller.session->localUri()}, std::nullopt);
        alices->start(*caller.session, {to}, resip::Tuple("127.0.0.1", to.port));
    };
    run([&] {
        join(second, seconds);
        // Both stacks live on this thread, so sleeping here holds up every answer from Bob's side
        // for 150 ms.
        std::this_thread::sleep_for(150ms);  // the answer takes its time
    });
    send(second, "b", "x");
    EXPECT_TRUE(until(second, "sent b:0"));
    // The third pair joins in the same piece of work in which Bob's two older sessions end. The
    // connection must survive for the newcomer although the sessions that used it before are gone.
    run([&] {
        join(third, thirds);
        bob.session.reset();
        seconds.session.reset();
    });
    send(third, "c", "x");
    EXPECT_TRUE(until(third, "sent c:0"));
    EXPECT_TRUE(until(alice, "lost"));
    run([&] {
        for (Side* side : {&second, &seconds, &third, &thirds}) side->session.reset();
    });
}

TEST_F(MsrpSessionTest, NobodyWaitsForEverForAPeerThatDoesNotCome) {
    run([&] { bobs->start(*bob.session, {alice.session->localUri()}, std::nullopt); });
    send(bob, "never", "x");
    EXPECT_TRUE(until(bob, "sent never:3 lost ", 5000));
}

TEST_F(MsrpSessionTest, APeerMayBeFasterThanHisDescription) {
    run([&] {
        // Alice connects to a session that exists but has not been started. Her message is
        // accepted all the same, while Bob's "waits" stays queued until start() tells him her
        // path.
        const Uri& to = bob.session->localUri();
        alices->start(*alice.session, {to}, resip::Tuple("127.0.0.1", to.port));
    });
    send(alice, "early", "x");
    EXPECT_TRUE(until(alice, "sent early:0"));
    send(bob, "waits", "x");  // where to?
    std::this_thread::sleep_for(50ms);
    run([&] { bobs->start(*bob.session, {alice.session->localUri()}, std::nullopt); });
    EXPECT_TRUE(until(bob, "sent waits:0"));
}

TEST_F(MsrpSessionTest, WhoReadsNoAnswersIsLeft) {
    const int socket = knock();
    std::string question, questions;
    run([&] {
        question = "MSRP a SEND\r\nTo-Path: " + bob.session->localUri().text() +
                   "\r\nFrom-Path: msrp://a:2/y;tcp\r\n-------a$\r\n";
    });
    for (int i = 0; i < 1000; ++i) questions += question;
    int rounds = 0;
    // The answers are never read. Once the stack stops taking requests, the blocking send() waits,
    // and it fails when the connection is closed. MSG_NOSIGNAL turns the broken pipe into an error
    // instead of a signal that would end the process. All 1000 rounds would be a million requests.
    while (rounds < 1000 && ::send(socket, questions.data(), questions.size(), MSG_NOSIGNAL) > 0) {
        ++rounds;
    }
    EXPECT_LT(rounds, 1000);
    ::close(socket);
}

TEST_F(MsrpSessionTest, StrangersAreHeardOutByNobodyAndKeepNobodyOut) {
    const int loud = knock();
    // Addressed to a session Bob does not have, and without an end line. The 481 therefore has to
    // come while the message is still open.
    const std::string head =
        "MSRP a SEND\r\nTo-Path: msrp://b:1/x;tcp\r\nFrom-Path: msrp://a:2/y;tcp\r\n"
        "Message-ID: m\r\nContent-Type: text/plain\r\n\r\nand so on";
    ASSERT_GT(::send(loud, head.data(), head.size(), MSG_NOSIGNAL), 0);
    std::string answer;
    // Reads until recv() gives no more bytes, so getting past this loop also shows that Bob has
    // hung up.
    for (char byte = 0; ::recv(loud, &byte, 1, 0) == 1;) answer += byte;
    EXPECT_TRUE(answer.starts_with("MSRP a 481")) << answer;
    ::close(loud);

    std::vector<int> silent;
    // These connections stay open without a word while Alice connects, so they must not use up
    // what she needs.
    for (int i = 0; i < 300; ++i) silent.push_back(knock());
    connect();
    send(alice, "a", "x");
    EXPECT_TRUE(until(alice, "sent a:0"));
    for (const int socket : silent) ::close(socket);
}

/// Whoever connects has to say something, and many say something empty before a file comes or goes.
TEST_F(MsrpSessionTest, AFileIsNotWhatAPeerGreetsWith) {
    struct Files final : FileMover::Handler {
        void onFileProgress(FileMover::FileId, int) override {}
        void onFileEnded(FileMover::FileId file, FileMover::End end) override {
            log += std::to_string(file) + ":" + std::to_string(static_cast<int>(end.outcome)) +
                   end.problem + " ";
        }
        std::string log;
    } files;
    const std::filesystem::path path =
        std::filesystem::temp_directory_path() / resip::Random::cryptoHex(8).toString();
    std::unique_ptr<FileMover> mover;
    // The mover waits for the peer, as no address is given. The local URI is returned by value for
    // the peer's start().
    const auto open = [&](FileMover::FileId file, Side& peer) {
        const Uri local = mover->open(file, "127.0.0.1");
        mover->connect(file, {peer.session->localUri()}, std::nullopt);
        return local;
    };
    run([&] {
        mover = std::make_unique<FileMover>(*reactor, files);
        const Uri in = open(1, alice), out = open(2, bob);
        mover->receive(1, path, 5);
        alices->start(*alice.session, {in}, resip::Tuple("127.0.0.1", in.port));
        bobs->start(*bob.session, {out}, resip::Tuple("127.0.0.1", out.port));
    });
    for (Side* const side : {&alice, &bob}) {
        send(*side, "greeting", "");
        EXPECT_TRUE(until(*side, "sent greeting:0"));
    }
    // File 1 is told to expect 5 bytes and gets them here. The empty greeting before it was
    // accepted but must not have ended the file.
    send(alice, "file", "12345");
    EXPECT_TRUE(until(alice, "sent file:0"));
    // Sends the file that has just been received at the same path, so the first transfer has to be
    // over.
    run([&] { mover->send(2, path, 5); });
    EXPECT_TRUE(until(bob, "got "));
    run([&] {
        // "1:0 " means that file 1 ended with outcome 0 and no problem text. Bob's single entry
        // shows that only the file itself came to him.
        EXPECT_TRUE(files.log.starts_with("1:0 ")) << files.log;
        EXPECT_EQ(bob.received.size(), 1u);
        mover.reset();
    });
    std::filesystem::remove(path);
}

// ---- A relay of another make

/// Answers for itself, as relays do, and passes on what comes; some messages it refuses or drops.
constexpr const char* kRelay = R"cfg(
tcp_accept_no_cl=yes
tcp_conn_wq_max=67108864
tcp_wq_max=134217728
loadmodule "msrp.so"
loadmodule "htable.so"
modparam("htable", "htable", "at=>size=8;")
request_route { exit; }
event_route[msrp:frame-in] {
    if (msrp_is_reply()) exit;
    if ($msrp(msgid) == "refused") { msrp_reply("403", "No"); exit; }
    if ($msrp(method) != "REPORT") msrp_reply("200", "OK");
    if ($msrp(msgid) == "dropped") exit;
    if ($msrp(msgid) == "torn" && !($msrp(buf) =~ "Byte-Range: 1-")) exit;
    $var(from) = $(msrp(buf){s.substr,0,400}{line.sw,From-Path}{s.select,-1,/});
    $var(to) = $(msrp(buf){s.substr,0,400}{line.sw,To-Path}{s.select,-1,/});
    $sht(at=>$var(from)) = $msrp(srcaddr);
    if ($sht(at=>$var(to)) != $null) msrp_set_dst("$sht(at=>$var(to))", "$msrp(srcsock)");
    msrp_relay();
}
)cfg";

// The relay answers 200 itself, so that alone must not count as delivery; what counts is the
// peer's own report. Of "torn" it passes on only the frame whose range starts at 1, so Bob never
// has the whole. It also notes the address each session wrote from, and so finds the way back to
// Alice for "back".
TEST_F(MsrpSessionTest, BehindARelayThePeerAloneTellsWhatHeHas) {
    if (!resip::Kamailio::isInstalled("msrp")) GTEST_SKIP() << "needs kamailio";
    const std::string large = resip::Random::getCryptoRandom(10'000'000).toString();
    resip::Kamailio kamailio(kRelay, resip::TransportType::TCP);
    kamailio.start();
    std::this_thread::sleep_for(500ms);
    run([&] {
        const Uri relay = Uri::ours("127.0.0.1", kamailio.port);
        // Each path names the relay first and the peer last.
        bobs->start(*bob.session, {relay, alice.session->localUri()}, std::nullopt);
        alices->start(*alice.session, {relay, bob.session->localUri()},
                      resip::Tuple("127.0.0.1", kamailio.port));
    });
    for (const char* message : {"dropped", "refused", "empty"}) {
        send(alice, message, message == std::string("empty") ? "" : "x");
    }
    send(alice, "file", large);
    for (const char* done : {"sent refused:1", "sent empty:0", "sent file:0"}) {
        EXPECT_TRUE(until(alice, done)) << done;
    }
    run([&] {
        EXPECT_TRUE(bob.received["file"] == large);
        // "dropped" was answered with 200 by the relay but never reached Bob, so Alice must not
        // have been told that it was sent.
        EXPECT_EQ(alice.log.find("dropped"), std::string::npos);
    });
    send(bob, "back", "x");
    EXPECT_TRUE(until(bob, "sent back:0"));
    send(alice, "torn", large);
    EXPECT_TRUE(until(alice, "sent torn:3"));
}

}  // namespace
}  // namespace Orvane::Msrp
