/*
 * Puts questions to a DnsStub on the loopback and compares what it reports, as text, with what the
 * servers were set up to say. The servers are dnsmasq processes with a given zone, or bare UDP
 * sockets whose replies a test sends by hand to lose, delay or spoil them. A lookup names a sink,
 * drive() runs the stub until a condition holds or time is up, and the stub's callbacks add to the
 * sink's answers. The last two tests feed the cache and the parser directly, without a stub.
 */
#include "dns/DnsStub.h"

#include <ctime>

#include "OwnNetwork.h"
#include "base/Clock.h"
#include "base/DataStream.h"
#include "dns/DnsCache.h"
#include "dns/DnsReply.h"
#include "sip/Dnsmasq.h"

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

    // Forgets earlier answers first, as one left over would end the wait at once. When drive()
    // gives up, the result is "silence", and front() is not called on the empty list.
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

// The SRV and NAPTR records stand in another order than the one in which they must be reported:
// priority 20 before 10, and NAPTR order 20 before 10. Merely passing on this order would fail
// AnswersEachKindOfQuestion.
const std::vector<std::string> kZone{
    "--host-record=one.test,192.0.2.1,2001:db8::1",
    "--host-record=pbx.phones.test,192.0.2.7",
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

/// The first server fails for a moment, and the system's domain has every name.
TEST_F(DnsStubTest, ANameIsNotCompletedWhileAnotherServerMayKnowIt) {
    ::setenv("LOCALDOMAIN", "test", 1);
    // The first server is a plain socket, so that the test itself decides what it says. The second
    // knows pbx.phones, but not pbx.phones.test, which the search domain would make of it.
    const Tuple address("127.0.0.1", freePort(), TransportType::UDP);
    const int failing = createSocketFor(address);
    ASSERT_EQ(::bind(failing, &address.getSockaddr(), address.length()), 0);
    Dnsmasq server({"--host-record=pbx.phones,192.0.2.7"});
    DnsStub stub(onlyServers({GenericIPAddress(address.getSockaddr()), server.address()}));
    Sink sink;
    stub.lookup<DnsHostRecord>("pbx.phones", DnsStub::Sip, &sink, 7);
    // The condition plays the failing server as well: each time it is checked it takes at most one
    // question, replies, and then says whether the sink has an answer.
    drive(stub, [&] {
        char text[512];
        sockaddr_in from{};
        socklen_t length = sizeof from;
        auto* const peer = reinterpret_cast<sockaddr*>(&from);
        const auto size = ::recvfrom(failing, text, sizeof text, MSG_DONTWAIT, peer, &length);
        // Nothing to read gives -1, as MSG_DONTWAIT keeps the call from blocking. Less than 12
        // bytes is no whole DNS header, and the writes to fixed positions below need one.
        if (size < 12) return !sink.answers.empty();
        std::string message(text, static_cast<std::size_t>(size));
        message[2] = '\x81';
        message[3] = '\x82';  // SERVFAIL
        // The length is given because the text holds zero bytes, at the first of which the
        // constructor would otherwise stop. Only a completed name ends in this label; pbx.phones
        // does not.
        const std::string end("\4test\0\0\1\0\1", 10);
        if (const auto at = message.find(end); at != message.npos) {
            message.resize(at + end.size());
            message[3] = '\x80';
            message.replace(6, 6, std::string("\0\1\0\0\0\0", 6));
            message += std::string("\xc0\x0c\0\1\0\1\0\0\0\x3c\0\4\xc0\0\2\x63", 16);
        }
        ::sendto(failing, message.data(), message.size(), 0, peer, length);
        return !sink.answers.empty();
    });
    ::close(failing);
    EXPECT_EQ(sink.answers, std::vector<Data>{"pbx.phones ok 192.0.2.7"});
}

TEST_F(DnsStubTest, AnswersEachKindOfQuestion) {
    ::setenv("LOCALDOMAIN", "arpa test", 1);  // as "search" in resolv.conf
    Dnsmasq server(kZone);
    DnsStub stub(onlyServers({server.address()}));
    Sink sink;
    // Found as one.test through the search domains, but reported under the name that was asked
    // for. Capitals and a final dot are kept below for the same reason.
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "one"), "one ok 192.0.2.1");
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "pbx.phones"), "pbx.phones ok 192.0.2.7");
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "One.test"), "One.test ok 192.0.2.1");
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "alias.test."), "alias.test. ok 192.0.2.1");
    EXPECT_EQ(sink.ask<DnsAAAARecord>(stub, "one.test"), "one.test ok 2001:db8::1");
    EXPECT_EQ(sink.ask<DnsSrvRecord>(stub, "_sip._udp.test"),
              "_sip._udp.test ok one.test:5060 backup.test:5070");
    EXPECT_EQ(sink.ask<DnsNaptrRecord>(stub, "test"),
              "test ok s,SIPS+D2T,_sips._tcp.test s,SIP+D2U,_sip._udp.test "
              "s,SIP+D2T,_sip._tcp.test");
    EXPECT_EQ(sink.ask<DnsCnameRecord>(stub, "alias.test"), "alias.test ok one.test");
    // The name exists but has no SRV record: an empty success, unlike none.test, which does not
    // exist.
    EXPECT_EQ(sink.ask<DnsSrvRecord>(stub, "one.test"), "one.test ok");
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "none.test"), "none.test no such name");
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "a..b"), "a..b no such name");
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "localhost"), "localhost ok 127.0.0.1");
    EXPECT_TRUE(stub.hasEntryOfType(28));
}

