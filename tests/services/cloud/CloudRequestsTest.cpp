/*
 * Drives the requests a phone makes to cloud servers over HTTP (a login token, a list of servers,
 * a new account) against a local web server whose answers each test sets beforehand. A request is
 * a struct of settings; its send takes the phone's CloudRequests, blocks, and returns a result
 * with a code and an error text. The fixture owns phone, log and CloudRequests, shuts them down in
 * a fixed order and then checks that neither password nor token got into the log. The last test
 * goes through CloudRequests::run and ends it while work is still under way.
 */
#include "services/cloud/CloudRequests.h"

#include "net/Nginx.h"
#include "net/SealedFor.h"
#include "services/MockService.h"
#include "services/cloud/AuthRequest.h"
#include "services/cloud/OrchestrationRequest.h"
#include "services/cloud/UserRequest.h"

namespace Orvane::CloudConnector {
namespace {

using Json = MockService::Json;

/// All that the phone writes into its log.
class LogText final : public PhoneLogger2 {
public:
    // Records may come from other threads than the test's, so the text is kept under a lock.
    void operator()(const PhoneLogRecord* record) override {
        const std::lock_guard lock(mMutex);
        mText += record->message;
    }
    // Returns a copy, so the caller can search it without holding the lock.
    std::string text() {
        const std::lock_guard lock(mMutex);
        return mText;
    }

private:
    std::mutex mMutex;
    std::string mText;
};

class CloudRequestsTest : public testing::Test {
protected:
    CloudRequestsTest() {
        // The highest level lets the search for secrets in the destructor cover messages that a
        // lower level would leave out.
        phone->setLogLevel(LogLevel_Max);
        phone->setCallbackLoggingEnabled(&log, true);
        phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
    }
    ~CloudRequestsTest() override {
        // CloudRequests was given the phone's pointer, so it is ended on the reactor and dropped
        // before the phone is released.
        phone->getSdkReactor()->execute(resip::makeStaticReadCallback([this] { requests->end(); }));
        requests.reset();
        // A log that recorded nothing would contain no secret either. This last message proves
        // that the callback was still working at this point.
        phone->log(LogLevel_Error, "the end");
        phone->setCallbackLoggingEnabled(static_cast<PhoneLogger2*>(nullptr), false);
        Phone::release(phone);
        EXPECT_NE(log.text().find("the end"), std::string::npos);
        // These are the password and the token used throughout this fixture. A test with other
        // values must add them here, or their appearance in the log goes unnoticed.
        for (const char* secret : {"secret", "T0ken"}) {
            EXPECT_EQ(log.text().find(secret), std::string::npos);
        }
    }

    LogText log;
    PhoneInterface* const phone = static_cast<PhoneInterface*>(Phone::create());
    // Declared after `phone`, because its initialiser uses the phone and members are initialised
    // in the order of declaration.
    std::shared_ptr<CloudRequests> requests = std::make_shared<CloudRequests>(phone, "test");
};

TEST_F(CloudRequestsTest, AsksForAToken) {
    MockService web({}, "web.py");
    AuthRequest request{
        .url = web.url("http", "/login"), .username = "al\"ice", .password = "secret"};
    struct Case {
        Json answer;
        int code;
        const char* token;
        // Null leaves the text unchecked, as for the two million blanks, where just the code
        // counts.
        const char* error;
    };
    // The code separates two kinds of failure. Broken JSON, a token that is a number or status 201
    // gives -1; an empty body, status 429 or a far too long body gives -2.
    for (const Case& c : std::initializer_list<Case>{
             {{{"json", {{"token", "T0ken"}}}}, 0, "T0ken", ""},
             {{{"json", {{"token", ""}}}}, 0, "", ""},
             {{{"text", "{"}}, -1, "", ""},
             {{{"text", ""}}, -2, "", "the answer is empty"},
             {{{"json", {{"token", 1}}}},
              -1,
              "",
              R"(incomplete response from authentication server, missing "token")"},
             {{{"text", "no"}, {"status", 201}}, -1, "", "response: 201: no"},
             {{{"text", "later"}, {"status", 429}}, -2, "", "response: 429: later"},
             {{{"text", std::string(2'000'000, ' ')}}, -2, "", nullptr},
         }) {
        web.answer("/login", std::vector{c.answer});
        const AuthRequest::Result result = request.send(*requests);
        EXPECT_EQ(result.code, c.code);
        EXPECT_EQ(result.token, c.token);
        if (c.error) {
            EXPECT_EQ(result.error, c.error);
        }
    }
    // Drops the requests of the table, so that `await` below finds the one with resources.
    web.forget();

    request.resources = {"https://a", "b"};
    request.send(*requests);
    const std::string text = web.await("message")["message"];
    const Json sent = Json::parse(text);
    // The body is compared to the letter, blanks included. The device id cannot be known
    // beforehand, so it is taken from the message itself. The quote in the name must arrive
    // escaped, or the parse above would fail.
    EXPECT_EQ(text, R"({ "username": "al\"ice", "password": "secret", "device_uuid": ")" +
                        sent["device_uuid"].get<std::string>() +
                        R"(", "requested_resources": ["https://a", "b" ] })");

