#include "sip/dns/DnsStub.h"

#include "Dnsmasq.h"
#include "base/Clock.h"
#include "base/DataStream.h"

namespace resip {
namespace {

/// Keeps what it hears, each answer as one text.
class Sink final : public DnsResultSink {
public:
    void onDnsResult(const DnsAnswer<DnsHostRecord>& answer) override {
        keep(answer, [](auto& out, auto& record) { out << record.address.addressText(); });
    }
    void onDnsResult(const DnsAnswer<DnsAAAARecord>& answer) override {
        keep(answer, [](auto& out, auto& record) { out << record.address.addressText(); });
    }
    void onDnsResult(const DnsAnswer<DnsSrvRecord>& answer) override {
        keep(answer, [](auto& out, auto& record) { out << record.target << ":" << record.port; });
    }
    void onDnsResult(const DnsAnswer<DnsNaptrRecord>& answer) override {
        keep(answer, [](auto& out, auto& record) {
            out << record.flags << "," << record.service << "," << record.replacement;
        });
    }
    void onDnsResult(const DnsAnswer<DnsCnameRecord>& answer) override {
        keep(answer, [](auto& out, auto& record) { out << record.name; });
    }

    template <typename Record>
    Data ask(DnsStub& stub, const Data& name) {
        answers.clear();
        stub.lookup<Record>(name, DnsStub::Sip, this, 7);
        return drive(stub, [this] { return !answers.empty(); }) ? answers.front() : "silence";
    }

    std::vector<Data> answers;

private:
    template <typename Record, typename Writer>
    void keep(const DnsAnswer<Record>& answer, Writer write) {
        Data text;
        DataStream out(text);
        out << answer.name << " " << answer.status;
        for (const auto& record : answer.records) {
            out << " ";
            write(out, record);
        }
        answers.push_back(text);
    }
};

const std::vector<std::string> kZone{
    "--host-record=one.test,192.0.2.1,2001:db8::1",
    "--cname=alias.test,one.test",
    "--srv-host=_sip._udp.test,backup.test,5070,20,0",
    "--srv-host=_sip._udp.test,one.test,5060,10,0",
    "--naptr-record=test,20,1,s,SIP+D2T,,_sip._tcp.test",
    "--naptr-record=test,10,2,s,SIP+D2U,,_sip._udp.test",
    "--naptr-record=test,10,1,s,SIPS+D2T,,_sips._tcp.test",
};

class DnsStubTest : public testing::Test {
protected:
    void SetUp() override {
        if (!Dnsmasq::isInstalled()) GTEST_SKIP() << "needs dnsmasq";
    }
};

TEST_F(DnsStubTest, AnswersEachKindOfQuestion) {
    Dnsmasq server(kZone);
    DnsStub stub(onlyServers({server.address()}));
    Sink sink;
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "One.test"), "One.test ok 192.0.2.1");
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "alias.test."), "alias.test. ok 192.0.2.1");
    EXPECT_EQ(sink.ask<DnsAAAARecord>(stub, "one.test"), "one.test ok 2001:db8::1");
    EXPECT_EQ(sink.ask<DnsSrvRecord>(stub, "_sip._udp.test"),
              "_sip._udp.test ok one.test:5060 backup.test:5070");
    EXPECT_EQ(sink.ask<DnsNaptrRecord>(stub, "test"),
              "test ok s,SIPS+D2T,_sips._tcp.test s,SIP+D2U,_sip._udp.test "
              "s,SIP+D2T,_sip._tcp.test");
    EXPECT_EQ(sink.ask<DnsCnameRecord>(stub, "alias.test"), "alias.test ok one.test");
    EXPECT_EQ(sink.ask<DnsSrvRecord>(stub, "one.test"), "one.test ok");
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "none.test"), "none.test no such name");
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "a..b"), "a..b no such name");
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "localhost"), "localhost ok 127.0.0.1");
    EXPECT_TRUE(stub.hasEntryOfType(28));
}

}  // namespace
}  // namespace resip
