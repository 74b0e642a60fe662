#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

#include <cstdint>

namespace Orvane {
namespace Media {

enum AudioDeviceRole : int {
    AudioDeviceRole_None = 0,
    AudioDeviceRole_Headset = 1,
    AudioDeviceRole_SpeakerPhone = 2,
    AudioDeviceRole_Ringing = 3,
    AudioDeviceRole_Bluetooth = 4,
};

enum AudioDeviceType : int {
    MediaDeviceType_Capture = 1,
    MediaDeviceType_Render = 2,
};

struct AudioDeviceInfo {
    orv::string friendlyName;
    orv::string hid;      ///< the hardware's own id
    unsigned int id = 0;  ///< for `Audio`; the same while the device is there
    AudioDeviceRole role = AudioDeviceRole_None;  ///< what it looks made for
    AudioDeviceType deviceType = MediaDeviceType_Capture;
    bool inadvisable = false;  ///< one that people hardly mean, like a monitor's speaker
    bool defaultSystemDevice = false;
    bool defaultSystemCommDevice = false;
};

struct AudioDeviceListUpdatedEvent {
    orv::vector<AudioDeviceInfo> deviceInfo;
};

struct AudioCodecInfo {
    orv::string codecName;
    unsigned int id = 0;
    bool enabled = false;
    std::uint32_t samplingRate = 0;
    std::uint32_t minBandwidth = 0;  ///< bit/s
    std::uint32_t maxBandwidth = 0;
    std::uint32_t priority = 0;  ///< lower comes first in offers
    std::uint32_t payloadType = 0;
};

struct AudioCodecListUpdatedEvent {
    orv::vector<AudioCodecInfo> codecInfo;
};

struct AudioDeviceVolumeEvent {
    bool micMuted = false;  ///< by the application: the desktop's own switches are not told
    bool speakerMuted = false;
    unsigned int micVolumeLevel = 0;  ///< 0 to 100
    unsigned int speakerVolumeLevel = 0;
};

struct AudioStreamStartedEvent {
    int streamId = 0;
};

struct AudioStreamStoppedEvent {
    int streamId = 0;
};

/// 0 to 99 each. They come when they change: a steady sound is told once.
struct AudioDeviceLevelChangeEvent {
    unsigned int inputDeviceLevel = 0;
    unsigned int outputDeviceLevel = 0;
};

/// The system's sound service has gone, or there is none when the media or a call start. Calls go
/// on, silent on this side, and have sound as soon as it is back; then the device list comes, too.
struct SystemAudioServiceErrorEvent {
    int errorLevel = 0;
};

/// Hears of devices, sounds and levels, from MediaManager::process. What its operations return is
/// ignored.
class ORVANE_API AudioHandler {
public:
    /// After Audio::queryDeviceList, and whenever a device comes, goes or becomes the default.
    virtual int onAudioDeviceListUpdated(const AudioDeviceListUpdatedEvent& event) = 0;

    /// Every sound ends with one of these two.
    virtual int onPlaySoundComplete(unsigned int soundHandle) = 0;
    virtual int onPlaySoundFailure(unsigned int soundHandle) = 0;

    virtual int onAudioCodecListUpdated(const AudioCodecListUpdatedEvent& event) = 0;
    virtual int onAudioDeviceVolume(const AudioDeviceVolumeEvent& event) = 0;
    virtual int onAudioStreamStarted(const AudioStreamStartedEvent&) { return 0; }
    virtual int onAudioStreamStopped(const AudioStreamStoppedEvent&) { return 0; }
    virtual int onAudioDeviceLevelChange(const AudioDeviceLevelChangeEvent&) { return 0; }
    virtual int onSystemAudioServiceError(const SystemAudioServiceErrorEvent&) { return 0; }
    virtual ~AudioHandler() = default;
};

}  // namespace Media
}  // namespace Orvane
