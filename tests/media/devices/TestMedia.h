/*
 * Gives tests a phone with its media and turns its callbacks into text. Handlers add a word to
 * heard, and some keep the event itself; they get their turn while drive calls process, so a test
 * acts first and then waits with hears or drive. With onWorker a test reaches the stack behind the
 * public interfaces. Subclasses that have handlers of their own call release in their destructors,
 * before those handlers are gone.
 */
#pragma once

#include <gtest/gtest.h>
#include <orvane/Audio.h>
#include <orvane/AudioExt.h>
#include <orvane/MediaManager.h>
#include <orvane/PhoneInternal.h>

#include <chrono>
#include <functional>

#include "media/devices/MediaManagerInterface.h"
#include "media/stack/MediaStackImpl.h"

namespace Orvane::Media {

/// A phone with its media, driven by the test, which writes down what it hears.
class TestMedia : public AudioHandler, public PhoneErrorHandler {
public:
    explicit TestMedia(AudioLayers layer, Phone* phone = Phone::create()) : phone(phone) {
        phone->initialize(static_cast<PhoneErrorHandler*>(this), false);
        settings.audioLayer = layer;
        media->initializeMediaStack(settings);
        audio = Audio::getInterface(media);
        audio->setHandler(this);
    }
    ~TestMedia() override { release(); }

    void release() {
        // The pointer is null after the first call, so the destructor does nothing when a test has
        // released the phone early.
        if (phone) Phone::release(std::exchange(phone, nullptr));
    }

    /// Runs handlers until that is so, for five seconds at most.
    bool drive(const std::function<bool()>& isSo) {
        // The condition is asked before anything is processed, so what is already so returns at
        // once. The time is checked between rounds, and a slow handler can stretch it.
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(5);
        while (!isSo()) {
            if (std::chrono::steady_clock::now() > end) return false;
            media->process(5);
            phone->process(MediaManager::kBlockingModeNonBlocking);
        }
        return true;
    }
    bool hears(const std::string& text) {
        // Searches what was heard before the call too, so a test that waits for a repeated word
        // clears heard first. A space at the end of the text keeps complete:1 from matching
        // complete:12.
        return drive([&] { return heard.find(text) != heard.npos; });
    }

    template <typename Work>
    void onWorker(Work work) {
        // The callback refers to locals of this call, and callers use the results right away, so
        // execute has to return after the work is done.
        auto* const module = static_cast<MediaManagerInterface*>(media);
        module->phone()->getSdkReactor()->execute(
            resip::makeStaticReadCallback([&] { work(*module->getMediaStack()); }));
    }

    Phone* phone;
    MediaStackSettings settings;
    // Initialised from phone, which must stay declared above it.
    MediaManager* const media = MediaManager::getInterface(phone);
    Audio* audio = nullptr;
    std::string heard;  ///< a word for each event
    AudioDeviceListUpdatedEvent devices;
    AudioCodecListUpdatedEvent codecs;
    AudioDeviceVolumeEvent volume;

private:
    void note(const std::string& word) { heard += word + ' '; }

    int onAudioDeviceListUpdated(const AudioDeviceListUpdatedEvent& event) override {
        devices = event;
        note("devices");
        return 0;
    }
    int onPlaySoundComplete(unsigned int sound) override {
        note("complete:" + std::to_string(sound));
        return 0;
    }
    int onPlaySoundFailure(unsigned int sound) override {
        note("failure:" + std::to_string(sound));
        return 0;
    }
    int onAudioCodecListUpdated(const AudioCodecListUpdatedEvent& event) override {
        codecs = event;
        note("codecs");
        return 0;
    }
    int onAudioDeviceVolume(const AudioDeviceVolumeEvent& event) override {
        volume = event;
        note("volume");
        return 0;
    }
    int onAudioStreamStarted(const AudioStreamStartedEvent& event) override {
        note("started:" + std::to_string(event.streamId));
        return 0;
    }
    int onAudioStreamStopped(const AudioStreamStoppedEvent& event) override {
        note("stopped:" + std::to_string(event.streamId));
        return 0;
    }
    int onAudioDeviceLevelChange(const AudioDeviceLevelChangeEvent& event) override {
        note("level:" + std::to_string(event.inputDeviceLevel) + '/' +
             std::to_string(event.outputDeviceLevel));
        return 0;
    }
    int onSystemAudioServiceError(const SystemAudioServiceErrorEvent&) override {
        note("service-error");
        return 0;
    }
    int onError(const orv::string&, const PhoneErrorEvent& event) override {
        note("error:" + std::string(event.errorText.view()));
        return 0;
    }
};

}  // namespace Orvane::Media
