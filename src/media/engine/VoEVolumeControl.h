#pragma once

#include "Forward.h"

namespace webrtc {
inline namespace engine {

class VoEVolumeControl {
public:
    static VoEVolumeControl* GetInterface(VoiceEngine* engine);

    /// 0 to 255, as the system's own slider shows them.
    virtual int SetSpeakerVolume(unsigned volume) = 0;
    virtual int GetSpeakerVolume(unsigned& volume) = 0;
    virtual int SetMicVolume(unsigned volume) = 0;
    virtual int GetMicVolume(unsigned& volume) = 0;

    /// Channel -1: every channel, later ones too.
    virtual int SetInputMute(int channel, bool mute) = 0;
    virtual int GetInputMute(int channel, bool& mute) = 0;

    /// 0 to 10, 1 at first.
    virtual int SetChannelOutputVolumeScaling(int channel, float scaling) = 0;
    virtual int GetChannelOutputVolumeScaling(int channel, float& scaling) = 0;

    /// The highest sample of the last 100 ms, 0 to 32767. Muting does not change the input level.
    virtual int GetSpeechInputLevelFullRange(unsigned& level) = 0;
    virtual int GetSpeechOutputLevelFullRange(int channel, unsigned& level) = 0;

protected:
    ~VoEVolumeControl() = default;
};

}  // namespace engine
}  // namespace webrtc