TEST_F(DnsStubTest, AsksTheSystemsServersAsTheyAreNow) {
    const std::string file = testing::TempDir() + "resolv.conf-" + std::to_string(::getpid());
    std::ofstream(file) << "nameserver fe80::1%lo\n";
    // The order matters: the commands run only after both calls have succeeded. Making the mounts
    // private first keeps the bind mount from spreading to other namespaces, and nodad spares the
    // wait for duplicate address detection.
    if (!enterEmptyNetwork() || !leave(CLONE_NEWNS) ||
        std::system(("ip address add fe80::1/64 dev lo nodad && mount --make-rprivate / && "
                     "mount --bind " +
                     file + " /etc/resolv.conf")
                        .c_str()) != 0) {
        GTEST_SKIP() << "needs a network of its own";
    }
    std::vector<std::string> zone = kZone;
    zone.push_back("--listen-address=fe80::1");  // as many home routers announce themselves
    std::optional<Dnsmasq> server(std::in_place, zone, 53);
    DnsStub stub({});
    Sink sink;
    EXPECT_EQ(sink.ask<DnsAAAARecord>(stub, "one.test"), "one.test ok 2001:db8::1");

    // emplace() destroys the old server before it starts the new one, so port 53 is free again.
    // The file is then rewritten in place, since the bind mount would go on showing the old one if
    // another took its name. alias.test has not been asked for yet, so no earlier answer can stand
    // in.
    server.emplace(kZone, 53);
    std::ofstream(file) << "nameserver 127.0.0.1\n";
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "alias.test"), "alias.test ok 192.0.2.1");
    ::unlink(file.c_str());
}

TEST_F(DnsStubTest, TakesAnswersThatNoDatagramHolds) {
    std::vector<std::string> zone;
    for (int i = 1; i <= 60; ++i) {
        zone.push_back("--srv-host=_sip._tcp.test,a-long-name-for-a-server.test," +
                       std::to_string(i));
    }
    Dnsmasq server(zone);
    DnsStub stub(onlyServers({server.address()}));
    Sink sink;
    const Data answer = sink.ask<DnsSrvRecord>(stub, "_sip._tcp.test");
    EXPECT_EQ(std::count(answer.begin(), answer.end(), ':'), 60);
}

TEST_F(DnsStubTest, LeavesAServerThatDoesNotAnswer) {
    Dnsmasq server(kZone);
    // This socket is open but never read: questions vanish there without the refusal that a closed
    // port gives, so only time tells.
    GenericIPAddress silent;
    const int fd = openLocalSocket(silent);
    DnsStub stub(onlyServers({silent, server.address()}));
    DnsStub::DnsSettings settings;
    EXPECT_FALSE(stub.applyReorderedNameServers(settings));

    Sink sink;
    const auto start = Clock::monoMs();
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "one.test"), "one.test ok 192.0.2.1");
    EXPECT_NEAR(static_cast<double>(Clock::monoMs() - start), 5000, 400);
    EXPECT_TRUE(stub.applyReorderedNameServers(settings));
    EXPECT_EQ(settings.nameServers, (std::vector{server.address(), silent}));
    EXPECT_FALSE(settings.includeSystemDnsServers);

    const auto again = Clock::monoMs();
    // Another type than before, as the cache could answer the first question again. The server
    // that answered now comes first, so no long wait is left.
    EXPECT_EQ(sink.ask<DnsAAAARecord>(stub, "one.test"), "one.test ok 2001:db8::1");
    EXPECT_LT(Clock::monoMs() - again, 1000u);
    closeSocket(fd);
}

