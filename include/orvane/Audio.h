#pragma once

#include <orvane/AudioHandler.h>

namespace Orvane {
namespace Media {

class MediaManager;

enum EchoCancellationMode : int {
    EchoCancellationMode_None = 0,
    EchoCancellationMode_AggressiveEchoCancellation = 1,
    EchoCancellationMode_DefaultEchoCancellation = 2,  ///< also brings back noise suppression
    EchoCancellationMode_LoudSpeakerphoneEchoSuppression = 3,
    EchoCancellationMode_SpeakerphoneEchoSuppression = 4,
    EchoCancellationMode_LoudEarpieceEchoSuppression = 5,
    EchoCancellationMode_EarpieceEchoSuppression = 6,
    EchoCancellationMode_NativeAEC = 7,  ///< the platform's own
};

/// Moderate at first. It takes held notes for noise and fades them within seconds: music wants
/// None, and EchoCancellationMode_None with headphones.
enum NoiseSuppressionMode : int {
    NoiseSuppressionMode_None = 0,
    NoiseSuppressionMode_Low = 1,
    NoiseSuppressionMode_Moderate = 2,
    NoiseSuppressionMode_High = 3,
    NoiseSuppressionMode_VeryHigh = 4,
    NoiseSuppressionMode_NativeNS = 5,  ///< the platform's own
    NoiseSuppressionMode_RtxNs = 6,
};

/// Whether silence is sent, and how readily a sound passes for silence.
enum VadMode : int {
    VadMode_None = 0,
    VadMode_Conventional = 1,
    VadMode_AggressiveLow = 2,
    VadMode_AggressiveMid = 3,
    VadMode_AggressiveHigh = 4,
};

/// Only `rxConfig.mode` acts. For the microphone there is AudioExt::setMicAGCEnabled.
struct GainSettings {
    struct Config {
        int mode = 0;  ///< 0 off, 3 on; others change nothing
        int targetLeveldB = 0;
        int compressionGaindB = 0;
    };
    struct Speaker {
        bool enabled = false;
        float scale = 1;
    };

    Config rxConfig;  ///< what peers say
    Config txConfig;  ///< the microphone
    Speaker spkConfig;
};

struct G729Config {
    bool useAnnexB = true;  ///< silence is not sent
    bool useRFC7261 = false;
};

struct OpusConfig {
    int complexity = 5;   ///< 0 to 10
    int application = 0;  ///< 0 voice, 1 music, 2 lowest delay
    bool enableDtx = true;
    int bitrate = 64000;
};

/// Microphones and speakers, sounds, codecs and levels.
///
/// Begin with `setHandler` and MediaManager::initializeMediaStack: before that nobody answers what
/// devices there are, or tells that there is no sound server. Any thread may call. Calls return at
/// once, with 0, and are carried out in their order on the phone's worker; answers come to the
/// handler. Those with a completion URI also answer there.
///
/// Phones that share a worker thread share their sound devices: the chosen devices, volumes,
/// `setSpeakerMute`, echo cancellation, noise suppression and microphone gain are one for all of
/// them. All else is each phone's own, `setMicMute` too.
class ORVANE_API Audio {
public:
    /// Null for null.
    static Audio* getInterface(MediaManager* manager);

    /// Replaces the handler, which MediaManager::process calls. To remove it, pass null, on the
    /// thread that calls `process`: the events so far are delivered, and the handler is out of use
    /// when this returns.
    virtual int setHandler(AudioHandler* handler) = 0;

    // ---- Devices. Ids are those of the device list, or 1 the system's default, 2 its default for
    // calls. These two follow the system, and serve while a chosen device is unplugged.

    virtual int queryDeviceList(const orv::string& completionUri) = 0;
    virtual int queryDeviceList() = 0;
    /// Whatever the role. 0 changes nothing: who wants no microphone has `setMicMute`.
    virtual int setCaptureDevice(unsigned int deviceId, AudioDeviceRole role) = 0;
    /// Where sounds of this role are played; calls too, unless the role is AudioDeviceRole_Ringing.
    /// A sound that is playing moves. 0: sounds of this role are not played; calls stay where they
    /// are.
    virtual int setRenderDevice(unsigned int deviceId, AudioDeviceRole role) = 0;