    const SealedFor server;
    // With a key set, the body goes out encrypted and in base64, and `server` can open it. Just
    // the end is compared below, since the device id in front of it is not known.
    request.serverPublicKey = server.publicPem().toString();
    request.resources.clear();
    web.forget();
    request.send(*requests);
    const std::string envelope = web.await("message")["message"];
    EXPECT_TRUE(server.open(resip::Data(envelope).fromBase64())
                    .ends_with(R"("requested_resources": [] })"));
    // Text that is no key makes the request fail, with the same words that UserRequest uses.
    request.serverPublicKey = "no key";
    EXPECT_EQ(request.send(*requests).error, "failed to encrypt add user request body");

    // Assigning a whole new request also drops the bad key, which would otherwise fail first and
    // hide the connection error.
    request = {.url = "http://127.0.0.1:1/", .password = "secret"};
    EXPECT_EQ(request.send(*requests).code, AuthRequest::Result::Unreachable);
}

TEST_F(CloudRequestsTest, ChecksWhomItTalksTo) {
    const resip::TestAuthority authority;
    const resip::TestAuthority stranger;
    const TestFolder roots;
    roots.write("root.pem", authority.rootPem());
    // OpenSSL finds a root in a directory by a file name made from the hash of its subject. Rehash
    // creates those names; without them even the good server would be refused.
    resip::Program({"/usr/bin/openssl", "rehash", roots.path()}).wait();
    ::setenv("SSL_CERT_DIR", roots.path().c_str(), 1);
    struct Case {
        resip::TestAuthority::Pair server;
        bool isTrusted;
    };
    // One thing is wrong at a time: first nothing, then the host name, then the issuer. A check
    // that left out name or issuer would let one of the last two pass.
    for (const Case& c : std::initializer_list<Case>{
             {authority.issue({"DNS:localhost"}), true},
             {authority.issue({"DNS:example.org"}), false},
             {stranger.issue({"DNS:localhost"}), false},
         }) {
        MockService web(c.server, "web.py");
        web.answer("/", R"({"json":{"token":"T0ken"}})");
        AuthRequest request{.url = web.url("http"), .password = "secret"};
        EXPECT_EQ(request.send(*requests).code, c.isTrusted ? 0 : -2);
        // With the check off all three succeed, which shows that a -2 before came from the
        // certificate and not from the server.
        request.ignoreCertVerification = true;
        EXPECT_EQ(request.send(*requests).code, 0);
    }
}

TEST_F(CloudRequestsTest, FindsServers) {
    MockService web({}, "web.py");
    const OrchestrationRequest request{.url = web.url("http", "/jsonApi"),
                                       .token = "T0ken",
                                       .services = {{"eu", "bridge"}, {"us", "sync"}},
                                       .timeoutSeconds = 1};
    // The trailing 2 shows that the module id need not equal "OrchestrationServer", while the bare
    // "O" in the table is refused.
    const auto with = [](const char* function) {
        return R"({"moduleId":"OrchestrationServer2","functionObject":)" + std::string(function) +
               "}";
    };
    struct Case {
        std::string answer;
        const char* error;
    };
    // The rows go from the outside of the answer inwards, each valid up to the point that its
    // error names. A "sync" server in "eu" does not satisfy the wish for one in "us".
    for (const Case& c : std::initializer_list<Case>{
             {"no", "response parse error"},
             {"[]", R"(incomplete response, missing "moduleId")"},
             {R"({"moduleId":1})",
              R"(invalid response, "moduleId" does not match required data type)"},
             {R"({"moduleId":"O"})", R"(incomplete response, missing "OrchestrationServer")"},
             {R"({"moduleId":"OrchestrationServer"})",
              R"(incomplete response, missing "functionObject")"},
             {with("7"), R"(invalid response, "functionObject" does not match required data type)"},
             {with("{}"), R"(incomplete response, missing "functionName")"},
             {with(R"({"functionName":{}})"),
              R"(invalid response, "functionName" does not match required data type)"},
             {with(R"({"functionName":"x"})"),
              R"(invalid response, expected "onRequestServiceResult")"},
             {with(R"({"functionName":"onRequestServiceResult"})"),
              R"(incomplete response, missing "serviceMappings")"},
             {with(R"({"functionName":"onRequestServiceResult","serviceMappings":{}})"),
              R"(invalid response, "serviceMappings" does not match required data type)"},
             {with(R"({"functionName":"onRequestServiceResult","serviceMappings":[7,
                       {"region":"eu","service":"bridge"},{"region":"eu","service":"sync"}]})"),
              R"(no servers available for "sync" service in "us" region)"},
             {with(R"({"functionName":"onRequestServiceResult","serviceMappings":[7,
                       {"region":"us","service":"sync","uri":"ws://a"},
                       {"region":"eu","service":"bridge"},{"service":"more"}]})"),
              ""},
         }) {
        web.answer("/jsonApi", {{{"text", c.answer}}});
        const OrchestrationRequest::Result result = request.send(*requests);
        EXPECT_EQ(result.error, c.error);
        EXPECT_EQ(result.code, *c.error ? -1 : 0);
        // An ASSERT, because the index below needs an entry. The last row lists four things and
        // yields three servers: the 7 is passed over, but the mapping without a region is kept.
        ASSERT_EQ(result.servers.size(), *c.error ? 0u : 3u);
        if (!*c.error) {
            EXPECT_EQ(result.servers[0].uri, "ws://a");
        }
    }
    // All rows sent the same request, so it does not matter which of them is returned here.
    const Json sent = web.await("message");
    EXPECT_EQ(sent["authorization"], "bearer T0ken");
    EXPECT_EQ(sent["message"],
              R"({"moduleId":"OrchestrationServer","functionObject":)"
              R"({"functionName":"requestService","serviceRequests":)"
              R"([{"service":"bridge","region":"eu"},{"service":"sync","region":"us"}]}})");

    web.answer("/jsonApi", R"({"text":"no","status":503})");
    EXPECT_EQ(request.send(*requests).error, "response: 503: no");
    EXPECT_FALSE(request.send(*requests).hasTimedOut);
    // The delay of 3 exceeds the limit of 1 second. The 503 before it failed as well, but it was
    // an answer and so no timeout.
    web.answer("/jsonApi", R"({"after":3})");
    EXPECT_TRUE(request.send(*requests).hasTimedOut);
}

