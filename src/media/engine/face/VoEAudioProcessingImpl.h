/*
 * Remembers which of echo control, noise suppression and gain control are on, and steers the
 * shared EngineCore by them. updateUse combines the three into one flag of the core, so a method
 * that changes one of them has to call it afterwards.
 */
#pragma once

#include "../EngineCore.h"
#include "../VoEAudioProcessing.h"

namespace webrtc {
inline namespace engine {

class VoEAudioProcessingImpl final : public VoEAudioProcessing {
public:
    explicit VoEAudioProcessingImpl(EngineCore& core) : mCore(core) {}

    int SetEcStatus(bool on, int mode) override;
    void ForgetEcho() override;
    int SetAECMMode(int routing, bool comfortNoise) override;
    int SetNsStatus(bool on, int level) override;
    int SetAgcStatus(bool on, int mode) override;
    int GetAgcConfig(AgcConfig& config) override;

private:
    int fail(const char* why) const { return mCore.fail(8005, why); }
    void updateUse();

    // Not owned; has to outlive this object.
    EngineCore& mCore;
    // The caller's mode, 1 to 4, not the processor's value.
    int mEchoMode = 0;  // 0: off
    bool mHasNoiseSuppression = false, mHasGainControl = false;
};

}  // namespace engine
}  // namespace webrtc
