#include <gtest/gtest.h>
#include <orvane/HTTPClient.h>

#include <cstring>
#include <mutex>
#include <semaphore>

#include "Nginx.h"
#include "TestAuthority.h"
#include "base/Log.h"
#include "net/ProxyHelper.h"
#include "security/Certificate.h"

namespace {

/// libproxy waits for it when a URL has "script" in it: the server of the desktop's configuration
/// script is silent.
std::counting_semaphore<> scriptArrives(0);

std::atomic<void*> askedFactory;

}  // namespace

// In place of those in libproxy.
extern "C" char** px_proxy_factory_get_proxies(void* factory, const char* url) {
    askedFactory = factory;
    if (std::strstr(url, "script")) scriptArrives.acquire();
    return new char* [2] { ::strdup("direct://"), nullptr };
}
extern "C" void px_proxy_factory_free_proxies(char** proxies) {
    std::free(*proxies);
    delete[] proxies;
}

namespace Orvane {
namespace {

using resip::freePort;
using resip::Program;
using Config = HTTPClient::RequestConfig;
using Response = HTTPClient::ResponseResult;

constexpr auto GET = HTTPClient::EHTTPVerbGET;

Response send(const std::string& url, const Config& config) {
    HTTPClient client;
    Response response;
    client.HTTPSendMessage(url.c_str(), config, response);
    return response;
}

/// The same pages with and without TLS. The certificate is good, but only for those who know its
/// root.
class HTTPClientTest : public testing::Test {
protected:
    void SetUp() override {
        if (!Nginx::isInstalled()) GTEST_SKIP() << "needs nginx";
        const std::string pages = R"(
            default_type text/plain;
            location / { return 200 "$request_uri $http_cookie $http_via"; }
            location /login { add_header Set-Cookie sid=s3cret; return 200 welcome; }
            location /moved { return 301 /untyped; }
            location /untyped { default_type ""; return 200 x; }
            location /private { auth_basic x; auth_basic_user_file users; try_files /users =404; }
        )";
        const std::string tls = "ssl_certificate " + mFolder.write("crt", mPair.certificate) +
                                "; ssl_certificate_key " + mFolder.write("key", mPair.key) + ";";
        const auto server = [&](int port, const std::string& options) {
            return "server { listen 127.0.0.1:" + std::to_string(port) + options + pages + "}";
        };
        mFolder.write("users", "bob:{PLAIN}s3cret\n");
        mServer.emplace(mFolder,
                        server(mPort, ";") + server(mTlsPort, " ssl http2;" + tls) +
                            server(mOldTlsPort, " ssl; ssl_protocols TLSv1.2;" + tls),
                        mOldTlsPort);
    }

    std::string url(const std::string& path) const {
        return "http://127.0.0.1:" + std::to_string(mPort) + path;
    }
    std::string tlsUrl(const std::string& path) const {
        return "https://127.0.0.1:" + std::to_string(mTlsPort) + path;
    }
    std::string oldTlsUrl() const { return "https://127.0.0.1:" + std::to_string(mOldTlsPort); }

