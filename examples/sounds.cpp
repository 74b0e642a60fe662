// Microphones and speakers: lists them, and plays a digit or a file.
//
//     sounds
//         lists the devices, plays a digit, and lists them again whenever one comes or goes
//     sounds ring.wav
//         plays a file and ends
//     sounds tone:5;duration=1000
//         plays a tone and ends

#include <orvane/Audio.h>
#include <orvane/MediaManager.h>
#include <orvane/Phone.h>

#include <csignal>
#include <iostream>

using namespace Orvane;
using namespace Orvane::Media;

namespace {

// The C++ standard lets a signal handler write to a variable of this type. Ctrl+C therefore just
// sets it, and the loop in main notices it after its current process call.
volatile std::sig_atomic_t isInterrupted = 0;

// Prints what the sound system reports and remembers how playing went. main polls the two flags
// between calls of process.
class Ear final : public AudioHandler {
public:
    bool hasEnded() const { return mHasEnded; }
    bool hasFailed() const { return mHasFailed; }

private:
    int onAudioDeviceListUpdated(const AudioDeviceListUpdatedEvent& event) override {
        if (event.deviceInfo.empty()) std::cout << "no sound devices: is a sound server running?\n";
        for (const auto& device : event.deviceInfo) {
            std::cout << (device.deviceType == MediaDeviceType_Capture ? "microphone "
                                                                       : "speaker    ")
                      << device.friendlyName << (device.defaultSystemDevice ? " (default)" : "")
                      << '\n';
        }
        std::cout << std::endl;
        return 0;
    }
    int onPlaySoundComplete(unsigned int) override {
        mHasEnded = true;
        return 0;
    }
    int onPlaySoundFailure(unsigned int) override {
        std::cerr << "this sound cannot be played\n";
        // A failure counts as an end too, or main would go on waiting for a file that cannot play.
        mHasEnded = mHasFailed = true;
        return 0;
    }
    int onSystemAudioServiceError(const SystemAudioServiceErrorEvent&) override {
        std::cout << "the sound server has gone\n";
        return 0;
    }
    int onAudioCodecListUpdated(const AudioCodecListUpdatedEvent&) override { return 0; }
    int onAudioDeviceVolume(const AudioDeviceVolumeEvent&) override { return 0; }

    bool mHasEnded = false;
    bool mHasFailed = false;
};

}  // namespace

int main(int argc, char** argv) {
    std::signal(SIGINT, [](int) { isInterrupted = 1; });
    // Without an argument argc is 1 and the program runs until Ctrl+C; with ring.wav it is 2, and
    // the end of the sound ends the loop too.
    const bool staysToListen = argc < 2;

    Ear ear;
    Phone* const phone = Phone::create();
    phone->initialize(static_cast<PhoneErrorHandler*>(nullptr), false);
    auto* const media = MediaManager::getInterface(phone);
    media->initializeMediaStack();
    auto* const audio = Audio::getInterface(media);
    audio->setHandler(&ear);
    audio->queryDeviceList();
    audio->playSound(AudioDeviceRole_Headset, staysToListen ? "tone:5" : argv[1], false);
    while (!isInterrupted && (staysToListen || !ear.hasEnded())) media->process(100);

    // Detached before the phone is released, while the handler and the audio interface both still
    // exist.
    audio->setHandler(nullptr);
    Phone::release(phone);
    // An interrupt before the sound has ended gives 0, since only a failure gives 1.
    return ear.hasFailed() ? 1 : 0;
}
