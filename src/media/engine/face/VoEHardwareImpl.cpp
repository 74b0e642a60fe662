/*
 * Lists the audio devices, chooses which are used for recording and playout, and switches
 * loudspeaker, microphone and latency settings. The layer, usage and device files can be set only
 * before the engine is initialised, while listing and choosing devices need it to be running. The
 * public methods for recording and playout are thin pairs over shared helpers that take a
 * direction. A choice is remembered by index and guid, because a device's position in the list may
 * change while its guid still identifies it.
 */
#include "VoEHardwareImpl.h"

#include <algorithm>

#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {
namespace {

template <class... Arguments>
void traceCall(const char* format, Arguments... arguments) {
    // The other interfaces pass a channel id in this place; -1 is used here because these calls
    // concern no channel.
    Trace::write(TraceKind::ApiCall, "VoiceEngine", -1, format, arguments...);
}

}  // namespace

// ---- Before the engine runs

int VoEHardwareImpl::SetAudioDeviceLayer(AudioLayer layer) {
    // The test is the reverse of check(): this setting is refused with 8112 once the engine is
    // initialised, instead of being refused before.
    if (mCore.isInitialised()) return mCore.fail(8112, "SetAudioDeviceLayer() engine is running");
    mCore.audioLayer = layer;
    return 0;
}

int VoEHardwareImpl::SetAudioUsage(int usage) {
    traceCall("SetAudioUsage(audioUsage=%d)", usage);
    if (mCore.isInitialised()) return mCore.fail(8112, "SetAudioUsage() engine is running");
    mAudioUsage = usage;
    return 0;
}

int VoEHardwareImpl::SetAudioDeviceFile(const std::string& input, const std::string& output) {
    if (mCore.isInitialised()) return mCore.fail(8112, "SetAudioDeviceFile() engine is running");
    mCore.inputFile = input;
    mCore.outputFile = output;
    return 0;
}

// ---- What there is

int VoEHardwareImpl::check(const char* operation) const {
    // Returns 0 or records 8026. Callers run it before they use mCore.devices, and pass the name
    // of the operation for the error.
    return mCore.isInitialised() ? 0 : mCore.fail(8026, operation);
}

// The caller's number is written only on success; after -1 it still has its old value.
int VoEHardwareImpl::count(Direction direction, int& count) const {
    if (check("GetNumOfDevices") != 0) return -1;
    count = static_cast<int>(mCore.devices.device()->list(direction).size());
    return 0;
}

int VoEHardwareImpl::GetNumOfRecordingDevices(int& number) {
    return count(AudioDevice::Record, number);
}
int VoEHardwareImpl::GetNumOfPlayoutDevices(int& number) {
    return count(AudioDevice::Playout, number);
}

// A negative index means the first device marked as default, whichever negative number it is.
// Other indexes are limited to the list's size: with three devices, 1 gives the second one, while
// 5 becomes 3, which is the end of the list and so yields false. The device is left alone in that
// case.
bool VoEHardwareImpl::find(Direction direction, int index, AudioDevice::Info& device) const {
    const auto all = mCore.devices.device()->list(direction);
    const auto found =
        index < 0 ? std::find_if(all.begin(), all.end(), [](const auto& d) { return d.isDefault; })
                  : all.begin() + std::min<std::ptrdiff_t>(index, std::ssize(all));
    if (found == all.end()) return false;
    device = *found;
    return true;
}

int VoEHardwareImpl::name(Direction direction, int index, std::string& name,
                          std::string& guid) const {
    if (check("GetDeviceName") != 0) return -1;
    AudioDevice::Info device;
    if (!find(direction, index, device)) return mCore.fail(9033, "GetDeviceName() no such device");
    name = device.name;
    guid = device.guid;
    return 0;
}

int VoEHardwareImpl::GetRecordingDeviceName(int index, std::string& text, std::string& guid) {
    return name(AudioDevice::Record, index, text, guid);
}
int VoEHardwareImpl::GetPlayoutDeviceName(int index, std::string& text, std::string& guid) {
    return name(AudioDevice::Playout, index, text, guid);
}

