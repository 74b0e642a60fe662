/*
 * Checks which addresses a SIP URI leads to, and in what order, against a real DNS server that is
 * started with made-up records. The fixture plays the surroundings of a lookup: it says which
 * transports exist, gets told when answers arrive, and holds the marks that earlier traffic left
 * on servers. A lookup may stay pending, so the DNS stub has to be driven until the listener is
 * called, after the start and again after each step to the next address. The tests mostly compare
 * one string that holds all addresses and the final state.
 */
#include "sip/transaction/DnsResult.h"

#include "base/DataStream.h"
#include "sip/Dnsmasq.h"
#include "sip/message/SipMessage.h"
#include "sip/message/Uri.h"
#include "sip/transaction/TupleMarkManager.h"

namespace resip {
namespace {

using enum TransportType;
using enum TupleMarkManager::Mark;
using State = DnsResult::State;

// Serves as both the capabilities and the listener that DnsResult asks for, so a test changes the
// stack's abilities by setting the members below.
class DnsResultTest : public testing::Test,
                      public TransportCapabilities,
                      public DnsResult::Listener {
protected:
    DnsResultTest() {
        for (const auto type : {UDP, TCP, TLS}) transports.insert({type, IpVersion::V4});
    }
    void SetUp() override {
        // A skip in SetUp() also keeps the test body from running, so server and stub may stay
        // empty.
        if (!Dnsmasq::isInstalled()) GTEST_SKIP() << "needs dnsmasq";
        // The service name _x._tcp is found by following NAPTR and not by guessing from the
        // transport. The host gone.test has no address, the target "." says that there is no
        // service, and pair.test has two hosts of equal priority and weight ahead of a third.
        server.emplace(std::vector<std::string>{
            "--host-record=a.test,192.0.2.1,2001:db8::1",
            "--host-record=b.test,192.0.2.2",
            "--host-record=c.test,192.0.2.3",
            "--host-record=c.test,192.0.2.4",
            // full.test has everything, srv.test no NAPTR
            "--naptr-record=full.test,10,1,s,SIPS+D2T,,_sips._tcp.full.test",
            "--naptr-record=full.test,20,1,s,SIP+D2T,,_x._tcp.full.test",
            "--naptr-record=full.test,20,2,s,SIP+D2U,,_sip._udp.full.test",
            "--naptr-record=full.test,5,2,u,E2U+sip,!^.*$!sip:x@y!",
            "--srv-host=_sips._tcp.full.test,a.test,5071,1,0",
            "--srv-host=_x._tcp.full.test,b.test,5070,1,0",
            "--srv-host=_sip._udp.full.test,gone.test,5060,1,0",
            "--srv-host=_sip._udp.full.test,a.test,5062,2,0",
            "--srv-host=_sip._udp.full.test,b.test,5063,3,0",
            "--srv-host=_sip._udp.srv.test,a.test,5062,1,0",
            "--srv-host=_sip._tcp.srv.test,b.test,5063,1,0",
            "--srv-host=_sip._udp.none.test,.,0,0,0",
            "--srv-host=_sip._udp.pair.test,a.test,5060,1,1",
            "--srv-host=_sip._udp.pair.test,b.test,5060,1,1",
            "--srv-host=_sip._udp.pair.test,c.test,5060,2,1",
            "--local=/pbx/",
            "--host-record=pbx,192.0.2.5",
            "--naptr-record=pbx,10,1,s,SIP+D2T,,_x._tcp.full.test",
        });
        stub = std::make_shared<DnsStub>(onlyServers({server->address()}));
    }
    // The prefix is cached for the whole process, so it would otherwise carry over into the next
    // test.
    void TearDown() override { resetDns64PrefixCache(); }

    bool has(TransportType type, IpVersion version) const override {
        return transports.contains({type, version});
    }
    bool preferIpv6() const override { return prefersIpv6; }
    void onDnsResult() override { wasTold = true; }

    std::unique_ptr<DnsResult> lookup(const char* uri) {
        auto result = std::make_unique<DnsResult>(stub, marks, *this, *this);
        // Must come before the lookup starts, so that a call from an earlier lookup is not taken
        // for this one.
        wasTold = false;
        result->lookup(Uri(uri));
        settle(*result);
        return result;
    }
    // Waits only while the result is pending, since otherwise no call to the listener need come.
    // Clearing the flag afterwards readies it for the next step.
    void settle(DnsResult& result) {
        if (result.state() != State::Pending) return;
        EXPECT_TRUE(drive(*stub, [&] { return wasTold; }));
        wasTold = false;
    }
    /// Every address, and how it ended.
    Data all(const char* uri) {
        const auto result = lookup(uri);
        Data text;
        DataStream out(text);
        // Each round asks for one more address and may wait for DNS again. The first state other
        // than Available ends the loop and is appended, so "Finished" alone means that there was
        // nothing to try.
        for (;;) {
            result->findNext();
            settle(*result);
            if (result->state() != State::Available) break;
            const Tuple next = result->next();
            // The target stays the host of the URI, even if SRV records or maddr led to another
            // machine.
            EXPECT_EQ(next.targetDomain(), Uri(uri).host()) << uri;
            out << next << " ";
        }
        out << result->state();
        return text;
    }

    std::set<std::pair<TransportType, IpVersion>> transports;
    bool prefersIpv6 = false;
    bool wasTold = false;
    // Declared before the stub, which is therefore destroyed first.
    std::optional<Dnsmasq> server;
    std::shared_ptr<DnsStub> stub;
    TupleMarkManager marks;
};

struct Case {
    const char* uri;
    const char* addresses;
};

TEST_F(DnsResultTest, FollowsTheStandard) {
    // For full.test the NAPTR with order 10 gives TLS on a.test, then order 20 gives TCP before
    // UDP by preference. In the UDP list gone.test has no address and is passed over, which leaves
    // ports 5062 and 5063. IPv6 addresses of a.test are missing because the fixture offers IPv4
    // alone.
    for (const auto& c : std::initializer_list<Case>{
             // Numeric, or with a port: no question about services.
             {"sip:192.0.2.9", "UDP 192.0.2.9:5060 Finished"},
             {"sip:192.0.2.9;transport=tls", "TLS 192.0.2.9:5061 Finished"},
             {"sip:192.0.2.9;transport=;maddr=", "UDP 192.0.2.9:5060 Finished"},
             {"sips:192.0.2.9:5080;transport=tcp", "TLS 192.0.2.9:5080 Finished"},
             {"sip:full.test;maddr=192.0.2.9", "UDP 192.0.2.9:5060 Finished"},
             {"sip:c.test:5090", "UDP 192.0.2.3:5090 UDP 192.0.2.4:5090 Finished"},
             {"sips:a.test:5090", "TLS 192.0.2.1:5090 Finished"},
             {"sip:full.test:5090", "Finished"},
             // What the domain prefers, and what else it has.
             {"sip:full.test",
              "TLS 192.0.2.1:5071 TCP 192.0.2.2:5070 UDP 192.0.2.1:5062 UDP 192.0.2.2:5063 "
              "Finished"},
             {"sips:full.test", "TLS 192.0.2.1:5071 Finished"},
             {"sip:srv.test", "UDP 192.0.2.1:5062 TCP 192.0.2.2:5063 Finished"},
             // What the URI wants.
             {"sip:srv.test;transport=tcp", "TCP 192.0.2.2:5063 Finished"},
             {"sip:b.test;transport=tcp", "TCP 192.0.2.2:5060 Finished"},
             {"sips:srv.test;transport=udp", "Finished"},
             // No services.
             {"sip:b.test", "UDP 192.0.2.2:5060 Finished"},
             {"sips:b.test", "TLS 192.0.2.2:5061 Finished"},
             {"sip:none.test", "Finished"},
             // Resolvers take seconds to say that a neighbour has no NAPTR record.
             {"sip:pbx", "UDP 192.0.2.5:5060 Finished"},
         }) {
        EXPECT_EQ(all(c.uri), c.addresses) << c.uri;
    }
}

TEST_F(DnsResultTest, LooksForWhatTheStackCanUse) {
    transports = {{TCP, IpVersion::V4}, {TCP, IpVersion::V6}};
    // TLS and UDP are passed over although the domain lists them, since there is no transport for
    // them.
    EXPECT_EQ(all("sip:full.test"), "TCP 192.0.2.2:5070 Finished");
    EXPECT_EQ(all("sip:a.test"), "TCP 192.0.2.1:5060 TCP [2001:db8::1]:5060 Finished");
    EXPECT_EQ(all("sips:a.test"), "Finished");
    prefersIpv6 = true;
    EXPECT_EQ(all("sip:a.test"), "TCP [2001:db8::1]:5060 TCP 192.0.2.1:5060 Finished");

    auto settings = stub->getSettings();
    settings.enableIpv6 = false;
    // This default fills in where neither the URI nor an SRV record gives a port.
    settings.defaultSipPort = 5999;
    stub->reInit(settings, false);
    EXPECT_EQ(all("sip:a.test"), "TCP 192.0.2.1:5999 Finished");

    server->stop();
    // The name has not been asked for before, so no earlier answer can help. A silent server must
    // give "Error" and not "Finished", which would claim that the domain has no address.
    EXPECT_EQ(all("sip:new.test"), "Error");
}

TEST_F(DnsResultTest, RemembersWhichServersWork) {
    const auto mark = [&](const char* address, TupleMarkManager::Mark mark, int ms = 60'000) {
        marks.mark(Tuple(address, 5060, UDP), mark, static_cast<std::uint64_t>(ms));
    };
    const Data second = " UDP 192.0.2.3:5060 UDP 192.0.2.4:5060";
    // The first two hosts of pair.test are equal, so their order is left to chance unless a mark
    // decides. The white mark changes sides in each round, and chance alone would get all ten
    // right once in 1024 tries.
    for (int i = 0; i < 10; ++i) {
        mark(i % 2 ? "192.0.2.1" : "192.0.2.2", White);
        mark(i % 2 ? "192.0.2.2" : "192.0.2.1", None);
        EXPECT_EQ(all("sip:pair.test"), (i % 2 ? "UDP 192.0.2.1:5060 UDP 192.0.2.2:5060"
                                               : "UDP 192.0.2.2:5060 UDP 192.0.2.1:5060") +
                                            second + " Finished");
    }
    mark("192.0.2.1", Grey);
    // A grey server goes to the very end, even behind the hosts of lower priority.
    EXPECT_EQ(all("sip:pair.test"), "UDP 192.0.2.2:5060" + second + " UDP 192.0.2.1:5060 Finished");
    const auto result = lookup("sip:pair.test");
    EXPECT_EQ(result->greyListed().size(), 1u);
    EXPECT_EQ(result->alternatives(), 3u);  // b.test, and the record of c.test

    int minutes = 5;
    const auto servers = {"192.0.2.1", "192.0.2.2", "192.0.2.3", "192.0.2.4"};
    // The marks last 4, 3, 2 and 1 minutes. When all servers are grey, the one whose mark ends
    // soonest comes first, which reverses the list.
    for (const char* server : servers) mark(server, Grey, --minutes * 60'000);
    EXPECT_EQ(all("sip:pair.test"),
              "UDP 192.0.2.4:5060 UDP 192.0.2.3:5060 UDP 192.0.2.2:5060 UDP 192.0.2.1:5060 "
              "Finished");
    for (const char* server : servers) mark(server, None);

    mark("192.0.2.1", Black);
    EXPECT_EQ(all("sip:pair.test"), "UDP 192.0.2.2:5060" + second + " Finished");
    // A black mark leaves the address out altogether, even if the URI names it directly and
    // nothing else is left.
    EXPECT_EQ(all("sip:192.0.2.1"), "Finished");
    // A mark that lasts no time replaces the old one and thereby lifts it.
    mark("192.0.2.1", Black, 0);
    EXPECT_EQ(all("sip:192.0.2.1"), "UDP 192.0.2.1:5060 Finished");
    mark("192.0.2.1", Black);
    // Clearing the DNS cache also ends the effect of marks, although they are kept in another
    // object.
    stub->clearCache();
    EXPECT_EQ(all("sip:192.0.2.1"), "UDP 192.0.2.1:5060 Finished");

    // The status goes in just before the line break ahead of Via, so it can bring further header
    // lines, such as Retry-After.
    const auto answer = [](const std::string& status, const std::string& method) {
        return SipMessage::fromWire("SIP/2.0 " + status +
                                    "\r\nVia: SIP/2.0/TCP a;branch=z9hG4bK1\r\n"
                                    "From: <sip:a@b>;tag=1\r\nTo: <sip:a@b>;tag=2\r\nCall-ID: 1\r\n"
                                    "CSeq: 1 " +
                                    method + "\r\nContent-Length: 0\r\n\r\n");
    };
    // Who is called can say that he is overloaded, and only the registrar that it is.
    for (const std::string status : {"500 Glare\r\nRetry-After: 9", "503 Full\r\nRetry-After: 9"}) {
        marks.judge(Tuple("192.0.2.1", 5060, UDP), *answer(status, "INVITE"), {true, 0});
        EXPECT_EQ(all("sip:192.0.2.1"), "UDP 192.0.2.1:5060 Finished") << status;
        marks.judge(Tuple("192.0.2.5", 5060, UDP), *answer(status, "REGISTER"), {true, 0});
        EXPECT_EQ(all("sip:192.0.2.5"), "Finished") << status;
    }

    // Where UDP is dropped: the registration has found the way.
    Tuple home("192.0.2.2", 5063, TCP);
    // Tuples that come out of a lookup carry their domain, as all() checks, so one made by hand
    // needs it set to be like them.
    home.setTargetDomain("srv.test");
    marks.judge(home, *answer("200 OK", "REGISTER"), {true, 1});
    const Data homeFirst = "TCP 192.0.2.2:5063 UDP 192.0.2.1:5062 Finished";
    EXPECT_EQ(all("sip:srv.test"), homeFirst);
    // It is whoever was called that is busy everywhere.
    marks.judge(home, *answer("600 Busy", "INVITE"), {false, 1});
    EXPECT_EQ(all("sip:srv.test"), homeFirst);
    // One that refuses is still better than one that is silent.
    marks.judge(home, *answer("503 Full", "INVITE"), {true, 1});
    EXPECT_EQ(all("sip:srv.test"), "UDP 192.0.2.1:5062 Finished");
    // Stands for the timeout that the stack reports itself: a 408 built here, with no more than a
    // status line and a CSeq.
    SipMessage silence;
    silence.header(h_StatusLine).setStatusCode(408);
    silence.header(h_CSeq) = CSeq(1, INVITE);
    marks.judge(Tuple("192.0.2.1", 5062, UDP), silence, {true, 0});
    // With UDP silent, the TCP server that had refused is offered again, and ahead of it.
    EXPECT_EQ(all("sip:srv.test"), homeFirst);
}

TEST_F(DnsResultTest, ReachesIpv4ThroughAGateway) {
    transports = {{UDP, IpVersion::V4}, {UDP, IpVersion::V6}};
    // No gateway has been announced yet, so the IPv4 address is used alone in spite of the IPv6
    // transport.
    EXPECT_EQ(all("sip:203.0.113.5"), "UDP 203.0.113.5:5060 Finished");

    Dnsmasq gateway({"--host-record=ipv4only.arpa,64:ff9b::c000:aa"});
    stub->reInit(onlyServers({gateway.address()}), true);
    EXPECT_EQ(all("sip:203.0.113.5"), "UDP 203.0.113.5:5060 Finished");  // the process knows better
    // The first lookup's finding was cached, so the new server makes no difference until this
    // call.
    resetDns64PrefixCache();
    EXPECT_EQ(all("sip:203.0.113.5"),
              "UDP [64:ff9b::cb00:7105]:5060 UDP 203.0.113.5:5060 Finished");
    // Loopback and private addresses mean something only on this side of a gateway, so they are
    // not mapped.
    EXPECT_EQ(all("sip:127.0.0.1"), "UDP 127.0.0.1:5060 Finished");
    EXPECT_EQ(all("sip:10.0.0.1"), "UDP 10.0.0.1:5060 Finished");
    transports = {{UDP, IpVersion::V6}};
    // Without an IPv4 transport the mapped address is the only way left.
    EXPECT_EQ(all("sip:203.0.113.5"), "UDP [64:ff9b::cb00:7105]:5060 Finished");
}

}  // namespace
}  // namespace resip