TEST_F(CloudRequestsTest, MakesAnAccount) {
    MockService web({}, "web.py");
    const SealedFor server;
    UserRequest request{{"bob", "secret", web.url("http", "/users").c_str(), ""}};
    EXPECT_EQ(request.send(*requests).error, "failed to encrypt add user request body");
    request.user.serverPublicKey = server.publicPem();
    // The answers are used in this order. The first has status 200 and is refused, since an
    // account needs 201; for a login it is the other way round.
    web.answer("/users", {{{"text", "no"}}, {{"status", 201}}});
    const UserRequest::Result refusal = request.send(*requests);
    EXPECT_EQ(refusal.code, -1);
    EXPECT_EQ(refusal.error, "response: 200: no");
    EXPECT_EQ(request.send(*requests).code, 0);
    const std::string envelope = web.await("message")["message"];
    EXPECT_EQ(server.open(resip::Data(envelope).fromBase64()),
              R"({ "username": "bob", "password": "secret" })");
}

/// Nobody waits for a server, and nothing is reported to an owner that is gone.
TEST_F(CloudRequestsTest, EndsWhileARequestHangs) {
    MockService web({}, "web.py");
    web.answer("/", R"({"after":60})");
    std::atomic<int> answers = 0;
    phone->getSdkReactor()->execute(resip::makeStaticReadCallback([&] {
        for (int i = 0; i < 2; ++i) {
            // `run` takes the blocking work and a callback for its result. The work holds its own
            // copy of the URL, so it does not depend on this lambda's variables.
            requests->run<AuthRequest::Result>(
                [url = web.url("http")](CloudRequests& self) {
                    return AuthRequest{.url = url, .password = "secret"}.send(self);
                },
                [&](const AuthRequest::Result&) { ++answers; });
        }
    }));
    // A request must have reached the server before the end, or the test would not cover one that
    // hangs.
    web.await("message");
    const auto start = resip::Clock::monoMs();
    phone->getSdkReactor()->execute(resip::makeStaticReadCallback([&] { requests->end(); }));
    EXPECT_LT(resip::Clock::monoMs() - start, 100u);
    // The condition first drops the fixture's own pointer and then looks whether somebody else
    // still holds the object. Whoever does has five seconds to let go.
    for (std::weak_ptr<CloudRequests> left = requests; requests.reset(), !left.expired();) {
        ASSERT_LT(resip::Clock::monoMs() - start, 5000u);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_EQ(answers, 0);
    // The fixture's destructor calls `end` through this pointer, which is null by now.
    requests = std::make_shared<CloudRequests>(phone, "test");
}

}  // namespace
}  // namespace Orvane::CloudConnector
