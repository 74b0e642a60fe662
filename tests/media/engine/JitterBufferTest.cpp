// The jitter buffer against networks of all kinds, in the test's own time.

#include "media/engine/jitter/JitterBuffer.h"

#include <gtest/gtest.h>

#include <random>

#include "Pitch.h"
#include "media/engine/coding/CodecTable.h"
#include "media/engine/jitter/PacketBuffer.h"

namespace webrtc {
namespace {

using resip::pitch;
using Sound = std::vector<std::int16_t>;

/// A sender of packets of 20 ms, at first PCMU, and the buffer at the other end of its network.
class JitterBufferTest : public testing::Test {
protected:
    JitterBufferTest() {
        use("PCMU");
        buffer.bind(101, CreateAudioDecoder(20));
    }

    // Looks the codec up by name and works on a copy, so the table stays as it is. For PCMU,
    // pacsize becomes 8000 / 1000 * 20 = 160. An unknown name changes nothing. Number, timestamp
    // and ssrc run on, so a test can change the codec in mid-stream.
    void use(const std::string& name, int ms = 20) {
        for (CodecInst codec : CodecTable::codecs()) {
            if (codec.plname != name) continue;
            codec.pacsize = codec.plfreq / 1000 * ms;
            packetMs = ms;
            mType = static_cast<std::uint8_t>(codec.pltype);
            mCodec = codec;
            renewEncoder();
            buffer.bind(mType, CreateAudioDecoder(CodecTable::decoderIdentifier(codec)));
            return;
        }
    }

    void renewEncoder() { mEncoder = CodecTable::createEncoder({mCodec}); }

    static constexpr double kRain = 0, kChord = -1;  // in place of a pitch

    /// A packet of a whistle, of rain or of a chord.
    std::vector<std::uint8_t> whistle(double hertz = 1000) {
        std::vector<std::uint8_t> payload(mEncoder->maxEncodedBytes());
        // An encoder may need several blocks of 10 ms for one packet and gives 0 bytes until then.
        // The payload keeps its full size meanwhile and is cut to length only in the round that
        // ends the loop.
        for (std::size_t bytes = 0; bytes == 0; payload.resize(bytes ? bytes : payload.size())) {
            Sound block(static_cast<std::size_t>(mEncoder->sampleRate() / 100));
            for (auto& sample : block) {
                // The angle is kept from packet to packet and across a change of the sample rate,
                // so the whistle itself has no jump that could be blamed on the buffer.
                mAngle += 2 * std::numbers::pi * hertz / mEncoder->sampleRate();
                const double rain = static_cast<double>(mRandom()) / 2147483648.0 - 1;
                sample = static_cast<std::int16_t>(8000 * (hertz == kRain    ? rain
                                                           : hertz == kChord ? chord()
                                                                             : std::sin(mAngle)));
            }
            bytes = mEncoder->encode(0, block, payload).bytes;
        }
        return payload;
    }
    void arrive(std::uint8_t type, std::span<const std::uint8_t> payload) {
        buffer.insert({type, false, number, timestamp, ssrc, payload});
    }
    void sendOne(double hertz = 1000) {
        arrive(mType, whistle(hertz));
        ++number;
        // In units of the timestamp, not in samples: 8 * 20 = 160 for PCMU, 48 * 20 = 960 for
        // opus. G722 is sampled at 16 kHz but stamped at 8 kHz.
        timestamp += static_cast<std::uint32_t>(mEncoder->timestampRate() / 1000 * packetMs);
    }
    /// Plays for that long and reads the reports.
    Sound play(int ms) {
        Sound sound;
        // Each pull takes 480 samples, 10 ms at 48 kHz, so other lengths are rounded up to the
        // next ten. The reports add up over the whole test.
        for (; ms > 0; ms -= 10) {
            std::array<std::int16_t, 480> block;
            buffer.pull(block);
            sound.insert(sound.end(), block.begin(), block.end());
            for (JitterReport report; buffer.nextReport(report);) {
                ++reports[report.kind];
                packets[report.kind] += report.packets;
            }
        }
        return sound;
    }
    /// Packets that come in time, played at once.
    Sound talk(int count, double hertz = 1000) {
        Sound sound;
        for (; count > 0; --count) {
            sendOne(hertz);
            const Sound part = play(packetMs);
            sound.insert(sound.end(), part.begin(), part.end());
        }
        return sound;
    }

