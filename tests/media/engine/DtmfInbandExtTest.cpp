/*
 * Checks the sound that a DtmfInbandExt makes and the times at which a DtmfQueue gives up its
 * digits. The tone tests start a tone, draw it in blocks of 10 ms through sound(), and judge its
 * length in samples and how much of it lies at the expected pitches. The queue is first asked at
 * made-up times, so that its pauses can be checked to the millisecond, and then works inside a
 * Channel on the real clock, with a transport that is not ready at first.
 */
#include "media/engine/DtmfInbandExt.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>
#include <vector>

#include "Pitch.h"
#include "media/engine/Channel.h"
#include "media/engine/DtmfQueue.h"
#include "media/engine/Transport.h"

namespace webrtc {
namespace {

using resip::pitch;

/// Up to `ms` of a tone, or to its end.
std::vector<std::int16_t> sound(DtmfInbandExt& tone, int ms) {
    std::vector<std::int16_t> all, block(static_cast<std::size_t>(tone.sampleRate() / 100));
    for (int i = 0; i < ms / 10 && tone.Get10msTone(block); ++i) {
        all.insert(all.end(), block.begin(), block.end());
    }
    return all;
}

struct Piece {
    int fromMs, toMs;
    std::vector<double> pitches;  // none: silence
};

TEST(DtmfInbandExt, SignalsHaveTheirPitchesAndCadences) {
    struct Row {
        int event, ms, endMs;
        std::vector<Piece> pieces;
    };
    // `ms` is the length asked for, `endMs` the one expected. Event 17 is on for 2000 ms and off
    // for 4000, so 10,000 ms end within its second round, which is played out to 12,000. Event 31
    // has rounds of 500 ms, and after exactly 1000 a third still follows, up to 1500.
    const std::vector<Row> rows{
        {5, 160, 160, {{0, 160, {770, 1336}}}},
        {10, 100, 100, {{0, 100, {941, 1209}}}},
        {15, 100, 100, {{0, 100, {941, 1633}}}},
        // It ends with the period that is on when its time is over.
        {17, 10'000, 12'000, {{0, 2000, {440, 480}}, {2000, 6000, {}}, {6000, 8000, {440, 480}}}},
        {16, 250, 300, {{0, 300, {940, 1630}}}},
        {31, 1000, 1500, {{0, 250, {480, 620}}, {250, 500, {}}, {500, 750, {480, 620}}}},
        {34,
         1000,
         1240,
         {{0, 274, {910}}, {274, 654, {1430}}, {654, 1034, {1780}}, {1034, 1240, {}}}},
        {38, 1, 5000, {{0, 1000, {430}}, {1000, 5000, {}}}},
    };
    for (const int rate : {8000, 48'000}) {
        for (const Row& row : rows) {
            DtmfInbandExt tone(0);
            ASSERT_EQ(tone.SetSampleRate(rate), 0);
            ASSERT_EQ(tone.AddTone(row.event, row.ms, 10), 0);
            // 20 s are more than the longest row needs, so the length found is the tone's own and
            // not this limit.
            const auto all = sound(tone, 20'000);
            EXPECT_EQ(all.size(), static_cast<std::size_t>(row.endMs * rate / 1000)) << row.event;
            for (const Piece& piece : row.pieces) {
                const auto at = [&](int ms) { return static_cast<std::size_t>(ms * rate / 1000); };
                const auto part =
                    std::span(all).subspan(at(piece.fromMs), at(piece.toMs) - at(piece.fromMs));
                double share = 0;
                for (const double hertz : piece.pitches) share += pitch(part, rate, hertz);
                EXPECT_NEAR(share, piece.pitches.empty() ? 0 : 1, .05)
                    << row.event << " at " << piece.fromMs;
            }
        }
    }
}

TEST(DtmfInbandExt, APairSoundsUntilItIsStopped) {
    DtmfInbandExt tone(0);
    EXPECT_EQ(tone.StartTone(697, 1209, 37), -1);
    ASSERT_EQ(tone.StartTone(697, 1209, 36), 0);
    EXPECT_EQ(tone.StartTone(5, 10), -1);
    const auto before = sound(tone, 3000);
    // No rate was set: 3000 ms at the 48,000 Hz it begins with are 144,000 samples.
    ASSERT_EQ(before.size(), 144'000u);
    EXPECT_NEAR(pitch(before, 48'000, 700) + pitch(before, 48'000, 1210), 1, .01);
    tone.StopTone();
    EXPECT_FALSE(tone.isActive());
    ASSERT_EQ(tone.StartTone(0, 0, 10), 0);  // silence is a tone too
    EXPECT_TRUE(tone.isActive());
    EXPECT_EQ(sound(tone, 10), std::vector<std::int16_t>(480));
}

TEST(DtmfQueue, OnlyDigitsInBandWaitForATone) {
    DtmfQueue digits;
    for (const bool outOfBand : {true, true, false}) {
        digits.add({.event = 1, .outOfBand = outOfBand, .ms = 100});
    }
    // `true` says that a tone still sounds, which digits out of band need not heed. The first goes
    // at 1000 and lasts 100 ms, a pause of 100 follows, and the second may go at 1200.
    EXPECT_TRUE(digits.next(1000, true));
    EXPECT_FALSE(digits.next(1199, true)) << "that before it has just ended";
    EXPECT_TRUE(digits.next(1200, true));
    // The third digit is in band and has to wait. This call also tells the queue that a tone
    // sounded at 60,000, so the pause of 100 ms counts from there.
    EXPECT_FALSE(digits.next(60'000, true));
    EXPECT_FALSE(digits.next(60'099, false));
    EXPECT_TRUE(digits.next(60'100, false));
}

TEST(DtmfQueue, LosesNoDigitWhenTheWayOrItsThreadComesLate) {
    struct Events final : Transport {
        int SendPacket(int, const void* data, std::size_t) override {
            const auto* const packet = static_cast<const char*>(data);
            // The top bit of the second RTP byte is the marker, set on the first packet of an
            // event, so a digit counts once however many packets carry it. Byte 12 is the first
            // after the fixed header and holds the event.
            const bool isFirst = packet[1] & 0x80;
            if (isFirst) digits += static_cast<char>('0' + packet[12]);
            return 1;
        }
        int SendRTCPPacket(int, const void*, std::size_t) override { return 1; }
        bool isTransportReady() override { return isReady; }
        bool isReady = false;
        std::string digits;
    } events;
    DtmfInbandExt here(0);
    Channel channel(0, here);
    channel.setTransport(&events);
    channel.startSend();
    for (const int digit : {4, 2})
        channel.digits().add({.event = digit, .outOfBand = true, .ms = 20});
    channel.process();
    EXPECT_EQ(events.digits, "");
    events.isReady = true;
    channel.process();
    // Longer than the first digit and its pause, 20 + 100 ms, so the second is already due when
    // process() is called again.
    std::this_thread::sleep_for(std::chrono::milliseconds(150));
    for (int i = 0; i < 200 && events.digits.size() < 2; ++i) {
        channel.process();
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    channel.stopSend();
    EXPECT_EQ(events.digits, "42");
}

}  // namespace
}  // namespace webrtc
