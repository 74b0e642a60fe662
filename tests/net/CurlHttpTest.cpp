/*
 * Tests the HTTP client against servers that run on loopback. CurlHttpTest starts nginx with
 * locations that echo the request, redirect, ask for a password or store files, so the answer
 * shows what the client sent. The remaining tests need peers that misbehave and use bare sockets,
 * a network namespace or one nginx server per certificate. Many requests share a Session on
 * purpose, because what one request leaves behind must not spoil the next.
 */
#include "net/CurlHttp.h"

#include <gtest/gtest.h>

#include "Nginx.h"
#include "OwnNetwork.h"
#include "TestAuthority.h"
#include "security/ChainCheck.h"

namespace qesh {
namespace {

using namespace Orvane;
using resip::freePort;
using resip::TestAuthority;
using Session = CurlHttp::Session;
using Result = CurlHttp::Result;

const std::string kHost = "http://127.0.0.1:";

/// Answers with what it was asked, and keeps files.
class CurlHttpTest : public testing::Test {
protected:
    // A skip here also keeps the test's body from running, so mServer may stay empty. The users
    // file can follow the start, since nginx opens it when a request needs it.
    void SetUp() override {
        if (!Nginx::isInstalled()) GTEST_SKIP() << "needs nginx";
        fs::create_directory(mFolder.path() + "/files");
        mFolder.write("files/zeros.txt", std::string(1'000'000, '0'));
        mServer.emplace(mFolder,
                        R"(
            server {
                listen 127.0.0.1:)" +
                            std::to_string(mPort) + R"(;
                default_type text/plain;
                location / { return 200 "$request_method $request_uri $http_authorization"; }
                location /conditions { return 200 "$http_if_modified_since"; }
                location /hop { rewrite ^/hop(.*)$ $1 redirect; }
                location /moved { return 301 /there; }
                location /abroad { return 302 http://127.0.0.1:)" +
                            std::to_string(mOther) + R"(/; }
                location /files/ {
                    dav_methods PUT DELETE MKCOL; gzip on; gzip_types text/plain;
                }
                location /private { auth_basic x; auth_basic_user_file users; try_files /users =404; }
            }
            server {
                listen 127.0.0.1:)" +
                            std::to_string(mOther) + R"(;
                location / { return 200 "other:$http_authorization"; }
            })",
                        mPort);
        mFolder.write("users", "bob:{PLAIN}secret\n");
    }

    CurlHttp server() const { return {.baseUrl = kHost + std::to_string(mPort) + "/base/x"}; }

    // Declared before mServer and therefore destroyed after it: the folder outlives the nginx that
    // works in it.
    const TestFolder mFolder;
    const int mPort = freePort();
    const int mOther = freePort();
    std::optional<Nginx> mServer;
};

TEST_F(CurlHttpTest, AsksForWhatItIsTold) {
    Session session(server());
    // The order matters, because an empty path means the URL of the request before: the fourth
    // case gets /a/b from the third. "y/z" is taken from the root and not from /base. Backslashes
    // become slashes, and OPTIONS goes out as GET. The blank at the end of an answer is where the
    // Authorization header would follow.
    const struct {
        const char *method, *path, *answer;
    } cases[] = {
        {"GET", "", "GET /base/x "},      {"GET", "y/z?q=1", "GET /y/z?q=1 "},
        {"POST", "\\a\\b", "POST /a/b "}, {"GET", "", "GET /a/b "},
        {"OPTIONS", "/a", "GET /a "},     {"MKCOL", "/a", "MKCOL /a "},
        {"DELETE", "/a", "DELETE /a "},   {"HEAD", "/a", ""},
    };
    for (const auto& c : cases) {
        const Result result = session.request(c.method, c.path, {});
        EXPECT_EQ(result.resultClass, Result::Success) << c.method;
        EXPECT_EQ(result.statusCode, 200) << c.method;
        EXPECT_EQ(result.body, c.answer);
    }
}

TEST_F(CurlHttpTest, FindsTheServerInUrls) {
    const std::string host = "127.0.0.1:" + std::to_string(mPort);
    // Backslashes, a third slash and a missing scheme all lead to the same server, and the path of
    // the base URL gives way to "x".
    for (const std::string& url :
         {"http:\\\\" + host + "\\a", "http:///" + host + "/a", host + "/a//b"}) {
        EXPECT_EQ(Session({.baseUrl = url}).get("x", {}).body, "GET /x ") << url;
    }

    const std::string file = mFolder.write("mine", "");
    Session({.baseUrl = "file://" + file}).put("", "not yours", {});
    EXPECT_EQ(fs::file_size(file), 0u) << "a URL from a server must not write files";
}

