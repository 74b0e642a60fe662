/*
 * Tests the state machine behind a WebSocket connection: dialing, login, pings, retries,
 * certificate checks and the masking of logs. The machine lives on the thread of an AsioHolder, so
 * a test reaches it through Service::run(), which posts work there and waits for the result.
 * Service is also the listener: its callbacks append states, commands, pings and errors to one
 * text under a mutex, and hears() waits for a phrase in it and cuts the text off behind that
 * phrase. Phrases therefore have to be asked for in the order in which they are heard.
 */
#include "services/websocket/WebSocketStateMachine.h"

#include <gtest/gtest.h>

#include <boost/asio/io_context.hpp>
#include <condition_variable>
#include <future>

#include "OwnNetwork.h"
#include "SilentPort.h"
#include "phone/AsioHolder.h"
#include "security/Certificate.h"
#include "services/MockService.h"

namespace Orvane::WebSocket {
namespace {

// The text has no requestID, yet onLoginResponse() expects 1, so the mock server has to add the
// number of the request that it answers.
constexpr const char* kAccepted = R"({"cmd":"STATUS_RESPONSE","command":"LOGIN","errorCode":"OK"})";

// For commands that consist of a name and a request number alone.
struct Nothing {};
RECORD(Nothing) {
    (void)visit;
}
struct Login {
    std::string userName = "alice";
    std::string password = "secret";
};
RECORD(Login) {
    FIELDS(userName, password);
}

/// Whoever logs in by name and password, with all that it hears as one text.
class Service final : public WebSocketStateMachineListener {
public:
    template <typename Work>
    std::invoke_result_t<Work> run(Work work) {
        // The task may live on this stack because get() does not return before it has run. An
        // exception from the work comes out of get() as well. Callbacks of the machine must not
        // use run(): they are on that thread already and would wait for themselves.
        std::packaged_task<std::invoke_result_t<Work>()> task(work);
        mAsio->post([](void* context) { (*static_cast<decltype(task)*>(context))(); }, &task);
        return task.get_future().get();
    }

    // The thread has to be started before run() can be used. The machine is built there as well,
    // and nothing is dialed until a test calls go().
    explicit Service(const WebSocketSettings& settings) {
        mAsio->start();
        run([&] {
            mMachine = std::make_unique<WebSocketStateMachine>(
                LogSubsystem::PVX, mAsio->ioContext(), settings, "test");
            mMachine->addListener(this);
        });
    }
    // The members declared after mMachine are destroyed before it. Without this reset a last
    // callback could find the text and its mutex gone.
    ~Service() {
        run([&] { mMachine.reset(); });
    }

    void go(WebSocketStateId state) {
        run([&] { mMachine->setCurrentState(state); });
    }
    WebSocketStateMachine& machine() { return *mMachine; }

    /// Waits until it has heard `text`, and forgets all up to there.
    ::testing::AssertionResult hears(const std::string& text, int seconds = 10) {
        // The phrase may start anywhere, and what was heard before it is skipped. Words are parted
        // by one space, so "Failed Connecting" asks for neighbours and for a failure without a
        // code, while "Failed" at the end of a phrase also matches the start of "Failed1006".
        std::unique_lock lock(mMutex);
        const bool came = mNews.wait_for(lock, std::chrono::seconds(seconds),
                                         [&] { return mHeard.find(text) != std::string::npos; });
        // After a failure the text is kept, so a later call still finds what is in it.
        if (!came) return ::testing::AssertionFailure() << "heard only: " << mHeard;
        mHeard.erase(0, mHeard.find(text) + text.size());
        return ::testing::AssertionSuccess();
    }
    std::string heard() {
        const std::lock_guard lock(mMutex);
        return mHeard;
    }
    // Returns the error text, which is empty if the machine took the command. The request number
    // is always 7.
    std::string send(const char* name) {
        return run([&] {
            RecordCommand command(name, Nothing());
            std::string error;
            mMachine->sendCommand(7, command, error);
            return error;
        });
    }

