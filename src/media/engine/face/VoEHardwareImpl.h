/*
 * Puts the audio device interface on top of an `EngineCore` that it borrows. Recording and playout
 * have the same set of calls, so the private helpers take a `Direction` and one helper can serve
 * both sides. The int that a method returns is a status, while the answers come back through
 * reference parameters. What was picked is remembered in `mChoices`, apart from the device list,
 * which can change at any time.
 */
#pragma once

#include "../EngineCore.h"
#include "../VoEHardware.h"

namespace webrtc {
inline namespace engine {

class VoEHardwareImpl final : public VoEHardware {
public:
    explicit VoEHardwareImpl(EngineCore& core) : mCore(core) {}

    int SetAudioDeviceLayer(AudioLayer layer) override;
    int SetAudioUsage(int usage) override;
    int SetAudioDeviceFile(const std::string& input, const std::string& output) override;
    int GetNumOfRecordingDevices(int& count) override;
    int GetNumOfPlayoutDevices(int& count) override;
    int GetRecordingDeviceName(int index, std::string& name, std::string& guid) override;
    int GetPlayoutDeviceName(int index, std::string& name, std::string& guid) override;
    int GetRecordingDeviceHid(int index, std::string& hid) override;
    int GetPlayoutDeviceHid(int index, std::string& hid) override;
    int IsDefaultRecordingDevice(int index, bool& is) override;
    int IsDefaultCommunicationRecordingDevice(int index, bool& is) override;
    int IsDefaultPlayoutDevice(int index, bool& is) override;
    int IsDefaultCommunicationPlayoutDevice(int index, bool& is) override;
    int GetRecordingDeviceIndex(int& index) override;
    int GetPlayoutDeviceIndex(int& index) override;
    int SetRecordingDevice(int index) override;
    int SetPlayoutDevice(int index) override;
    int SetLoudspeakerStatus(bool on) override;
    int GetLoudspeakerStatus(bool& on) override;
    int SetMicStatus(bool on) override;
    int GetMicStatus(bool& on) override;
    int SetMicSoftwareVolume(bool on, float factor) override;
    int SetLowLatencyPlayout(bool on) override;
    int GetLowLatencyPlayout(bool& on) override;
    int SetLowLatencyAudioTrack(bool on) override;
    int GetLowLatencyAudioTrack(bool& on) override;

private:
    using Direction = AudioDevice::Direction;

    /// -1 and the error before `Init`.
    int check(const char* operation) const;
    // The parameter has the method's own name and hides it in the body; the same goes for `name`
    // and `hid`.
    int count(Direction direction, int& count) const;

    /// By its place in the list, or the default for a negative index. False when there is none.
    bool find(Direction direction, int index, AudioDevice::Info& device) const;
    int name(Direction direction, int index, std::string& name, std::string& guid) const;
    int hid(Direction direction, int index, std::string& hid) const;
    int isDefault(Direction direction, int index, bool& is) const;
    int currentIndex(Direction direction, int& index) const;

    // Not owned, so the core has to outlive this object.
    EngineCore& mCore;
    int mAudioUsage = -1;
    bool mLowLatencyAudioTrack = false;

    /// What was chosen; the list may change around it.
    struct Choice {
        // A place in the list is not enough to know a device again: when device 0 is unplugged,
        // the one at 2 moves to 1. The guid stays with the device. Until something is chosen the
        // index is -1.
        int index = -1;
        std::string guid;
    };
    // One for recording and one for playout.
    Choice mChoices[2];
    int choose(Direction direction, int index);
};

}  // namespace engine
}  // namespace webrtc