TEST_F(CurlHttpTest, KeepsFilesAndAsksForChangesOnly) {
    Session session(server());
    const std::string content(300'000, 'x');
    EXPECT_EQ(session.put("/files/new.txt", content, {}).statusCode, 201);
    const Result file = session.get("/files/new.txt", {});
    EXPECT_EQ(file.body, content);
    EXPECT_EQ(file.contentType, "text/plain");
    ASSERT_TRUE(file.etag && file.lastModified);
    EXPECT_EQ(session.getIfNoneMatch("/files/new.txt", *file.etag, {}).statusCode, 304);
    EXPECT_EQ(session.getIfModifiedSince("/files/new.txt", *file.lastModified, {}).statusCode, 304);
    // Time 0 is older than the file, so the whole content comes back instead of a 304.
    EXPECT_EQ(session.getIfModifiedSince("/files/new.txt", 0, {}).body, content);
    // This location offers no ETag, so the condition cannot hold; the 412 shows that it was sent.
    // The next request gets its own If-Modified-Since header back, with time 0 written as a date.
    EXPECT_EQ(session.putIfMatch("/conditions", "", "\"1\"", {}).statusCode, 412);
    EXPECT_EQ(session.putIfModifiedSince("/conditions", "", 0, {}).body,
              "Thu, 01 Jan 1970 00:00:00 GMT");
    EXPECT_EQ(session.del("/files/new.txt", {}).statusCode, 204);
    EXPECT_EQ(session.get("/files/new.txt", {}).statusCode, 404);

    // A POST with a body goes first, so that anything it left in the session would show in the
    // PUT. That PUT must keep its method and body across the redirect: 201 says the file deleted
    // above was created anew.
    session.request("POST", "/a", {}, "x");
    EXPECT_EQ(session.put("/hop/files/new.txt", "x", {}).statusCode, 201);
}

TEST_F(CurlHttpTest, FollowsRedirectsButKeepsThePassword) {
    CurlHttp bob = server();
    bob.username = "bob";
    bob.password = "secret";
    Session session(bob);
    const Result login = session.get("/private", {});
    EXPECT_EQ(login.statusCode, 200);
    // Logging in may take a second exchange, but it does not count as a redirect.
    EXPECT_EQ(login.redirectCount, 0);

    // /hop/moved goes by a 302 to /moved and by a 301 to /there, which makes two redirects.
    // redirectCode tells only of the 301; the 302 of /hop/a leaves it at 0.
    const Result moved = session.get("/hop/moved", {});
    EXPECT_EQ(moved.body.substr(0, 10), "GET /there");
    EXPECT_EQ(moved.redirectCount, 2);
    EXPECT_EQ(moved.redirectCode, 301);
    EXPECT_EQ(moved.effectiveUrl, kHost + std::to_string(mPort) + "/there");
    // The method stays POST after a 302. Only the start is compared, because the server also
    // echoes the login.
    EXPECT_EQ(session.request("POST", "/hop/a", {}, "x").body.substr(0, 7), "POST /a");
    EXPECT_EQ(session.get("/hop/a", {}).redirectCode, 0);
    // Each "hop" costs one redirect, so this path needs four.
    EXPECT_EQ(session.get("/hop/hop/hop/hop/a", {}).resultClass, Result::TooManyRedirects);

    EXPECT_EQ(session.get("/private", {}).statusCode, 200);
    // The other port counts as another server. Its echo of the Authorization header is empty, so
    // the password did not go along.
    EXPECT_EQ(session.get("/abroad", {}).body, "other:");
}

TEST_F(CurlHttpTest, LogsInAsWhoeverIsNamed) {
    const std::string host = "127.0.0.1:" + std::to_string(mPort);
    // Only bob's login opens /private, so each case shows which one wins: the username field beats
    // the one in the URL, and the override beats the username field.
    const CurlHttp cases[] = {
        {.baseUrl = "http://bob:secret@" + host},
        {.baseUrl = "http://eve:x@" + host, .username = "bob", .password = "secret"},
        {.baseUrl = "http://" + host,
         .username = "eve",
         .password = "x",
         .overrideUsername = "bob",
         .overridePassword = "secret"},
    };
    for (const CurlHttp& server : cases) {
        Session session(server);
        EXPECT_EQ(session.get("/private", {}).statusCode, 200) << server.baseUrl;
        EXPECT_EQ(session.get("/abroad", {}).body, "other:") << server.baseUrl;
    }
}

/// The file shrinks to a few bytes on its way, in chunks of no announced length.
TEST_F(CurlHttpTest, RefusesTooLongAnswers) {
    CurlHttp small = server();
    // One byte less than the file has once it is unpacked. The limit counts that size and not the
    // few bytes on the wire. The body must then be empty and not cut short, and a HEAD is not
    // affected.
    small.maxResponseSize = 999'999;
    const Result result = Session(small).get("/files/zeros.txt", {});
    EXPECT_EQ(result.resultClass, Result::TooLarge);
    EXPECT_TRUE(result.body.empty());
    EXPECT_EQ(Session(small).head("/files/zeros.txt", {}).statusCode, 200);
    small.maxResponseSize = 1'000'000;
    EXPECT_EQ(Session(small).get("/files/zeros.txt", {}).body.size(), 1'000'000u);
}

TEST(CurlHttp, EndsTransfersThatStandStill) {
    const int port = freePort();
    const resip::Tuple address("127.0.0.1", port, resip::TransportType::TCP);
    const int silent = resip::createSocketFor(address);
    ASSERT_EQ(::bind(silent, &address.getSockaddr(), address.length()), 0);
    // Nothing ever accepts. The kernel completes the connection all the same, so the client is
    // connected and waits for an answer that does not come.
    ASSERT_EQ(::listen(silent, 5), 0);

    Session session({.baseUrl = kHost + std::to_string(port)});
    // The clock starts before prepare(), so time spent there is counted as well.
    const auto secondsOf = [&](auto prepare) {
        const auto begin = std::chrono::steady_clock::now();
        prepare();
        const auto result = session.get("/", {}).resultClass;
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin;
        return std::pair(result, time.count());
    };

    const auto stalled = secondsOf([&] { session.setDynamicTimeout(std::chrono::seconds(2)); });
    EXPECT_EQ(stalled.first, Result::OtherFailure);
    // Allows 1.9 to 3.1 seconds for a limit of 2.
    EXPECT_NEAR(stalled.second, 2.5, 0.6);

    // Lives outside the lambda because a jthread joins when it is destroyed. Inside, it would wait
    // for the cancel before the request had begun.
    std::jthread other;
    const auto cancelled = secondsOf([&] {
        // Takes the limit off again, so that only cancel() can end this request.
        session.setDynamicTimeout({});
        other = std::jthread([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            session.cancel();
        });
    });
    EXPECT_EQ(cancelled.first, Result::Cancelled);
    EXPECT_LT(cancelled.second, 1.5);
    EXPECT_LT(secondsOf([] {}).second, 0.1) << "it stays cancelled";
    resip::closeSocket(silent);
}

/// The server dies after each of these.
TEST(CurlHttp, TakesNoPartOfAnAnswerForOne) {
    const int port = freePort();
    const resip::Tuple address("127.0.0.1", port, resip::TransportType::TCP);
    const int server = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    ASSERT_EQ(::bind(server, &address.getSockaddr(), address.length()), 0);
    ASSERT_EQ(::listen(server, 5), 0);
    // The last case has complete headers and no length, so the closed connection is the proper end
    // of an empty body. In the others the headers, the final answer or an announced byte are
    // missing.
    const struct {
        std::string sent;
        Result::Class outcome;
    } cases[] = {
        {"", Result::OtherFailure},
        {"HTTP/1.1 200 OK\r\n", Result::OtherFailure},
        {"HTTP/1.1 200 OK\r\nContent-Length: 2\r\n", Result::OtherFailure},
        {"HTTP/1.1 100 Continue\r\n\r\n", Result::OtherFailure},
        {"HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nx", Result::OtherFailure},
        {"HTTP/1.1 200 OK\r\n\r\n", Result::Success},
    };
    std::jthread answers([&] {
        // Takes one connection per case, in the order in which the loop below asks.
        for (const auto& c : cases) {
            const int guest = ::accept(server, nullptr, nullptr);
            // The request is read first, because closing a socket with unread bytes can reset the
            // connection and cost the client the answer.
            char request[4096];
            ::recv(guest, request, sizeof request, 0);
            ::send(guest, c.sent.data(), c.sent.size(), 0);
            resip::closeSocket(guest);
        }
    });
    for (const auto& c : cases) {
        // A new session each time opens a connection of its own, which keeps the requests in step
        // with accept().
        Session session({.baseUrl = kHost + std::to_string(port)});
        EXPECT_EQ(session.get("/", {}).resultClass, c.outcome) << c.sent;
    }
    answers.join();
    resip::closeSocket(server);
}

/// A look-up takes 10 seconds when the name server is silent.
TEST(CurlHttp, EndsWhileANameIsLookedUp) {
    // The test needs its own network for port 53 and its own mounts for resolv.conf. Both take
    // rights that not every user has.
    if (!resip::enterEmptyNetwork() || ::unshare(CLONE_NEWNS) != 0) {
        GTEST_SKIP() << "needs a network of its own";
    }
    const TestFolder folder;
    const std::string servers = folder.write("resolv.conf", "nameserver 127.0.0.1");
    ASSERT_EQ(
        std::system(
            ("mount --make-rprivate / && mount --bind " + servers + " /etc/resolv.conf").c_str()),
        0);
    const resip::Tuple address("127.0.0.1", 53, resip::TransportType::UDP);
    // Bound but never read, so queries vanish. With no socket on the port the system would report
    // it unreachable, and the look-up could fail at once instead of hanging.
    const int silent = resip::createSocketFor(address);
    ASSERT_EQ(::bind(silent, &address.getSockaddr(), address.length()), 0);

    Session session({.baseUrl = "http://example.org"});
    session.setTimeout(std::chrono::seconds(1));
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(session.get("/", {}).resultClass, Result::TimedOut);
    // The limit is 1 second, so the request must not wait for the look-up to give up.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(3));
    resip::closeSocket(silent);
}

/// Each certificate with the sets of failures that let it pass.
TEST(CurlHttp, AcceptsNoMoreThanItIsTold) {
    if (!Nginx::isInstalled()) GTEST_SKIP() << "needs nginx";
    using namespace resip::ChainCheck;
    // The root of "expired" is itself out of date. The root of "unknown" is not written to the
    // folder of trusted roots below.
    const TestAuthority valid, expired(-1), unknown;
    const std::string here = "IP:127.0.0.1";
    const struct {
        const char* name;
        TestAuthority::Pair pair;
        unsigned needed;
        bool canPass = true;
    } cases[] = {
        {"good", valid.issue({here}), 0},
        {"expired", valid.issue({here, -1}), Expired},
        {"of another host", valid.issue({"DNS:example.org"}), OtherHost},
        {"self-signed", valid.issue({here, 1, true}), NotTrusted},
        {"self-signed and expired", valid.issue({here, -1, true}), NotTrusted | Expired},
        {"from an unknown root", unknown.issue({here}), NotTrusted},
        {"from an expired root", expired.issue({here}), Expired},
        {"forged", valid.issue({here, 1, false, true}), Other},
        {"forged under an expired root", expired.issue({here, 1, false, true}), Expired | Other},
    };

    const TestFolder folder, roots;
    roots.write("valid.pem", valid.rootPem());
    roots.write("expired.pem", expired.rootPem());
    std::string servers;
    std::vector<int> ports;
    // Each certificate gets a port and a server of its own, with files named after its index, so
    // ports[i] belongs to cases[i].
    for (const auto& c : cases) {
        const std::string index = std::to_string(ports.size());
        ports.push_back(freePort());
        servers += "server { listen 127.0.0.1:" + std::to_string(ports.back()) +
                   " ssl; ssl_certificate " + folder.write(index + ".crt", c.pair.certificate) +
                   "; ssl_certificate_key " + folder.write(index + ".key", c.pair.key) +
                   "; location / { return 200 ok; } }\n";
    }
    const Nginx nginx(folder, servers, ports.back());

    for (std::size_t i = 0; i < ports.size(); ++i) {
        Session session(
            {.baseUrl = "https://127.0.0.1:" + std::to_string(ports[i]),
             .tls = {.certificateFolder = roots.path(), .certificateFolderOnly = true}});
        // Loose rules first: no later request may profit from them.
        for (unsigned accepted = AnyFailure + 1; accepted-- > 0;) {
            session.setAcceptedFailures(accepted);
            // Passes only when every failure the certificate needs is accepted. "self-signed and
            // expired" needs NotTrusted and Expired: accepting Expired alone leaves NotTrusted
            // over, so it is refused. The loop runs from AnyFailure down to 0 on one session, so a
            // connection made under looser rules must not serve a stricter request.
            const bool passes = (cases[i].needed & ~accepted) == 0;
            EXPECT_EQ(session.get("/", {}).resultClass, passes ? Result::Success : Result::Refused)
                << cases[i].name << ", accepting " << accepted;
        }
    }
}

}  // namespace
}  // namespace qesh
