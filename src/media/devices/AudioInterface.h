/*
 * Joins a phone's public audio interfaces in one object, which is also the sink for the events of
 * the AudioImpl it owns. Public calls may come from the application's threads and are carried to
 * the worker, where mSoundUris and mImpl are used without a lock. mSoundsPlaying is touched from
 * both sides and is atomic for that reason. The object lives on the heap: PreRelease() first
 * silences repeated sounds, and Release() then deletes it.
 */
#pragma once

#include <orvane/AndroidAudio.h>
#include <orvane/AudioExt.h>
#include <orvane/IOSAudio.h>

#include <atomic>

#include "AudioImpl.h"
#include "MediaHandler.h"

namespace Orvane {
namespace Media {

/// Hears audio events at once, on the worker.
using AudioSyncHandler = EventSyncHandler<AudioHandler>;

/// The module behind Audio and its companions. A call is logged, copied and posted; events go
/// through the media manager's queue.
class AudioInterface final : public Audio,
                             public AndroidAudio,
                             public IOSAudio,
                             public AudioExt,
                             public PhoneModule,
                             public EventHandler<AudioHandler, null_handle_t>,
                             private AudioEvents {
public:
    // media must outlive the module, which keeps the bare pointer and reaches both phone and stack
    // through it.
    AudioInterface(PhoneInterface* phone, MediaManagerInterface* media);

    /// The next of the process: phones and peer connections count together.
    static unsigned int newSoundHandle();

    PhoneInterface* phone() const { return mMedia->phone(); }
    /// Any thread.
    bool isPlayingSound() const { return mSoundsPlaying > 0; }

    // ---- Audio

    int setHandler(AudioHandler* handler) override;
    // With an empty URI this equals the overload without arguments.
    int queryDeviceList(const orv::string& completionUri) override;
    int queryDeviceList() override;
    int setCaptureDevice(unsigned int deviceId, AudioDeviceRole role) override;
    int setRenderDevice(unsigned int deviceId, AudioDeviceRole role) override;
    // Returns the sound's handle, not a status. Whether the sound could play is told later by
    // onPlaySoundComplete or onPlaySoundFailure, and at the URI if one was given.
    unsigned int playSound(AudioDeviceRole role, const orv::string& resourceUri, bool repeat,
                           const orv::string& completionUri) override;
    unsigned int playSound(AudioDeviceRole role, const orv::string& resourceUri,
                           bool repeat) override;
    int stopPlaySound(unsigned int soundHandle) override;
    int queryCodecList(const orv::string& completionUri) override;
    int queryCodecList() override;
    // Takes an id from the codec list event. An unknown id is ignored, and the call still returns
    // 0.
    int setCodecEnabled(unsigned int codecId, bool enabled) override;
    int setCodecPriority(unsigned int codecId, unsigned int priority) override;
    // Fails for values above 127.
    int setCodecPayloadType(unsigned int codecId, unsigned int payloadType) override;
    int setTelephoneEventPayloadType(unsigned int payloadType) override;
    int setMicMute(bool enabled) override;
    int setSpeakerMute(bool enabled) override;
    int setMicVolume(unsigned int level) override;
    int setMicSoftwareVolume(bool enabled, unsigned int level) override;
    int setSpeakerVolume(unsigned int level) override;
    int queryDeviceVolume(const orv::string& completionUri) override;
    int queryDeviceVolume() override;
    int setEchoCancellationMode(AudioDeviceRole role, EchoCancellationMode mode) override;
    int setNoiseSuppressionMode(AudioDeviceRole role, NoiseSuppressionMode mode) override;
    // Fails for a value outside VadMode_None to VadMode_AggressiveHigh.
    int setVadMode(AudioDeviceRole role, VadMode mode) override;
    int setGainSettings(const GainSettings& settings) override;
    // Fails for values above 63.
    int setAudioDscp(unsigned int mediaDscp) override;
    int startMonitoringCaptureDeviceLevels(unsigned int deviceId) override;
    int stopMonitoringCaptureDeviceLevels() override;
    int startMonitoringRenderDeviceLevels(unsigned int deviceId,
                                          const orv::string& resourceUri) override;
    int stopMonitoringRenderDeviceLevels() override;
    int setCodecConfig(const OpusConfig& config) override;
    int setCodecConfig(const G729Config& config) override;
    // Has an effect only while the media are started.
    int connectAudioStreams(int recvStreamId, int sendStreamId) override;
    int disconnectAudioStreams(int recvStreamId, int sendStreamId) override;

    // ---- AndroidAudio

    unsigned int playSound(AudioDeviceRole role, int audioUsage, const orv::string& resourceUri,
                           bool repeat) override;
    int setHardwareEchoCancellationEnabled(bool enabled) override;
    int setHardwareAutomaticGainControlEnabled(bool enabled) override;
    int setHardwareNoiseSuppressionEnabled(bool enabled) override;
    int setLowLatencyPlayoutEnabled(bool enabled) override;
    int setLowLatencyAudioTrackEnabled(bool enabled) override;
    // Always fails here, after logging the request.
    int setAudioSource(int audioSource) override;

    // ---- IOSAudio

    int activatePlayAndRecordMode(bool activate) override;
    int setAudioSessionActivated(bool activated) override;
    int setUseQosFastlane(bool useQosFastlane, bool markPackets) override;
    int setAudioInterruptionsHandlingEnabled(bool enabled) override;
    int setAVFAudioEnabled(bool enabled) override;

    // ---- AudioExt

    int setAudioDeviceFile(const orv::string& inputAudiofileNameUtf8,
                           const orv::string& outputAudiofileNameUtf8) override;
    int setMicAGCEnabled(bool enabled) override;

    /// Goodbyes can take seconds, and nobody can answer any more.
    void PreRelease() override { mImpl.stopRepeatedSounds(); }
    // The one way to destroy the module, as the destructor is private. Nothing may touch the
    // object afterwards.
    void Release() override { delete this; }

private:
    ~AudioInterface() override = default;

    // Private, since they are meant to be called through AudioEvents by mImpl and not by users of
    // the module.
    void fireAudioDeviceListUpdated(const AudioDeviceListUpdatedEvent& event) override;
    void fireAudioStreamStarted(const AudioStreamStartedEvent& event) override;
    void fireAudioStreamStopped(const AudioStreamStoppedEvent& event) override;
    void fireAudioDeviceLevelChange(const AudioDeviceLevelChangeEvent& event) override;
    void fireSystemAudioServiceError(const SystemAudioServiceErrorEvent& event) override;
    void fireSoundEnded(unsigned int soundHandle, bool complete) override;

    // Runs the work later on the reactor and returns 0. The work must own its data.
    template <typename Work>
    int post(Work work);
    /// Logs the call first. Each argument comes after its label: `"codecId: ", codecId`.
    template <typename Work, typename... Args>
    int post(const char* call, Work work, const Args&... args);
    // Logs the event and sends it to the handler. The name has to start with "on".
    template <typename Member, typename Event>
    void fire(const char* name, Member member, const Event& event);
    /// Answers a question: to the handler, and at the URI if there is one.
    template <typename Event, typename Member>
    void answer(const orv::string& uri, const std::optional<Event>& event, const char* name,
                Member member);
    void complete(const orv::string& uri, int status, const orv::string& error,
                  const orv::string& result);
    // A usage of -1 means none was given, and an empty URI means that nobody waits for the end of
    // the sound.
    unsigned int play(AudioDeviceRole role, int usage, const orv::string& resource, bool repeat,
                      const orv::string& uri);
    std::optional<AudioCodecListUpdatedEvent> codecList() const;
    // Dereferences without a test, so the manager must have its stack by the time a call is made.
    // The methods here use it inside posted work.
    webrtc_recon::MediaStackImpl& stack() const { return *mMedia->getMediaStack(); }

    // Declared before mHandler, whose initializer already dereferences it; members are initialized
    // in the order of declaration.
    MediaManagerInterface* const mMedia;
    MediaHandler<AudioHandler> mHandler{*mMedia, *this};
    // Sounds from play() that have not yet ended, including those the worker has not reached.
    // Raised on the caller's thread, lowered by fireSoundEnded.
    std::atomic<int> mSoundsPlaying{0};

    // Of the worker
    std::map<unsigned int, orv::string> mSoundUris;
    // Kept last, so it is built after the members that its events use and destroyed before them.
    // An event fired while it is being destroyed still finds the count and the URIs alive.
    AudioImpl mImpl;
};

}  // namespace Media
}  // namespace Orvane
