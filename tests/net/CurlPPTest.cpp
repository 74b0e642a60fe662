#include <gtest/gtest.h>
#include <netinet/tcp.h>
#include <orvane/CurlPPSSL.h>
#include <orvane/HTTPClient.h>

#include <curlpp/Easy.hpp>
#include <curlpp/Exception.hpp>
#include <curlpp/Options.hpp>
#include <sstream>
#include <thread>

#include "Nginx.h"
#include "TestAuthority.h"
#include "base/Socket.h"
#include "net/CurlPPHelper.h"
#include "net/CurlPPProgress.h"
#include "security/Certificate.h"

namespace Orvane {
namespace {

using namespace curlpp::options;

TEST(CurlPP, SendsRequestsOverCheckedConnections) {
    if (!Nginx::isInstalled()) GTEST_SKIP() << "needs nginx";
    const resip::TestAuthority authority;
    const auto pair = authority.issue({"IP:127.0.0.1", -1});
    const int port = resip::freePort();
    const TestFolder folder, roots;
    roots.write("root.pem", authority.rootPem());
    const Nginx nginx(folder,
                      "server { listen 127.0.0.1:" + std::to_string(port) +
                          " ssl; ssl_certificate " + folder.write("crt", pair.certificate) +
                          "; ssl_certificate_key " + folder.write("key", pair.key) +
                          "; location / { return 200 $request_method$content_length; } }",
                      port);

    const auto ask = [&](const std::string& method, int acceptedFailures) {
        curlpp::Easy request;
        CurlPPHelper helper;
        const std::string body = "body";
        std::istringstream upload(body);
        std::ostringstream answer;
        helper.setupRequest(request, "https://127.0.0.1:" + std::to_string(port), method,
                            static_cast<long>(body.size()));
        if (method == "POST") request.setOpt(PostFields(body));
        if (method == "PUT") request.setOpt(ReadStream(&upload));
        request.setOpt(WriteStream(&answer));
        request.setOpt(SslCtxFunction(
            CurlPPSSL(SslCipherOptions(), acceptedFailures, roots.path(), true, "", "")));
        request.perform();
        return answer.str();
    };
    EXPECT_EQ(ask("GET", HTTPClient::E_CERT_EXPIRED), "GET");
    EXPECT_EQ(ask("POST", HTTPClient::E_CERT_EXPIRED), "POST4");
    EXPECT_EQ(ask("PUT", HTTPClient::E_CERT_EXPIRED), "PUT4");
    EXPECT_EQ(ask("HEAD", HTTPClient::E_CERT_EXPIRED), "");
    EXPECT_THROW(ask("GET", HTTPClient::E_CERT_NOT_TRUSTED), curlpp::LibcurlRuntimeError);
}

// On lines that swallow larger packets nobody gets past a server's certificate.
TEST(CurlPP, HasServersSendSmallPackets) {
    resip::Tuple address("127.0.0.1", resip::freePort(), resip::TransportType::TCP);
    const int server = ::socket(AF_INET, SOCK_STREAM, 0);
    ASSERT_EQ(bind(server, &address.getSockaddr(), address.length()), 0);
    ASSERT_EQ(listen(server, 2), 0);
    const int ours = resip::createSocketFor(address);
    connect(ours, &address.getSockaddr(), address.length());
    curlpp::Easy request;
    CurlPPHelper().setupRequest(request, "http://127.0.0.1:" + std::to_string(address.getPort()),
                                "GET", 0);
    curl_easy_setopt(request.getHandle(), CURLOPT_CONNECT_ONLY, 1L);
    request.perform();

    for (const char* whose : {"ours", "curl's"}) {
        const int peer = accept(server, nullptr, nullptr);
        tcp_info line{};
        socklen_t length = sizeof line;
        EXPECT_EQ(getsockopt(peer, IPPROTO_TCP, TCP_INFO, &line, &length), 0);
        EXPECT_LE(line.tcpi_snd_mss, 1220u) << whose;
        resip::closeSocket(peer);
    }
    resip::closeSocket(ours);
    resip::closeSocket(server);
}

TEST(CurlPP, TellsWhomCertificatesStandFor) {
    const resip::TestAuthority authority;
    const struct {
        const char* names;
        std::vector<std::pair<int, std::string>> expected;
    } cases[] = {
        {"DNS:a.org,IP:127.0.0.1,URI:sip:b.org", {{0, "a.org"}, {0, "sip:b.org"}}},
        {"", {{1, "Test host"}}},
    };
    for (const auto& c : cases) {
        const auto identity =
            resip::TlsIdentity::fromPem(authority.issue({c.names}).certificate, {}, {});
        orv::vector<CurlPPSSL::PeerName> names;
        CurlPPSSL::getCertNames(identity.certificate.get(), names);
        ASSERT_EQ(names.size(), c.expected.size()) << c.names;
        for (std::size_t i = 0; i < names.size(); ++i) {
            EXPECT_EQ(names[i].nameType, c.expected[i].first);
            EXPECT_EQ(names[i].name, c.expected[i].second.c_str());
        }
        EXPECT_EQ(CurlPPSSL::getCertName(identity.certificate.get()), names[0].name);
    }
    EXPECT_EQ(CurlPPSSL::getCertName(nullptr), "");
}

TEST(CurlPP, EndsTransfersThatStandStill) {
    CurlPPProgress progress(std::chrono::seconds(1)), endless{std::chrono::seconds(0)};
    CurlPPProgress copy = endless;
    EXPECT_EQ(progress.progress(0, 0, 0, 0), 0);
    EXPECT_EQ(endless.progress(0, 0, 0, 0), 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(1010));
    EXPECT_EQ(endless.progress(0, 0, 0, 0), 0);
    EXPECT_EQ(progress.progress(0, 1, 0, 0), 0) << "it has moved";
    EXPECT_EQ(progress.progress(0, 1, 0, 0), 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(1010));
    EXPECT_EQ(progress.progress(0, 1, 0, 0), -1);

    endless.cancel();
    EXPECT_EQ(copy.progress(0, 1, 0, 0), -1);
}

}  // namespace
}  // namespace Orvane
