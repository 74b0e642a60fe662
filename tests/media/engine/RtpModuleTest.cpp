// RTP and RTCP between two modules whose clock the test moves.

#include <gtest/gtest.h>

#include "base/ByteWriter.h"
#include "media/engine/rtp/ModuleRtpRtcpImpl.h"
#include "media/engine/rtp/rtcp/Report.h"

namespace webrtc {
namespace {

using Bytes = std::vector<std::uint8_t>;

// The one clock, in ms, of every End in a test. It stands still unless a test moves it, and the
// fixture sets it back so that tests do not depend on each other.
std::int64_t now;

class End final : public ModuleRtpRtcpImpl::Client {
public:
    End() { module.setReceivePayload(0, 8000); }

    bool sendRtp(std::span<const std::uint8_t> packet) override {
        sent.emplace_back(packet.begin(), packet.end());
        return true;
    }
    bool sendRtcp(std::span<const std::uint8_t> packet) override {
        reports.emplace_back(packet.begin(), packet.end());
        return true;
    }
    void onReportBlocks(const std::vector<ReportBlock>& all) override { blocks = all; }
    void onVoipMetric(const RTCPVoIPMetric&) override { ++metrics; }
    void onApplicationData(std::uint8_t subType, std::uint32_t name,
                           std::span<const std::uint8_t> data) override {
        // The top byte of the name is its first letter, so subtype 5, the name NAME and the bytes
        // of data become "5Ndata".
        application = std::to_string(subType) + static_cast<char>(name >> 24) +
                      std::string(data.begin(), data.end());
    }

    /// 20 ms of voice.
    void speak() {
        module.send(0, false, timestamp, Bytes(160));
        // Set after sending, so that whatever the module sends by itself next, a keepalive or a
        // digit, counts from the end of this voice.
        module.setTimestamp(timestamp += 160);
    }
    std::vector<RtpPacket> packets() const {
        std::vector<RtpPacket> all;
        for (const auto& bytes : sent) all.push_back(*RtpPacket::parse(bytes));
        return all;
    }

    // Built before the vectors below and destroyed after them, so it must not call back into this
    // End from its constructor or destructor. Its settings are therefore made in the body of End's
    // constructor.
    ModuleRtpRtcpImpl module{*this, [] { return now; }};
    std::uint32_t timestamp = 0;
    std::vector<Bytes> sent, reports;
    std::vector<ReportBlock> blocks;
    int metrics = 0;
    std::string application;
};

class RtpModule : public testing::Test {
protected:
    RtpModule() { now = 1'000'000; }

