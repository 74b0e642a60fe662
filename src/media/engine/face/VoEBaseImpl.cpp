/*
 * Starts the engine and steers its channels. Calls for a channel look it up by its id and give -1,
 * or null for the RTP module, when there is none. Starting and stopping move a channel in or out
 * of the core's output and transmit, update its modules, and open or close the devices to match.
 * The channels share both devices, so one is closed only when no channel uses it any more.
 */
#include "VoEBaseImpl.h"

#include "../device/AudioDeviceDummy.h"
#include "../device/FileDevice.h"
#include "../device/SoundServerDevice.h"
#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {

int VoEBaseImpl::Init(std::unique_ptr<AudioDevice> device) {
    if (mCore.isInitialised()) return mCore.fail(8112, "Init() engine is already initialised");
    // A device from the caller wins over the audio layer. Otherwise the layer and the file names
    // have to be set before this call, as they are read here.
    mCore.initialise(device ? std::move(device) : makeDevice());
    return 0;
}

std::unique_ptr<AudioDevice> VoEBaseImpl::makeDevice() {
    switch (mCore.audioLayer) {
        case AudioLayer::File:
            return std::make_unique<FileDevice>(mCore.inputFile, mCore.outputFile, mCore.files);
        case AudioLayer::Dummy:
            Trace::write(TraceKind::Info, "AudioDevice", -1, "Dummy Audio APIs will be utilized");
            return std::make_unique<AudioDeviceDummy>();
        // Any layer but File and Dummy gets the sound server. That device keeps a reference to
        // `isPlayoutFast`, so a later change reaches it, while `isForCalls` is fixed here.
        default:
            return std::make_unique<SoundServerDevice>(mCore.isPlayoutFast, mCore.isForCalls);
    }
}

int VoEBaseImpl::CreateChannel() {
    if (!mCore.isInitialised()) return mCore.fail(8026, "CreateChannel");
    return mCore.createChannel();
}

int VoEBaseImpl::DeleteChannel(int id, bool keepDeviceOpen) {
    if (!mCore.channel(id, "DeleteChannel")) return -1;
    mCore.deleteChannel(id);
    // When asked to keep them, both devices stay open even if no channel is left to use them.
    if (!keepDeviceOpen) closeUnusedDevices();
    return 0;
}

void VoEBaseImpl::closeUnusedDevices() {
    closeUnusedMicrophone();
    if (mCore.output.isEmpty()) mCore.devices.close(AudioDevice::Playout);
}

// The level is cleared after closing, when the device makes no more calls with recorded sound.
void VoEBaseImpl::closeUnusedMicrophone() {
    if (!mCore.transmit.isEmpty()) return;
    mCore.devices.close(AudioDevice::Record);
    mCore.transmit.clearInputLevel();
}

int VoEBaseImpl::StartReceive(int id) {
    const auto channel = mCore.channel(id, "StartReceive");
    if (!channel) return -1;
    // Starting twice leaves the channel as it is, but its modules are updated again.
    if (!channel->isReceiving()) channel->startReceive();
    mCore.updateModules(*channel);
    return 0;
}

int VoEBaseImpl::StopReceive(int id) {
    const auto channel = mCore.channel(id, "StopReceive");
    if (!channel) return -1;
    if (channel->isReceiving()) channel->stopReceive();
    mCore.updateModules(*channel);
    return 0;
}

int VoEBaseImpl::StartPlayout(int id) {
    const auto channel = mCore.channel(id, "StartPlayout");
    if (!channel) return -1;
    // The channel joins the output before the device opens, so it is already there when the first
    // block is asked for.
    if (!mCore.output.has(*channel)) mCore.output.add(*channel);
    mCore.updateModules(*channel);
    mCore.devices.open(AudioDevice::Playout);
    return 0;
}

int VoEBaseImpl::StopPlayout(int id, bool keepDeviceOpen) {
    const auto channel = mCore.channel(id, "StopPlayout");
    if (!channel) return -1;
    // Stopping a channel that does not play is no error, but it does not close a device that was
    // kept open either.
    if (!mCore.output.has(*channel)) return 0;
    mCore.output.remove(*channel);
    mCore.updateModules(*channel);
    if (!keepDeviceOpen && mCore.output.isEmpty()) mCore.devices.close(AudioDevice::Playout);
    return 0;
}

int VoEBaseImpl::StartSend(int id) {
    const auto channel = mCore.channel(id, "StartSend");
    if (!channel) return -1;
    if (!mCore.transmit.has(*channel)) {
        // The channel gets ready to send before `transmit` knows it; StopSend goes the opposite
        // way, so it leaves `transmit` before it stops sending.
        channel->startSend();
        mCore.transmit.add(*channel);
    }
    mCore.updateModules(*channel);
    // Does nothing when the direction is open, also when a clock stands in for a failed
    // microphone. RestartRecording tries that one again.
    mCore.devices.open(AudioDevice::Record);
    return 0;
}

int VoEBaseImpl::StopSend(int id) {
    const auto channel = mCore.channel(id, "StopSend");
    if (!channel) return -1;
    if (!mCore.transmit.has(*channel)) return 0;
    mCore.transmit.remove(*channel);
    channel->stopSend();
    mCore.updateModules(*channel);
    // Unlike StopPlayout, there is no way to keep the device open: the microphone closes with the
    // last sender.
    closeUnusedMicrophone();
    return 0;
}

// A call holds or releases one direction, so putting a channel on hold both ways takes two calls,
// with mode 1 and mode 2.
int VoEBaseImpl::SetOnHoldStatus(int id, bool on, int mode) {
    constexpr int kSending = 1, kPlayout = 2;
    const auto channel = mCore.channel(id, "SetOnHoldStatus");
    if (!channel) return -1;
    if (mode == kSending) {
        channel->sendPath().setOnHold(on);
    } else if (mode == kPlayout) {
        channel->setPlayoutOnHold(on);
    } else {
        return mCore.fail(8005, "SetOnHoldStatus() invalid mode");
    }
    return 0;
}

int VoEBaseImpl::SetOutputMixerEnabled(int id, bool on) {
    const auto channel = mCore.channel(id, "SetOutputMixerEnabled");
    if (!channel) return -1;
    channel->setMixed(on);
    return 0;
}

int VoEBaseImpl::SetEncodedAudioObserver(int id, EncodedAudioObserver& observer) {
    const auto channel = mCore.channel(id, "SetEncodedAudioObserver");
    if (!channel) return -1;
    if (channel->sendPath().setObserver(observer)) return 0;
    return mCore.fail(8088, "SetEncodedAudioObserver() observer already set");
}

// The plain pointer does not keep the channel alive, so it is not to be used after DeleteChannel.
ModuleRtpRtcpImpl* VoEBaseImpl::rtpModule(int id) {
    const auto channel = mCore.channel(id, "rtpModule");
    return channel ? &channel->rtp() : nullptr;
}

int VoEBaseImpl::RestartRecording() {
    return restart(AudioDevice::Record);
}
int VoEBaseImpl::RestartPlayout() {
    return restart(AudioDevice::Playout);
}

// Gives 0 also when the device does not start again, because a clock then takes its place, and
// when the direction is closed, which it stays.
int VoEBaseImpl::restart(AudioDevice::Direction direction) {
    if (!mCore.isInitialised()) return mCore.fail(8026, "Restart");
    mCore.devices.restart(direction);
    return 0;
}

}  // namespace engine
}  // namespace webrtc