int VoEHardwareImpl::hid(Direction direction, int index, std::string& hid) const {
    const bool records = direction == AudioDevice::Record;
    traceCall(records ? "GetRecordingDeviceHid(index=%d)" : "GetPlayoutDeviceHid(index=%d)", index);
    if (check("GetDeviceHid") != 0) return -1;
    AudioDevice::Info device;
    if (!find(direction, index, device)) {
        return mCore.fail(9033, records ? "GetRecordingDeviceHid() failed to get device HID"
                                        : "GetPlayoutDeviceHid() failed to get device HID");
    }
    // A device without a hid is not an error: the call returns 0 with this text, so a caller
    // cannot tell from the result alone that there is no hid.
    hid = device.hid.empty() ? "<Device not available>" : device.hid;
    return 0;
}

int VoEHardwareImpl::GetRecordingDeviceHid(int index, std::string& text) {
    return hid(AudioDevice::Record, index, text);
}
int VoEHardwareImpl::GetPlayoutDeviceHid(int index, std::string& text) {
    return hid(AudioDevice::Playout, index, text);
}

// Because find() resolves negative indexes, asking about -1 looks up the default device itself and
// gives true, or fails with 9033 if none is marked as default.
int VoEHardwareImpl::isDefault(Direction direction, int index, bool& is) const {
    if (check("IsDefaultDevice") != 0) return -1;
    AudioDevice::Info device;
    if (!find(direction, index, device))
        return mCore.fail(9033, "IsDefaultDevice() no such device");
    is = device.isDefault;
    return 0;
}

int VoEHardwareImpl::IsDefaultRecordingDevice(int index, bool& is) {
    return isDefault(AudioDevice::Record, index, is);
}
// No separate communication default is kept here, so the answer is the same as that of
// IsDefaultRecordingDevice().
int VoEHardwareImpl::IsDefaultCommunicationRecordingDevice(int index, bool& is) {
    return isDefault(AudioDevice::Record, index, is);
}
int VoEHardwareImpl::IsDefaultPlayoutDevice(int index, bool& is) {
    return isDefault(AudioDevice::Playout, index, is);
}
int VoEHardwareImpl::IsDefaultCommunicationPlayoutDevice(int index, bool& is) {
    return isDefault(AudioDevice::Playout, index, is);
}

// ---- What is used

int VoEHardwareImpl::currentIndex(Direction direction, int& index) const {
    if (check("GetDeviceIndex") != 0) return -1;
    const Choice& choice = mChoices[direction];
    // A default was chosen, not a particular device, so the stored negative number is the answer
    // and the list is not searched.
    if (choice.index < 0) {
        index = choice.index;
        return 0;
    }
    const auto all = mCore.devices.device()->list(direction);
    // The search goes by guid and not by the stored index. If the third device was chosen and the
    // first is then unplugged, the answer changes from 2 to 1. If the chosen device itself is
    // gone, the result is error 9033.
    const auto device =
        std::find_if(all.begin(), all.end(), [&](const auto& d) { return d.guid == choice.guid; });
    if (device == all.end()) return mCore.fail(9033, "GetDeviceIndex() the device has gone");
    index = static_cast<int>(device - all.begin());
    return 0;
}

int VoEHardwareImpl::GetRecordingDeviceIndex(int& index) {
    return currentIndex(AudioDevice::Record, index);
}
int VoEHardwareImpl::GetPlayoutDeviceIndex(int& index) {
    return currentIndex(AudioDevice::Playout, index);
}