TEST_F(DnsStubTest, GoesOnAtOnceWhereNobodyListens) {
    Dnsmasq server(kZone);
    Dnsmasq gone({});
    gone.stop();
    DnsStub stub(onlyServers({gone.address(), server.address()}));
    Sink sink;
    const auto start = Clock::monoMs();
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "one.test"), "one.test ok 192.0.2.1");
    server.stop();
    EXPECT_EQ(sink.ask<DnsAAAARecord>(stub, "one.test"), "one.test no response");
    // Both questions together take less than the 5 seconds that one silent server costs in
    // LeavesAServerThatDoesNotAnswer, as a closed port refuses at once.
    EXPECT_LT(Clock::monoMs() - start, 4500u);

    // Other servers take over, open questions included.
    Dnsmasq other({"--host-record=new.test,192.0.2.9"});
    GenericIPAddress silent;
    const int fd = openLocalSocket(silent);
    stub.reInit(onlyServers({silent}), true);
    sink.answers.clear();
    stub.lookup<DnsHostRecord>("new.test", DnsStub::Sip, &sink);
    EXPECT_FALSE(drive(
        stub, [&] { return !sink.answers.empty(); }, 50));
    stub.reInit(onlyServers({other.address()}), false);
    EXPECT_TRUE(drive(
        stub, [&] { return !sink.answers.empty(); }, 1000));
    EXPECT_EQ(sink.answers.front(), "new.test ok 192.0.2.9");
    closeSocket(fd);
}

TEST_F(DnsStubTest, KeepsAnswersForTheirTimeAndLongerWhenFrozenOrWithoutServers) {
    // Answers live for one second here, and growOld() sleeps a little longer, 1100 ms. The address
    // in an answer tells which of the two servers it came from.
    const auto zone = [](const std::string& address) {
        return std::vector<std::string>{"--local-ttl=1", "--host-record=one.test," + address};
    };
    const auto growOld = [] { std::this_thread::sleep_for(std::chrono::milliseconds(1100)); };
    const int port = freePort();
    std::optional<Dnsmasq> server(std::in_place, zone("192.0.2.1"), port);
    DnsStub stub(onlyServers({server->address()}));
    Sink sink;
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "one.test"), "one.test ok 192.0.2.1");
    stub.freezeCache(1);
    stub.freezeCache(2);
    server.emplace(zone("192.0.2.2"), port);
    growOld();
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "one.test"), "one.test ok 192.0.2.1");
    stub.unfreezeCache(1);
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "one.test"), "one.test ok 192.0.2.1");
    stub.unfreezeCache(2);
    stub.freezeCache(1);  // the next call: what was old before it is asked for
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "one.test"), "one.test ok 192.0.2.2");
    stub.unfreezeCache(1);

    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "two.test"), "two.test no such name");
    server->stop();
    growOld();
    // With no server to ask, an old address is still given, but an old "no such name" is not: it
    // becomes "no response".
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "one.test"), "one.test ok 192.0.2.2");
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "two.test"), "two.test no response");  // or back again
    GenericIPAddress silent;
    const int fd = openLocalSocket(silent);
    stub.reInit(onlyServers({silent}), false);
    const auto start = Clock::monoMs();
    EXPECT_EQ(sink.ask<DnsHostRecord>(stub, "one.test"), "one.test ok 192.0.2.2");
    EXPECT_LT(Clock::monoMs() - start, 2000u);
    closeSocket(fd);
}

/// Answers each question with the address 192.0.2.<count>, when it is told to.
class SlowServer {
public:
    SlowServer() : mSocket(openLocalSocket(address)) {}
    ~SlowServer() { closeSocket(mSocket); }

