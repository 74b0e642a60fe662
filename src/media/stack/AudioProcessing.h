#pragma once

#include <orvane/Audio.h>

#include <optional>

#include "media/engine/Forward.h"

namespace webrtc_recon {

// The engine's own values.
struct EchoControl {
    int mode = 1;  ///< 0: none
    int routing = 3;
    bool inHardware = false;
};
struct NoiseControl {
    int level = 4;  ///< 0: none
    bool inHardware = false;
};

/// What an application wants to be done about echo, noise and the microphone's level. An engine
/// that other phones use too keeps what this one has not chosen.
class AudioProcessing {
public:
    /// What an engine begins with.
    static AudioProcessing defaults();

    void choose(Orvane::Media::EchoCancellationMode mode);
    void choose(Orvane::Media::NoiseSuppressionMode mode);
    /// The platform's own in place of ours. Off brings back the last mode of ours.
    void useHardwareEchoCancellation(bool on);
    void useHardwareNoiseSuppression(bool on);
    void setMicAgc(bool on) { mAgc = on; }

    void applyTo(webrtc::VoEAudioProcessing& engine) const;

private:
    std::optional<EchoControl> mEcho;
    std::optional<NoiseControl> mNoise;
    std::optional<bool> mAgc;
};

}  // namespace webrtc_recon
