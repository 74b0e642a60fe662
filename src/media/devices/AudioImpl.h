#pragma once

#include <map>
#include <optional>

#include "AudioRecords.h"
#include "DeviceNameTable.h"
#include "LevelMeter.h"
#include "MediaStackUser.h"
#include "PlaySoundHelper.h"
#include "media/stack/Mixer.h"

namespace Orvane {

class SoundServer;

namespace Media {

class MediaManagerInterface;

/// The id of a device or a codec, as applications have stored it.
unsigned int audioId(std::string_view text);

/// Where audio events go: to the application and to other modules.
class AudioEvents {
public:
    virtual void fireAudioDeviceListUpdated(const AudioDeviceListUpdatedEvent& event) = 0;
    virtual void fireAudioStreamStarted(const AudioStreamStartedEvent& event) = 0;
    virtual void fireAudioStreamStopped(const AudioStreamStoppedEvent& event) = 0;
    virtual void fireAudioDeviceLevelChange(const AudioDeviceLevelChangeEvent& event) = 0;
    virtual void fireSystemAudioServiceError(const SystemAudioServiceErrorEvent& event) = 0;
    /// The one end of each sound.
    virtual void fireSoundEnded(unsigned int soundHandle, bool complete) = 0;

protected:
    ~AudioEvents() = default;
};

/// A phone's sound devices, sounds and levels. Phone's worker.
///
/// What the application chooses is kept from the beginning on and put into the engine whenever the
/// media start.
class AudioImpl final : public MediaStackUser,
                        public recon::MixerObserver,
                        private AudioLevelObserver {
public:
    AudioImpl(MediaManagerInterface& media, AudioEvents& events);
    ~AudioImpl() override;

    /// None before the media have started.
    std::optional<AudioDeviceListUpdatedEvent> deviceList();
    void setCaptureDevice(unsigned int id);
    void setRenderDevice(unsigned int id, AudioDeviceRole role);

    void playSound(unsigned int handle, AudioDeviceRole role, int usage,
                   const resip::Data& resource, bool repeat);
    /// The sound counts as complete.
    void stopPlaySound(unsigned int handle) { endSound(handle, true); }
    void stopRepeatedSounds();
    bool isPlayingSound() const { return !mSounds.empty(); }

    /// None before the media have started.
    std::optional<AudioDeviceVolumeEvent> deviceVolume() const;
    void setSpeakerMute(bool muted);
    void setMicVolume(unsigned int level);
    void setSpeakerVolume(unsigned int level);
    void setMicSoftwareVolume(bool enabled, unsigned int level);
    void setLowLatencyPlayout(bool enabled);

    void startMonitoringCaptureDeviceLevels(unsigned int id);
    void stopMonitoringCaptureDeviceLevels();
    void startMonitoringRenderDeviceLevels(unsigned int id, const resip::Data& resource);
    void stopMonitoringRenderDeviceLevels();

private:
    struct Lists {
        DeviceNameTable::Devices render, capture;  ///< in the engine's order
    };
    struct SoftwareVolume {
        bool on;
        float factor;
    };
    /// An ear at the sound server, while the media are started and use it.
    struct Watch {
        std::shared_ptr<SoundServer> server;
        int id = 0;
        bool isLost = false;
    };
    struct Sound {
        AudioDeviceRole role;
        int usage;
        resip::Data resource;
        bool repeat;
        std::shared_ptr<PlaySoundHelper> player;  ///< null while its role has no device
    };

    void onMediaStackStarted() override;
    void onMediaStackStopping() override;
    void onRtpStreamAdded(std::shared_ptr<recon::RtpStream> stream) override;
    void onRtpStreamRemoved(std::shared_ptr<recon::RtpStream> stream) override;
    void onAudioLevels(int channel, unsigned inputLevel, unsigned outputLevel) override;

    webrtc_recon::EngineInterfaces* engine() const;
    webrtc_recon::EngineInterfaces::Options ownEngine(int usage) const;
    void watchDevices();
    void reportLostService();
    void reportDevices();

    std::optional<Lists> enumerate() const;
    std::optional<int> captureDeviceIndex(unsigned int id) const;
    std::optional<int> renderDeviceIndex(unsigned int id) const;
    int soundDeviceIndex(AudioDeviceRole role) const;
    void applyCaptureDevice();
    void applyRenderDevice();
    void applyVolumes();
    bool isSilent(AudioDeviceRole role) const;
    void startSound(unsigned int handle);
    void moveSounds();
    void endSound(unsigned int handle, bool complete);
    bool hasMeter();

    MediaManagerInterface& mMedia;
    AudioEvents& mEvents;

    std::optional<unsigned int> mCaptureDevice;
    std::optional<unsigned int> mRenderDevice;  ///< of calls
    bool mMissesCaptureDevice = false, mMissesRenderDevice = false;
    std::map<AudioDeviceRole, unsigned int> mRoleDevices;
    std::optional<bool> mSpeakerMuted;
    std::optional<SoftwareVolume> mMicVolume;
    bool mLowLatency = false;

    std::map<unsigned int, Sound> mSounds;
    std::unique_ptr<LevelMeter> mMeter;

    std::shared_ptr<Watch> mWatch;
};

}  // namespace Media
}  // namespace Orvane
