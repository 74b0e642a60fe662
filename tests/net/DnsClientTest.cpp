#include "net/DnsClient.h"

#include <thread>

#include "base/Clock.h"
#include "sip/Dnsmasq.h"

namespace Orvane::Utils {
namespace {

using namespace std::chrono_literals;
using resip::Data;
using resip::Dnsmasq;
using resip::DnsStub;
using resip::onlyServers;

const std::vector<std::string> kZone{
    "--host-record=both.test,192.0.2.1,2001:db8::1",
    "--host-record=v6.test,2001:db8::2",
    "--srv-host=_sip._udp.test,backup.test,5070,20,0",
    "--srv-host=_sip._udp.test,first.test,5062,10,0",
    "--srv-host=_sips._tcp.test",
};

/// A port that takes questions and never answers.
class SilentServer {
public:
    SilentServer() : mFd(resip::openLocalSocket(address)) {}
    ~SilentServer() { resip::closeSocket(mFd); }
    resip::GenericIPAddress address;

private:
    const int mFd;
};

class DnsClientTest : public testing::Test {
protected:
    void SetUp() override {
        if (!Dnsmasq::isInstalled()) GTEST_SKIP() << "needs dnsmasq";
    }
};

TEST_F(DnsClientTest, ChoosesTheAddressByIpVersion) {
    const Dnsmasq server(kZone);
    DnsClient client(onlyServers({server.address()}));
    struct Case {
        const char* host;
        IpVersion version;
        const char* address;
    };
    for (const auto& c : std::initializer_list<Case>{
             {"both.test", IpVersion_V4, "192.0.2.1"},
             {"both.test", IpVersion_V6, "2001:db8::1"},
             {"both.test", IpVersion_Auto, "192.0.2.1"},
             {"both.test", IpVersion_Auto_PreferV6, "2001:db8::1"},
             {"v6.test", IpVersion_Auto, "2001:db8::2"},
             {"v6.test", IpVersion_V4, ""},
             {"none.test", IpVersion_Auto, ""},
             {"192.0.2.7", IpVersion_V6, "192.0.2.7"},
         }) {
        const auto found = client.query(c.host, c.version, 5s);
        EXPECT_EQ(found ? found->addressText() : "", c.address) << c.host << " " << c.version;
    }
}

TEST_F(DnsClientTest, FindsServices) {
    const Dnsmasq server(kZone);
    DnsClient client(onlyServers({server.address()}));
    const auto targets = client.querySrv(DnsStub::Sip, "_sip._udp.test");
    ASSERT_TRUE(targets && targets->size() == 2);
    EXPECT_EQ(targets->front().host, "first.test");
    EXPECT_EQ(targets->front().port, 5062);
    for (const char* name : {"_sip._tcp.test", "_sips._tcp.test"}) {
        EXPECT_TRUE(client.querySrv(DnsStub::Sip, name).value().empty()) << name;
    }
}

TEST_F(DnsClientTest, MovesDeadServersToTheBack) {
    const SilentServer silent;
    const Dnsmasq server(kZone);
    auto settings = onlyServers({silent.address, server.address()});
    const auto start = resip::Clock::monoMs();
    EXPECT_TRUE(DnsClient(settings).probeDns("none.test", IpVersion_Auto, settings));
    EXPECT_NEAR(static_cast<double>(resip::Clock::monoMs() - start), 5000, 600);
    EXPECT_EQ(settings.nameServers, (std::vector{server.address(), silent.address}));
}

TEST(DnsClient, FailsWhenNoServerAnswers) {
    const SilentServer first;
    const SilentServer second;
    auto settings = onlyServers({first.address, second.address});
    const auto start = resip::Clock::monoMs();
    EXPECT_FALSE(DnsClient(settings).probeDns("", IpVersion_V4, settings));
    EXPECT_NEAR(static_cast<double>(resip::Clock::monoMs() - start), 11'000, 600);

    auto single = onlyServers({first.address});
    EXPECT_TRUE(DnsClient(single).probeDns("", IpVersion_V4, single));
}

TEST(DnsClient, StopsWhenAsked) {
    const SilentServer silent;
    const auto start = resip::Clock::monoMs();
    std::jthread asker([&](std::stop_token stop) {
        DnsClient client(onlyServers({silent.address}), stop);
        EXPECT_FALSE(client.query("test", IpVersion_Auto, 30s));
        EXPECT_FALSE(client.querySrv(DnsStub::Sip, "_sip._udp.test"));
    });
    std::this_thread::sleep_for(50ms);
    asker.request_stop();
    asker.join();
    EXPECT_LT(resip::Clock::monoMs() - start, 1000u);
}

}  // namespace
}  // namespace Orvane::Utils
