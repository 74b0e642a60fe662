#pragma once

#include <string>

#include "Forward.h"

namespace webrtc {
inline namespace engine {

enum class AudioLayer { PlatformDefault = 0, LinuxAlsa = 3, LinuxPulse = 4, File = 6, Dummy = 8 };

/// Microphones and speakers. A device's index is its place in the list; -1 stands for the default
/// communication device and -2 for the default device. Both follow the system's choice.
class VoEHardware {
public:
    static VoEHardware* GetInterface(VoiceEngine* engine);

    /// Before `VoEBase::Init`.
    virtual int SetAudioDeviceLayer(AudioLayer) = 0;

    /// Before `VoEBase::Init`; kept only.
    virtual int SetAudioUsage(int usage) = 0;

    /// For the layer `File`: a WAV that is the microphone, over and over, and one that takes what
    /// is played. Without names there is silence.
    virtual int SetAudioDeviceFile(const std::string& input, const std::string& output) = 0;

    virtual int GetNumOfRecordingDevices(int& count) = 0;
    virtual int GetNumOfPlayoutDevices(int& count) = 0;

    /// `guid` is the system's own name of the device.
    virtual int GetRecordingDeviceName(int index, std::string& name, std::string& guid) = 0;
    virtual int GetPlayoutDeviceName(int index, std::string& name, std::string& guid) = 0;

    /// Its serial number, else its place on the bus, else "<Device not available>".
    virtual int GetRecordingDeviceHid(int index, std::string& hid) = 0;
    virtual int GetPlayoutDeviceHid(int index, std::string& hid) = 0;

    virtual int IsDefaultRecordingDevice(int index, bool& is) = 0;
    virtual int IsDefaultCommunicationRecordingDevice(int index, bool& is) = 0;
    virtual int IsDefaultPlayoutDevice(int index, bool& is) = 0;
    virtual int IsDefaultCommunicationPlayoutDevice(int index, bool& is) = 0;

    /// -1 or -2 while it follows the system's default.
    virtual int GetRecordingDeviceIndex(int& index) = 0;
    virtual int GetPlayoutDeviceIndex(int& index) = 0;

    /// Also during a call; 0 even if the device may not start.
    virtual int SetRecordingDevice(int index) = 0;
    virtual int SetPlayoutDevice(int index) = 0;

    /// False: this engine plays silence. Other programs sound on.
    virtual int SetLoudspeakerStatus(bool on) = 0;
    virtual int GetLoudspeakerStatus(bool& on) = 0;

    /// False: the microphone gives silence.
    virtual int SetMicStatus(bool on) = 0;
    virtual int GetMicStatus(bool& on) = 0;

    virtual int SetMicSoftwareVolume(bool on, float factor) = 0;

    /// 10 ms of sound in the device instead of 20, from its next opening.
    virtual int SetLowLatencyPlayout(bool on) = 0;
    virtual int GetLowLatencyPlayout(bool& on) = 0;

    /// Kept only.
    virtual int SetLowLatencyAudioTrack(bool on) = 0;
    virtual int GetLowLatencyAudioTrack(bool& on) = 0;

protected:
    ~VoEHardware() = default;
};

}  // namespace engine
}  // namespace webrtc