    /// As if the next question had not arrived.
    void drop() {
        char byte;
        ASSERT_GE(recv(mSocket, &byte, 1, 0), 0);
    }
    void answer() {
        std::string message(512, '\0');
        sockaddr_storage from{};
        socklen_t length = sizeof from;
        const auto size = recvfrom(mSocket, message.data(), message.size(), 0,
                                   reinterpret_cast<sockaddr*>(&from), &length);
        ASSERT_GT(size, 0);
        hadOptions = message[11] != 0;
        // The name starts at byte 12 and ends with a zero byte; adding 5 takes in that byte and
        // two each for type and class. For one.test the zero is at 21, which leaves 26 bytes.
        message.resize(message.find('\0', 12) + 5);  // the question alone, without options
        message[2] = '\x81';
        message[3] = '\x80';
        message[7] = 1;   // one answer
        message[11] = 0;  // nothing additional
        message += std::string("\xC0\x0C\0\1\0\1\0\0\0\x3C\0\4\xC0\0\2", 15);
        message += static_cast<char>(++mCount);
        sendto(mSocket, message.data(), message.size(), 0, reinterpret_cast<sockaddr*>(&from),
               length);
    }

    // Must be declared before mSocket: members are initialised in the order of their declaration,
    // and openLocalSocket() fills in the address while mSocket is being made.
    GenericIPAddress address;
    bool hadOptions = false;

private:
    const int mSocket;
    int mCount = 0;
};

TEST(DnsStub, LateAnswersServeThoseWhoWait) {
    SlowServer server;
    DnsStub stub(onlyServers({server.address}));
    Sink hasty;
    Sink patient;
    Sink gone;
    stub.lookup<DnsHostRecord>("one.test", DnsStub::Sip, &hasty, 0, 100);
    stub.lookup<DnsHostRecord>("one.test", DnsStub::Sip, &patient);
    stub.lookup<DnsHostRecord>("one.test", DnsStub::Sip, &gone);
    EXPECT_TRUE(drive(
        stub, [&] { return !hasty.answers.empty(); }, 1000));
    EXPECT_EQ(hasty.answers.front(), "one.test no response");
    stub.cancel(&gone);
    server.answer();
    EXPECT_TRUE(drive(
        stub, [&] { return !patient.answers.empty(); }, 1000));
    EXPECT_EQ(patient.answers, std::vector<Data>{"one.test ok 192.0.2.1"});
    EXPECT_EQ(hasty.answers.size(), 1u);
    EXPECT_TRUE(gone.answers.empty());
    // The server sends nothing this time, so the answer has to come from what the stub kept.
    EXPECT_EQ(hasty.ask<DnsHostRecord>(stub, "one.test"), "one.test ok 192.0.2.1");
}

/// As when somebody calls while he leaves a lift.
TEST(DnsStub, AsksForThoseWhoComeWhenOthersHaveWaitedInVain) {
    SlowServer server;
    DnsStub stub(onlyServers({server.address}));
    Sink early, late;
    stub.lookup<DnsHostRecord>("one.test", DnsStub::Sip, &early);
    drive(
        stub, [] { return false; }, 8000);
    stub.lookup<DnsHostRecord>("one.test", DnsStub::Sip, &late);
    EXPECT_TRUE(drive(
        stub, [&] { return !early.answers.empty(); }, 5000));
    EXPECT_EQ(early.answers, std::vector<Data>{"one.test no response"});
    ASSERT_TRUE(late.answers.empty()) << late.answers.front();
    // answer() takes the oldest datagram in the queue, so the four tries before it have to go
    // first. They do not raise the count, and the address still ends in 1.
    for (int lost = 0; lost < 4; ++lost) server.drop();
    drive(
        stub, [] { return false; }, 50);
    server.answer();
    EXPECT_TRUE(drive(
        stub, [&] { return !late.answers.empty(); }, 1000));
    EXPECT_EQ(late.answers, std::vector<Data>{"one.test ok 192.0.2.1"});
}

/// As home routers do: it answers for IPv4 addresses, and drops what else it is asked.
TEST(DnsStub, GoesOnWithoutWhatAServerIgnores) {
    SlowServer server;
    DnsStub stub(onlyServers({server.address}));
    // The first round may take 3500 ms, while the stub finds out that two questions are ignored.
    // The second gets only 1300 ms, so it cannot wait as long for them again.
    for (const std::uint64_t patience : {2500, 300}) {
        Sink sink;
        const auto start = Clock::monoMs();
        stub.lookup<DnsHostRecord>("one.test", DnsStub::Sip, &sink);
        stub.lookup<DnsAAAARecord>("one.test", DnsStub::Sip, &sink);
        stub.lookup<DnsSrvRecord>("_sip._udp.one.test", DnsStub::Sip, &sink);
        drive(
            stub, [&] { return !sink.answers.empty(); }, 50);
        // In the second round the address is already known and reaches the sink within 50 ms.
        // Calling answer() then would reply to one of the questions that this server is to ignore.
        if (sink.answers.empty()) server.answer();
        EXPECT_TRUE(drive(stub, [&] { return sink.answers.size() == 3; }));
        EXPECT_EQ(sink.answers, (std::vector<Data>{"one.test ok 192.0.2.1", "one.test no response",
                                                   "_sip._udp.one.test no response"}));
        EXPECT_LT(Clock::monoMs() - start, patience + 1000);
    }
}

