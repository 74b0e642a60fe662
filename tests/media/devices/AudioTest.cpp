/*
 * Tests the audio interface from outside: sounds, devices, codecs and completion answers. Most
 * tests make a TestMedia, call its audio interface and wait with hears() for what the handler has
 * been told, which gathers in the text `heard`. What touches the media stack itself goes through
 * onWorker(), so that it runs where the stack lives. Several tests stop, restart or break the
 * media in between, to see that what was begun still gets its answer and that settings last.
 */
#include <orvane/AndroidAudio.h>
#include <orvane/AudioEventManager.h>
#include <orvane/CompletionQueue.h>

#include "TestMedia.h"
#include "media/engine/TestFolder.h"
#include "media/stack/MixerImpl.h"
#include "media/stack/SocketFlow.h"

namespace Orvane::Media {
namespace {

// Builds what the handler writes for one sound, such as "complete:5".
std::string name(const char* what, unsigned int sound) {
    return what + std::to_string(sound);
}

std::size_t count(const std::string& text, const std::string& word) {
    std::size_t found = 0;
    for (auto at = text.find(word); at != text.npos; at = text.find(word, at + 1)) ++found;
    return found;
}

TEST(Audio, EachSoundHasOneEnd) {
    TestMedia phone(AudioLayers_Dummy);
    const webrtc::TestFolder folder;
    const std::string ring = folder.tone(440, 48000, 300);
    const auto play = [&](const std::string& resource, bool repeat = false,
                          AudioDeviceRole role = AudioDeviceRole_Headset) {
        return phone.audio->playSound(role, resource, repeat);
    };
    phone.audio->setRenderDevice(0, AudioDeviceRole_Bluetooth);

    // Numbers are handed out in the order of the calls, so these follow each other. The digit, the
    // path and the URI are three ways to name a sound.
    const unsigned int digit = play("tone:5"), file = play(ring), uri = play("file:" + ring);
    EXPECT_EQ(file, digit + 1);
    // Sounds that cannot be played get a number as well; the failure comes later through the
    // handler.
    const unsigned int missing = play(ring + ".mp3"), nothing = play("");
    const unsigned int unheard = play("tone:5", false, AudioDeviceRole_Bluetooth);
    // These repeat, so they end when they are stopped and not by themselves.
    const unsigned int endless[] = {play(ring, true), play("tone:1", true),
                                    play(ring, true, AudioDeviceRole_Bluetooth)};

    for (const unsigned int sound : {digit, file, uri, unheard}) {
        EXPECT_TRUE(phone.hears(name("complete:", sound))) << phone.heard;
    }
    for (const unsigned int sound : {missing, nothing}) {
        EXPECT_TRUE(phone.hears(name("failure:", sound))) << phone.heard;
    }
    for (const unsigned int sound : endless) {
        EXPECT_EQ(phone.heard.find(name("complete:", sound)), std::string::npos);
        phone.audio->stopPlaySound(sound);
        // The second stop must not bring a second end; the count at the bottom would show it.
        phone.audio->stopPlaySound(sound);
        EXPECT_TRUE(phone.hears(name("complete:", sound)));
    }
    // Those that still play are over when the media end.
    const unsigned int last = play(ring, true);
    // Another source makes the media start again, which ends what still plays.
    phone.settings.audioSource = 2;
    phone.media->updateMediaSettings(phone.settings);
    EXPECT_TRUE(phone.hears(name("complete:", last)));
    // A program that quits no longer rings while it says goodbye to its servers.
    const unsigned int call = play(ring, true);
    // Runs on the worker. The cast is needed because Audio itself does not show PreRelease().
    phone.onWorker([&](auto&) { dynamic_cast<PhoneModule*>(phone.audio)->PreRelease(); });
    EXPECT_TRUE(phone.hears(name("complete:", call)));
    // One end for each sound: 4 that play out, 2 that fail, 3 that are stopped, 1 at the restart
    // and 1 at PreRelease() make 11.
    EXPECT_EQ(count(phone.heard, "complete") + count(phone.heard, "failure"), 11u) << phone.heard;
}

TEST(Audio, TellsSoundsAndCallsThatThereIsNoSoundServer) {
    ::setenv("PULSE_SERVER", "unix:/nowhere", 1);
    // Made after PULSE_SERVER names a socket that does not exist, and with the platform's own
    // devices, as the dummy ones need no server.
    TestMedia phone(AudioLayers_PlatformDefault);
    const unsigned int sound = phone.audio->playSound(AudioDeviceRole_Headset, "tone:5", false);
    EXPECT_TRUE(phone.hears(name("failure:", sound))) << phone.heard;
    // Emptied, so that the error found below comes from the call and not from the sound.
    phone.heard.clear();
    // Declared out here because two tasks on the worker use it: one adds the call, the other takes
    // it out.
    std::shared_ptr<recon::RtpStream> call;
    phone.onWorker([&](auto& stack) {
        call = stack.createRtpStream(-1, 0, webrtc_recon::SocketFlow::create(), nullptr);
        stack.mixer().addRtpStream(call, 100);
    });
    EXPECT_TRUE(phone.hears("service-error")) << phone.heard;
    phone.onWorker(
        [&](auto& stack) { stack.mixer().removeRtpStream(std::exchange(call, nullptr)); });
}

TEST(Audio, KeepsWhatIsChosenBeforeTheStart) {
    TestMedia phone(AudioLayers_Dummy);
    // Asked first, because the codecs are set by id, and the ids come with the list.
    phone.audio->queryCodecList();
    ASSERT_TRUE(phone.hears("codecs"));
    const auto find = [&](const char* name) {
        for (const auto& codec : phone.codecs.codecInfo) {
            if (codec.codecName == name) return codec;
        }
        ADD_FAILURE() << "no " << name;
        // Gives an empty entry after the failure, so the test goes on and does not read past the
        // list.
        return AudioCodecInfo{};
    };
    EXPECT_EQ(find("G711 uLaw").samplingRate, 8000u);

    phone.audio->setCodecEnabled(find("G711 uLaw").id, false);
    phone.audio->setCodecPayloadType(find("G711 aLaw").id, 99);
    phone.audio->setMicMute(true);
    phone.audio->setEchoCancellationMode(AudioDeviceRole_None, EchoCancellationMode_None);
    phone.settings.streamType = 3;  // starts the media again
    phone.media->updateMediaSettings(phone.settings);
    // Emptied, so that the answers waited for are those from after the restart.
    phone.heard.clear();
    phone.audio->queryCodecList();
    phone.audio->queryDeviceVolume();
    // Waiting for the volume is enough: it was asked for last, so the codec list is there by then.
    ASSERT_TRUE(phone.hears("volume"));
    EXPECT_FALSE(find("G711 uLaw").enabled);
    EXPECT_EQ(find("G711 aLaw").payloadType, 99u);
    EXPECT_TRUE(phone.volume.micMuted);
    // Muting the microphone must leave the speaker alone.
    EXPECT_FALSE(phone.volume.speakerMuted);
}

// Gathers the answers by URI. Status, error and result are joined without a space, and a second
// answer to the same URI would be added to the first and so be seen by the comparison.
struct Completions final : PhoneModule, CompletionQueue {
    std::map<std::string, std::string> answers;
    void completeWebhook(const orv::string& uri, int status, const orv::string& error,
                         const orv::string& result) override {
        answers[std::string(uri.view())] +=
            std::to_string(status) + std::string(error.view()) + std::string(result.view());
    }
    bool registerWebhook(const orv::string&, CompletionCallback, void*) override { return false; }
    // Does nothing, as the object lives on the test's stack.
    void Release() override {}
};

TEST(Audio, AnswersAtCompletionUris) {
    // Declared before the phone, so it is still there while the phone shuts down.
    Completions completions;
    TestMedia phone(AudioLayers_Dummy);
    phone.onWorker([&](auto& stack) {
        PhoneInterface::from(phone.phone)->registerInterface("CompletionQueueImpl", &completions);
        // Stops the media, so that the query "early" meets a stack that is not started. The
        // queries after initializeMediaStack() meet a running one.
        stack.shutdown();
    });
    phone.audio->queryDeviceList("early");
    phone.media->initializeMediaStack();
    phone.audio->queryDeviceList("devices");
    phone.audio->queryDeviceVolume("volume");
    phone.audio->queryCodecList("codecs");
    const unsigned int digit = phone.audio->playSound(AudioDeviceRole_None, "tone:5", false, "ok");
    // Gets a number although the file does not exist; its failure is told to the handler and at
    // the URI "bad".
    const unsigned int lost = phone.audio->playSound(AudioDeviceRole_None, "no.wav", false, "bad");
    EXPECT_TRUE(phone.hears(name("failure:", lost)));
    EXPECT_TRUE(phone.hears(name("complete:", digit)));

    phone.onWorker([](auto&) {});  // it answers there after it has told the handler
    const auto& answers = completions.answers;
    // The status -2147483647 and the error in one text. Answers that succeed start with 0 and go
    // on with JSON.
    EXPECT_EQ(answers.at("early"), "-2147483647The media have not been started");
    EXPECT_NE(answers.at("devices").find("\"role\":\"AudioDeviceRole_None\",\"deviceType\":"
                                         "\"MediaDeviceType_Render\",\"inadvisable\":false"),
              std::string::npos);
    EXPECT_EQ(answers.at("volume"),
              "0{\"micMuted\":false,\"speakerMuted\":false,"
              "\"micVolumeLevel\":50,\"speakerVolumeLevel\":50}");
    EXPECT_TRUE(
        answers.at("codecs").starts_with("0{\"codecInfo\":[{\"codecName\":\"OPUS\",\"id\":"));
    // The answer carries the same number that playSound() returned.
    EXPECT_EQ(answers.at("ok"), "0{\"soundClip\":" + std::to_string(digit) + "}");
    EXPECT_EQ(answers.at("bad"), "-2147483647playSound failed");
}

// Made without TestMedia, so that nothing but the calls below could start the media.
TEST(Audio, LeavingStartsNothing) {
    Phone* const phone = Phone::create();
    phone->initialize(static_cast<PhoneErrorHandler*>(nullptr), false);
    auto* const media = MediaManager::getInterface(phone);
    auto* const audio = Audio::getInterface(media);
    // Both ways lead to one object. The cast is needed as the two interfaces are different types.
    EXPECT_EQ(dynamic_cast<Audio*>(AndroidAudio::getInterface(media)), audio);
    EXPECT_EQ(AudioExt::getInterface(media), nullptr);
    EXPECT_EQ(Audio::getInterface(nullptr), nullptr);
    audio->setHandler(nullptr);
    const auto isStarted = [&] {
        auto* const module = static_cast<MediaManagerInterface*>(media);
        bool started = false;
        // Asks on the phone's own reactor. `started` is captured by reference, so this counts on
        // execute() coming back after the callback has run.
        module->phone()->getSdkReactor()->execute(resip::makeStaticReadCallback(
            [&] { started = module->getMediaStack()->isInitialized(); }));
        return started;
    };
    // Getting the interfaces and setting a handler have not started the media; the first process()
    // does.
    EXPECT_FALSE(isStarted());
    media->process(MediaManager::kBlockingModeNonBlocking);  // for those who forget to start them
    EXPECT_TRUE(isStarted());
    Phone::release(phone);
}

TEST(Audio, PhonesOfOneWorkerAgreeOnTheirDevices) {
    // Both are made with create(0) and so share a worker. The first one's choice of devices holds
    // for it, and the second, which wants others, is refused with an error.
    TestMedia silent(AudioLayers_Dummy, PhoneInternal::create(0));
    TestMedia other(AudioLayers_File, PhoneInternal::create(0));
    EXPECT_TRUE(other.hears("error:Cannot start: another phone uses other audio devices"));
    silent.release();
    // Tried again once the first phone is gone: now the second one's devices are accepted.
    other.media->initializeMediaStack();
    other.onWorker([](auto& stack) { EXPECT_TRUE(stack.isInitialized()); });
}

}  // namespace
}  // namespace Orvane::Media
