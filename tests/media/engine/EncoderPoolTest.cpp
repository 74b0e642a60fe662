/*
 * Runs whole engines whose transports are slow, to see that encoder threads which fall behind lose
 * no packet, do not block a channel that stops, and give few warnings. The transports delay the
 * thread that sends, and Stalling also notes the RTP header of each packet. They are declared
 * before the engine that uses them, so they are destroyed after it.
 */
#include "media/engine/EncoderPool.h"

#include <gtest/gtest.h>

#include <thread>

#include "TestEngine.h"
#include "base/trace/Trace.h"

namespace webrtc {
namespace {

using namespace std::chrono_literals;

/// Writes down the numbers and timestamps of a channel, and holds up the one who sends when told
/// to.
struct Stalling final : Transport {
    int SendPacket(int, const void* data, std::size_t) override {
        // exchange() clears the flag as it reads it, so one request holds up one packet.
        if (stallOnce.exchange(false)) std::this_thread::sleep_for(100ms);
        const auto* const bytes = static_cast<const std::uint8_t*>(data);
        // RTP puts the high byte first: the sequence number is in bytes 2 and 3, the timestamp in
        // 4 to 7. The top byte is widened before its shift, since 24 places could overflow an int.
        numbers.push_back(static_cast<std::uint16_t>(bytes[2] << 8 | bytes[3]));
        timestamps.push_back(static_cast<std::uint32_t>(bytes[4]) << 24 | bytes[5] << 16 |
                             bytes[6] << 8 | bytes[7]);
        return 1;
    }
    int SendRTCPPacket(int, const void*, std::size_t) override { return 1; }

    std::atomic<bool> stallOnce{false};
    std::vector<std::uint16_t> numbers;
    std::vector<std::uint32_t> timestamps;
};

struct Slow final : Transport {
    int SendPacket(int, const void*, std::size_t) override {
        std::this_thread::sleep_for(4ms);
        return 1;
    }
    int SendRTCPPacket(int, const void*, std::size_t) override { return 1; }
};

TEST(EncoderPool, LosesNothingWhenAThreadIsLate) {
    std::vector<Stalling> transports(50);
    TestEngine engine(440, {.encoderThreads = 2});
    for (auto& transport : transports) engine.call(transport);
    std::this_thread::sleep_for(300ms);
    transports[7].stallOnce = true;
    std::this_thread::sleep_for(500ms);
    engine.end();
    // The vectors have no lock, so they are read only after end(). 800 ms in packets of 20 ms make
    // about 40 of them, and 20 ms at 8000 Hz are the 160 steps of the timestamp.
    for (const auto& transport : transports) {
        ASSERT_GT(transport.numbers.size(), 30u);
        for (std::size_t i = 1; i < transport.numbers.size(); ++i) {
            EXPECT_EQ(transport.numbers[i],
                      static_cast<std::uint16_t>(transport.numbers[i - 1] + 1));
            EXPECT_EQ(transport.timestamps[i] - transport.timestamps[i - 1], 160u);
        }
    }
}

// Who hangs up is what helps threads that have too much to do.
TEST(EncoderPool, LetsChannelsEndWhileItsThreadsCannotKeepUp) {
    std::vector<Slow> transports(6);
    TestEngine engine(440, {.encoderThreads = 1});
    CodecInst codec = TestEngine::codec("PCMU");
    // 80 samples are 10 ms at 8000 Hz. In that time six channels ask one thread for 6 * 4 = 24 ms
    // of sending, so it can never catch up.
    codec.pacsize = 80;
    std::vector<int> channels;
    for (auto& transport : transports) channels.push_back(engine.call(transport, codec));
    std::this_thread::sleep_for(300ms);
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(engine.base().StopSend(channels[2]), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 500ms);
}

struct Warnings final : TraceCallback {
    void Print(int kind, const char*, int) override {
        count += kind == static_cast<int>(TraceKind::Warning);
    }
    std::atomic<int> count{0};
};

TEST(EncoderPool, WarnsOnceWhenItsWorkTakesLongerThanTheSoundLasts) {
    // Static, because the callback stays set after the test has ended.
    static Warnings warnings;
    Trace::setCallback(warnings);
    Trace::setMask(static_cast<std::uint32_t>(TraceKind::Warning));
    Stalling transport;
    TestEngine engine(440);
    engine.call(transport);
    for (int i = 0; i < 4; ++i) {
        transport.stallOnce = true;
        std::this_thread::sleep_for(150ms);
    }
    engine.end();
    EXPECT_GE(warnings.count, 1);
    EXPECT_LE(warnings.count, 2) << "one for each direction";
}

}  // namespace
}  // namespace webrtc