TEST(DnsStub, AsksAgainWithoutOptions) {
    SlowServer server;
    DnsStub stub(onlyServers({server.address}));
    Sink sink;
    stub.lookup<DnsHostRecord>("one.test", DnsStub::Sip, &sink);
    drive(
        stub, [] { return false; }, 1700);
    server.drop();
    server.answer();
    EXPECT_FALSE(server.hadOptions);
    EXPECT_TRUE(drive(
        stub, [&] { return !sink.answers.empty(); }, 1000));
}

/// As when a network breaks down: for a moment nobody can be asked.
TEST(DnsStub, AnswersThoseWhoWaitWhileServersChange) {
    SlowServer server;
    DnsStub stub(onlyServers({server.address}));
    Sink sink;
    stub.lookup<DnsHostRecord>("one.test", DnsStub::Sip, &sink);
    drive(
        stub, [] { return false; }, 50);
    // Takes away the question sent before the change, so that answer() can only read one sent
    // after it.
    server.drop();
    stub.reInit(onlyServers({*GenericIPAddress::parse("255.255.255.255")}), false);
    stub.reInit(onlyServers({server.address}), false);
    drive(
        stub, [] { return false; }, 50);
    server.answer();
    EXPECT_TRUE(drive(
        stub, [&] { return !sink.answers.empty(); }, 1000));
}

/// A call keeps the servers that it knows as the network changes, and has to find the new gateway.
TEST(DnsStub, AsksEachNetworkForItsGatewayToIpv4) {
    if (!Dnsmasq::isInstalled()) GTEST_SKIP() << "needs dnsmasq";
    // Answers stay valid for a minute, so age does not remove them between the rounds. Still, what
    // one network said must not be given in the other.
    const Dnsmasq wifi({"--local-ttl=60"});
    const Dnsmasq mobile({"--local-ttl=60", "--host-record=ipv4only.arpa,64:ff9b::c000:aa"});
    DnsStub stub(onlyServers({wifi.address()}));
    Sink sink;
    for (int i = 0; i < 2; ++i) {
        stub.reInit(onlyServers({mobile.address()}), false);
        EXPECT_EQ(sink.ask<DnsAAAARecord>(stub, "ipv4only.arpa"),
                  "ipv4only.arpa ok 64:ff9b::c000:aa");
        stub.reInit(onlyServers({wifi.address()}), false);
        EXPECT_NE(sink.ask<DnsAAAARecord>(stub, "ipv4only.arpa"),
                  "ipv4only.arpa ok 64:ff9b::c000:aa");
    }
}

TEST(DnsStub, EndsEveryQuestionWhenItStops) {
    SlowServer server;
    DnsStub stub(onlyServers({server.address}));
    Sink sink;
    stub.lookup<DnsSrvRecord>("open.test", DnsStub::Sip, &sink);
    stub.stop();
    stub.lookup<DnsHostRecord>("late.test", DnsStub::Sip, &sink);
    // Nothing drives the stub here: both answers must come from within stop() and lookup().
    EXPECT_EQ(sink.answers, (std::vector<Data>{"open.test stopped", "late.test stopped"}));
}

