/*
 * Declares the volume interface over a borrowed `EngineCore`, which must outlive it. Mute and
 * scaling are stored in the channels and the core, not here.
 */
#pragma once

#include "../EngineCore.h"
#include "../VoEVolumeControl.h"

namespace webrtc {
inline namespace engine {

class VoEVolumeControlImpl final : public VoEVolumeControl {
public:
    explicit VoEVolumeControlImpl(EngineCore& core) : mCore(core) {}

    int SetSpeakerVolume(unsigned volume) override;
    int GetSpeakerVolume(unsigned& volume) override;
    int SetMicVolume(unsigned volume) override;
    int GetMicVolume(unsigned& volume) override;
    int SetInputMute(int channel, bool mute) override;
    int GetInputMute(int channel, bool& mute) override;
    int SetChannelOutputVolumeScaling(int channel, float scaling) override;
    int GetChannelOutputVolumeScaling(int channel, float& scaling) override;
    int GetSpeechInputLevelFullRange(unsigned& level) override;
    int GetSpeechOutputLevelFullRange(int channel, unsigned& level) override;

private:
    // Serves both speaker and microphone, so a change to its range or its errors affects both. The
    // volume goes from 0 to 255.
    int setVolume(AudioDevice::Direction direction, unsigned volume);
    int volume(AudioDevice::Direction direction, unsigned& volume);

    EngineCore& mCore;
};

}  // namespace engine
}  // namespace webrtc
