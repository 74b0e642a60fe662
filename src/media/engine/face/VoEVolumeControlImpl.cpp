/*
 * Sets and reads volumes, mutes and levels at three places: the audio device, the path that a
 * channel sends through, and the channel's output. Speaker and microphone share one pair of
 * helpers that differ by direction. Calls that concern no single channel check for initialisation
 * themselves, while the others rely on the channel lookup.
 */
#include "VoEVolumeControlImpl.h"

namespace webrtc {
inline namespace engine {

int VoEVolumeControlImpl::setVolume(AudioDevice::Direction direction, unsigned volume) {
    constexpr unsigned kLoudest = 255;
    // Asked before the device is touched, and before the argument is looked at, so an early call
    // gets this error even with a bad volume.
    if (!mCore.isInitialised()) return mCore.fail(8026, "SetVolume");
    if (volume > kLoudest) return mCore.fail(8005, "SetVolume() invalid argument");
    if (mCore.devices.device()->setVolume(direction, volume) == 0) return 0;
    return mCore.fail(10028, "SetVolume() failed to set the device's volume");
}

int VoEVolumeControlImpl::volume(AudioDevice::Direction direction, unsigned& volume) {
    if (!mCore.isInitialised()) return mCore.fail(8026, "GetVolume");
    if (mCore.devices.device()->volume(direction, volume) == 0) return 0;
    return mCore.hasNoAnswer(9033, "GetVolume() failed to get the device's volume");
}

int VoEVolumeControlImpl::SetSpeakerVolume(unsigned volume) {
    return setVolume(AudioDevice::Playout, volume);
}
int VoEVolumeControlImpl::GetSpeakerVolume(unsigned& level) {
    return volume(AudioDevice::Playout, level);
}
int VoEVolumeControlImpl::SetMicVolume(unsigned volume) {
    return setVolume(AudioDevice::Record, volume);
}
int VoEVolumeControlImpl::GetMicVolume(unsigned& level) {
    return volume(AudioDevice::Record, level);
}

int VoEVolumeControlImpl::SetInputMute(int id, bool mute) {
    constexpr int kEveryChannel = -1;
    if (id != kEveryChannel) {
        const auto channel = mCore.channel(id, "SetInputMute");
        if (channel) channel->sendPath().setMute(mute);
        return channel ? 0 : -1;
    }
    if (!mCore.isInitialised()) return mCore.fail(8026, "SetInputMute");
    // Kept apart from the channels, for a later question about -1. After muting -1 and then
    // unmuting channel 3, `GetInputMute` still says true for -1, but false for 3.
    mCore.isMuteAtFirst = mute;
    for (const auto& [number, channel] : mCore.channels()) channel->sendPath().setMute(mute);
    return 0;
}

int VoEVolumeControlImpl::GetInputMute(int id, bool& mute) {
    constexpr int kEveryChannel = -1;
    // Before initialisation -1 goes on to the channel lookup like any other number.
    if (id == kEveryChannel && mCore.isInitialised()) {
        mute = mCore.isMuteAtFirst;
        return 0;
    }
    const auto channel = mCore.channel(id, "GetInputMute");
    if (!channel) return -1;
    mute = channel->sendPath().isMute();
    return 0;
}

int VoEVolumeControlImpl::SetChannelOutputVolumeScaling(int id, float scaling) {
    const auto channel = mCore.channel(id, "SetChannelOutputVolumeScaling");
    if (!channel) return -1;
    // Written as a negated range because comparisons with NaN are false: NaN is refused together
    // with -0.1 and 10.5, while 0 and 10 are accepted.
    if (!(scaling >= 0 && scaling <= 10)) {
        return mCore.fail(8005, "SetChannelOutputVolumeScaling() invalid argument");
    }
    channel->setVolume(scaling);
    return 0;
}

int VoEVolumeControlImpl::GetChannelOutputVolumeScaling(int id, float& scaling) {
    const auto channel = mCore.channel(id, "GetChannelOutputVolumeScaling");
    if (!channel) return -1;
    scaling = channel->volume();
    return 0;
}

int VoEVolumeControlImpl::GetSpeechInputLevelFullRange(unsigned& level) {
    if (!mCore.isInitialised()) return mCore.fail(8026, "GetSpeechInputLevelFullRange");
    // Taken from the transmit side, which the channels share, so no channel is asked for.
    level = mCore.transmit.inputLevel();
    return 0;
}

int VoEVolumeControlImpl::GetSpeechOutputLevelFullRange(int id, unsigned& level) {
    const auto channel = mCore.channel(id, "GetSpeechOutputLevelFullRange");
    if (!channel) return -1;
    level = channel->outputLevel();
    return 0;
}

}  // namespace engine
}  // namespace webrtc