    static void pass(int ms, std::initializer_list<End*> ends) {
        // Moves in steps of 10 ms and lets each End work once per step, so nothing happens at a
        // finer time than that.
        for (int i = 0; i < ms; i += 10) {
            now += 10;
            for (End* end : ends) end->module.process();
        }
    }
};

TEST_F(RtpModule, KeepsASilentStreamAliveWithNumbersOfTheirOwn) {
    End end;
    end.module.setSendPayload(0, 8000);
    EXPECT_EQ(end.module.SetRTPKeepaliveStatus(true, 0, 1000), -1) << "the voice's own type";
    EXPECT_EQ(end.module.SetRTPKeepaliveStatus(true, 128, 1000), -1);
    EXPECT_EQ(end.module.SetRTPKeepaliveStatus(true, 20, 999), -1);
    EXPECT_EQ(end.module.SetRTPKeepaliveStatus(true, 20, 61'000), -1);
    ASSERT_EQ(end.module.SetRTPKeepaliveStatus(true, 20, 1000), 0);

    pass(100, {&end});
    EXPECT_EQ(end.sent.size(), 0u);
    // The first burst, after 100 ms, has twelve packets; later ones have three. Voice starts the
    // interval afresh: nothing goes out in the 1000 ms after speak(), and the step after them
    // brings the total from 13 to 16. The voice is thus packet 12, in the same row of numbers.
    pass(10, {&end});
    EXPECT_EQ(end.sent.size(), 12u);
    pass(1000, {&end});
    EXPECT_EQ(end.sent.size(), 12u);
    end.speak();
    pass(1000, {&end});
    EXPECT_EQ(end.sent.size(), 13u);
    pass(10, {&end});
    const auto packets = end.packets();
    ASSERT_EQ(packets.size(), 16u);
    for (std::size_t i = 1; i < packets.size(); ++i) {
        EXPECT_EQ(packets[i].sequenceNumber,
                  static_cast<std::uint16_t>(packets[0].sequenceNumber + i));
        EXPECT_EQ(packets[i].payload.empty(), i != 12);
        EXPECT_EQ(packets[i].payloadType, i == 12 ? 0 : 20);
    }

    end.module.SendRTPKeepaliveNow(100);  // the peer has moved
    pass(110, {&end});
    EXPECT_EQ(end.sent.size(), 19u) << "nothing of the peer arrives until it has heard of us";
    pass(500, {&end});
    EXPECT_EQ(end.sent.size(), 19u);
}

TEST_F(RtpModule, TellsABrowserWhenEachPacketCame) {
    End end;
    end.module.setTransportNumbers(3);
    const auto come = [&](std::uint16_t number) {
        Bytes packet(20);
        const auto high = static_cast<std::uint8_t>(number >> 8);
        // 0xbede opens an extension one word long. In 0x31 the 3 is the id given to
        // setTransportNumbers() and the 1 stands for two bytes of data, the number. A zero fills
        // the word, and with the header this makes 20 bytes.
        const Bytes extension{0xbe, 0xde, 0, 1, 0x31, high, static_cast<std::uint8_t>(number), 0};
        packet[0] = 0x90;
        std::copy(extension.begin(), extension.end(), packet.begin() + 12);
        end.module.noteArrival(*RtpPacket::parse(packet));
    };
    const auto told = [&] {
        end.reports.clear();
        pass(200, {&end});
        if (end.reports.size() != 1) return std::string("nothing");
        std::string text;
        const Bytes& report = end.reports[0];
        const Bytes header{0x8f, 205};
        auto at = std::search(report.begin(), report.end(), header.begin(), header.end());
        // Skips the header of the feedback and its two sources, 12 bytes in all. If there is no
        // feedback, the bound keeps the iterator at the end and the text stays empty.
        for (at += std::min<std::ptrdiff_t>(12, report.end() - at); at != report.end(); ++at) {
            char hex[3];
            std::snprintf(hex, sizeof hex, "%02x", *at);
            text += hex;
        }
        return text;
    };
    // First number, count, time / 64 ms, count of reports; what came; quarters of a millisecond.
    come(0);
    now += 20;
    come(65534);
    // Starts at 65534, although 0 came first. 0x3d09 is 15625, and 15625 * 64 ms is 1'000'000, the
    // time when 0 came. In e200 the three states are come, missing, come. 0x0050 is 80 quarters,
    // so 65534 came 20 ms after that time, and 0xffb0 is -80, which leads back to the arrival of
    // 0.
    EXPECT_EQ(told(), "fffe0003003d0900e2000050ffb00000");
    EXPECT_EQ(told(), "nothing");
    come(3);
    EXPECT_EQ(told().substr(0, 8), "00010003") << "1 and 2 are lost";
    come(30000);
    EXPECT_EQ(told().substr(0, 8), "75300001") << "another stream";
}

TEST_F(RtpModule, ADigitTakesThePlaceOfTheVoice) {
    End end;
    end.module.setSendPayload(111, 48000);
    end.module.setSending(true);
    end.speak();
    now += 20;
    ASSERT_TRUE(end.module.sendTelephoneEvent(101, 5, 100, 10));
    EXPECT_FALSE(end.module.sendTelephoneEvent(101, 6, 100, 10));
    for (int i = 0; i < 10; ++i) {
        pass(20, {&end});
        end.speak();
    }

    std::string seen;
    const auto packets = end.packets();
    // The voice has moved the timestamp by 160, and the 20 ms of waiting count at 48 to the ms,
    // 960 in all. Every packet of the digit has to keep this timestamp.
    const std::uint32_t begin = packets.at(0).timestamp + 160 + 20 * 48;
    for (const auto& packet : packets) {
        if (packet.payloadType == 0) {
            seen += packet.marker ? "Voice " : "voice ";
            continue;
        }
        ASSERT_EQ(packet.payload.size(), 4u);
        EXPECT_EQ(packet.timestamp, begin);
        EXPECT_EQ(packet.payload[0], 5);
        const int duration = packet.payload[2] << 8 | packet.payload[3];
        seen += (packet.marker ? "Begin" : "") +
                std::string(packet.payload[1] & 0x80 ? "End" : "") + std::to_string(duration) + ' ';
    }
    // The durations grow by 160 per 20 ms up to 800 for 100 ms, and the end is told three times.
    // Of the ten pieces spoken meanwhile six are withheld; the first one after the digit bears the
    // marker.
    EXPECT_EQ(seen, "voice Begin160 320 480 640 800 End800 End800 End800 Voice voice voice voice ");
}

TEST_F(RtpModule, ReportsLossJitterAndRoundTripBothWays) {
    End talker, listener;
    talker.module.setSending(true);
    talker.module.setReceiving(true);
    listener.module.setReceiving(true);
    listener.module.setStatisticsSummaryEnabled(true);
    talker.module.setCname("talker");
    listener.module.setVoipMetric({.lossRate = 7, .MOSCQ = 41, .JBabsMax = 500});

    std::size_t talkersReports = 0, listenersReports = 0;
    const auto deliver = [&](int number) {
        // One in ten is lost, and one in fifty comes twice. The doubled numbers end in 1, so none
        // of them is a lost one. The indexes below pass each report on just once.
        if (number % 10 != 0) listener.module.received(talker.sent.back());
        if (number % 50 == 1) listener.module.received(talker.sent.back());  // twice
        for (; talkersReports < talker.reports.size(); ++talkersReports) {
            now += 30;  // on its way
            EXPECT_TRUE(listener.module.receivedRtcp(talker.reports[talkersReports]));
        }
        for (; listenersReports < listener.reports.size(); ++listenersReports) {
            now += 20;
            EXPECT_TRUE(talker.module.receivedRtcp(listener.reports[listenersReports]));
        }
    };
    for (int number = 1; number <= 1499; ++number) {
        talker.speak();
        deliver(number);
        pass(20, {&talker, &listener});
    }

    const CallStatistics heard = listener.module.statistics();
    // The lost ones are 10, 20 and so on up to 1490. The last packet, 1499, does arrive, or the
    // highest number below would not match. The fraction counts in 256ths, so a tenth is about 25.
    EXPECT_EQ(heard.cumulativeLost, 149u);
    EXPECT_NEAR(heard.fractionLost, 25, 2);
    EXPECT_EQ(heard.extendedMax & 0xffff, talker.packets().back().sequenceNumber);
    ASSERT_EQ(talker.blocks.size(), 1u);
    EXPECT_EQ(talker.blocks[0].sender_SSRC, listener.module.localSsrc());
    EXPECT_NEAR(talker.blocks[0].fractionLost, 25, 2);
    // 30 ms there and 20 ms back, and on top of that the time a report waits for the next call of
    // deliver().
    EXPECT_NEAR(talker.module.statistics().rttMs, 62, 13);
    EXPECT_NEAR(heard.rttMs, 62, 13) << "known to one who sends nothing, too";

    EXPECT_EQ(talker.metrics, 1);
    ASSERT_TRUE(talker.module.remoteVoipMetric());
    EXPECT_EQ(talker.module.remoteVoipMetric()->lossRate, 7);
    EXPECT_EQ(talker.module.remoteVoipMetric()->MOSCQ, 41);
    EXPECT_EQ(talker.module.remoteVoipMetric()->JBabsMax, 500);
    ASSERT_TRUE(talker.module.remoteStatisticsSummary());
    const StatisticsSummary summary = *talker.module.remoteStatisticsSummary();
    const int span = static_cast<std::uint16_t>(summary.end_seq - summary.begin_seq);
    EXPECT_NEAR(static_cast<int>(summary.lost_packets), span / 10, 1);
    EXPECT_NEAR(static_cast<int>(summary.dup_packets), span / 50, 1);
    EXPECT_EQ(listener.module.remoteStatisticsSummary(), std::nullopt);
}

TEST_F(RtpModule, APeerWhoseClockPausesOrJumpsHasNoJitter) {
    End talker, listener;
    // As an unsigned number, -70'000 wraps and so sets the timestamp back. After each second of
    // voice the clock runs 5 s on while the timestamps stand still, and neither that nor a jump
    // may count as jitter.
    for (const std::uint32_t jump : {0, 0, 1'000'000'000, -70'000}) {
        talker.timestamp += jump;
        for (int i = 0; i < 50; ++i) {
            talker.speak();
            listener.module.received(talker.sent.back());
            pass(20, {&talker, &listener});
        }
        pass(5000, {&talker, &listener});  // on hold
    }
    // Not zero at first, so that the zeros below must come from jitter().
    unsigned average = 1, most = 1;
    listener.module.jitter(average, most);
    EXPECT_EQ(average, 0u);
    EXPECT_EQ(most, 0u);
}

// Or pictures would give way to what others send in the other direction.
TEST_F(RtpModule, KnowsHowLongReportsHaveWaitedOnTheirWay) {
    const struct {
        int lateMs;
        bool saysWhenItLeft;
    } reports[] = {{0, true}, {400, true}, {0, true}, {400, true}, {0, false}};
    End alice, bob;
    for (End* end : {&alice, &bob}) {
        end->module.setSendPayload(0, 8000);
        end->module.setSending(true);
        end->module.setReceiving(true);
        end->speak();
    }
    // Drops what was reported so far and then goes on step by step until a new report appears, so
    // that it is fresh when handed over. Only the given End works meanwhile, although the clock is
    // shared.
    const auto next = [](End& end) {
        pass(10'000, {&end});
        end.reports.clear();
        while (end.reports.empty()) pass(10, {&end});
        return end.reports.back();
    };
    for (const auto& report : reports) {
        // One who only receives sends reports without a time of their own. The wait on the way
        // cannot be told then and has to read 0, as in the last row.
        bob.module.setSending(report.saysWhenItLeft);
        bob.module.receivedRtcp(next(alice));
        alice.speak();
        pass(10'000, {&bob});
        bob.module.received(alice.sent.back());  // else there is nothing to report
        bob.reports.clear();
        while (bob.reports.empty()) pass(10, {&bob});
        now += report.lateMs;
        ASSERT_TRUE(alice.module.receivedRtcp(bob.reports.back()));
        EXPECT_NEAR(alice.blocks.at(0).returnWaitMs, report.lateMs, 2) << &report - reports;
    }
}

// Many take the time that our report lay with them from a clock that can be set.
TEST_F(RtpModule, KnowsTheRoundTripAlthoughAPeersClockIsSet) {
    End end;
    end.module.setSendPayload(0, 8000);
    end.module.setSending(true);
    end.speak();
    while (end.reports.empty()) pass(10, {&end});
    const auto ours = Report::read(RtcpPacket::parse(end.reports.back())->front());
    now += 100;
    for (const int secondsThere : {0, 3600, -3600}) {
        Report report;
        report.ssrc = 7;
        ReceptionReport& block = report.blocks.emplace_back();
        block.source = end.module.localSsrc();
        // The peer repeats the middle 32 bits of the 64-bit time in our report, by which we know
        // when it left.
        block.lastSenderReport = static_cast<std::uint32_t>(ours->sender->ntp >> 16);
        // Counted in units of 1/65536 s. An hour is far more than the 100 ms since our report, and
        // minus an hour wraps to a huge number. In either case the round trip must still read 100.
        block.delaySinceSenderReport = static_cast<std::uint32_t>(secondsThere * 0x1'0000);
        Bytes bytes(100);
        resip::ByteWriter out(bytes);
        report.write(out);
        ASSERT_TRUE(end.module.receivedRtcp(out.written()));
        EXPECT_NEAR(end.module.statistics().rttMs, 100, 1) << secondsThere;
    }
}

TEST_F(RtpModule, FollowsAStreamThatBeginsAfreshAndNoStray) {
    const auto packet = [](std::uint8_t ssrc, int number) {
        return Bytes{0x80,
                     0,
                     static_cast<std::uint8_t>(number >> 8),
                     static_cast<std::uint8_t>(number),
                     0,
                     0,
                     0,
                     0,
                     0,
                     0,
                     0,
                     ssrc,
                     1};
    };
    End end;
    const struct {
        std::uint8_t ssrc;
        int number;
        bool isHeard;
    } cases[] = {{1, 10, true},     {1, 12, true},      {1, 11, true},  {2, 500, false},
                 {1, 15, true},     {2, 501, false},    {2, 502, true}, {1, 14, false},
                 {2, 503, true},    {2, 40'000, false}, {2, 504, true}, {2, 40'001, false},
                 {2, 40'002, true}, {2, 40'003, true}};
    // A strange source or a leap in the numbers is heard once two such packets with successive
    // numbers come directly after each other. 500 and 501 do not suffice, as 15 was heard in
    // between; 502 right after 501 does. In the same way 504 parts 40'000 from 40'001, and 40'002
    // is the first to be heard.
    for (const auto& c : cases) {
        const Bytes bytes = packet(c.ssrc, c.number);
        EXPECT_EQ(end.module.received(bytes).has_value(), c.isHeard) << c.number;
    }
    EXPECT_EQ(end.module.remoteSsrc(), 2u);
    // Both are 13 and 14 of the first stream, as 14 came after the change of source. The leap from
    // 504 to 40'002 adds nothing.
    EXPECT_EQ(end.module.statistics().cumulativeLost, 2u) << "of both streams";
}

// Behind a PBX a transferred call goes on with another source, whose number may be any.
TEST_F(RtpModule, TellsFirstWhatWasReportedLast) {
    End end;
    for (const std::uint32_t peer : {2, 1, 3}) {
        Report report;
        report.ssrc = peer;
        report.blocks.emplace_back().source = end.module.localSsrc();
        Bytes bytes(100);
        resip::ByteWriter out(bytes);
        report.write(out);
        pass(1000, {&end});
        ASSERT_TRUE(end.module.receivedRtcp(out.written()));
        // The peers report in the order 2, 1, 3, so neither the order of their numbers nor that of
        // their first reports would do.
        EXPECT_EQ(end.module.reportBlocks().at(0).sender_SSRC, peer);
    }
}

TEST(RtpPacket, ReadsWithinItsEnd) {
    const Bytes header{0x80, 0x80, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3};
    const struct {
        const char* what;
        std::uint8_t first;
        Bytes rest;
        int payload;  // bytes; -1: no packet
    } cases[] = {
        {"payload", 0x80, {1, 2}, 2},
        {"nothing", 0x80, {}, 0},
        {"another version", 0x40, {1, 2}, -1},
        {"two more sources", 0x82, {0, 0, 0, 1, 0, 0, 0, 2, 9}, 1},
        {"fewer sources than announced", 0x82, {0, 0, 0, 1}, -1},
        {"extension", 0x90, {0, 0, 0, 1, 1, 2, 3, 4, 9, 9}, 2},
        {"an extension past the end", 0x90, {0, 0, 0xff, 0xff, 1, 2, 3, 4}, -1},
        {"padding", 0xa0, {9, 0, 0, 3}, 1},
        {"more padding than bytes", 0xa0, {9, 0, 0, 5}, -1},
    };
    for (const auto& c : cases) {
        Bytes bytes = header;
        // The first byte holds the version and the flags that give the rest its meaning. With 0xa0
        // the last byte counts the padding, itself included: of {9, 0, 0, 3} one byte remains,
        // while 5 is more than there are.
        bytes[0] = c.first;
        bytes.insert(bytes.end(), c.rest.begin(), c.rest.end());
        const auto packet = RtpPacket::parse(bytes);
        EXPECT_EQ(packet ? static_cast<int>(packet->payload.size()) : -1, c.payload) << c.what;
    }
    EXPECT_FALSE(RtpPacket::parse(std::span(header).first(11)));
}

TEST_F(RtpModule, TakesOnlyWholeCompounds) {
    const Bytes application{0x85, 204, 0, 3, 0, 0, 0, 1, 'N', 'A', 'M', 'E', 'd', 'a', 't', 'a'};
    End end;
    Bytes broken = application;
    // The length field of 3 means four words, the 16 bytes of the whole. With one byte more, the
    // valid packet in front must not be acted on either, so application and lastRtcpMs() are
    // checked before the good one goes in.
    broken.push_back(0x80);
    EXPECT_FALSE(end.module.receivedRtcp(broken));
    EXPECT_FALSE(end.module.receivedRtcp({}));
    EXPECT_EQ(end.application, "");
    EXPECT_EQ(end.module.lastRtcpMs(), 0);
    EXPECT_TRUE(end.module.receivedRtcp(application));
    EXPECT_EQ(end.application, "5Ndata");
    EXPECT_EQ(end.module.lastRtcpMs(), now);
}

}  // namespace
}  // namespace webrtc