    // Close codes for which isRetryAllowed() says no.
    std::set<int> neverAgainAfter{4100};
    bool sendsLogin = true;

private:
    void hear(const std::string& text) {
        const std::lock_guard lock(mMutex);
        mHeard += text + ' ';
        mNews.notify_all();
    }
    void onStateTransition(WebSocketStateId, WebSocketStateId next, int reason) override {
        // The state's number is the index, so the order must be that of WebSocketStateId.
        constexpr const char* kNames[] = {"Disconnected", "Connecting", "Connected", "Failed",
                                          "Suspended"};
        // A reason other than 0 follows the name without a space, as in "Failed1006".
        hear(kNames[static_cast<int>(next)] + (reason ? std::to_string(reason) : ""));
    }
    void onLogin() override {
        if (!sendsLogin) return;
        RecordCommand command("LOGIN", Login());
        std::string error;
        EXPECT_TRUE(mMachine->sendCommand(1, command, error)) << error;
    }
    // Answers to other commands are left alone. The login's answer decides the state: Connected if
    // it is good, otherwise Failed, from where the machine tries again.
    void onLoginResponse(const WebSocketMessage& message) override {
        StatusResponse status;
        if (!status.parse(*message) || status.command != "LOGIN") return;
        EXPECT_EQ(status.requestID, 1);
        mMachine->setCurrentState(status.isGood() ? WebSocketStateId::Connected
                                                  : WebSocketStateId::Failed);
    }
    void onMessage(const WebSocketMessage& message) override { hear(commandOf(*message)); }
    // The machine just says that a ping is due; sending it is up to the listener. Without this
    // call the tests for a dead line would have no ping to go unanswered.
    void onPing() override {
        hear("ping");
        mMachine->sendPing();
    }
    bool isRetryAllowed(std::uint16_t code) override { return !neverAgainAfter.contains(code); }
    void onClosed() override { hear("closed"); }
    void onError(const std::string& text) override { hear(text); }