TEST_F(DnsStubTest, ServesManyThreads) {
    Dnsmasq server(kZone);
    SelectInterruptor wakeUp;
    DnsStub stub(onlyServers({server.address()}), nullptr, &wakeUp);
    std::atomic<bool> isOver = false;
    std::thread owner([&] {
        while (!isOver) {
            FdSet fds;
            stub.buildFdSet(fds);
            wakeUp.buildFdSet(fds);
            // A wait that has begun knows nothing of a question that another thread asks
            // meanwhile, so wakeUp is in the set to end it.
            fds.wait(static_cast<int>(std::min(stub.getTimeTillNextProcessMS(), 1000u)));
            wakeUp.process(fds);
            stub.process(fds);
        }
    });
    struct Counter final : DnsResultSink {
        void onDnsResult(const DnsAnswer<DnsHostRecord>& answer) override {
            sum += static_cast<int>(answer.records.size());
        }
        std::atomic<int> sum = 0;
    };
    std::vector<std::thread> askers;
    for (int i = 0; i < 4; ++i) {
        askers.emplace_back([&] {
            for (int round = 0; round < 200; ++round) {
                Counter counter;
                // Each answer has one record, so a sum of 2 means that both have come. Odd rounds
                // wait for that; even rounds go straight to cancel(), perhaps with open questions.
                // The counter lives for one round only, so no callback may touch it once cancel()
                // has returned.
                stub.lookup<DnsHostRecord>("one.test", DnsStub::Stun, &counter);
                stub.lookup<DnsHostRecord>("alias.test", DnsStub::Stun, &counter);
                while (round % 2 && counter.sum < 2) std::this_thread::yield();
                stub.cancel(&counter);  // and it may go
            }
        });
    }
    // The owner must go on until the askers are done, as they wait for their answers. The flag is
    // set before the interrupt, so that the loop sees it on waking.
    for (auto& asker : askers) asker.join();
    isOver = true;
    wakeUp.interrupt();
    owner.join();
}

TEST_F(DnsStubTest, DrawsServersOfOnePriorityByTheirWeight) {
    Dnsmasq server({"--local-ttl=60", "--srv-host=_a._udp.test,never.test,1,5,0",
                    "--srv-host=_a._udp.test,rare.test,1,5,10",
                    "--srv-host=_a._udp.test,often.test,1,5,30"});
    DnsStub stub(onlyServers({server.address()}));
    Sink sink;
    std::map<Data, int> orders;
    for (int i = 0; i < 1000; ++i) ++orders[sink.ask<DnsSrvRecord>(stub, "_a._udp.test")];
    EXPECT_EQ(orders.size(), 2u);
    // With weights 30, 10 and 0, often.test leads in 30 of 40 draws, or 750 of 1000. Chance strays
    // by about 14, so 80 leaves ample room.
    EXPECT_NEAR(orders["_a._udp.test ok often.test:1 rare.test:1 never.test:1"], 750, 80);
}

TEST(DnsCache, KeepsNoGigabyteThatStrangersWrote) {
    DnsReply reply(kDnsType<DnsSrvRecord>, kDnsOk);
    reply.ttl = 86'400;
    // About 128 KB of names in one reply, or 128 MB in a thousand, as each add() gets a copy of
    // its own. The limits below let roughly 6 to 26 MB stay.
    reply.records = std::vector<DnsSrvRecord>(128, {Data(std::string(1000, 'x')), 1, 1, 1});
    const auto question = [](int i) { return DnsQuestion{33, Data(std::to_string(i))}; };
    DnsCache cache;
    int kept = 0;
    for (int i = 0; i < 1000; ++i) cache.add(question(i), std::make_shared<const DnsReply>(reply));
    for (int i = 0; i < 1000; ++i) kept += cache.find(question(i)) != nullptr;
    EXPECT_GT(kept, 50);
    EXPECT_LT(kept, 200);
}

/// 130 MB of names out of 60 KB: thousands of records point to a long one.
TEST(DnsReply, HasNoNamesOfManyKilobytes) {
    constexpr int kRecords = 2800;
    std::string message("\0\0\x81\x80\0\0", 6);
    message += {kRecords >> 8, static_cast<char>(kRecords & 0xFF), 0, 0, 0, 0};
    // 200 labels of 63 characters make a name of 12,800 bytes, where DNS allows 255.
    for (int i = 0; i < 200; ++i) message += '\x3f' + std::string(63, '\1');
    message += '\0';
    for (int i = 0; i < kRecords; ++i) {
        // The first record follows the name itself, which stands right after the header at byte
        // 12. The others refer back to it with a pointer of two bytes, so each adds only 16 bytes
        // to the message.
        if (i > 0) message += "\xC0\x0C";
        message += std::string("\0\1\0\1\0\0\0\1\0\4\x7f\0\0\1", 14);
    }
    const std::clock_t start = std::clock();
    const auto reply =
        DnsReply::parse({kDnsType<DnsHostRecord>, "a"},
                        {reinterpret_cast<const unsigned char*>(message.data()), message.size()});
    EXPECT_EQ(reply.status, kDnsServerFailed);
    EXPECT_LT(static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC, 0.02);
}

}  // namespace
}  // namespace resip
