/*
 * Drives the XMPP stream against real servers and checks how it logs in, finds its server, resumes
 * broken sessions and ends. Client owns a stream and the worker it lives on: tests pass work to
 * the worker with run(), and the stream's callbacks come back there and store their news through
 * note(), which wakes whoever waits in until(). A Relay between client and server lets a test cut
 * or silence the line. A few tests use bare sockets in place of a server, where exact bytes and
 * moments count. Timeouts are reached by moving the clock on and not by waiting.
 */
#include "xmpp/stream/Stream.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>

#include <condition_variable>
#include <future>
#include <mutex>

#include "SilentPort.h"
#include "base/Clock.h"
#include "base/Log.h"
#include "reactor/Reactor.h"
#include "security/XWinSecurity.h"
#include "sip/Dnsmasq.h"
#include "xmpp/Ejabberd.h"
#include "xmpp/Relay.h"
#include "xmpp/stream/XmlReader.h"
#include "xmpp/stream/XmppConnectionTcpClient.h"

namespace Orvane::Xmpp {
namespace {

/// A stream on a worker of its own, and what it has told.
class Client : public StreamOwner {
public:
    // The worker has to run before the stream is made, because the stream is created on it, as it
    // is later used and destroyed there.
    explicit Client(const char* user, int port) {
        mWorker->addRef();
        mWorker->start();
        settings.address = Jid(user, "example.test");
        settings.password = "secret";
        settings.host = "127.0.0.1";
        settings.port = port;
        settings.logStanzas = settings.logTlsSessions = true;
        settings.security = std::make_shared<resip::XWinSecurity>(
            "", resip::XWinSecurity::FromSystem, "DEFAULT", resip::SecurityTypes::TLS_HIGHEST);
        settings.security->preload();
        run([this] { mStream = std::make_unique<Stream>(mWorker, *this); });
    }
    // The stream goes first, and on its own worker. Only then is the reference from the
    // constructor given back, since the stream may use the worker to its last moment.
    ~Client() {
        run([this] {
            mStream->close();
            mStream.reset();
        });
        mWorker->release();
    }

    /// On the worker.
    template <typename Work>
    void run(Work work) {
        // Comes back only when the work is done. Callers rely on it: they capture locals by
        // reference and read the results in the next line.
        mWorker->execute(resip::makeStaticReadCallback(std::move(work)));
    }
    void connect() {
        run([this] { mStream->connect(settings); });
    }
    Stream& stream() { return *mStream; }

