// Calls on a sound server that the test starts, changes, kills and stops in its tracks.

#include "SoundServer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "SinkPitch.h"
#include "TestEngine.h"
#include "media/engine/VoEVolumeControl.h"
#include "media/engine/device/SoundServerDevice.h"

namespace webrtc {
namespace {

using resip::pitch;
using resip::Program;
using namespace std::chrono_literals;

/// Whether the peer's whistle comes out of a sink, at the latest after a moment.
bool isHeardAt(const std::string& sink) {
    // Each try listens afresh for at least 0.6 seconds (28,800 samples at 48 kHz), so a stream
    // that is still moving gets about three seconds to arrive. A sink that plays nothing gives -1
    // and counts as not heard.
    for (int i = 0; i < 5; ++i) {
        if (pitchOf(sink, 700) > .5) return true;
    }
    return false;
}

// Gives -1 when no device has this name. SetPlayoutDevice takes -1 as well, so after a failed
// search it is the check of what is heard that tells.
int indexOf(VoEHardware& hardware, const std::string& guid) {
    int count = 0;
    hardware.GetNumOfPlayoutDevices(count);
    for (int i = 0; i < count; ++i) {
        std::string name, found;
        if (hardware.GetPlayoutDeviceName(i, name, found) == 0 && found == guid) return i;
    }
    return -1;
}

void plugIn(const std::string& sink) {
    resip::SoundServer::control("load-module module-null-sink sink_name=" + sink);
}
// The pattern begins at "_name=", so it finds sinks by sink_name= and microphones by source_name=
// alike; awk then prints the module's number. It also matches longer names that begin the same
// way, so names in a test must differ from the start.
void unplug(const std::string& name) {
    resip::SoundServer::control("unload-module $(pactl list short modules | awk '/_name=" + name +
                                "/ {print $1}')");
}

TEST(SoundServer, ACallOutlivesWhateverHappensToIt) {
    if (!resip::SoundServer::isInstalled()) GTEST_SKIP() << "needs pulseaudio";
    resip::SoundServer server;
    // Alice is on the sound server and Bob on files, so 700 Hz in a sink is Bob's whistle, and 400
    // Hz in Bob's file can only have come through Alice's microphone.
    TestEngine alice(0, {}, AudioLayer::PlatformDefault);
    TestEngine bob(700);
    auto& hardware = alice.face<VoEHardware>();
    int microphones = 0, speakers = 0;
    EXPECT_EQ(hardware.GetNumOfRecordingDevices(microphones), 0);
    EXPECT_EQ(hardware.GetNumOfPlayoutDevices(speakers), 0);
    EXPECT_EQ(microphones, 1);
    EXPECT_EQ(speakers, 3);

    // The room whistles 400 Hz.
    const Program whistle({"paplay", "--device=room", alice.folder.tone(400, 48'000, 60'000)});
    TestCall call(alice, bob);
    std::this_thread::sleep_for(500ms);
    EXPECT_TRUE(isHeardAt("speaker"));

    EXPECT_EQ(hardware.SetPlayoutDevice(indexOf(hardware, "headset")), 0);
    EXPECT_TRUE(isHeardAt("headset"));
    // Hearing the headset is not enough: the old sink must have fallen silent, or the call would
    // be playing on both.
    EXPECT_LT(pitchOf("speaker", 700), .1);
    int index = -1;
    EXPECT_EQ(hardware.GetPlayoutDeviceIndex(index), 0);
    EXPECT_EQ(index, indexOf(hardware, "headset"));
    EXPECT_EQ(hardware.SetPlayoutDevice(17), -1);

    // Desktops pause music for it, and switch the microphones of wireless headsets on.
    for (const char* const streams : {"sink-inputs", "source-outputs"}) {
        EXPECT_TRUE(resip::SoundServer::control("list " + std::string(streams) +
                                                " | grep -q 'media.role = \"phone\"'"));
    }

    // It follows the default.
    EXPECT_EQ(hardware.SetPlayoutDevice(-2), 0);
    EXPECT_TRUE(isHeardAt("speaker"));
    resip::SoundServer::control("set-default-sink headset");
    EXPECT_TRUE(isHeardAt("headset"));

    unsigned volume = 0;
    EXPECT_EQ(alice.face<VoEVolumeControl>().SetSpeakerVolume(128), 0);
    EXPECT_EQ(alice.face<VoEVolumeControl>().GetSpeakerVolume(volume), 0);
    EXPECT_EQ(volume, 128u);

    // A server that hangs, and one that goes away.
    for (const bool isKilled : {false, true}) {
        const auto begin = std::chrono::steady_clock::now();
        if (isKilled) {
            server.kill();
        } else {
            server.hang();
        }
        std::this_thread::sleep_for(200ms);
        EXPECT_EQ(hardware.GetNumOfPlayoutDevices(speakers), 0);
        EXPECT_EQ(speakers, isKilled ? 0 : 3);
        EXPECT_EQ(hardware.SetPlayoutDevice(-1), 0);
        EXPECT_EQ(alice.base().RestartRecording(), 0);
        // The 200 ms of sleep are included, so the three calls together have less than 800 ms.
        // They may not wait for a server that does not answer.
        EXPECT_LT(std::chrono::steady_clock::now() - begin, 1s);
        if (isKilled) {
            server.start();
            std::this_thread::sleep_for(3s);
        } else {
            server.resume();
            std::this_thread::sleep_for(1s);
        }
        EXPECT_TRUE(isHeardAt(isKilled ? "speaker" : "headset")) << isKilled;
    }

    // Ending Bob closes his file before it is read. The window starts 3 seconds in and lasts half
    // a second, which is why more than 4 seconds, 192,000 samples, are asked for first.
    const auto heard = bob.end();
    ASSERT_GT(heard.size(), 192'000u);
    EXPECT_GT(pitch(std::span(heard).subspan(144'000, 24'000), 48'000, 400), .5);
}

TEST(SoundServer, TheDefaultSpeakerServesWhileTheHeadsetIsUnplugged) {
    if (!resip::SoundServer::isInstalled()) GTEST_SKIP() << "needs pulseaudio";
    const resip::SoundServer server;
    TestEngine alice(0, {}, AudioLayer::PlatformDefault);
    TestEngine bob(700);
    auto& hardware = alice.face<VoEHardware>();
    // The headset is chosen while it exists and vanishes before the call begins, so the choice has
    // to outlast a device that cannot be opened.
    EXPECT_EQ(hardware.SetPlayoutDevice(indexOf(hardware, "headset")), 0);
    unplug("headset");
    const TestCall call(alice, bob);
    EXPECT_TRUE(isHeardAt("speaker"));
    EXPECT_EQ(alice.face<VoEVolumeControl>().SetSpeakerVolume(200), 0);
    // Each round starts and ends without the headset, so the second one shows that coming back
    // works more than once.
    for (int i = 0; i < 2; ++i) {
        plugIn("headset");
        EXPECT_TRUE(isHeardAt("headset")) << i;
        EXPECT_LT(pitchOf("speaker", 700), .1) << i;
        unplug("headset");
        EXPECT_TRUE(isHeardAt("speaker")) << i;
    }
}

// The server gives what it had kept back all at once; silence has stood in for that.
TEST(SoundServer, AMicrophoneIsNoLaterAfterItsServerHung) {
    if (!resip::SoundServer::isInstalled()) GTEST_SKIP() << "needs pulseaudio";
    resip::SoundServer server;
    struct Ear final : AudioDevice::Client {
        void recorded(std::span<const std::int16_t, 480>, int) override { ++blocks; }
        void playout(std::span<std::int16_t, 480>, int) override {}
        std::atomic<int> blocks{0};
    } ear;
    // The device is declared after the ear and this flag, so it is destroyed before them and
    // cannot call into an ear that is gone.
    const std::atomic<bool> isFast{false};
    SoundServerDevice device(isFast, true);
    device.start(AudioDevice::Record, ear);
    std::this_thread::sleep_for(1s);
    const auto begin = std::chrono::steady_clock::now();
    const int before = ear.blocks;
    server.hang();
    std::this_thread::sleep_for(2s);
    server.resume();
    std::this_thread::sleep_for(2s);
    const int blocks = ear.blocks - before;
    // A block is 10 ms, so about 4 seconds allow some 415 blocks. If the sound kept back came on
    // top of the silence for the 2 seconds of hanging, there would be about 200 more.
    EXPECT_LT(blocks * 10ms, std::chrono::steady_clock::now() - begin + 150ms);
}

// The server moves streams when the default changes, and has two names for a wireless headset.
TEST(SoundServer, ACallStaysOnTheHeadsetThatWasChosen) {
    if (!resip::SoundServer::isInstalled()) GTEST_SKIP() << "needs pulseaudio";
    const resip::SoundServer server;
    const std::string headset = "bluez_sink.00_16_94_0F_0E_0A.";
    const std::string forMusic = headset + "a2dp_sink", forCalls = headset + "handsfree_head_unit";
    plugIn(forMusic);
    resip::SoundServer::control("set-default-sink " + forMusic);
    TestEngine alice(0, {}, AudioLayer::PlatformDefault);
    TestEngine bob(700);
    auto& hardware = alice.face<VoEHardware>();
    // The server starts with three sinks, 0 to 2, so 3 is the one just plugged in.
    EXPECT_EQ(hardware.SetPlayoutDevice(3), 0);
    const TestCall call(alice, bob);
    EXPECT_TRUE(isHeardAt(forMusic));
    resip::SoundServer::control("set-default-sink speaker");
    EXPECT_TRUE(isHeardAt(forMusic));
    // Both names agree up to the last dot, and only the ending changes. The default is the speaker
    // by now, so hearing the whistle at the new name shows that the headset was found again and
    // not just the default taken.
    unplug(forMusic);
    plugIn(forCalls);
    EXPECT_TRUE(isHeardAt(forCalls));
}

// Where there is no microphone, the server gives what the speaker plays in its place.
TEST(SoundServer, WithoutAMicrophoneThePeerDoesNotHearHimself) {
    if (!resip::SoundServer::isInstalled()) GTEST_SKIP() << "needs pulseaudio";
    const resip::SoundServer server;
    TestEngine alice(0, {}, AudioLayer::PlatformDefault);
    TestEngine bob(700);
    const TestCall call(alice, bob);
    EXPECT_TRUE(isHeardAt("speaker"));
    unplug("microphone");
    std::this_thread::sleep_for(4s);
    const auto heard = bob.end();
    ASSERT_GT(heard.size(), 192'000u);
    // The last 96,000 samples are 2 seconds, and 4 have passed since the microphone went, so
    // nothing from the time of the change is in them.
    EXPECT_LT(pitch(std::span(heard).last(96'000), 48'000, 700), .1);
}

}  // namespace
}  // namespace webrtc