    // Declared before the machine, which uses its io_context, and so destroyed after it.
    const std::shared_ptr<AsioHolder> mAsio = AsioHolder::create();
    std::unique_ptr<WebSocketStateMachine> mMachine;
    std::mutex mMutex;
    std::condition_variable mNews;
    std::string mHeard;
};

// Settings that suit most tests: no ping right after connecting, and a retry after 1 second so
// that hears() need not wait long.
WebSocketSettings settingsFor(const std::string& url) {
    WebSocketSettings settings;
    settings.webSocketURL = url.c_str();
    settings.sendImmediatePing = false;
    settings.initialRetryIntervalSeconds = 1;
    settings.tlsVersion = TLSVersion_NonDeprecated;
    settings.cipherSuite = kDefaultCipherList;
    return settings;
}

TEST(WebSocketStateMachine, LogsInAndComesBack) {
    MockService server;
    Service service(settingsFor(server.url()));
    server.answer("LOGIN", R"({"cmd":"STATUS_RESPONSE","command":"LOGIN","errorCode":"WRONG"})");
    // Before the line is up a command is refused at once, not kept for later.
    EXPECT_EQ(service.send("EARLY"), "Invalid State");
    service.go(WebSocketStateId::Connecting);
    EXPECT_EQ(server.next("LOGIN")["password"], "secret");
    // This Failed has no code, since it was set by onLoginResponse() and not by a closed line.
    EXPECT_TRUE(service.hears("Connecting Failed Connecting"));

    // Each way to lose the line leads back, and nothing but the login goes out before its answer.
    server.answer("LOGIN", kAccepted);
    EXPECT_TRUE(service.hears("Connected"));
    server.send(R"({"cmd":"NEWS"})");
    EXPECT_TRUE(service.hears("NEWS"));
    EXPECT_EQ(service.send("HELLO"), "");
    EXPECT_EQ(server.next("HELLO")["requestID"], 7);
    server.cut();
    // 1006 is the WebSocket code for a line that ended without a close frame.
    EXPECT_TRUE(service.hears("Failed1006 Connecting Connected"));
    server.refuse(503);
    // From Connected even 4100 leads to another attempt, though isRetryAllowed() refuses that
    // code. The refusal was set first, so that this attempt already meets it.
    server.close(4100);
    EXPECT_TRUE(service.hears("Failed4100 Connecting"));
    EXPECT_TRUE(service.hears("Failed1006"));
    server.refuse(0);
    EXPECT_TRUE(service.hears("Connecting Connected"));

    // An empty list of answers leaves the login without a reply, so the machine stays in
    // Connecting.
    server.answer("LOGIN", std::vector<MockService::Json>{});
    server.forget();
    server.cut();
    EXPECT_TRUE(service.hears("Failed1006 Connecting"));
    // Once the login has arrived the line is open and waits for the answer. The earlier logins
    // were forgotten, so this must be the new one.
    server.next("LOGIN");
    EXPECT_EQ(service.send("EARLY"), "Invalid State");
    // The same code as above, but before the login was answered: now isRetryAllowed() counts, and
    // the machine ends in Disconnected.
    server.close(4100);
    EXPECT_TRUE(service.hears("Disconnected4100 closed"));
    EXPECT_TRUE(service.run([&] { return service.machine().isClosed(); }));
}

TEST(WebSocketStateMachine, PingsAndNoticesADeadLine) {
    MockService server;
    WebSocketSettings settings = settingsFor(server.url());
    // One ping a second makes a dead line show quickly. Without a login the machine is Connected
    // as soon as the line is open.
    settings.pingIntervalSeconds = 1;
    settings.isLoginRequired = false;
    Service service(settings);
    service.go(WebSocketStateId::Connecting);
    EXPECT_TRUE(service.hears("Connecting Connected ping ping"));
    // Pongs wait behind a message that takes its time.
    server.order({{"dribble", {{"cmd", "LONG"}}}});
    EXPECT_TRUE(service.hears("LONG"));
    // And pings behind one of ours.
    const std::string much(20'000'000, 'x');
    server.mute(7);
    // The text of 20 million characters is the command's name, by which the server is asked for it
    // below.
    service.send(much.c_str());
    server.next(much);
    // Pings and their answers were held up, but the line was in use and must not have been given
    // up.
    EXPECT_EQ(service.heard().find("Failed"), std::string::npos);
    server.mute();
    // Five seconds from the first ping without an answer, though more pings follow.
    EXPECT_TRUE(service.hears("ping ping ping Failed", 20));
    EXPECT_TRUE(service.hears("Connecting Connected"));
    // The same for whoever keeps asking.
    server.mute();
    const auto end = resip::Clock::monoMs() + 20'000;
    // Sending a command every 100 ms must not make a dead line look alive. The loop ends when a
    // command is refused, which means that the machine has left Connected.
    while (service.send("ASK").empty() && resip::Clock::monoMs() < end) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    EXPECT_LT(resip::Clock::monoMs(), end);
    EXPECT_TRUE(service.hears("Failed Connecting Connected"));

    service.run([&] { service.machine().setSuspendable(true); });
    EXPECT_TRUE(service.hears("Suspended"));
    // The command is refused, but asking for the line is enough to wake it: the machine connects
    // again by itself.
    EXPECT_EQ(service.send("HELLO"), "Suspended/Reconnecting");
    EXPECT_TRUE(service.hears("Connecting Connected"));
    // Gives up a working line and dials again, by way of Failed without a code.
    service.run([&] { service.machine().redial(); });
    EXPECT_TRUE(service.hears("Failed Connecting Connected"));
    service.go(WebSocketStateId::Disconnected);
    EXPECT_TRUE(service.hears("Disconnected closed"));
}

TEST(WebSocketStateMachine, AnAddressThatIsSilentCostsNoTime) {
    // The name "both" has to stand for two addresses, the silent one first. Where that cannot be
    // arranged the test is skipped.
    if (!resip::knowHosts("::1 both\n127.0.0.1 both localhost\n")) GTEST_SKIP();
    MockService server;
    // Takes the same port number as the server, since the URL has one port for both addresses.
    const resip::SilentPort silent("::1", server.port);
    WebSocketSettings settings = settingsFor("ws://both:" + std::to_string(server.port));
    settings.isLoginRequired = false;
    Service service(settings);
    const auto start = resip::Clock::monoMs();
    service.go(WebSocketStateId::Connecting);
    EXPECT_TRUE(service.hears("Connecting Connected"));
    EXPECT_LT(resip::Clock::monoMs() - start, 4000u);  // 250 ms, on a machine that is not busy
}

TEST(WebSocketStateMachine, DialsTheNewServerOnly) {
    MockService first;
    MockService second;
    Service service(settingsFor(first.url()));
    first.answer("LOGIN", kAccepted);
    second.answer("LOGIN", kAccepted);
    service.go(WebSocketStateId::Connecting);
    EXPECT_TRUE(service.hears("Connected"));
    // Takes this login off the list, so that isSilent() at the end sees just a later one.
    first.next("LOGIN");
    // Both calls are made in one piece of work, so the machine cannot act on the empty settings in
    // between. The last settings are those that count.
    service.run([&] {
        service.machine().configure({});
        service.machine().configure(settingsFor(second.url()));
    });
    first.cut();
    second.next("LOGIN");
    EXPECT_TRUE(service.hears("Connected"));
    EXPECT_TRUE(first.isSilent("LOGIN", 100));
}

TEST(WebSocketStateMachine, SettingsThatCannotWork) {
    // None of these is worth a retry, so the machine goes to Disconnected and not to Failed. The
    // empty URL gives two spaces in the expected phrase, as the text heard ends in one and hear()
    // adds another.
    for (const char* url :
         {"", "example.org", "ftp://example.org", "ws://", "ws://a b/",
          "ws://good.example@evil.example/", "ws://host:port/", "ws://host:65536/"}) {
        Service service(settingsFor(url));
        service.go(WebSocketStateId::Connecting);
        EXPECT_TRUE(service.hears("Connecting Invalid URL: " + std::string(url) + " Disconnected"));
    }
    WebSocketSettings settings = settingsFor("wss://127.0.0.1:1/");
    settings.tlsVersion = TLSVersion_SSLv3;
    Service service(settings);
    service.go(WebSocketStateId::Connecting);
    EXPECT_TRUE(service.hears("Error creating TLS connection"));
    EXPECT_TRUE(service.hears("Disconnected"));
}

TEST(WebSocketStateMachine, TellsEachReasonOnce) {
    MockService server;
    // The reply of 33 million characters is over the limit for a message, which ends the line with
    // 1009, the code for a message too big.
    server.answer("HELLO", {{{"much", std::string(33'000'000, 'x')}}});
    WebSocketSettings settings = settingsFor(server.url());
    settings.isLoginRequired = false;
    Service service(settings);
    service.go(WebSocketStateId::Connecting);
    // The first time the error text, ending in "limit", comes before the state. The second time
    // Failed follows Connected directly, as the same reason is not told again.
    for (const char* told : {"limit Failed1009 ", "Connected Failed1009 "}) {
        EXPECT_TRUE(service.hears("Connecting "));
        server.await("open");
        // The server may see the line open before the machine is Connected, so the command is
        // repeated until it is taken.
        while (!service.send("HELLO").empty()) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        EXPECT_TRUE(service.hears(told));
    }
    server.refuse(503);
    const std::string declined = "localhost:" + std::to_string(server.port) +
                                 ": The WebSocket handshake was declined by the remote peer (503) ";
    // Two attempts fail for the same reason, but the text comes with the first alone.
    EXPECT_TRUE(service.hears(declined + "Failed1006 Connecting Failed1006 "));
    // Starting over by hand clears what was already told, so the same reason is heard once more.
    service.go(WebSocketStateId::Disconnected);
    service.go(WebSocketStateId::Connecting);
    EXPECT_TRUE(service.hears(declined));
}

TEST(WebSocketStateMachine, Certificates) {
    const resip::TestAuthority authority;
    const std::string folder = testing::TempDir() + "websocket-roots";
    std::filesystem::create_directory(folder);
    // The stream is a temporary and closes at the end of this statement, so the file is complete
    // before a Service reads the folder.
    std::ofstream(folder + "/root_cert_test.pem") << authority.rootPem();
    const auto keyOf = [](const resip::TestAuthority::Pair& pair) {
        return orv::string(resip::Certificate::publicKey(
                               *resip::TlsIdentity::fromPem(pair.certificate, "", "").certificate)
                               .c_str());
    };
    const auto good = authority.issue({"DNS:localhost"});
    // The server is reached as localhost. The URI entry names it too, but does not count as a host
    // name.
    const auto foreign = authority.issue({"DNS:example.org,URI:sip:localhost"});
    const auto selfSigned = authority.issue({"DNS:localhost", 1, true});
    struct Case {
        const char* what;
        const resip::TestAuthority::Pair& server;
        CertMode mode;
        orv::vector<orv::string> accepted;
        orv::vector<orv::string> required;
        bool isAccepted;
    };
    // An accepted key lets a certificate pass that would fail by its host name or its issuer.
    // Required keys are an extra condition on a good certificate, and one match in the list is
    // enough. With CertMode_None neither is looked at: the last case connects although the server
    // has another key than the required one.
    for (const Case& c : std::initializer_list<Case>{
             {"trusted", good, CertMode_Peer, {}, {}, true},
             {"another host", foreign, CertMode_Peer, {}, {}, false},
             {"another host, known key", foreign, CertMode_Peer, {keyOf(foreign)}, {}, true},
             {"self-signed", selfSigned, CertMode_ClientOnce, {}, {}, false},
             {"self-signed, known key", selfSigned, CertMode_Peer, {keyOf(selfSigned)}, {}, true},
             {"not the required key", good, CertMode_Peer, {}, {keyOf(foreign)}, false},
             {"the required key", good, CertMode_Peer, {}, {keyOf(foreign), keyOf(good)}, true},
             {"anybody", selfSigned, CertMode_None, {}, {keyOf(good)}, true},
         }) {
        MockService server(c.server);
        WebSocketSettings settings = settingsFor(server.url());
        settings.isLoginRequired = false;
        settings.certMode = c.mode;
        settings.acceptedCertPublicKeys = c.accepted;
        settings.requiredCertPublicKeys = c.required;
        settings.certStorageLoadType = CertStorageLoadType_Folder;
        settings.certStorageFileSystemPath = folder.c_str();
        Service service(settings);
        service.go(WebSocketStateId::Connecting);
        EXPECT_TRUE(
            service.hears(c.isAccepted ? "Connecting Connected" : "certificate verify failed"))
            << c.what;
    }
    std::filesystem::remove_all(folder);
}

// The value is replaced whatever its type, be it text, a number or an object, and the key stays
// readable. The key "ping" keeps its value, although it begins like a PIN.
TEST(WebSocketStateMachine, LogsHideSecrets) {
    EXPECT_EQ(maskedForLog(std::string(
                  R"({"cmd":"A","xmppPassword":"x","list":[{"moderatorPin":1,"ping":2}],)"
                  R"("token":{},"sdpOffer":"v=0"})")),
              R"({"cmd":"A","xmppPassword":"<omitted>","list":[{"moderatorPin":"<omitted>",)"
              R"("ping":2}],"token":"<omitted>","sdpOffer":"<omitted>"})");
    // Text that is not JSON cannot be masked field by field, so just its length is shown:
    // "password=x" has 10 bytes.
    EXPECT_EQ(maskedForLog(std::string("password=x")), "(10 bytes)");
}

}  // namespace
}  // namespace Orvane::WebSocket
