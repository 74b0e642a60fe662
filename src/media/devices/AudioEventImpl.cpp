#include <orvane/AudioEventManager.h>

#include "AudioInterface.h"
#include "phone/events/EventQueueModule.h"

namespace Orvane {
namespace Media {
namespace {

constexpr std::size_t kRemembered = 1000;  // streams

class AudioEventImpl final : public EventQueueModule<AudioEventManager, AudioSnapshot>,
                             public AudioSyncHandler {
public:
    AudioEventImpl(PhoneInterface* phone, AudioInterface* audio)
        : EventQueueModule(phone, "AudioEventImpl", LogSubsystem::MEDIA),
          mReactor(phone->getSdkReactor()),
          mAudio(audio) {
        mAudio->addSdkObserver(this);
    }
    ~AudioEventImpl() override { mAudio->removeSdkObserver(this); }

    bool hasPendingEvents(const EventQueueId& queueId) override { return holdsEvents(queueId); }
    bool isEventQueueValid(const EventQueueId& queueId) override { return isRegistered(queueId); }

    int requestRefresh(const EventQueueId&) override {
        mReactor->post(resip::makeStaticReadCallback([this] {
            for (const auto& [id, stream] : mStreams) publish(stream, EventType_RefreshRequested);
        }));
        return 0;
    }
    int injectCancellationEvent(const EventQueueId& queueId) override {
        LOG_AT(Debug, LogSubsystem::MEDIA,
               "AudioEventImpl::injectCancellationEvent() called for queueId: " << queueId);
        mReactor->post(resip::makeStaticReadCallback([this] { publish({}, EventType_Cancelled); }));
        return 0;
    }

private:
    int onAudioDeviceListUpdated(const AudioDeviceListUpdatedEvent&) override { return 0; }
    int onPlaySoundComplete(unsigned int) override { return 0; }
    int onPlaySoundFailure(unsigned int) override { return 0; }
    int onAudioCodecListUpdated(const AudioCodecListUpdatedEvent&) override { return 0; }
    int onAudioDeviceVolume(const AudioDeviceVolumeEvent&) override { return 0; }

    int onAudioStreamStarted(const AudioStreamStartedEvent& event) override {
        setActive(event.streamId, true, EventType_AudioStreamStarted);
        return 0;
    }
    int onAudioStreamStopped(const AudioStreamStoppedEvent& event) override {
        setActive(event.streamId, false, EventType_AudioStreamStopped);
        return 0;
    }
    int onAudioDeviceLevelChange(const AudioDeviceLevelChangeEvent& event) override {
        const auto setLevels = [&](AudioSnapshot& snapshot) {
            snapshot.inputDeviceLevel = event.inputDeviceLevel;
            snapshot.outputDeviceLevel = event.outputDeviceLevel;
        };
        setLevels(mLevels);
        for (auto& [id, stream] : mStreams) setLevels(stream);
        publish(mLevels, EventType_AudioDeviceLevelChange);
        return 0;
    }
    int onSystemAudioServiceError(const SystemAudioServiceErrorEvent& event) override {
        AudioSnapshot snapshot = mLevels;
        snapshot.hasSystemAudioServiceError = true;
        snapshot.systemAudioServiceErrorLevel = event.errorLevel;
        publish(snapshot, EventType_SystemAudioServiceError);
        return 0;
    }

    void setActive(int streamId, bool active, EventType type) {
        AudioSnapshot& stream = mStreams.try_emplace(streamId, mLevels).first->second;
        stream.streamId = streamId;
        stream.streamActive = active;
        publish(stream, type);
        if (mStreams.size() > kRemembered) mStreams.erase(mStreams.begin());
    }

    resip::Reactor* const mReactor;
    AudioInterface* const mAudio;
    std::map<int, AudioSnapshot> mStreams;  ///< of the worker, as is the next
    AudioSnapshot mLevels;
};

}  // namespace

AudioEventManager* AudioEventManager::getInterface(Audio* audio) {
    auto* const module = dynamic_cast<AudioInterface*>(audio);
    if (!module) return nullptr;
    return PhoneInterface::getOrCreateModule<AudioEventImpl>(module->phone(), "AudioEventManager",
                                                             module);
}

}  // namespace Media
}  // namespace Orvane