    const resip::TestAuthority mAuthority;
    const resip::TestAuthority::Pair mPair = mAuthority.issue({"IP:127.0.0.1"});
    const TestFolder mFolder;
    const int mPort = freePort();
    const int mTlsPort = freePort();
    const int mOldTlsPort = freePort();
    std::optional<Nginx> mServer;
};

TEST_F(HTTPClientTest, SaysWhatWentWrong) {
    const auto identity = resip::TlsIdentity::fromPem(mPair.certificate, mPair.key, {});
    const orv::string key = resip::Certificate::publicKey(*identity.certificate).c_str();
    const std::string nobody = "http://127.0.0.1:" + std::to_string(freePort());
    const struct {
        const char* what;
        std::string url;
        Config config;
        int errorCode;
        int responseCode;
    } cases[] = {
        {"page", url("/"), {.verb = GET}, 0, 200},
        {"no page", url("/private"), {.verb = GET}, 0, 401},
        {"no verb", url("/"), {}, -1, HTTPClient::EHTTPUnknownError},
        {"no host", "http://nowhere.invalid", {.verb = GET}, -1, HTTPClient::EHTTPLookup},
        {"no server", nobody, {.verb = GET}, -1, HTTPClient::EHTTPConnect},
        {"unknown root", tlsUrl("/"), {.verb = GET}, -1, HTTPClient::EHTTPAuth},
        {"any root",
         tlsUrl("/"),
         {.verb = GET, .ignoreCertVerification = true, .requiredCertPublicKeys = {key}},
         0,
         200},
        {"another key",
         tlsUrl("/"),
         {.verb = GET, .ignoreCertVerification = true, .requiredCertPublicKeys = {"QUJD"}},
         -1,
         HTTPClient::EHTTPAuth},
        {"embedded certificate",
         tlsUrl("/"),
         {.verb = GET, .useEmbeddedCert1 = true, .ignoreCertVerification = true},
         -1,
         HTTPClient::EHTTPUnknownError},
        {"no client certificate",
         tlsUrl("/"),
         {.verb = GET, .clientCertificate = "/nowhere", .ignoreCertVerification = true},
         -1,
         HTTPClient::EHTTPAuth},
        {"too long",
         url("/login"),
         {.verb = GET, .maxResponseSize = 3},
         -1,
         HTTPClient::EHTTPResponseTooLarge},
        {"header with another inside",
         url("/"),
         {.verb = GET, .customHeaders = {{"X-Name", "Bob\r\nX-Role: admin"}}},
         -1,
         HTTPClient::EHTTPUnknownError},
        {"TLS 1.2",
         oldTlsUrl(),
         {.verb = GET, .tlsVersion = TLSVersion_TLSv1_2, .ignoreCertVerification = true},
         0,
         200},
        {"TLS 1.3 for a server that has 1.2",
         oldTlsUrl(),
         {.verb = GET, .tlsVersion = TLSVersion_TLSv1_3, .ignoreCertVerification = true},
         -1,
         HTTPClient::EHTTPConnect},
    };
    for (const auto& c : cases) {
        const Response response = send(c.url, c.config);
        EXPECT_EQ(response.errorCode, c.errorCode) << c.what;
        EXPECT_EQ(response.responseCode, c.responseCode) << c.what;
    }

    int errorCode = 0, responseCode = 0;
    orv::string type, body;
    HTTPClient::RedirectInfo redirects;
    HTTPClient().HTTPSendMessage(GET, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                 0, 0, false, false, false, false, nullptr, {}, false, false,
                                 errorCode, responseCode, type, body, redirects, nullptr, "", 0, 0,
                                 {}, 0);
    EXPECT_EQ(errorCode, -1) << "no URL";
}

TEST_F(HTTPClientTest, TrustsTheSystemsRoots) {
    const TestFolder roots;
    roots.write("root.pem", mAuthority.rootPem());
    ASSERT_EQ(Program({"openssl", "rehash", roots.path()}).wait(), 0);
    ::setenv("SSL_CERT_DIR", roots.path().c_str(), 1);
    EXPECT_EQ(send(tlsUrl("/"), {.verb = GET}).responseCode, 200);
}

TEST_F(HTTPClientTest, ShowsItsCertificate) {
    const int port = freePort();
    const TestFolder folder;
    const auto own = mAuthority.issue({"DNS:client.test"});
    const std::string identity = folder.path() + "/own.p12";
    ASSERT_EQ(Program({"openssl", "pkcs12", "-export", "-in", folder.write("own", own.certificate),
                       "-inkey", folder.write("own.key", own.key), "-out", identity, "-passout",
                       "pass:open"})
                  .wait(),
              0);
    const Nginx nginx(folder,
                      "server { listen 127.0.0.1:" + std::to_string(port) +
                          " ssl; ssl_verify_client on; ssl_client_certificate " +
                          folder.write("root", mAuthority.rootPem()) + "; ssl_certificate " +
                          mFolder.path() + "/crt; ssl_certificate_key " + mFolder.path() +
                          "/key; location / { return 200 $ssl_client_verify; } }",
                      port);
    Config config{.verb = GET, .ignoreCertVerification = true};
    const std::string url = "https://127.0.0.1:" + std::to_string(port);
    EXPECT_EQ(send(url, config).responseCode, 400);
    config.clientCertificate = identity.c_str();
    EXPECT_EQ(send(url, config).responseCode, HTTPClient::EHTTPAuth) << "it is locked";
    config.clientCertificatePassword = "open";
    EXPECT_EQ(send(url, config).messageBody, "SUCCESS");
}

/// Of several answers, only the last counts.
TEST_F(HTTPClientTest, FollowsRedirects) {
    for (const std::string& start : {url("/moved"), tlsUrl("/moved")}) {
        const Response response = send(start, {.verb = GET, .ignoreCertVerification = true});
        EXPECT_EQ(response.messageBody, "x") << start;
        EXPECT_EQ(response.contentType, "") << start;
        EXPECT_EQ(response.redirectInfo.redirectCode, 301) << start;
        EXPECT_EQ(response.redirectInfo.redirectCount, 1) << start;
    }
}

TEST_F(HTTPClientTest, KeepsASession) {
    HTTPClient client;
    const auto ask = [&](const std::string& url, bool ignoresCertificate) {
        Response response;
        client.DoSessionRequest(
            url.c_str(), {.verb = GET, .ignoreCertVerification = ignoresCertificate}, response);
        return response;
    };
    EXPECT_EQ(ask(tlsUrl("/"), true).errorCode, -1) << "there is none yet";

    Response login;
    client.StartHTTPSession(tlsUrl("/login").c_str(),
                            {.verb = GET, .ignoreCertVerification = true, .enableCookies = true},
                            login);
    EXPECT_EQ(login.messageBody, "welcome");
    EXPECT_EQ(ask("https://example.org/a", true).messageBody, "/a sid=s3cret ");
    EXPECT_EQ(ask(tlsUrl(""), true).messageBody, "/ sid=s3cret ");
    EXPECT_EQ(ask(tlsUrl("/a"), false).responseCode, HTTPClient::EHTTPAuth);
    EXPECT_EQ(ask(tlsUrl("/a"), true).errorCode, 0);

    client.Abort();
    EXPECT_EQ(ask(tlsUrl("/a"), true).responseCode, HTTPClient::EHTTPUnknownError);
    Response message;
    client.HTTPSendMessage(url("/b").c_str(), {.verb = GET}, message);
    EXPECT_EQ(message.messageBody, "/b  ");
}

TEST_F(HTTPClientTest, KeepsCookiesInAPrivateFile) {
    const std::string file = mFolder.path() + "/cookies";
    const Config config{.verb = GET, .enableCookies = true, .cookieFile = file.c_str()};
    send(url("/login"), config);
    EXPECT_EQ(send(url("/a"), config).messageBody, "/a sid=s3cret ");
    EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

/// Collects the log, and keeps it off the console.
struct LogText : resip::ExternalLogger {
    bool operator()(resip::Log::Level, const resip::Subsystem&, const resip::Data&, const char*,
                    int, const resip::Data& message, const resip::Data&) override {
        const std::lock_guard lock(mutex);
        text += message.toString() + "\n";
        return false;
    }
    std::mutex mutex;
    std::string text;
};

TEST_F(HTTPClientTest, LogsNoSecrets) {
    LogText log;
    resip::Log::setExternalLogger(&log);
    resip::Log::setLevel(resip::Log::Stack);
    const std::string withUser = "http://bob:s3cret@127.0.0.1:" + std::to_string(mPort);
    for (const std::string& page : {url("/private"), tlsUrl("/private"), withUser + "/private"}) {
        HTTPClient client;
        Response response;
        Config config{.verb = GET,
                      .username = "bob",
                      .password = "s3cret",
                      .ignoreCertVerification = true,
                      .enableCookies = true,
                      .verboseLogging = true,
                      .useHttp2 = true};
        client.StartHTTPSession((page.substr(0, page.rfind('/')) + "/login").c_str(), config,
                                response);
        client.DoSessionRequest(page.c_str(), config, response);
        EXPECT_EQ(response.responseCode, 200) << page;
        config.customHeaders = {{"Authorization", "Bearer s3cret"}, {"X-Api-Key", "s3cret"}};
        client.HTTPSendMessage((page + "?access_token=s3cret&a=b").c_str(), config, response);
    }
    resip::Log::clearExternalLogger(&log);
    for (const char* const expected :
         {"Authorization: ***", "Cookie: ***", "token=***&a=b", "200 OK"}) {
        EXPECT_NE(log.text.find(expected), std::string::npos) << expected;
    }
    for (const char* const secret : {"s3cret", "Ym9iOnMzY3JldA"}) {
        const std::size_t found = log.text.find(secret);
        EXPECT_EQ(found, std::string::npos)
            << log.text.substr(found - std::min<std::size_t>(found, 200), 300);
    }
}

TEST_F(HTTPClientTest, GoesThroughTheSystemsProxy) {
    if (!Program::isInstalled("tinyproxy")) GTEST_SKIP() << "needs tinyproxy";
    const int port = freePort();
    const Program tinyproxy(
        {"tinyproxy", "-d", "-c",
         mFolder.write("tinyproxy", "Port " + std::to_string(port) +
                                        "\nListen 127.0.0.1\nViaProxyName \"p\"\n"
                                        "ConnectPort " +
                                        std::to_string(mTlsPort) + "\n")});
    resip::waitForPort(port);
    const std::string proxy = "http://127.0.0.1:" + std::to_string(port);
    const std::string nobody = "http://127.0.0.1:" + std::to_string(freePort());
    const struct {
        const char* name;
        std::string url, proxy, exceptions, overriding;
        int errorCode;
        bool isVia;
    } cases[] = {
        {"plain", url("/"), proxy, "", "", 0, true},
        {"tunnel", tlsUrl("/"), proxy, "", "", 0, false},
        {"dead", tlsUrl("/"), nobody, "", "", -1, false},
        {"exception", tlsUrl("/"), nobody, "example.org,127.0.0.1", "", 0, false},
        {"domain", "http://a.localhost:" + std::to_string(mPort), nobody, "h,*.localhost", "", 0,
         false},
        {"override", url("/"), nobody, "127.0.0.1", proxy, 0, true},
        {"none", url("/"), "", "", "", 0, false},
    };
    for (const auto& c : cases) {
        ::setenv("http_proxy", c.proxy.c_str(), 1);
        ::setenv("https_proxy", c.proxy.c_str(), 1);
        ::setenv("no_proxy", c.exceptions.c_str(), 1);
        const Response response = send(c.url, {.verb = GET,
                                               .ignoreCertVerification = true,
                                               .overrideProxyAddress = c.overriding.c_str()});
        EXPECT_EQ(response.errorCode, c.errorCode) << c.name;
        EXPECT_EQ(response.messageBody.view().find("tinyproxy") != std::string_view::npos, c.isVia)
            << c.name << ": " << response.messageBody;
    }
}

TEST_F(HTTPClientTest, SaysThatAProxyWantsALogin) {
    if (!Program::isInstalled("tinyproxy")) GTEST_SKIP() << "needs tinyproxy";
    const int port = freePort();
    const Program tinyproxy({"tinyproxy", "-d", "-c",
                             mFolder.write("tinyproxy", "Port " + std::to_string(port) +
                                                            "\nListen 127.0.0.1\n"
                                                            "BasicAuth bob s3cret\n")});
    resip::waitForPort(port);
    const std::string at = "127.0.0.1:" + std::to_string(port);
    Config config{.verb = GET, .ignoreCertVerification = true};
    config.overrideProxyAddress = ("http://" + at).c_str();
    EXPECT_EQ(send(tlsUrl("/"), config).responseCode, HTTPClient::EHTTPAuth);
    config.overrideProxyAddress = ("http://bob:s3cret@" + at).c_str();
    EXPECT_EQ(send(tlsUrl("/"), config).responseCode, 200);
}

TEST(HTTPClient, ASilentConfigurationScriptEndsWithTheRequest) {
    for (const char* const name : {"http_proxy", "all_proxy", "ALL_PROXY"}) ::unsetenv(name);
    for (const bool isAborted : {false, true}) {
        HTTPClient client;
        Response response;
        std::atomic<bool> isOver = false;
        std::thread request([&] {
            const Config config{.verb = GET, .timeoutSeconds = isAborted ? 0u : 1u};
            client.HTTPSendMessage("http://127.0.0.1:1/script", config, response);
            isOver = true;
        });
        while (isAborted && !isOver) client.Abort();
        request.join();
        EXPECT_EQ(response.errorCode, -1);
    }
    scriptArrives.release();
}

/// What libproxy knows of GNOME ends with the session, and it would wait for it for ever.
TEST(ProxyHelper, AsksTheNextSession) {
    if (!Program::isInstalled("dbus-daemon")) GTEST_SKIP() << "needs dbus-daemon";
    for (const char* const name : {"http_proxy", "all_proxy", "ALL_PROXY"}) ::unsetenv(name);
    const TestFolder folder;
    const std::string bus = folder.path() + "/bus";
    ::setenv("DBUS_SESSION_BUS_ADDRESS", ("unix:path=" + bus).c_str(), 1);
    auto session = std::make_unique<Program>(std::vector<std::string>{
        "dbus-daemon", "--session", "--nofork", "--address=unix:path=" + bus});
    const char* const ping =
        "dbus-send --dest=org.freedesktop.DBus / org.freedesktop.DBus.Peer.Ping 2>/dev/null";
    while (session->isRunning() && std::system(ping) != 0) std::this_thread::yield();
    const auto ask = [] {
        orv::string exceptions;
        ProxyHelper::getProxyForUrl("http://example.test", exceptions, [] { return false; });
        return askedFactory.load();
    };
    void* const first = ask();
    session.reset();
    void* const next = ask();
    EXPECT_NE(next, first);
    EXPECT_EQ(ask(), next);
}

TEST(ProxyHelper, ChoosesFromLists) {
    const struct {
        const char* list;
        bool isHttps;
        const char* proxy;
    } cases[] = {
        {"proxy:8080", true, "proxy:8080"},
        {"p1:80;p2:81", false, "p1:80"},
        {"http=a:80;https=b:443", false, "a:80"},
        {"http=a:80;https=b:443", true, "b:443"},
        {"https=b:443", false, ""},
        {"ftp=c:21", true, ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ProxyHelper::selectProxyFromList(c.list, c.isHttps), c.proxy) << c.list;
    }
}

}  // namespace
}  // namespace Orvane
