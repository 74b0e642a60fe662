// Who hears whom, told apart by pitch.

#include <gtest/gtest.h>

#include <functional>
#include <mutex>
#include <set>
#include <thread>

#include "Pitch.h"
#include "TestEngine.h"
#include "media/engine/VoEConference.h"
#include "media/engine/VoEDtmf.h"
#include "media/engine/VoEFile.h"
#include "media/engine/VoEVolumeControl.h"

namespace webrtc {
namespace {

using resip::pitch;
using namespace std::chrono_literals;

/// Which of the pitches are in a piece of sound. A busy machine may have made holes in it.
std::vector<double> pitchesIn(std::span<const std::int16_t> sound, int rate,
                              std::initializer_list<double> pitches) {
    std::vector<double> found;
    for (const double hertz : pitches) {
        // The low threshold lets a pitch be found in sound with holes. The result keeps the order
        // in which the pitches were asked for, and the comparisons below depend on that order.
        if (pitch(sound, rate, hertz) > .08) found.push_back(hertz);
    }
    return found;
}

/// What an engine heard in its last half second but one.
std::vector<double> heardLately(TestEngine& engine, std::initializer_list<double> pitches) {
    const auto heard = engine.end();
    // 26,400 samples are 550 ms at 48 kHz, of which the last 50 ms are left out. If there are
    // fewer, the result is empty, just as for silence.
    if (heard.size() < 26'400) return {};
    return pitchesIn(std::span(heard).last(26'400).first(24'000), 48'000, pitches);
}

struct Listener final : OutStream {
    bool Write(const void* data, int length) override {
        EXPECT_EQ(length, 320);  // 10 ms
        const auto* const samples = static_cast<const std::int16_t*>(data);
        // The length counts bytes: 320 of them are 160 samples, or 10 ms at 16 kHz.
        heard.insert(heard.end(), samples, samples + length / 2);
        return true;
    }
    std::vector<std::int16_t> heard;
};

TEST(Conference, MembersHearEachOtherAndNotThemselves) {
    for (const int encoderThreads : {0, 2}) {
        // The bridge whistles 2000 Hz itself. Carol is in a group of her own.
        TestEngine alice(400), bob(700), carol(1000), dave;
        TestEngine bridge(2000, {.encoderThreads = encoderThreads});
        TestCall a(alice, bridge), b(bob, bridge), c(carol, bridge), d(dave, bridge);
        auto& conference = bridge.face<VoEConference>();
        EXPECT_EQ(conference.AddToConference(a.channelOfB, true), 0);
        EXPECT_EQ(conference.AddToConference(b.channelOfB, true), 0);
        // The 7 sets Carol apart: she hears the bridge but no member, and no member hears her.
        // Dave is given no pitch, so he hears everyone in the first group and the bridge.
        EXPECT_EQ(conference.AddToConference(c.channelOfB, true, 7), 0);
        EXPECT_EQ(conference.AddToConference(d.channelOfB, true), 0);
        std::this_thread::sleep_for(1s);

        using testing::ElementsAre;
        EXPECT_THAT(heardLately(alice, {400, 700, 1000, 2000}), ElementsAre(700, 2000));
        EXPECT_THAT(heardLately(bob, {400, 700, 1000, 2000}), ElementsAre(400, 2000));
        EXPECT_THAT(heardLately(carol, {400, 700, 1000, 2000}), ElementsAre(2000));
        EXPECT_THAT(heardLately(dave, {400, 700, 1000, 2000}), ElementsAre(400, 700, 2000));
    }
}

/// What leaves a channel, and what it sends next to it.
struct Payloads final : Transport {
    int SendPacket(int, const void* data, std::size_t length) override {
        const auto* const bytes = static_cast<const std::uint8_t*>(data);
        const std::lock_guard lock(mutex);
        types.insert(bytes[1] & 0x7f);
        // Twelve bytes are the fixed RTP header, so this holds for packets without further sources
        // or an extension. The mask above takes the marker bit off the type.
        payloads.emplace_back(bytes + 12, bytes + length);
        // The lock is still held here, and the mutex is not recursive, so the peer must not send
        // through this same object while it takes the packet. In the test below the bridge sends
        // through two others.
        if (peer) peer->ReceivedRTPPacket(channel, data, length);
        return 1;
    }
    int SendRTCPPacket(int, const void*, std::size_t) override { return 1; }

    std::mutex mutex;
    std::set<int> types;
    std::vector<std::vector<std::uint8_t>> payloads;
    VoENetwork* peer = nullptr;
    int channel = -1;
};

TEST(Conference, PassesPayloadsThroughUnchanged) {
    for (const int encoderThreads : {0, 1}) {
        Payloads out, in;
        Wire nowhere;
        TestEngine bridge(0, {.encoderThreads = encoderThreads});
        TestEngine alice(440);
        const CodecInst codec = TestEngine::codec("PCMU");
        CodecInst renumbered = codec;
        // The bridge has to put its own type number into the header and still leave the bytes
        // behind it alone.
        renumbered.pltype = 100;
        const int sender = bridge.call(out, renumbered);
        const int receiver = bridge.call(nowhere, codec);
        EXPECT_EQ(bridge.face<VoEConference>().AddToPassthruConference(receiver, sender), 0);
        std::this_thread::sleep_for(50ms);
        {
            const std::lock_guard lock(out.mutex);  // its own silence, until something comes
            EXPECT_FALSE(out.payloads.empty());
            out.payloads.clear();
        }
        // Peer and channel are set before Alice's call begins, as SendPacket() reads them on
        // whatever thread sends.
        in.peer = &bridge.face<VoENetwork>();
        in.channel = receiver;
        alice.call(in, codec);
        std::this_thread::sleep_for(500ms);
        alice.end();

        // Takes both locks without a deadlock, even if a packet that holds the first is just being
        // passed on to the second.
        const std::scoped_lock lock(in.mutex, out.mutex);
        EXPECT_THAT(out.types, testing::ElementsAre(100));
        // Alice's first fifteen payloads must come out in a row and byte for byte. Her last ones
        // are not asked for, as they may still be under way.
        const auto first = std::search(out.payloads.begin(), out.payloads.end(),
                                       in.payloads.begin(), in.payloads.begin() + 15);
        EXPECT_NE(first, out.payloads.end());
    }
}

/// Each row is what stands in for the microphone; the peer then hears only this pitch.
TEST(Channel, SendsWhatStandsInForTheMicrophone) {
    TestEngine alice(400);
    TestEngine bob;
    TestCall call(alice, bob);
    const std::string file = alice.folder.tone(800, 11025);
    auto& volume = alice.face<VoEVolumeControl>();
    auto& files = alice.face<VoEFile>();
    auto& tones = alice.face<VoEDtmf>();
    const int channel = call.channelOfA;
    struct Row {
        const char* what;
        std::function<int()> begin, end;
        // Compared as a whole with what pitchesIn() finds, so it must be in the order 400, 800,
        // 1200.
        std::vector<double> pitches;
    };
    // The rows share one call and run in turn, so each end has to undo its begin. The mute is set
    // on the channel but lifted through -1, and later rows would stay silent if that failed. The
    // two file rows differ in the last argument alone, which keeps the microphone in the mix.
    const std::vector<Row> rows{
        {"the microphone", [] { return 0; }, [] { return 0; }, {400}},
        {"silence",
         [&] { return volume.SetInputMute(channel, true); },
         [&] { return volume.SetInputMute(-1, false); },
         {}},
        {"hold",
         [&] { return alice.base().SetOnHoldStatus(channel, true, 1); },
         [&] { return alice.base().SetOnHoldStatus(channel, false, 1); },
         {}},
        {"a file",
         [&] { return files.StartPlayingFileAsMicrophone(channel, file, true, false); },
         [&] { return files.StopPlayingFileAsMicrophone(channel); },
         {800}},
        {"a file and the microphone",
         [&] { return files.StartPlayingFileAsMicrophone(channel, file, true, true); },
         [&] { return files.StopPlayingFileAsMicrophone(channel); },
         {400, 800}},
        {"a tone",
         [&] { return tones.SendDtmfTone(channel, 1203, 0, 10); },
         [&] { return tones.StopSendingDtmfTone(channel); },
         {1200}},
        {"the microphone again", [] { return 0; }, [] { return 0; }, {400}},
    };
    for (const Row& row : rows) {
        EXPECT_EQ(row.begin(), 0) << row.what;
        std::this_thread::sleep_for(300ms);  // what is under way
        Listener listener;
        EXPECT_EQ(bob.face<VoEFile>().StartRecordingPlayout(call.channelOfB, listener, 16000), 0);
        std::this_thread::sleep_for(300ms);
        EXPECT_EQ(bob.face<VoEFile>().StopRecordingPlayout(call.channelOfB), 0);
        EXPECT_EQ(row.end(), 0) << row.what;
        // Stops the test here, because first() must not ask for more than there is. 3,200 samples
        // are 200 of the 300 ms recorded.
        ASSERT_GT(listener.heard.size(), 3'200u) << row.what;
        EXPECT_EQ(pitchesIn(std::span(listener.heard).first(3'200), 16'000, {400, 800, 1200}),
                  row.pitches)
            << row.what;
    }
}

TEST(Channel, ShowsNoLevelOnceItStands) {
    TestEngine alice(400), bob(700);
    TestCall call(alice, bob);
    // A server plays nothing, and wants to know all the same whether the peer speaks.
    EXPECT_EQ(alice.base().SetOutputMixerEnabled(call.channelOfA, false), 0);
    auto& volume = alice.face<VoEVolumeControl>();
    unsigned input = 0, output = 0;
    const auto levels = [&] {
        EXPECT_EQ(volume.GetSpeechInputLevelFullRange(input), 0);
        EXPECT_EQ(volume.GetSpeechOutputLevelFullRange(call.channelOfA, output), 0);
    };
    std::this_thread::sleep_for(500ms);
    levels();
    // The microphone's level is known closely. The other has been through codec and network, so it
    // gets a wider margin.
    EXPECT_NEAR(input, 8'000, 100);
    EXPECT_NEAR(output, 8'000, 800);
    EXPECT_EQ(alice.base().StopSend(call.channelOfA), 0);
    EXPECT_EQ(alice.base().StopPlayout(call.channelOfA), 0);
    levels();
    // Both variables still held the levels of the call, so a zero shows that the engine wrote it.
    EXPECT_EQ(input, 0u);
    EXPECT_EQ(output, 0u);
}

}  // namespace
}  // namespace webrtc