    // The condition is tested with the mutex held, so it may read what note() writes, but it must
    // not call note() itself, which would lock the same mutex again.
    template <typename Done>
    bool until(Done done, int seconds = 10) {
        std::unique_lock lock(mMutex);
        return mChanged.wait_for(lock, std::chrono::seconds(seconds), done);
    }
    // Changes what tests wait for under the lock, and then wakes them. A change made without it
    // could be missed until the time is up.
    template <typename Change>
    void note(Change change) {
        std::lock_guard lock(mMutex);
        change();
        mChanged.notify_all();
    }
    /// Waits until the server says that it has a stanza.
    bool isDelivered(const std::string& id) {
        // Asked for once, after which the id is looked for among the unacknowledged stanzas up to
        // 3,000 times, 10 ms apart. That gives the server about 30 seconds before this returns
        // false.
        run([this] { stream().requestAcknowledgement(); });
        for (int i = 0; i < 3000; ++i) {
            bool isWaiting = true;
            run([&] { isWaiting = stream().isWaiting(id); });
            if (!isWaiting) return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return false;
    }
    // Stops at the end of the stream too, so that a refused login fails at once and not after ten
    // seconds. It is true only if a new session has come about.
    bool isReady() {
        return until([this] { return ready > 0 || end; }) && ready > 0;
    }

    StreamSettings settings;
    // Counts new sessions, while resumed counts those taken up again. A test can thus tell a true
    // resumption from a fresh login.
    int ready = 0;
    int resumed = 0;
    // Stays empty while resumes is set, since the client then connects again and reports nothing.
    std::optional<StreamEnd> end;
    unsigned failures = 0;
    bool resumes = false;  ///< connects again when the line breaks
    // Runs on the worker, before the count of resumptions goes up. A test that has seen the count
    // therefore knows that this is done.
    std::function<void()> onResumed = [] {};

private:
    bool onCertificate(resip::TlsConnectionInfo& info) override {
        // Kept for the tests, and any failure at all refuses the certificate.
        failures = info.failures;
        return !info.failures;
    }
    void onStreamReady(bool isResumed) override {
        if (isResumed) onResumed();
        note([&] { ++(isResumed ? resumed : ready); });
    }
    void onStreamAsked() override { mStream->acknowledge(mStream->handled()); }
    void onStreamAcknowledged() override {
        // Changes nothing itself, but makes those who wait look again at what has been
        // acknowledged.
        note([] {});
    }
    void onStreamEnded(const StreamEnd& how) override {
        if (resumes) {
            // Posted and not called, because the stream is still in the middle of telling us that
            // it has ended.
            mWorker->post(resip::makeStaticReadCallback([this] { mStream->connect(settings); }));
            return;
        }
        note([&] { end = how; });
    }

    resip::Reactor* const mWorker = new resip::Reactor("Test");
    std::unique_ptr<Stream> mStream;
    std::mutex mMutex;
    std::condition_variable mChanged;
};

class StreamTest : public testing::Test {
protected:
    static void SetUpTestSuite() { Prosody::trust(); }
    void SetUp() override {
        // Skipping in SetUp() also keeps the body of the test from running.
        if (!Prosody::isInstalled()) GTEST_SKIP() << "needs prosody";
    }
};

/// Whoever is on the worker waits while one piece is handled.
TEST(XmppConnection, HandsOverWhatHasGatheredInSmallPieces) {
    struct Listener final : XmppConnectionTcpClient::Handler {
        void onConnected() override {}
        void onReceived(std::string_view bytes) override {
            // The largest single piece is what matters, as the worker can do nothing else while
            // one is handled. The sum shows that nothing got lost.
            largest = std::max(largest, bytes.size());
            received += bytes.size();
        }
        void onDisconnected(StreamEnd::Reason) override { end.set_value(); }
        std::size_t largest = 0, received = 0;
        std::promise<void> end;
    } listener;
    // Not started yet, so that nobody reads and the bytes gather in the socket.
    auto* const worker = new resip::Reactor("test");
    worker->addRef();
    auto connection = std::make_unique<XmppConnectionTcpClient>(worker, listener);
    int ends[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
    connection->adopt(ends[0]);
    const std::string photo(1 << 16, 'x');
    std::size_t sent = 0;
    pollfd room{ends[1], POLLOUT, 0};
    // Ends when there has been no room for 200 ms, or at 4,000,000 bytes if the system's buffers
    // hold that much. A send may take only part of the photo, so what it returns is added up, and
    // a failure counts as zero.
    while (sent < 4'000'000 && ::poll(&room, 1, 200) > 0) {  // until nobody reads any more
        sent += static_cast<std::size_t>(
            std::max<ssize_t>(::send(ends[1], photo.data(), photo.size(), MSG_NOSIGNAL), 0));
    }
    ::close(ends[1]);
    // By now the other end is closed, so the connection finds all the bytes and their end waiting
    // when it first reads.
    worker->start();
    listener.end.get_future().wait();
    // Destroyed on the worker, where it was being used, and before the worker itself is released.
    worker->execute(resip::makeStaticReadCallback([&] { connection.reset(); }));
    worker->release();
    EXPECT_EQ(listener.received, sent);
    // No piece may be larger than 131,072 bytes, though far more may have been waiting.
    EXPECT_LE(listener.largest, 1u << 17);
}

/// Some have yet to handle what came before the goodbye, and forget it when the line is closed.
TEST(XmppConnection, LeavesTheServerTimeToCloseIt) {
    const int port = resip::freePort();
    const resip::Tuple own("127.0.0.1", port, resip::TransportType::TCP);
    // A bare socket plays the server, so that the test sees exactly what is sent and when the line
    // is closed.
    const int listener = resip::createSocketFor(own);
    ::bind(listener, &own.getSockaddr(), own.length());
    ::listen(listener, 1);
    Client alice("alice", port);
    alice.connect();
    pollfd guest{listener, POLLIN, 0};
    ASSERT_GT(::poll(&guest, 1, 10'000), 0);
    pollfd server{::accept(listener, nullptr, nullptr), POLLIN, 0};
    std::string heard;
    // Adds what arrives to heard. False means that time ran out, that the other side closed or
    // that reading failed, and each of these ends the loops below.
    const auto hear = [&](int ms) {
        char buffer[1000];
        if (::poll(&server, 1, ms) <= 0) return false;
        const auto size = ::recv(server.fd, buffer, sizeof buffer, 0);
        heard.append(buffer, static_cast<std::size_t>(std::max<ssize_t>(size, 0)));
        return size > 0;
    };
    while (!heard.ends_with("version='1.0'>") && hear(10'000)) continue;
    alice.run([&] { alice.stream().close(); });
    while (!heard.ends_with("</stream:stream>") && hear(10'000)) continue;
    // The goodbye has been said, yet within 300 ms there is neither another byte nor the end of
    // the connection.
    EXPECT_EQ(::poll(&server, 1, 300), 0) << heard;
    // This server never closes its side, so the client has to do it when its patience is over. The
    // clock is moved on the client's own worker.
    alice.run([] { resip::Clock::skip(3'000); });  // it never does
    EXPECT_EQ(::poll(&server, 1, 10'000), 1);
    // The socket is readable but gives no bytes, which is how a closed connection shows.
    EXPECT_FALSE(hear(0));
    ::close(server.fd);
    ::close(listener);
}

TEST_F(StreamTest, TwoUsersTalk) {
    Prosody server;
    Client alice("alice", server.port);
    Client bob("bob", server.port);
    std::string heard;
    // The handler is in force as long as this lives, so it is kept outside the work that sets it.
    Subscription messages;
    bob.run([&] {
        messages = bob.stream().onMessage(Stream::Order::Chats, [&](const Element& message) {
            bob.note([&] { heard = message.child("body").text(); });
            return true;
        });
    });
    alice.connect();
    bob.connect();
    // Both have to be ready before the message goes out: Bob's address on the stream is read
    // below, and he has to be there to receive it.
    ASSERT_TRUE(alice.isReady()) << *alice.end << server.log();
    ASSERT_TRUE(bob.isReady()) << *bob.end;
    alice.run([&] {
        alice.stream().send(Element("message")
                                .set("to", bob.stream().address().text())
                                .add(Element("body").setText("Grüße & <Küsse>")));
    });
    // The text holds characters that XML has to escape and letters of more than one byte, and must
    // come back unchanged.
    EXPECT_TRUE(bob.until([&] { return !heard.empty(); }));
    EXPECT_EQ(heard, "Grüße & <Küsse>");
}

TEST_F(StreamTest, ShowsThePasswordInTheBestWayThatThereIs) {
    struct Case {
        const char* configuration;
        StreamEnd::Reason end;  ///< Closed: it logs in
        const char* password = "secret";
    };
    // Writes a configuration that disables all methods in the list but the one named, so a login
    // that succeeds must have used that one.
    const auto only = [](const std::string& method) {
        std::string rest;
        for (const char* one : {"PLAIN", "SCRAM-SHA-1", "SCRAM-SHA-1-PLUS", "SCRAM-SHA-256",
                                "SCRAM-SHA-256-PLUS", "EXTERNAL"}) {
            if (one != method) rest += "\"" + std::string(one) + "\"; ";
        }
        return "disable_sasl_mechanisms = { " + rest + "}\n";
    };
    // The cases below keep only pointers to the characters of these strings, so the strings must
    // outlive the loop.
    const std::string tls12 = "ssl = { protocol = \"tlsv1_2\" }\n";
    const std::string scram = only("SCRAM-SHA-1"), plain = only("PLAIN"),
                      none = only("SCRAM-SHA-256");
    // The PLUS form ties the login to the TLS channel beneath it, and this case does so under TLS
    // 1.2.
    const std::string bound = only("SCRAM-SHA-1-PLUS") + tls12;
    constexpr auto kFine = StreamEnd::Reason::Closed;
    for (const Case& c : std::initializer_list<Case>{
             {scram.c_str(), kFine},
             {bound.c_str(), kFine},
             {plain.c_str(), kFine},
             {scram.c_str(), StreamEnd::Reason::LoginRefused, "wrong"},
             {none.c_str(), StreamEnd::Reason::NoLoginMethod},
             // A server without TLS never hears a word of the login.
             {"modules_disabled = { \"tls\" }\nc2s_require_encryption = false\n"
              "allow_unencrypted_plain_auth = true\n",
              StreamEnd::Reason::TlsFailed},
         }) {
        Prosody::Options options;
        options.global = c.configuration;
        Prosody server(options);
        Client alice("alice", server.port);
        alice.settings.password = c.password;
        alice.connect();
        EXPECT_EQ(alice.isReady(), c.end == kFine) << c.configuration << server.log();
        // A login that succeeds leaves no end, so kFine stands in for it, and one comparison
        // serves good and bad cases alike.
        const StreamEnd end = alice.end.value_or(StreamEnd{kFine, "", ""});
        EXPECT_EQ(end.reason, c.end) << c.configuration << end;
    }
}

/// Accounts never come back after a failure of TLS, but they do after that of a line.
TEST_F(StreamTest, AServerThatLostUsIsNoFailureOfTls) {
    Prosody server;
    Relay relay(server.port);
    Client alice("alice", relay.port);
    alice.connect();
    ASSERT_TRUE(alice.isReady()) << server.log();
    // The server's side of the line goes away while the stream is up, long after TLS has been
    // agreed.
    relay.hangUpOnServer();
    ASSERT_TRUE(alice.until([&] { return alice.end.has_value(); }));
    EXPECT_EQ(alice.end->reason, StreamEnd::Reason::IoError) << *alice.end;
}

TEST_F(StreamTest, LeavesASessionThatItsServerResumesAndDoesNotHear) {
    Prosody server;
    Relay relay(server.port);
    Client alice("alice", relay.port);
    // Two different switches: the first lets the stream ask for a session that can be resumed, the
    // second makes this client connect again by itself.
    alice.settings.resume = alice.resumes = true;
    // The server goes deaf as soon as the session has been resumed. Turning resumes off here lets
    // the next end be recorded, which the test waits for.
    alice.onResumed = [&] {
        relay.deafenServer();
        alice.resumes = false;
    };
    alice.connect();
    ASSERT_TRUE(alice.isReady()) << server.log();
    relay.cut();
    ASSERT_TRUE(alice.until([&] { return alice.resumed == 1; })) << server.log();
    // Moves past the time that the stream grants a silent server, as no answer to the request
    // below will come.
    resip::Clock::skip(121'000);
    alice.run([&] { alice.stream().requestAcknowledgement(); });
    EXPECT_TRUE(alice.until([&] { return alice.end.has_value(); }));
    // A session still held would be offered again at the next connection, to the same server that
    // does not hear.
    alice.run([&] { EXPECT_FALSE(alice.stream().session()) << "it would be resumed again"; });
}

TEST_F(StreamTest, ASessionEndsWhereAnotherMakeHasTakenTheServersPlace) {
    Prosody::Options options;
    // Without smacks this server knows nothing of resuming, while Alice still comes with the
    // session of the first.
    options.global = "modules_disabled = { \"s2s\"; \"smacks\" }\n";
    Prosody server, other(options);
    Relay relay(server.port);
    Client alice("alice", relay.port);
    alice.settings.resume = true;
    alice.connect();
    ASSERT_TRUE(alice.isReady()) << server.log();
    relay.cut();
    ASSERT_TRUE(alice.until([&] { return alice.end.has_value(); }));
    // Otherwise the next wait would find the old end and return before anything had happened.
    alice.end.reset();
    alice.settings.port = other.port;
    alice.connect();
    ASSERT_TRUE(alice.until([&] { return alice.end.has_value(); })) << other.log();
    EXPECT_EQ(alice.end->reason, StreamEnd::Reason::ResumeRefused) << *alice.end;
}

TEST_F(StreamTest, TheLogTellsAllButSecrets) {
    Prosody::Options options;
    // With all the SCRAM forms gone the login has to use PLAIN, in which the password itself goes
    // over the line and could end up in the log.
    options.global =
        "disable_sasl_mechanisms = { \"SCRAM-SHA-1\"; \"SCRAM-SHA-1-PLUS\"; \"SCRAM-SHA-256\"; "
        "\"SCRAM-SHA-256-PLUS\" }";
    Prosody server(options);
    const TestFolder folder;
    const std::string file = folder.path() + "/log";
    ASSERT_TRUE(resip::Log::initialize(resip::Log::Output::File, resip::Log::Debug, "", file));
    {
        // Lives in a scope of its own, so that she has logged off, and logged her last words,
        // before the file is read.
        Client alice("alice", server.port);
        alice.connect();
        EXPECT_TRUE(alice.isReady());
        alice.run([&] {
            // The message hides a password in an attribute, in an element and in a field of a
            // form. All three begin with "entrance", so one search finds whichever gets through.
            const auto message = XmlReader::parse(
                "<message to='bob@example.test'><body>Hello</body><x xmlns='jabber:x:conference'"
                " jid='room@example.test' password='entrance1'/><x><password>entrance2</password>"
                "</x><x xmlns='jabber:x:data'><field var='entry_password'><value>"
                "entrance3</value></field></x></message>");
            alice.stream().send(message->front());
        });
    }
    // Turns the log away from the file before it is read.
    resip::Log::initialize(resip::Log::Output::Console, resip::Log::Err, "");
    std::ifstream lines(file);
    const std::string log{std::istreambuf_iterator<char>(lines), {}};
    // Shows that the log was really written. Without this, an empty file would pass the search for
    // secrets.
    for (const char* known : {"<body>Hello</body>", "mechanism='PLAIN'", "Session-ID:"}) {
        EXPECT_NE(log.find(known), std::string::npos) << known;
    }
    for (const char* secret : {"secret", "AGVpiXUvTQKgY2YwgS", "entrance"}) {
        EXPECT_EQ(log.find(secret), std::string::npos) << secret;
    }
}

TEST_F(StreamTest, AnswersThatAreOnTheirWayCount) {
    Prosody server;
    Client alice("alice", server.port), bob("bob", server.port);
    for (Client* client : {&alice, &bob}) {
        client->connect();
        ASSERT_TRUE(client->isReady()) << server.log();
    }
    constexpr const char* kSilence = "urn:example:silence";
    Subscription silence;
    bob.run([&] {
        // True says that the question has been taken, yet nobody ever answers it.
        silence = bob.stream().serve("query", kSilence, [](const Element&) { return true; });
    });
    std::vector<std::string> outcomes;
    const auto ask = [&](const std::string& whom, const char* what) {
        Element iq("iq");
        iq.set("type", "get").set("to", whom).add(Element("query", what));
        alice.stream().ask(std::move(iq), [&, what](const Element& answer) {
            // The name of the question and the condition of its error, parted by a colon. A proper
            // answer leaves the part after the colon empty, as in "jabber:iq:roster:".
            alice.note([&] { outcomes.push_back(what + (":" + errorCondition(answer))); });
        });
    };
    alice.run([&] {
        ask(bob.stream().address().text(), kSilence);
        ask("", "jabber:iq:roster");
    });
    // By the clock both questions are now overdue. The roster's answer, which is merely on its
    // way, must still be accepted, while the silent question ends with a timeout.
    alice.run([] { resip::Clock::skip(61'000); });  // sooner than the server can answer
    EXPECT_TRUE(alice.until([&] { return outcomes.size() == 2; }));
    EXPECT_EQ(outcomes, (std::vector<std::string>{"jabber:iq:roster:",
                                                  "urn:example:silence:remote-server-timeout"}));
}

TEST_F(StreamTest, FindsItsServer) {
    if (!resip::Dnsmasq::isInstalled()) GTEST_SKIP() << "needs dnsmasq";
    Prosody server;
    const std::string port = std::to_string(server.port);
    // Nobody listens at this port, so connections to it are refused at once.
    const std::string closed = std::to_string(resip::freePort());
    // Uses the same port number as the server but another local address, where connections get no
    // answer.
    const resip::SilentPort silent("127.0.0.9", server.port);
    // The last number is the priority, and the lowest is tried first. For example.test that means
    // a host that keeps silent, one that refuses, and then second.test, of whose three addresses
    // only the last leads to the server. The target "." says that the domain offers no such
    // service.
    const resip::Dnsmasq dns({
        "--srv-host=_xmpp-client._tcp.example.test,silent.test," + port + ",0",
        "--srv-host=_xmpp-client._tcp.example.test,first.test," + closed + ",1",
        "--srv-host=_xmpp-client._tcp.example.test,second.test," + port + ",2",
        "--srv-host=_xmpp-client._tcp.down.test,first.test," + closed + ",0",
        "--srv-host=_xmpp-client._tcp.down.test,silent.test," + port + ",1",
        "--srv-host=_xmpp-client._tcp.none.test,.,0,0",
        "--host-record=silent.test,127.0.0.9",
        "--host-record=first.test,127.0.0.1",
        "--host-record=second.test,127.0.0.9,::1",  // one keeps silent, one refuses
        "--host-record=second.test,127.0.0.1",
        "--host-record=plain.test,127.0.0.1",
    });
    struct Case {
        const char* host;
        int port;
        StreamEnd::Reason end;  ///< Closed: it finds it
        unsigned patience = 10;
    };
    constexpr auto kFine = StreamEnd::Reason::Closed;
    for (const auto& [host, port, expected, patience] : std::initializer_list<Case>{
             {"", 0, kFine},  // the third server, at its third address
             {"plain.test", server.port, kFine},
             {"second.test", server.port, kFine},
             {"down.test", 0, StreamEnd::Reason::IoError, 3},
             {"none.test", 0, StreamEnd::Reason::DnsError},
             {"unknown.test", 0, StreamEnd::Reason::DnsError},
             {"127.0.0.1", std::atoi(closed.c_str()), StreamEnd::Reason::ConnectionRefused},
         }) {
        Client alice("alice", port);
        alice.settings.host = host;
        // For down.test the patience is cut to 3 seconds, because nothing there ever answers and
        // the test would have to sit it out.
        alice.settings.connectTimeoutSeconds = patience;
        alice.settings.ipVersion = IpVersion_Auto_PreferV6;
        alice.settings.dns.nameServers = {dns.address()};
        // Only the server above is asked, so the outcome does not depend on the network of the
        // machine.
        alice.settings.dns.includeSystemDnsServers = false;
        const auto start = resip::Clock::monoMs();
        alice.connect();
        EXPECT_EQ(alice.isReady(), expected == kFine) << host;
        EXPECT_LT(resip::Clock::monoMs() - start, 8000u) << host;  // silence costs two, not ten
        const StreamEnd end = alice.end.value_or(StreamEnd{kFine, "", ""});
        EXPECT_EQ(end.reason, expected) << host << " " << end;
    }
}

TEST_F(StreamTest, OlderMethodsAtAServerThatKnowsThem) {
    if (!Ejabberd::isInstalled()) GTEST_SKIP() << "needs ejabberd, and root";
    // Takes away the methods that the other tests log in with, so that only the server's older
    // ones are left.
    Ejabberd server(
        "disable_sasl_mechanisms: [ PLAIN, SCRAM-SHA-1, SCRAM-SHA-1-PLUS, "
        "SCRAM-SHA-256, SCRAM-SHA-256-PLUS, SCRAM-SHA-512, SCRAM-SHA-512-PLUS ]");
    Client alice("alice", server.port);
    alice.settings.compress = true;
    alice.connect();
    EXPECT_TRUE(alice.isReady()) << *alice.end << server.log();
    alice.run([&] { EXPECT_TRUE(alice.stream().statistics().isCompressed); });
    Client bob("bob", server.port);
    // An older method has to tell a wrong password from a line that failed, just as the others do.
    bob.settings.password = "wrong";
    bob.connect();
    EXPECT_FALSE(bob.isReady());
    EXPECT_EQ(bob.end->reason, StreamEnd::Reason::LoginRefused);
}

/// Alice writes to Bob while her line breaks four times, and his, too, when he uses the same relay.
void talkThroughCuts(int port, bool isBobsLineGood = false) {
    constexpr int kMessages = 3000;
    Relay relay(port);
    Client alice("alice", relay.port);
    // When his line is good, Bob goes straight to the server, and only Alice suffers the cuts.
    Client bob("bob", isBobsLineGood ? port : relay.port);
    std::vector<std::string> heard;
    Subscription messages;
    bob.run([&] {
        messages = bob.stream().onMessage(Stream::Order::Chats, [&](const Element& message) {
            bob.note([&] { heard.push_back(message.child("body").text()); });
            return true;
        });
    });
    for (Client* client : {&alice, &bob}) {
        client->settings.resume = true;
        client->connect();
        ASSERT_TRUE(client->isReady());
        client->run([&] {
            // Without a session to resume, a cut would lose messages, and the rest of the test
            // would mean nothing.
            ASSERT_TRUE(client->stream().session());
            // A client that has sent no presence is not given messages addressed to its bare
            // address, as Alice's are. The presence has to be acknowledged before the first cut.
            client->stream().send(Element("presence").set("id", "here"));
        });
        ASSERT_TRUE(client->isDelivered("here"));
        // Switched on last, so that a failure during the login is reported and not covered up by
        // new attempts.
        client->resumes = true;
    }
    for (int i = 0; i < kMessages; ++i) {
        // With 3,000 messages the remainder is taken by 600 and compared with 300, so the line is
        // cut before messages 300, 900, 1500, 2100 and 2700.
        if (i % (kMessages / 5) == kMessages / 10) {
            // Between two stanzas: a server cannot go on after half of one.
            ASSERT_TRUE(alice.isDelivered(std::to_string(i - 1)));
            relay.cut();
        }
        alice.run([&] {
            alice.stream().send(Element("message")
                                    .set("to", "bob@example.test")
                                    .set("type", "chat")
                                    .set("id", std::to_string(i))
                                    .add(Element("body").setText(std::to_string(i))));
        });
    }
    EXPECT_TRUE(bob.until([&] { return heard.size() >= kMessages; }, 30)) << heard.size();
    // The wait above is content with more, so this finds messages that were delivered twice. The
    // loop below checks their order.
    ASSERT_EQ(heard.size(), kMessages);
    for (int i = 0; i < kMessages; ++i)
        ASSERT_EQ(heard[static_cast<unsigned>(i)], std::to_string(i));
    // A lower bound, as the last resumption need not have been counted yet.
    EXPECT_GE(alice.resumed, 4);
    EXPECT_TRUE(alice.isDelivered(std::to_string(kMessages - 1)));
}

TEST_F(StreamTest, ManyQuestionsGetAnswersAndSilenceNobody) {
    Prosody::Options slow;
    slow.modules = "\"limits\";";
    // Slow enough that the 100 answers of 4,000 letters each take seconds to get through, which
    // leaves time for a message to overtake them.
    slow.global = "limits = { c2s = { rate = \"40kb/s\" } }";
    Prosody server(slow);
    Client alice("alice", server.port), bob("bob", server.port);
    for (Client* client : {&alice, &bob}) {
        client->connect();
        ASSERT_TRUE(client->isReady()) << server.log();
    }
    const auto to = [](const char* kind, Client& peer) {
        return Element(kind).set("to", peer.stream().address().text());
    };
    Subscription service, messages;
    constexpr int kQuestions = 100;
    // Begins at the full number, so that a message that never arrives fails the last check.
    int answers = 0, answersBeforeHello = kQuestions;
    alice.run([&] {
        service = alice.stream().serve("query", "urn:example:long", [&](const Element& iq) {
            return alice.stream().send(
                answerTo(iq).add(Element("query").setText(std::string(4000, 'x'))));
        });
    });
    bob.run([&] {
        messages = bob.stream().onMessage(Stream::Order::Chats, [&](const Element&) {
            bob.note([&] { answersBeforeHello = answers; });
            return true;
        });
        for (int i = 0; i < kQuestions; ++i) {
            bob.stream().ask(
                to("iq", alice).set("type", "get").add(Element("query", "urn:example:long")),
                [&](const Element& answer) {
                    // Only results count, so questions answered with an error leave the sum short
                    // of 100.
                    bob.note([&] { answers += answer.attribute("type") == "result"; });
                });
        }
    });
    // The first answer shows that the flood is under way. The message is sent only then, so it has
    // to compete with the rest.
    ASSERT_TRUE(bob.until([&] { return answers > 0; }, 15));
    alice.run([&] {
        alice.stream().send(
            to("message", bob).set("type", "chat").add(Element("body").setText("Hello")));
    });
    EXPECT_TRUE(bob.until([&] { return answers == kQuestions; }, 40)) << answers;
    // The message was sent after the first answer and has to arrive before fifty of them. Waiting
    // behind all that was queued, it would come close to the end.
    EXPECT_LT(answersBeforeHello, kQuestions / 2);
}

TEST_F(StreamTest, NothingIsLostWhenTheLineBreaks) {
    // The temporary server lives until the end of the whole statement, and so throughout the call.
    talkThroughCuts(Prosody().port);
}

TEST_F(StreamTest, NothingIsLostAtAnotherServerEither) {
    if (!Ejabberd::isInstalled()) GTEST_SKIP() << "needs ejabberd, and root";
    // It delivers what came meanwhile before what a broken line swallowed: in another order.
    talkThroughCuts(Ejabberd().port, true);
}

}  // namespace
}  // namespace Orvane::Xmpp