    JitterBuffer buffer;
    // Both start shortly before they wrap, so that the tests cross that point: the number does
    // after 36 packets, the timestamp after 65536 / 160, about 410 packets of PCMU.
    std::uint32_t ssrc = 1, timestamp = 0xffff'0000;
    std::uint16_t number = 65'500;
    int packetMs = 20;
    std::map<int, int> reports, packets;

private:
    /// A seventh chord, whose periods are never quite the same.
    double chord() {
        mChordSeconds += 1. / mEncoder->sampleRate();
        double sum = 0;
        for (const double hertz : {196., 247., 294., 370., 494.}) {
            sum += std::sin(2 * std::numbers::pi * hertz * mChordSeconds) / 5;
        }
        return sum;
    }

    CodecInst mCodec;
    std::unique_ptr<AudioEncoder> mEncoder;
    std::uint8_t mType = 0;
    double mAngle = 0, mChordSeconds = 0;
    std::mt19937 mRandom;
};

TEST_F(JitterBufferTest, PlaysOnThroughLossDelayAndDoubles) {
    struct Arrival {
        std::vector<std::uint8_t> payload;
        std::uint32_t timestamp, ssrc;
        std::uint16_t number;
    };
    // Sorted by time of arrival, so packets whose delays differ enough overtake each other. Two
    // may share a moment, as a packet and its copy do once the delays have ended.
    std::multimap<double, Arrival> network;
    std::mt19937 random(1);
    const auto delay = [&] { return 40.0 * static_cast<double>(random()) / 4294967296.0; };
    int dropped = 0;
    double now = 0;
    for (int i = 0; i < 1500; ++i, ++number, timestamp += 160) {
        // One packet every 19.996 ms: after 1500 of them the sender is 6 ms ahead of the player.
        now += 20 * (1 - 200e-6);  // its clock is fast
        if (i == 750) {
            ssrc = 2;
            number = 7;
        }
        const Arrival arrival{whistle(), timestamp, ssrc, number};
        // Loses 75 of 1500. The whistle is encoded already, and number and timestamp still move
        // on, so the buffer meets a true hole. A packet that is doubled below is never a lost one:
        // its i ends in 1, here it ends in 3.
        if (i % 20 == 13) {
            ++dropped;
            continue;
        }
        const bool isWild = i < 1000;
        network.emplace(now + (isWild ? delay() : 0), arrival);
        if (i % 30 == 1) network.emplace(now + (isWild ? delay() : 0), arrival);
    }

    Sound heard;
    int waitInStorm = 0;
    for (int ms = 0; ms < 30'000; ms += 10) {
        for (; !network.empty() && network.begin()->first <= ms; network.erase(network.begin())) {
            const Arrival& arrival = network.begin()->second;
            buffer.insert(
                {0, false, arrival.number, arrival.timestamp, arrival.ssrc, arrival.payload});
        }
        const Sound part = play(10);
        heard.insert(heard.end(), part.begin(), part.end());
        if (ms == 19'000) waitInStorm = buffer.statistics().preferredBufferSizeMs;
    }
    EXPECT_GT(pitch(std::span(heard).subspan(4800), 48'000, 1000), 0.97);
    EXPECT_NEAR(packets[JitterReport::Missing], dropped, 8) << "and a few that came too late";
    EXPECT_EQ(reports[JitterReport::Periodic], 2);
    EXPECT_GT(waitInStorm, 45);
    const NetworkStatistics statistics = buffer.statistics();
    EXPECT_LE(statistics.preferredBufferSizeMs, 30) << "the wait is short again";
    EXPECT_LE(statistics.maxWaitingTimeMs, 40);
    // A rate of 1 << 14 means everything, so one packet in twenty is about 819.
    EXPECT_NEAR(statistics.currentEffectivePacketLossRate, (1 << 14) / 20, 100);
}

TEST_F(JitterBufferTest, SilenceIsNoLoss) {
    talk(50);
    arrive(13, std::vector<std::uint8_t>{50});  // 50 dB below full scale
    ++number;
    timestamp += 160;
    const Sound silence = play(8000);
    double energy = 0;
    for (std::size_t i = silence.size() / 2; i < silence.size(); ++i) {
        energy += static_cast<double>(silence[i]) * silence[i];
    }
    const double level = std::sqrt(energy / static_cast<double>(silence.size() / 2));
    EXPECT_NEAR(20 * std::log10(level / 32768), -50, 2);

    // The 8 s just played, at 8 kHz, less the 160 already added for the noise packet. The voice is
    // thus stamped for the moment when it is sent, and the numbers show no gap.
    timestamp += 8000 * 8 - 160;
    const Sound voice = talk(20, 600);
    EXPECT_GT(pitch(std::span(voice).last(9600), 48'000, 600), 0.98);
    // A keepalive has no sound; some peers give its number to the next packet as well.
    arrive(20, {});
    play(500);
    timestamp += 4000;
    talk(20);
    EXPECT_EQ(packets[JitterReport::Missing], 0);
    EXPECT_EQ(buffer.discardedPackets(), 0u);
}

TEST_F(JitterBufferTest, TellsHowMuchWasLostAndNothingElse) {
    use("opus");
    for (int i = 0; i < 20; ++i) {  // silence, of which the sender leaves out most
        talk(1);
        play(380);
        // Only the timestamp moves on by these 380 ms. The numbers stay in a row, which tells a
        // pause from a loss.
        timestamp += 48 * 380;
    }
    EXPECT_EQ(buffer.statistics().currentSynthesizedAudioInsertRate, 0);
    constexpr int kOutage = 700;
    number += kOutage;
    timestamp += 48 * 20 * kOutage;
    play(20 * kOutage);
    talk(5);
    EXPECT_EQ(packets[JitterReport::Missing], kOutage);
}

TEST_F(JitterBufferTest, GoesOnWhenTheSenderChangesItsCodec) {
    Sound heard = talk(25);
    for (const char* name : {"opus", "G722", "PCMA", "opus"}) {
        use(name);
        const Sound part = talk(25);
        heard.insert(heard.end(), part.begin(), part.end());
    }
    EXPECT_GT(pitch(std::span(heard).subspan(4800), 48'000, 1000), 0.98);
    // A whistle of 1000 Hz peaks near 8000 ten times in each block of 10 ms. This finds a hole too
    // short to lower the pitch of the whole.
    for (std::size_t at = 4800; at < heard.size(); at += 480) {
        const auto end = heard.begin() + static_cast<std::ptrdiff_t>(at + 480);
        EXPECT_GT(*std::max_element(end - 480, end), 6000) << "a hole at " << at / 48 << " ms";
    }
}

TEST_F(JitterBufferTest, ASenderThatBeginsAnewIsNoBang) {
    const auto loudest = [&](int packets) {
        const Sound sound = talk(packets);
        return *std::max_element(sound.begin(), sound.end());
    };
    for (const char* name : {"opus", "G722"}) {
        use(name);
        talk(25);
        // The encoder now starts blank, while the decoder has the old sound behind it. Carried
        // over, that state could make the first packets far louder than the whistle, whose
        // amplitude is 8000.
        renewEncoder();
        ++ssrc;
        EXPECT_LT(loudest(25), 9000) << name;
    }
    play(2000);
    renewEncoder();
    // G722 is still in use, whose timestamps run at 8 kHz. Neither ssrc nor number gives a sign
    // this time, only the 2 s in the timestamp.
    timestamp += 2 * 8000;
    EXPECT_LT(loudest(25), 9000) << "after a hold";
}

TEST_F(JitterBufferTest, HearsASenderWhoseClockStoodStill) {
    talk(100);
    // By their timestamps, the packets that follow are 1500 ms late. Forty of them give the buffer
    // 800 ms to settle; the change to 600 Hz then proves that new sound is heard.
    play(1500);  // and its timestamps go on as if nothing had been
    talk(40);
    const Sound heard = talk(20, 600);
    EXPECT_GT(pitch(std::span(heard).last(9600), 48'000, 600), 0.98);
}

TEST_F(JitterBufferTest, ADigitFillsTheHoleThatItsSenderLeaves) {
    talk(20);
    Sound heard;
    for (int i = 0; i < 8; ++i) {
        const bool isEnd = i >= 5;  // 100 ms, told three times
        // Gives 160, 320, 480, 640 and from then on 800, which is 100 ms at 8 kHz. All eight
        // packets bear the timestamp of the digit's beginning, so that moves on only after the
        // loop.
        const int duration = std::min(i + 1, 5) * 160;
        arrive(101, std::vector<std::uint8_t>{5, static_cast<std::uint8_t>(isEnd ? 0x8a : 10),
                                              static_cast<std::uint8_t>(duration >> 8),
                                              static_cast<std::uint8_t>(duration)});
        ++number;
        const Sound part = play(20);
        heard.insert(heard.end(), part.begin(), part.end());
    }
    timestamp += 8 * 160;
    // From 30 to 90 ms, well within the tone. The digit 5 is made of 770 and 1340 Hz in equal
    // parts, so each has about half. From 130 ms on, at sample 6240, it must be gone.
    const std::span<const std::int16_t> tone = std::span(heard).subspan(1440, 2880);
    EXPECT_NEAR(pitch(tone, 48'000, 770), 0.5, 0.1);
    EXPECT_NEAR(pitch(tone, 48'000, 1340), 0.5, 0.1);
    EXPECT_LT(pitch(std::span(heard).subspan(6240), 48'000, 770), 0.1);
    const Sound voice = talk(10);
    EXPECT_GT(pitch(std::span(voice).last(4800), 48'000, 1000), 0.98);
    EXPECT_EQ(packets[JitterReport::Missing], 0);

    // All that we hear of the next is that it has lasted 6 s.
    arrive(101, std::vector<std::uint8_t>{5, 0x8a, 0xbb, 0x80});
    ++number;
    play(200);
    EXPECT_LT(pitch(play(200), 48'000, 770), 0.1);
}

TEST_F(JitterBufferTest, IsSoonNoLaterThanItHasToBe) {
    use("PCMU", 10);
    talk(100);
    play(300);
    // These 30 packets make up for the 300 ms played without any. As talk() then brings just as
    // much as it plays, the surplus goes away only if the buffer shortens the sound.
    for (int i = 0; i < 30; ++i) sendOne();  // all that the network held back
    EXPECT_GT(buffer.statistics().currentBufferSizeMs, 250);
    talk(400);
    EXPECT_LT(buffer.statistics().currentBufferSizeMs, 20) << "4 s after a pause of the network";
    play(2000);
    for (int i = 0; i < 200; ++i) sendOne();
    talk(1300, 150);
    EXPECT_LT(buffer.statistics().currentBufferSizeMs, 20) << "after a long one, with a low voice";
    play(2000);
    for (int i = 0; i < 200; ++i) sendOne(kRain);
    talk(1300, kRain);
    EXPECT_LT(buffer.statistics().currentBufferSizeMs, 120) << "a sound without any period";
    talk(200);

    for (int i = 0; i < 50; ++i) {
        const std::uint32_t late = timestamp;
        const std::uint16_t lateNumber = number;
        // It bears the number and timestamp of the first packet that talk() sends next, and comes
        // 200 ms after that one. Fifty such latecomers must neither lengthen the wait nor count as
        // discarded.
        const auto copy = whistle();
        talk(20);
        buffer.insert({0, false, lateNumber, late, ssrc, copy});
    }
    EXPECT_LT(buffer.statistics().preferredBufferSizeMs, 30) << "copies tell nothing";
    EXPECT_EQ(buffer.discardedPackets(), 0u);
}

TEST_F(JitterBufferTest, AChordDoesNotCrackleForAFewMilliseconds) {
    buffer.setMinimumDelay(60);
    talk(100, kChord);
    // Leaves 30 ms more in the buffer than it needs. They have to stay there, since a cut in a
    // chord would be heard.
    buffer.setMinimumDelay(30);
    talk(100, kChord);
    EXPECT_EQ(buffer.statistics().currentAccelerateRate, 0);
}

TEST_F(JitterBufferTest, IsReadyForANetworkThatStandsStillAgainAndAgain) {
    talk(100);
    for (int i = 0; i < 3; ++i) {
        play(600);
        for (int held = 0; held < 30; ++held) sendOne();
        talk(350);
    }
    EXPECT_GT(buffer.statistics().currentBufferSizeMs, 200) << "7 s after the third time";
}

TEST_F(JitterBufferTest, PlaysPacketsOfAnyLength) {
    std::vector<std::uint8_t> payload;
    for (int i = 0; i < 8; ++i) {
        const auto part = whistle();
        payload.insert(payload.end(), part.begin(), part.end());
    }
    // At 8 samples per ms this holds 128 whole periods of 1000 Hz, so the same payload can follow
    // itself without a jump at the seam.
    const std::span<const std::uint8_t> sent = std::span(payload).first(1024);  // 128 ms
    Sound heard;
    for (int i = 0; i < 20; ++i, ++number, timestamp += 1024) {
        arrive(0, sent);
        // Four times 130 ms and once 120 ms make 640 ms, as much as five packets of 128 ms bring.
        // The buffer thus neither starves nor fills up in the long run.
        const Sound part = play(i % 5 == 4 ? 120 : 130);
        heard.insert(heard.end(), part.begin(), part.end());
    }
    EXPECT_GT(pitch(std::span(heard).subspan(9600), 48'000, 1000), 0.95);
}

TEST_F(JitterBufferTest, ASenderWhoHurriedAheadIsHeardWhenHeBeginsAnew) {
    talk(20);
    const std::vector<std::uint8_t> scrap(4, 0x55);
    // A scrap has 4 samples but moves the timestamp by 160, and ten of them come for every 10 ms
    // played. After half a second the timestamps are 10 s further on, and the new source must not
    // wait until that time has passed.
    for (int i = 0; i < 500; ++i, ++number, timestamp += 160) {
        arrive(0, scrap);
        if (i % 10 == 9) play(10);
    }
    ++ssrc;
    talk(25);
    EXPECT_GT(pitch(talk(25), 48'000, 1000), 0.97);
}

TEST_F(JitterBufferTest, AVanishedPeerIsSilent) {
    use("opus");
    talk(50);
    const Sound after = play(8000);
    const std::span<const std::int16_t> last = std::span(after).last(48'000);
    // Quiet is not enough: every sample of the last second has to be zero, so whatever fills the
    // gap must fade out entirely.
    EXPECT_EQ(std::count(last.begin(), last.end(), 0), 48'000);
}

TEST(PacketBuffer, KnowsWhatIsTooLate) {
    PacketBuffer buffer;
    const std::vector<std::uint8_t> payload(40);
    const auto insert = [&](std::uint16_t number) {
        return buffer.insert({.sequenceNumber = number, .payload = payload}, 240 * number, 0);
    };
    PacketBuffer::Packet taken;
    // With 1 taken, 2 is the next in turn. The 240 packets from 3 to 242 fill the buffer, so 2 is
    // refused although nothing after it has been played. Later a number that was taken counts as
    // Double, while 2, which never got in, remains Late.
    insert(1);
    buffer.take(taken);
    for (std::uint16_t number = 3; number < 243; ++number) insert(number);
    EXPECT_EQ(insert(2), PacketBuffer::Outcome::Late) << "all others would have to go for it";
    EXPECT_EQ(buffer.size(), 240u);
    buffer.take(taken);
    EXPECT_EQ(insert(1), PacketBuffer::Outcome::Double);
    EXPECT_EQ(insert(2), PacketBuffer::Outcome::Late);
    EXPECT_EQ(insert(3), PacketBuffer::Outcome::Double);
}

TEST_F(JitterBufferTest, TellsOfEachBeginningAndOfWhatItHadToDrop) {
    talk(5);
    EXPECT_EQ(reports[JitterReport::FirstDecoded], 1);
    buffer.clear();
    talk(5);
    EXPECT_EQ(reports[JitterReport::FirstDecoded], 2);
    // That is 6 s of sound with nothing played. About 100 packets may stay, so some 200 must go.
    for (int i = 0; i < 300; ++i, ++number, timestamp += 160) arrive(0, whistle());
    play(20);
    EXPECT_GE(packets[JitterReport::Discarded], 190) << "2 s are kept";
    EXPECT_EQ(static_cast<int>(buffer.discardedPackets()), packets[JitterReport::Discarded]);
}

}  // namespace
}  // namespace webrtc
