#pragma once

#include "Forward.h"

namespace webrtc {
inline namespace engine {

struct AgcConfig {
    int targetLeveldB = 0;
    int compressionGaindB = 0;
    bool limiter = false;
};

/// Cleans what a microphone hears; the silent and the file device pass by it. All is off at first.
class VoEAudioProcessing {
public:
    static VoEAudioProcessing* GetInterface(VoiceEngine* engine);

    /// Echo: mode 1 or 3 moderate, 2 high, 4 for small machines. Off ends that mode alone.
    virtual int SetEcStatus(bool on, int mode) = 0;

    /// After a change of the speaker or the microphone.
    virtual void ForgetEcho() = 0;

    /// For echo mode 4. Routing 1 (earpiece) to 4 (loud speakerphone).
    virtual int SetAECMMode(int routing, bool comfortNoise) = 0;

    /// Noise: level 3 (low) to 6 (very high).
    virtual int SetNsStatus(bool on, int level) = 0;

    virtual int SetAgcStatus(bool on, int mode = 0) = 0;
    virtual int GetAgcConfig(AgcConfig&) = 0;

protected:
    ~VoEAudioProcessing() = default;
};

}  // namespace engine
}  // namespace webrtc
