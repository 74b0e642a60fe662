// Sounds, devices and levels on a sound server that the test starts, changes and kills.

#include "SoundServer.h"

#include "TestMedia.h"
#include "media/devices/AudioImpl.h"
#include "media/engine/SinkPitch.h"

namespace Orvane::Media {
namespace {

using resip::Program;

/// Whether a sink plays this pitch, soon: a busy machine takes its time.
bool sounds(const std::string& sink, double hertz, double share = 0.5) {
    // Each round listens anew, so a sound that starts late costs a round or two, and it takes five
    // misses to fail.
    for (int i = 0; i < 5; ++i) {
        if (webrtc::pitchOf(sink, hertz) > share) return true;
    }
    return false;
}

/// What the speaker plays from now on.
class Ear {
public:
    // Returns once the first samples are in the file, so that what is played afterwards is not
    // missed. That takes a server that runs: an Ear must be made before the server is hung. With
    // exec the shell becomes parec, so mParec holds the recorder itself and not a shell around it.
    Ear()
        : mParec(
              {"sh", "-c",
               "exec parec --latency-msec=20 --rate=48000 --channels=1 --device=speaker.monitor >" +
                   mFile}) {
        while (sound().empty()) std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    /// How long there was a pitch.
    int msOf(double hertz) const {
        // 960 samples are 20 ms at 48'000, so a 600 ms tone gives about 30 pieces. What is left at
        // the end is too short to judge and is not counted.
        constexpr std::size_t kPiece = 960;
        const auto all = sound();
        int ms = 0;
        for (std::size_t at = 0; at + kPiece <= all.size(); at += kPiece) {
            if (resip::pitch(std::span(all).subspan(at, kPiece), 48'000, hertz) > .4) ms += 20;
        }
        return ms;
    }

private:
    std::vector<std::int16_t> sound() const {
        std::ifstream stream(mFile, std::ios::binary);
        const std::string bytes(std::istreambuf_iterator<char>(stream), {});
        // parec is still writing, so the last sample may be half there; the division drops its
        // byte, and 1921 bytes give 960 samples.
        std::vector<std::int16_t> samples(bytes.size() / 2);
        if (!samples.empty()) std::memcpy(samples.data(), bytes.data(), samples.size() * 2);
        return samples;
    }

    // The order matters: the file's name needs the folder and the command needs the name, and on
    // the way out parec goes before the folder does.
    const webrtc::TestFolder mFolder;
    const std::string mFile = mFolder / "heard";
    const Program mParec;
};

TEST(AudioOnASoundServer, PlaysWhereItShould) {
    if (!resip::SoundServer::isInstalled()) GTEST_SKIP() << "needs pulseaudio";
    resip::SoundServer server;
    TestMedia phone(AudioLayers_PlatformDefault);
    const webrtc::TestFolder folder;
    phone.audio->queryDeviceList();
    ASSERT_TRUE(phone.hears("devices"));
    ASSERT_EQ(phone.devices.deviceInfo.size(), 4u);  // three speakers and a microphone
    EXPECT_EQ(phone.devices.deviceInfo[3].deviceType, MediaDeviceType_Capture);
    EXPECT_TRUE(phone.devices.deviceInfo[3].defaultSystemDevice);

    // A sound moves with its role, and another role's stays.
    const std::string ring = folder.tone(500), knock = folder.tone(900);
    const unsigned int ringing = phone.audio->playSound(AudioDeviceRole_Ringing, ring, true);
    phone.audio->playSound(AudioDeviceRole_Headset, knock, true);
    // Both tones come from the speaker now, so they cannot each have most of what is heard; a
    // fifth is enough.
    EXPECT_TRUE(sounds("speaker", 500, 0.2));
    EXPECT_TRUE(sounds("speaker", 900, 0.2));
    phone.audio->setRenderDevice(audioId("headset"), AudioDeviceRole_Ringing);
    EXPECT_TRUE(sounds("headset", 500));
    EXPECT_TRUE(sounds("speaker", 900));
    // Device 0 means no device here: the ring leaves the speaker, as the share of 0.9 for the
    // other tone shows, but it is not complete and is heard again when its role gets the headset
    // back.
    phone.audio->setRenderDevice(0, AudioDeviceRole_Ringing);
    EXPECT_TRUE(sounds("speaker", 900, 0.9));
    phone.audio->setRenderDevice(audioId("headset"), AudioDeviceRole_Ringing);
    EXPECT_TRUE(sounds("headset", 500));
    EXPECT_EQ(phone.heard.find("complete"), std::string::npos) << phone.heard;
    phone.audio->stopPlaySound(ringing);
    EXPECT_TRUE(phone.hears("complete:" + std::to_string(ringing)));

    // The list follows what is plugged in and what the system prefers, and a chosen device serves
    // calls and sounds once it is there; until then the default one does.
    phone.audio->setRenderDevice(audioId("headset"), AudioDeviceRole_SpeakerPhone);
    for (const auto role : {AudioDeviceRole_SpeakerPhone, AudioDeviceRole_Ringing}) {
        phone.audio->setRenderDevice(audioId("new"), role);
    }
    phone.onWorker([](auto& stack) {
        int index = 0;
        // The device is chosen but not plugged in; a negative index stands for the default one.
        EXPECT_EQ(stack.engine()->hardware->GetPlayoutDeviceIndex(index), 0);
        EXPECT_LT(index, 0);
    });
    phone.audio->playSound(AudioDeviceRole_Ringing, ring, true);
    EXPECT_TRUE(sounds("speaker", 500, 0.2));
    for (const char* change :
         {"load-module module-null-sink sink_name=new", "set-default-sink headset"}) {
        // Without this the word from an earlier change would end the wait at once.
        phone.heard.clear();
        resip::SoundServer::control(change);
        EXPECT_TRUE(phone.hears("devices")) << change;
    }
    EXPECT_TRUE(phone.drive([&] { return phone.devices.deviceInfo.size() == 5; }));
    // The system prefers headset by now, so this name has to come from the choice made before the
    // device was there.
    phone.onWorker([](auto& stack) {
        auto& hardware = *stack.engine()->hardware;
        int index = -1;
        std::string name, guid;
        EXPECT_EQ(hardware.GetPlayoutDeviceIndex(index), 0);
        EXPECT_EQ(hardware.GetPlayoutDeviceName(index, name, guid), 0);
        EXPECT_EQ(guid, "new");
    });
    // The ring that began on the speaker has moved here without being played again.
    EXPECT_TRUE(sounds("new", 500));

    // A server that hangs holds up nobody.
    phone.audio->playSound(AudioDeviceRole_Headset, ring, true);
    server.hang();
    // The clock covers the calls and the wait for the completion, which has to come although the
    // server answers nothing.
    const auto begin = std::chrono::steady_clock::now();
    const unsigned int late = phone.audio->playSound(AudioDeviceRole_Headset, ring, true);
    phone.audio->setRenderDevice(1, AudioDeviceRole_Headset);
    phone.audio->queryDeviceList();
    phone.audio->setSpeakerVolume(50);
    phone.audio->queryDeviceVolume();
    phone.audio->stopPlaySound(late);
    EXPECT_TRUE(phone.hears("complete:" + std::to_string(late)));
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(2));
    server.resume();

    phone.heard.clear();
    server.kill();
    EXPECT_TRUE(phone.hears("service-error")) << phone.heard;
    // Nobody asks for the devices again: the phone must find the new server itself.
    server.start();
    EXPECT_TRUE(phone.hears("devices")) << phone.heard;
}

TEST(AudioOnASoundServer, PlaysAllOfASoundWhoseSpeakerWakesUpSlowly) {
    if (!resip::SoundServer::isInstalled()) GTEST_SKIP() << "needs pulseaudio";
    resip::SoundServer server;
    TestMedia phone(AudioLayers_PlatformDefault);
    const webrtc::TestFolder folder;
    phone.audio->queryDeviceList();
    ASSERT_TRUE(phone.hears("devices"));
    // Tone 5 is the keypad's 770 Hz with 1336 Hz, and the lower one is looked for.
    for (const auto& [resource, hertz] : std::initializer_list<std::pair<std::string, double>>{
             {folder.tone(500, 48'000, 600), 500}, {"tone:5;duration=600", 770}}) {
        const Ear ear;
        server.hang();
        const auto sound = phone.audio->playSound(AudioDeviceRole_Ringing, resource, false);
        // The server hangs for 1200 ms, twice as long as the sound. A player that went by the
        // clock would be done before the speaker woke.
        std::this_thread::sleep_for(std::chrono::milliseconds(1200));
        server.resume();
        EXPECT_TRUE(phone.hears("complete:" + std::to_string(sound)));
        std::this_thread::sleep_for(std::chrono::milliseconds(300));  // for the ear
        // These are 27 of the 30 pieces, which leaves room for those that the tone's start and end
        // cut.
        EXPECT_GE(ear.msOf(hertz), 540) << resource;
    }
}

TEST(AudioOnASoundServer, MetersWithoutACall) {
    if (!resip::SoundServer::isInstalled()) GTEST_SKIP() << "needs pulseaudio";
    resip::SoundServer server;
    TestMedia phone(AudioLayers_PlatformDefault);
    const webrtc::TestFolder folder;
    const std::string tone = folder.tone(500, 48000, 30'000);
    const Program whistle({"paplay", "--device=room", tone});
    // Waits until the latest level event has both sides as expected, where more than 15 counts as
    // sound. Old events are cleared first, so they cannot answer for the state before.
    const auto hasLevel = [&](bool input, bool output) {
        phone.heard.clear();
        return phone.drive([&] {
            const auto at = phone.heard.rfind("level:");
            if (at == std::string::npos) return false;
            unsigned in = 0, out = 0;
            std::sscanf(phone.heard.c_str() + at, "level:%u/%u", &in, &out);
            return (in > 15) == input && (out > 15) == output;
        });
    };
    phone.audio->startMonitoringCaptureDeviceLevels(1);
    EXPECT_TRUE(hasLevel(true, false)) << phone.heard;
    phone.audio->startMonitoringRenderDeviceLevels(1, tone);
    EXPECT_TRUE(hasLevel(true, true)) << phone.heard;
    EXPECT_TRUE(sounds("speaker", 500));
    phone.audio->stopMonitoringRenderDeviceLevels();
    phone.audio->stopMonitoringCaptureDeviceLevels();
}

TEST(AudioOnASoundServer, EachPhoneHearsThatItHasGone) {
    if (!resip::SoundServer::isInstalled()) GTEST_SKIP() << "needs pulseaudio";
    resip::SoundServer server;
    // They share a worker, and so an engine, which outlives the first one.
    auto* const first = PhoneInternal::create(0);
    TestMedia gone(AudioLayers_PlatformDefault, first);
    TestMedia phone(AudioLayers_PlatformDefault, PhoneInternal::create(first));
    phone.audio->queryDeviceList();
    ASSERT_TRUE(phone.hears("devices"));
    // Ends this phone before its destructor would, so just the second one is left to be told when
    // the server dies.
    gone.release();
    server.kill();
    EXPECT_TRUE(phone.hears("service-error"));
}

}  // namespace
}  // namespace Orvane::Media
