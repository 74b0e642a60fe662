#include "AudioImpl.h"

#include "MediaManagerInterface.h"
#include "SoundResource.h"
#include "media/engine/VoEAudioProcessing.h"
#include "media/engine/VoEBase.h"
#include "media/engine/VoEVolumeControl.h"
#include "media/stack/MediaStackImpl.h"
#include "media/stack/MixerImpl.h"
#include "media/stack/RtpStreamImpl.h"
#include "platform/SoundServer.h"

namespace Orvane {
namespace Media {
namespace {

// Devices that are in no list, and their places in the engine.
constexpr unsigned int kNoDevice = 0;
constexpr unsigned int kDefaultDevice = 1;
constexpr unsigned int kDefaultCommDevice = 2;
constexpr unsigned int kOtherDefault = 3;
constexpr int kDefaultCommIndex = -1;

std::optional<int> predefinedIndex(unsigned int id) {
    if (id == kDefaultDevice) return -2;
    if (id == kDefaultCommDevice) return kDefaultCommIndex;
    if (id == kOtherDefault) return -3;
    return std::nullopt;
}

std::optional<int> find(const DeviceNameTable::Devices& devices, unsigned int id) {
    for (std::size_t i = 0; i < devices.size(); ++i) {
        if (devices[i].id == id) return static_cast<int>(i);
    }
    return std::nullopt;
}

/// Between the 0 to 100 of applications and the 0 to 255 of the engine. Rounded, so that a level
/// comes back as it was set.
unsigned fromPercent(unsigned level) {
    return (std::min(level, 100u) * 255 + 50) / 100;
}
unsigned toPercent(unsigned volume) {
    return (volume * 100 + 127) / 255;
}

void logRefusal(const char* what) {
    LOG_AT(Warning, LogSubsystem::MEDIA, "The sound device refuses " << what);
}

}  // namespace

unsigned int audioId(std::string_view text) {
    unsigned int hash = 0;
    for (const char c : text)
        hash = hash * 65599 + static_cast<unsigned>(static_cast<signed char>(c));
    return hash;
}

AudioImpl::AudioImpl(MediaManagerInterface& media, AudioEvents& events)
    : mMedia(media), mEvents(events) {
    mMedia.addUser(this);
    mMedia.getMediaStack()->mixer().addObserver(this);
    if (mMedia.getMediaStack()->isInitialized()) onMediaStackStarted();
}

AudioImpl::~AudioImpl() {
    onMediaStackStopping();
    mMedia.getMediaStack()->mixer().removeObserver(this);
    mMedia.removeUser(this);
}

webrtc_recon::EngineInterfaces* AudioImpl::engine() const {
    return mMedia.getMediaStack()->engine();
}

void AudioImpl::onMediaStackStarted() {
    applyCaptureDevice();
    applyRenderDevice();
    applyVolumes();
    watchDevices();
}

void AudioImpl::watchDevices() {
    const auto layer = mMedia.getMediaStack()->config().audioLayer;
    if (layer == webrtc::AudioLayer::Dummy || layer == webrtc::AudioLayer::File) return;
    mWatch = std::make_shared<Watch>(Watch{SoundServer::shared()});
    // Called on the connection's thread.
    auto* const worker = mMedia.phone()->getSdkReactor();
    mWatch->id = mWatch->server->watch([=, this, weak = std::weak_ptr(mWatch)](SoundEvent event) {
        worker->post(resip::makeStaticReadCallback([=, this] {
            const auto watch = weak.lock();
            if (!watch) return;
            watch->isLost = event == SoundEvent::Lost;
            watch->isLost ? reportLostService() : reportDevices();
        }));
    });
}

void AudioImpl::onMediaStackStopping() {
    while (!mSounds.empty()) endSound(mSounds.begin()->first, true);
    mMeter.reset();
    if (const auto watch = std::exchange(mWatch, nullptr)) watch->server->unwatch(watch->id);
}

// ---- Devices

std::optional<AudioImpl::Lists> AudioImpl::enumerate() const {
    if (!engine()) return std::nullopt;
    webrtc::VoEHardware& hardware = *engine()->hardware;
    int renderCount = 0, captureCount = 0;
    if (hardware.GetNumOfPlayoutDevices(renderCount) != 0 ||
        hardware.GetNumOfRecordingDevices(captureCount) != 0) {
        return std::nullopt;
    }
    const auto describe = [](AudioDeviceType type, const std::string& name,
                             const std::string& guid) {
        AudioDeviceInfo device;
        device.friendlyName = name;
        device.deviceType = type;
        device.id = audioId(guid.empty() ? name : guid);
        device.inadvisable = DeviceNameTable::isInadvisable(name);
        return device;
    };
    Lists lists;
    std::string name, guid, hid;
    for (int i = 0; i < renderCount; ++i) {
        if (hardware.GetPlayoutDeviceName(i, name, guid) != 0) continue;
        AudioDeviceInfo device = describe(MediaDeviceType_Render, name, guid);
        hardware.IsDefaultPlayoutDevice(i, device.defaultSystemDevice);
        hardware.IsDefaultCommunicationPlayoutDevice(i, device.defaultSystemCommDevice);
        if (hardware.GetPlayoutDeviceHid(i, hid) == 0) device.hid = hid;
        lists.render.push_back(std::move(device));
    }
    for (int i = 0; i < captureCount; ++i) {
        if (hardware.GetRecordingDeviceName(i, name, guid) != 0) continue;
        AudioDeviceInfo device = describe(MediaDeviceType_Capture, name, guid);
        hardware.IsDefaultRecordingDevice(i, device.defaultSystemDevice);
        hardware.IsDefaultCommunicationRecordingDevice(i, device.defaultSystemCommDevice);
        if (hardware.GetRecordingDeviceHid(i, hid) == 0) device.hid = hid;
        lists.capture.push_back(std::move(device));
    }
    DeviceNameTable::normaliseList(lists.render);
    DeviceNameTable::normaliseList(lists.capture);
    return lists;
}

std::optional<AudioDeviceListUpdatedEvent> AudioImpl::deviceList() {
    const auto lists = enumerate();
    if (!lists) return std::nullopt;
    DeviceNameTable::Devices published = lists->render;
    published.insert(published.end(), lists->capture.begin(), lists->capture.end());
    DeviceNameTable::applyExclusionsAndRoles(published);

    AudioDeviceListUpdatedEvent event;
    for (const auto& device : published) event.deviceInfo.push_back(device);
    return event;
}

void AudioImpl::reportLostService() {
    constexpr int kGone = 1;
    if (mMedia.getMediaStack()->config().audioOutputDisabled) return;  // nobody misses it
    LOG_AT(Err, LogSubsystem::MEDIA,
           "No sound server answers: calls are silent on this side until one does");
    mEvents.fireSystemAudioServiceError({kGone});
}

void AudioImpl::reportDevices() {
    LOG_AT(Debug, LogSubsystem::MEDIA, "device add/remove detected (via internal detection)");
    // Until they are there another phone may choose a device for all.
    if (mMissesCaptureDevice && captureDeviceIndex(*mCaptureDevice)) applyCaptureDevice();
    if (mMissesRenderDevice && renderDeviceIndex(*mRenderDevice)) applyRenderDevice();
    moveSounds();
    if (engine()) engine()->audioProcessing->ForgetEcho();
    if (const auto devices = deviceList()) mEvents.fireAudioDeviceListUpdated(*devices);
}

std::optional<int> AudioImpl::captureDeviceIndex(unsigned int id) const {
    if (const auto index = predefinedIndex(id)) return index;
    const auto lists = enumerate();
    return lists ? find(lists->capture, id) : std::nullopt;
}

std::optional<int> AudioImpl::renderDeviceIndex(unsigned int id) const {
    if (const auto index = predefinedIndex(id)) return index;
    const auto lists = enumerate();
    return lists ? find(lists->render, id) : std::nullopt;
}

void AudioImpl::setCaptureDevice(unsigned int id) {
    if (id == kNoDevice) return;
    mCaptureDevice = id;
    applyCaptureDevice();
}

void AudioImpl::setRenderDevice(unsigned int id, AudioDeviceRole role) {
    mRoleDevices[role] = id;
    if (id != kNoDevice && role != AudioDeviceRole_Ringing) {
        mRenderDevice = id;
        applyRenderDevice();
    }
    moveSounds();
}

void AudioImpl::applyCaptureDevice() {
    if (!engine() || !mCaptureDevice) return;
    const auto index = captureDeviceIndex(*mCaptureDevice);
    const bool isChosen =
        engine()->hardware->SetRecordingDevice(index.value_or(kDefaultCommIndex)) == 0;
    mMissesCaptureDevice = !index || !isChosen;
    if (mMissesCaptureDevice) return logRefusal("to record");
    engine()->audioProcessing->ForgetEcho();
    std::string name = "predefined", guid;
    if (*index >= 0) engine()->hardware->GetRecordingDeviceName(*index, name, guid);
    LOG_AT(Debug, LogSubsystem::MEDIA,
           "AudioImpl::setCaptureDevice " << *mCaptureDevice << " (" << name << ")");
}

void AudioImpl::applyRenderDevice() {
    if (!engine() || !mRenderDevice) return;
    const auto index = renderDeviceIndex(*mRenderDevice);
    const bool isChosen =
        engine()->hardware->SetPlayoutDevice(index.value_or(kDefaultCommIndex)) == 0;
    mMissesRenderDevice = !index || !isChosen;
    if (mMissesRenderDevice) return logRefusal("to play");
    engine()->audioProcessing->ForgetEcho();
    std::string name = "predefined", guid;
    if (*index >= 0) engine()->hardware->GetPlayoutDeviceName(*index, name, guid);
    LOG_AT(Debug, LogSubsystem::MEDIA,
           "AudioImpl::setRenderDeviceImpl " << *mRenderDevice << " (" << name << ")");
}

// ---- Sounds

int AudioImpl::soundDeviceIndex(AudioDeviceRole role) const {
    const auto device = mRoleDevices.find(role);
    const auto index =
        device == mRoleDevices.end() ? std::nullopt : renderDeviceIndex(device->second);
    if (!index) {
        LOG_AT(Warning, LogSubsystem::MEDIA,
               "Couldn't find associated device for role " << role
                                                           << ". Using system default comm device");
    }
    return index.value_or(kDefaultCommIndex);
}

webrtc_recon::EngineInterfaces::Options AudioImpl::ownEngine(int usage) const {
    return {
        .layer = mMedia.getMediaStack()->config().audioLayer, .usage = usage, .isForCalls = false};
}

bool AudioImpl::isSilent(AudioDeviceRole role) const {
    const auto device = mRoleDevices.find(role);
    return device != mRoleDevices.end() && device->second == kNoDevice;
}

void AudioImpl::playSound(unsigned int handle, AudioDeviceRole role, int usage,
                          const resip::Data& resource, bool repeat) {
    mSounds[handle] = {role, usage, resource, repeat, nullptr};
    if (!isSilent(role)) return startSound(handle);
    if (!repeat) endSound(handle, true);
}

void AudioImpl::startSound(unsigned int handle) {
    Sound& sound = mSounds[handle];
    const orv::string file = soundFile(sound.resource);
    if (getSoundSourceType(sound.resource) != SoundSourceType::Tone &&
        !mMedia.phone()->hasPermission(Permission_ReadFiles, file)) {
        LOG_AT(Info, LogSubsystem::MEDIA, "playSound - cannot read file due to missing permission");
        mMedia.phone()->requestPermissions(0, {Permission_ReadFiles});
        return endSound(handle, false);
    }
    sound.player = std::make_shared<PlaySoundHelper>(*mMedia.phone()->getSdkReactor(),
                                                     [this, handle] { endSound(handle, true); });
    const int index = soundDeviceIndex(sound.role);
    if (!sound.player->start(ownEngine(sound.usage), sound.resource, index, sound.repeat)) {
        LOG_AT(Err, LogSubsystem::MEDIA,
               "psh->playSound(..) failed: " << handle << ", " << index << ", " << sound.usage
                                             << ", " << sound.resource << ", " << sound.repeat);
        endSound(handle, false);
    }
}

/// Each to the device of its role, if that has changed, gone or come. The others go on.
void AudioImpl::moveSounds() {
    for (const auto& [handle, sound] : std::map(mSounds)) {  // some may end
        if (isSilent(sound.role)) {
            mSounds[handle].player.reset();
            if (!sound.repeat) endSound(handle, true);
        } else if (sound.player) {
            sound.player->moveTo(soundDeviceIndex(sound.role));
        } else {
            startSound(handle);
        }
    }
}

void AudioImpl::stopRepeatedSounds() {
    for (const auto& [handle, sound] : std::map(mSounds)) {
        if (sound.repeat) endSound(handle, true);
    }
}

void AudioImpl::endSound(unsigned int handle, bool complete) {
    if (mSounds.erase(handle)) mEvents.fireSoundEnded(handle, complete);
}

// ---- Volumes

std::optional<AudioDeviceVolumeEvent> AudioImpl::deviceVolume() const {
    if (!engine()) return std::nullopt;
    AudioDeviceVolumeEvent event;
    event.micMuted = mMedia.getMediaStack()->streamSettings().micMuted;
    bool speakerSounds = true;
    engine()->hardware->GetLoudspeakerStatus(speakerSounds);
    event.speakerMuted = !speakerSounds;
    event.speakerVolumeLevel = event.micVolumeLevel = 50;  // when the device does not tell
    unsigned volume = 0;
    if (engine()->volume->GetSpeakerVolume(volume) == 0) {
        event.speakerVolumeLevel = toPercent(volume);
    }
    if (engine()->volume->GetMicVolume(volume) == 0) event.micVolumeLevel = toPercent(volume);
    return event;
}

void AudioImpl::setSpeakerMute(bool muted) {
    mSpeakerMuted = muted;
    applyVolumes();
}

void AudioImpl::setMicSoftwareVolume(bool enabled, unsigned int level) {
    constexpr float kLoudest = 1.4F;
    mMicVolume = {enabled, static_cast<float>(std::min(level, 100u)) * kLoudest / 100};
    LOG_AT(Info, LogSubsystem::MEDIA,
           "AudioImpl::setMicSoftwareMute(" << enabled << ", " << mMicVolume->factor << " )");
    applyVolumes();
}

void AudioImpl::setLowLatencyPlayout(bool enabled) {
    if (std::exchange(mLowLatency, enabled) == enabled || !engine()) return;
    engine()->hardware->SetLowLatencyPlayout(enabled);
    engine()->base->RestartPlayout();
}

void AudioImpl::applyVolumes() {
    if (!engine()) return;
    webrtc::VoEHardware& hardware = *engine()->hardware;
    if (mSpeakerMuted && hardware.SetLoudspeakerStatus(!*mSpeakerMuted) != 0) {
        logRefusal("to be muted");
    }
    if (mMicVolume && hardware.SetMicSoftwareVolume(mMicVolume->on, mMicVolume->factor) != 0) {
        logRefusal("a software volume");
    }
    if (mLowLatency) hardware.SetLowLatencyPlayout(true);
}

void AudioImpl::setMicVolume(unsigned int level) {
    if (!engine() || engine()->volume->SetMicVolume(fromPercent(level)) != 0)
        logRefusal("a volume");
}

void AudioImpl::setSpeakerVolume(unsigned int level) {
    if (!engine() || engine()->volume->SetSpeakerVolume(fromPercent(level)) != 0) {
        logRefusal("a volume");
    }
}

// ---- Levels

bool AudioImpl::hasMeter() {
    constexpr int kMeterUsage = 2;
    if (!mMeter) {
        mMeter =
            LevelMeter::create(*mMedia.phone()->getSdkReactor(), ownEngine(kMeterUsage), *this);
    }
    return mMeter != nullptr;
}

void AudioImpl::startMonitoringCaptureDeviceLevels(unsigned int id) {
    const auto index = captureDeviceIndex(id);
    if (!index || !hasMeter() || !mMeter->startCapture(*index)) {
        LOG_AT(Err, LogSubsystem::MEDIA,
               "startMonitoringCaptureDeviceLevelsImpl couldn't find deviceId " << id);
    }
}

void AudioImpl::startMonitoringRenderDeviceLevels(unsigned int id, const resip::Data& resource) {
    const auto index = renderDeviceIndex(id);
    if (!index || !hasMeter() || !mMeter->startRender(*index, soundFile(resource).toString())) {
        LOG_AT(Err, LogSubsystem::MEDIA,
               "startMonitoringRenderDeviceLevelsImpl couldn't find deviceId " << id);
    }
}

void AudioImpl::stopMonitoringCaptureDeviceLevels() {
    if (!mMeter) return;
    mMeter->stopCapture();
    if (mMeter->isIdle()) mMeter.reset();
}

void AudioImpl::stopMonitoringRenderDeviceLevels() {
    if (!mMeter) return;
    mMeter->stopRender();
    if (mMeter->isIdle()) mMeter.reset();
}

void AudioImpl::onAudioLevels(int, unsigned inputLevel, unsigned outputLevel) {
    mEvents.fireAudioDeviceLevelChange({inputLevel, outputLevel});
}

// ---- What the media report

void AudioImpl::onRtpStreamAdded(std::shared_ptr<recon::RtpStream> stream) {
    if (const auto* audio = dynamic_cast<webrtc_recon::RtpStreamImpl*>(stream.get())) {
        mEvents.fireAudioStreamStarted({audio->channel()});
        if (mWatch && mWatch->isLost) reportLostService();
    }
}

void AudioImpl::onRtpStreamRemoved(std::shared_ptr<recon::RtpStream> stream) {
    if (const auto* audio = dynamic_cast<webrtc_recon::RtpStreamImpl*>(stream.get())) {
        mEvents.fireAudioStreamStopped({audio->channel()});
    }
}

}  // namespace Media
}  // namespace Orvane
