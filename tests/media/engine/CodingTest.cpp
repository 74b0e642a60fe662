// Codecs by themselves: what one end codes the other hears.

#include <gtest/gtest.h>

#include "Pitch.h"
#include "media/engine/Resampler.h"
#include "media/engine/coding/AudioDecoder.h"
#include "media/engine/coding/CodecTable.h"
#include "media/engine/coding/NoiseModel.h"

namespace webrtc {
namespace {

using resip::pitch;
using Sound = std::vector<std::int16_t>;

Sound tone(int rate, int ms, double hertz, double amplitude = 8000) {
    // The product is an int: at 48 kHz it would overflow beyond some 44 seconds. The longest sound
    // here, 10,000 ms, gives 480 million.
    Sound sound(static_cast<std::size_t>(rate * ms / 1000));
    for (std::size_t i = 0; i < sound.size(); ++i) {
        const double angle = 2 * std::numbers::pi * hertz * static_cast<double>(i) / rate;
        sound[i] = static_cast<std::int16_t>(amplitude * std::sin(angle));
    }
    return sound;
}

Sound noise(int rate, int ms, double level) {
    Sound sound(static_cast<std::size_t>(rate * ms / 1000));
    NoiseGenerator generator;
    // The single reflection coefficient of 0.6 gives the noise a colour that a test can find again
    // by analysis.
    generator.set({level, {0.6}});
    generator.generate(sound);
    return sound;
}

// Root mean square: a sine of amplitude 8000 gives about 5657. The sound must not be empty, or
// this divides by zero.
double level(std::span<const std::int16_t> sound) {
    double sum = 0;
    for (const double sample : sound) sum += sample * sample;
    return std::sqrt(sum / static_cast<double>(sound.size()));
}

struct Packet {
    EncodedInfo info;
    std::vector<std::uint8_t> payload;
};

// Feeds mono sound in blocks of 10 ms and keeps what comes out as packets; a rest shorter than a
// block is left out. The encoder keeps its state from one call to the next, but the timestamps
// start at 5000 again.
std::vector<Packet> encode(AudioEncoder& encoder, const Sound& sound) {
    std::vector<Packet> packets;
    const std::size_t channels = static_cast<std::size_t>(encoder.channels());
    const std::size_t size = static_cast<std::size_t>(encoder.sampleRate() / 100);
    std::uint32_t timestamp = 5000;
    for (std::size_t at = 0; at + size <= sound.size(); at += size) {
        Sound block;
        // Repeats each sample for every channel: with two channels, i = 0 and 1 both take the
        // first one.
        for (std::size_t i = 0; i < size * channels; ++i) block.push_back(sound[at + i / channels]);
        std::vector<std::uint8_t> out(encoder.maxEncodedBytes());
        const EncodedInfo info = encoder.encode(timestamp, block, out);
        out.resize(info.bytes);
        // No bytes means that the encoder is still collecting a packet or has nothing to send.
        if (info.bytes != 0) packets.push_back({info, out});
        // The RTP clock may differ from the sample rate: G.722 samples at 16,000 Hz but counts at
        // 8000.
        timestamp += static_cast<std::uint32_t>(encoder.timestampRate() / 100);
    }
    return packets;
}

TEST(Coding, WhatOneEndCodesTheOtherHears) {
    for (CodecInst codec : CodecTable::codecs()) {
        if (codec.rate == 0) continue;  // received only
        for (const int ms : {20, 60}) {
            // The packet size counts samples: 20 ms at 8000 Hz are 160.
            codec.pacsize = codec.plfreq / 1000 * ms;
            SCOPED_TRACE(codec.plname + std::to_string(codec.channels) + ' ' + std::to_string(ms));
            const auto encoder = CodecTable::createEncoder({codec});
            const auto decoder = CreateAudioDecoder(CodecTable::decoderIdentifier(codec));
            ASSERT_TRUE(encoder && decoder);
            const auto packets = encode(*encoder, tone(encoder->sampleRate(), 1200, 1000));
            ASSERT_EQ(packets.size(), static_cast<std::size_t>(1200 / ms));

            Sound heard;
            std::uint32_t timestamp = 5000;
            for (const Packet& packet : packets) {
                EXPECT_EQ(packet.info.timestamp, timestamp);
                timestamp += static_cast<std::uint32_t>(encoder->timestampRate() / 1000 * ms);
                // Room for 60 ms of stereo at 48 kHz, 2880 samples for each of two channels.
                Sound out(5760);
                bool speech = false;
                const int samples = decoder->decode(packet.payload, out, speech);
                ASSERT_EQ(samples, decoder->sampleRate() / 1000 * ms);
                ASSERT_EQ(samples, decoder->packetDuration(packet.payload));
                EXPECT_TRUE(speech);
                for (int i = 0; i < samples; ++i) {
                    // decode returns samples per channel, so the index is scaled by the channels
                    // to pick the first of each frame.
                    heard.push_back(out[static_cast<std::size_t>(i * decoder->channels())]);
                }
                // 79 samples are less than 10 ms even at 8000 Hz, so no packet fits and decode has
                // to refuse it.
                const std::span<std::int16_t> tooSmall(out.data(), 79);
                EXPECT_EQ(decoder->decode(packet.payload, tooSmall, speech), -1);
            }
            // Only the middle half is judged, away from the codec's start and end.
            const std::span<const std::int16_t> later =
                std::span(heard).subspan(heard.size() / 4, heard.size() / 2);
            EXPECT_GT(pitch(later, decoder->sampleRate(), 1000), 0.95);
            EXPECT_NEAR(level(later), 8000 / std::sqrt(2), 1500);
        }
    }
}

TEST(Coding, DescribesSilenceInsteadOfSendingIt) {
    CodecInst codec = CodecTable::codecs().front();
    const auto encoder = CodecTable::createEncoder({.codec = codec, .vad = true});
    const auto voice = [&] { return encode(*encoder, tone(8000, 500, 300, 6000)).size(); };
    EXPECT_EQ(voice(), 25u);
    auto packets = encode(*encoder, noise(8000, 5000, 30));
    std::erase_if(packets, [](const Packet& packet) {  // until it is taken for silence
        // Drops what was sent in the first two seconds. The other three would fill 150 packets if
        // all were sent; fewer than 15 may be.
        return packet.info.timestamp < 5000 + 2 * 8000;
    });
    ASSERT_GT(packets.size(), 1u);
    ASSERT_LT(packets.size(), 15u);
    for (const Packet& packet : packets) {
        // 13 is the static RTP payload type for comfort noise.
        EXPECT_EQ(packet.info.payloadType, 13);
        EXPECT_TRUE(packet.info.sendEvenIfEmpty);
        // One byte for the level and one for each of eight coefficients.
        EXPECT_EQ(packet.payload.size(), 9u);
    }
    // When the voice returns, fewer than five of its 25 packets may be lost to the silence
    // detection.
    EXPECT_GT(voice(), 20u);

    const auto decoder = CreateAudioDecoder(21);
    Sound heard(8000);
    bool speech = true;
    // A description holds no samples of its own; it only sets the noise that conceal then
    // generates.
    EXPECT_EQ(decoder->decode(packets.back().payload, heard, speech), 0);
    EXPECT_FALSE(speech);
    decoder->conceal(heard);
    const std::span<const std::int16_t> later = std::span(heard).subspan(2000);
    EXPECT_NEAR(level(later), 30, 6);
    const NoiseModel model = NoiseModel::analyse(later, 1);
    EXPECT_NEAR(model.reflections.front(), 0.6, 0.25) << "it sounds like the noise, too";
}

TEST(Coding, SoftSoundsAreNoSilenceAfterLoudOnes) {
    const auto codecs = CodecTable::codecs();
    CodecInst codec = *std::find_if(codecs.begin(), codecs.end(), [](const CodecInst& one) {
        return std::string_view(one.plname) == "opus";
    });
    codec.dtx = true;
    const auto encoder = CodecTable::createEncoder({codec});
    // The three sounds go through one encoder: the loud tone first, then ten seconds for it to
    // learn that the faint noise is the room.
    encode(*encoder, tone(48000, 2000, 300));
    encode(*encoder, noise(48000, 10'000, 15));
    EXPECT_LT(encode(*encoder, noise(48000, 5000, 15)).size(), 50u) << "of 250: the room";
    // Ten times the room's level, though still far below the tone, so it must be sent almost
    // whole.
    EXPECT_GE(encode(*encoder, noise(48000, 2000, 150)).size(), 99u) << "of 100: a sigh";
}

/// How often it changes its sign in a second, halved.
double frequency(std::span<const std::int16_t> sound, int rate) {
    int changes = 0;
    // The exclusive or of two samples is negative just when their signs differ; zero counts as
    // positive. A tone changes sign twice per period: 900 changes in 12,000 samples at 8000 Hz
    // give 300 Hz.
    for (std::size_t i = 1; i < sound.size(); ++i) changes += (sound[i] ^ sound[i - 1]) < 0;
    return changes * rate / 2.0 / static_cast<double>(sound.size());
}

TEST(Coding, DescribesTheColourOfNoiseAsOthersDo) {
    // A rumble around 300 Hz, as ffmpeg describes it.
    const std::uint8_t rumble[] = {30, 5, 251, 9, 232, 51, 187, 125, 102, 157, 128};
    NoiseGenerator generator;
    generator.set(NoiseModel::read(rumble));
    Sound heard(16'000);
    generator.generate(heard);
    const std::span<const std::int16_t> later = std::span(heard).subspan(4000);
    EXPECT_NEAR(frequency(later, 8000), 300, 100);

    std::uint8_t ours[13];
    // Two coefficients and the level make three bytes. They are compared loosely with the first
    // three of the other description, as two analyses of noise will not agree exactly.
    ASSERT_EQ(NoiseModel::analyse(later, 2).write(ours), 3u);
    EXPECT_NEAR(ours[0], rumble[0], 2);
    EXPECT_LT(ours[1], 20);
    EXPECT_GT(ours[2], 200);
}

TEST(Coding, OpusRestoresALostPacketFromTheNext) {
    for (const int rate : {24000, 64000}) {
        CodecInst codec{
            .pltype = 120, .plname = "opus", .plfreq = 48000, .pacsize = 960, .rate = rate};
        const auto encoder = CodecTable::createEncoder({.codec = codec, .fec = true});
        // Opus adds the spare copy of the previous packet only if it expects some loss, so
        // enabling fec alone would not do.
        encoder->setProjectedPacketLoss(0.1);
        const auto decoder = CreateAudioDecoder(26);
        // The pitch jumps in the packet that is lost: nobody could guess it.
        Sound sound = tone(48000, 400, 300);
        const Sound second = tone(48000, 400, 700);
        sound.insert(sound.end(), second.begin(), second.end());
        const auto packets = encode(*encoder, sound);
        Sound out(960);
        bool speech;
        // Decodes packets 0 to 20. Number 21 is the lost one, and its 960 samples are taken from
        // the copy inside number 22.
        for (std::size_t i = 0; i < 21; ++i) decoder->decode(packets[i].payload, out, speech);
        EXPECT_EQ(decoder->decodeLost(packets[22].payload, out), 960);
        EXPECT_GT(pitch(out, 48000, 700), 0.8) << rate;
    }
}

TEST(Coding, G729LeavesOutPausesAndLosesNoWord) {
    CodecInst codec{.pltype = 18, .plname = "G729", .plfreq = 8000, .pacsize = 160, .rate = 8000};
    codec.annexB = true;
    const auto encoder = CodecTable::createEncoder({codec});
    if (!encoder) GTEST_SKIP() << "built without G.729";
    const auto decoder = CreateAudioDecoder(CodecTable::decoderIdentifier(codec));

    // Speech of 510 ms begins in the second half of a packet.
    Sound sound = noise(8000, 8000, 20);
    const Sound voice = tone(8000, 510, 400);
    // Packets hold 160 samples, and 40,000 is a multiple of that, so the 80 more put the start in
    // the middle of a packet.
    const std::size_t begin = 5 * 8000 + 80;
    std::copy(voice.begin(), voice.end(), sound.begin() + begin);

    Sound heard(sound.size());
    std::set<std::size_t> sizes;
    std::size_t sent = 0;
    for (const Packet& packet : encode(*encoder, sound)) {
        sizes.insert(packet.payload.size());
        // The timestamp gives the place in the original sound, so pauses that were not sent stay
        // zero in what is heard.
        const std::size_t at = packet.info.timestamp - 5000;
        bool speech;
        const int samples = decoder->decode(packet.payload, std::span(heard).subspan(at), speech);
        ASSERT_GT(samples, 0);
        sent += static_cast<std::size_t>(samples);
    }
    // Two speech frames of 10 bytes fill a packet of 20; a description of silence takes 2.
    EXPECT_TRUE(sizes.contains(20) && sizes.contains(2)) << "speech, and descriptions of silence";
    EXPECT_LT(sent, sound.size() / 2);
    // Looks at 20 ms close to the beginning and 20 ms close to the end of the speech, where a late
    // start or an early pause would cut it off. The tone itself has a level of about 5657.
    for (const std::size_t at : {begin + 80, begin + voice.size() - 240}) {
        EXPECT_GT(level(std::span(heard).subspan(at, 160)), 3000) << at;
    }
}
}  // namespace
}  // namespace webrtc
