/*
 * Checks the rating that callQuality gives to a set of network figures, then the statistics record
 * that a live call writes to the phone's log. The second test connects two local peers, has a
 * logger keep the newest record, and looks for fixed pieces of JSON text in it.
 */
#include <orvane/PeerConnectionManagerInternal.h>
#include <orvane/PhoneLogger.h>

#include "TestPeer.h"
#include "peer/MediaStatisticsLog.h"

namespace Orvane::PeerConnection {
namespace {

TEST(MediaStatistics, RateACallByItsNetwork) {
    const NetworkFigures good{
        .jitterMs = 10, .packetsReceived = 500, .rttMs = 100, .sinceLastPacketMs = 20};
    // Takes a copy of the good figures for each case, so one change at a time decides the rating
    // and cases cannot influence each other.
    const auto with = [&](auto change) {
        NetworkFigures figures = good;
        change(figures);
        return callQuality(figures);
    };
    EXPECT_EQ(callQuality(good), 1);
    EXPECT_EQ(with([](auto& figures) { figures.rttMs = 0; }), 1);
    // The loss counts in 256ths, as in RTCP reports: 13 / 256 is 5.1 %, and 51 / 256 on the next
    // line is 19.9 %.
    EXPECT_EQ(with([](auto& figures) { figures.fractionLost = 13; }), 2);  // 5 %
    EXPECT_EQ(with([](auto& figures) { figures.fractionLost = 51; }), 3);  // 20 %
    EXPECT_EQ(with([](auto& figures) { figures.rttMs = 900; }), 3);
    EXPECT_EQ(with([](auto& figures) { figures.packetsReceived = 0; }), 0);
    EXPECT_EQ(with([](auto& figures) { figures.sinceLastPacketMs = 1000; }), 0);
}

/// Keeps the latest record.
struct Records final : PhoneLogger {
    std::mutex mutex;  ///< guards the next
    std::string record;

    bool operator()(LogLevel, const char*, const char*, const char*, int, const char* message,
                    const char*) override {
        const std::string_view line(message);
        const auto at = line.find("{\"functionName\":\"logMediaStatistics\"");
        const std::lock_guard lock(mutex);
        if (at != line.npos) record = line.substr(at);
        return true;
    }
};

TEST(MediaStatistics, WriteWhatAStreamReceives) {
    // Declared before the peers and therefore destroyed after them, because alice's phone holds a
    // pointer to it.
    Records records;
    TestPeer alice("127.0.0.1", 440), bob("127.0.0.1", 1000);
    alice.phone->setCallbackLoggingEnabled(&records, true);
    for (TestPeer* peer : {&alice, &bob}) {
        peer->peers->configureMedia(peer->pc, peer->peers->createMediaStream(), peer->audio);
    }
    agree(alice, bob);
    alice.peers->startLoggingMediaStatistics(alice.pc);
    const auto has = [&](const char* text) {
        // The logger may write from another thread while the test searches, hence the lock.
        const std::lock_guard lock(records.mutex);
        return records.record.find(text) != records.record.npos;
    };
    EXPECT_TRUE(alice.until([&] { return has("\"callQuality\":\"Good\""); }, 15'000))
        << records.record;
    for (const char* text : {"\"mediaType\":\"Audio\"", "\"decoderPlName\":\"opus\"",
                             "\"encoderPlName\":\"opus\"", "\"remoteEndpoint\":\"127.0.0.1:"}) {
        EXPECT_TRUE(has(text)) << text << records.record;
    }
    EXPECT_FALSE(has("\"packetsRx\":0,"));
    alice.release();
}

}  // namespace
}  // namespace Orvane::PeerConnection