    // ---- Sounds

    /// Plays a sound for this side's user, and returns its handle. The resource is a WAV file
    /// ("ring.wav", "file:/usr/share/ring.wav") or a tone ("tone:5", "tone:5;duration=300"), but no
    /// "seq:", which is for peers. Callers know "tone:32", repeated, as the ringing of the other
    /// phone, and "tone:31" as busy. "tone:5;attdb=30" is soft enough for an ear that listens to a
    /// call.
    virtual unsigned int playSound(AudioDeviceRole role, const orv::string& resourceUri,
                                   bool repeat, const orv::string& completionUri) = 0;
    virtual unsigned int playSound(AudioDeviceRole role, const orv::string& resourceUri,
                                   bool repeat) = 0;
    /// The sound counts as complete.
    virtual int stopPlaySound(unsigned int soundHandle) = 0;

    // ---- Codecs, for calls that begin afterwards. Ids are those of the codec list.

    virtual int queryCodecList(const orv::string& completionUri) = 0;
    virtual int queryCodecList() = 0;
    virtual int setCodecEnabled(unsigned int codecId, bool enabled) = 0;
    virtual int setCodecPriority(unsigned int codecId, unsigned int priority) = 0;
    /// 96 to 127, and not that of another codec.
    virtual int setCodecPayloadType(unsigned int codecId, unsigned int payloadType) = 0;
    virtual int setTelephoneEventPayloadType(unsigned int payloadType) = 0;

    // ---- Volumes, 0 to 100

    /// Of this phone's calls, present and future.
    virtual int setMicMute(bool enabled) = 0;
    virtual int setSpeakerMute(bool enabled) = 0;
    virtual int setMicVolume(unsigned int level) = 0;
    /// Raises or lowers the microphone's sound beyond what the device can do. 71 changes nothing.
    virtual int setMicSoftwareVolume(bool enabled, unsigned int level) = 0;
    virtual int setSpeakerVolume(unsigned int level) = 0;
    virtual int queryDeviceVolume(const orv::string& completionUri) = 0;
    virtual int queryDeviceVolume() = 0;

    // ---- Processing, at once, also in calls. The role is not looked at.

    virtual int setEchoCancellationMode(AudioDeviceRole role, EchoCancellationMode mode) = 0;
    virtual int setNoiseSuppressionMode(AudioDeviceRole role, NoiseSuppressionMode mode) = 0;
    /// For calls that begin afterwards.
    virtual int setVadMode(AudioDeviceRole role, VadMode mode) = 0;
    virtual int setGainSettings(const GainSettings& settings) = 0;
    /// The DSCP value of media packets, 0 to 63. 46 at first.
    virtual int setAudioDscp(unsigned int mediaDscp) = 0;

    // ---- Level meters, also without a call: AudioHandler::onAudioDeviceLevelChange.

    virtual int startMonitoringCaptureDeviceLevels(unsigned int deviceId) = 0;
    virtual int stopMonitoringCaptureDeviceLevels() = 0;
    /// Plays the sound meanwhile.
    virtual int startMonitoringRenderDeviceLevels(unsigned int deviceId,
                                                  const orv::string& resourceUri) = 0;
    virtual int stopMonitoringRenderDeviceLevels() = 0;

    /// Both for calls that begin afterwards.
    virtual int setCodecConfig(const OpusConfig& config) = 0;
    virtual int setCodecConfig(const G729Config& config) = 0;

    /// Hands what one stream receives to another as it came, without decoding. The ids are those of
    /// `onAudioStreamStarted`.
    virtual int connectAudioStreams(int recvStreamId, int sendStreamId) = 0;
    virtual int disconnectAudioStreams(int recvStreamId, int sendStreamId) = 0;

protected:
    virtual ~Audio() = default;
};

}  // namespace Media
}  // namespace Orvane