// Switches a direction to the device at an index, or to a default for -1, -2 or -3, while -4 and
// below are refused. The device is changed only if the choice is really a different one or the
// direction has failed; moving from one kind of default to another only updates the stored index.
int VoEHardwareImpl::choose(Direction direction, int index) {
    constexpr int kLastDefault = -3;  // the kinds of default are one here
    if (check("SetDevice") != 0) return -1;
    AudioDevice::Info device;
    // Defaults are not looked up, so they are accepted even if no device is present in the list;
    // the device variable then keeps its initial values.
    const bool isThere = index >= 0 ? find(direction, index, device) : index >= kLastDefault;
    // What is in use already is not interrupted.
    const bool isNew = device.guid != mChoices[direction].guid ||
                       (index < 0) != (mChoices[direction].index < 0) ||
                       mCore.devices.hasFailed(direction);
    // The order matters: change() is called only for an index that exists and a choice that is
    // new. On failure the method returns before mChoices is written, so the previous choice stays
    // on record.
    if (!isThere || (isNew && !mCore.devices.change(direction, index))) {
        return direction == AudioDevice::Record
                   ? mCore.fail(10028, "SetRecordingDevice() unable to set the recording device")
                   : mCore.fail(8090, "SetPlayoutDevice() unable to set the playout device");
    }
    // The stored index goes no lower than -2, so choosing -3 is later reported as -2 by
    // currentIndex().
    mChoices[direction] = {std::max(index, -2), device.guid};
    return 0;
}

int VoEHardwareImpl::SetRecordingDevice(int index) {
    traceCall("SetRecordingDevice(index=%d)", index);
    return choose(AudioDevice::Record, index);
}
int VoEHardwareImpl::SetPlayoutDevice(int index) {
    traceCall("SetPlayoutDevice(index=%d)", index);
    return choose(AudioDevice::Playout, index);
}

int VoEHardwareImpl::SetLoudspeakerStatus(bool on) {
    if (check("SetLoudspeakerStatus") != 0) return -1;
    mCore.output.setSpeakerOn(on);
    return 0;
}

int VoEHardwareImpl::GetLoudspeakerStatus(bool& on) {
    if (check("GetLoudspeakerStatus") != 0) return -1;
    on = mCore.output.isSpeakerOn();
    return 0;
}

int VoEHardwareImpl::SetMicStatus(bool on) {
    traceCall("SetMicStatus(enable=%i)", on);
    if (check("SetMicStatus") != 0) return -1;
    mCore.transmit.setMicrophoneOn(on);
    return 0;
}

int VoEHardwareImpl::GetMicStatus(bool& on) {
    if (check("GetMicStatus") != 0) return -1;
    on = mCore.transmit.isMicrophoneOn();
    return 0;
}

int VoEHardwareImpl::SetMicSoftwareVolume(bool on, float factor) {
    traceCall("SetMicSoftwareVolume(enabled=%i)", on);
    if (check("SetMicSoftwareVolume") != 0) return -1;
    // Written as a negated comparison so that NaN is refused along with negative numbers; factor <
    // 0 would let NaN pass. The check also applies when the volume is being switched off.
    if (!(factor >= 0)) return mCore.fail(8005, "SetMicSoftwareVolume() invalid argument");
    // Switching off means a factor of 1, which leaves samples unscaled; the factor that was passed
    // is then ignored.
    mCore.transmit.setSoftwareVolume(on ? factor : 1);
    return 0;
}

// There is no check of the engine's state, so this can be set before initialisation. The flag
// lives in the core, where other parts of the engine can read it.
int VoEHardwareImpl::SetLowLatencyPlayout(bool on) {
    mCore.isPlayoutFast = on;
    return 0;
}

int VoEHardwareImpl::GetLowLatencyPlayout(bool& on) {
    on = mCore.isPlayoutFast;
    return 0;
}

int VoEHardwareImpl::SetLowLatencyAudioTrack(bool on) {
    mLowLatencyAudioTrack = on;
    return 0;
}

int VoEHardwareImpl::GetLowLatencyAudioTrack(bool& on) {
    on = mLowLatencyAudioTrack;
    return 0;
}

}  // namespace engine
}  // namespace webrtc
