/*
 * Switches echo control, noise suppression and gain control for the microphone's sound. Their
 * setters check that the engine is initialised, hand the setting to the processor, note what is
 * on, and let updateUse work out the core's flag anew. That flag is true only while at least one
 * of the three is on and the device has a microphone.
 */
#include "VoEAudioProcessingImpl.h"

namespace webrtc {
inline namespace engine {

void VoEAudioProcessingImpl::updateUse() {
    const bool isOn = mEchoMode != 0 || mHasNoiseSuppression || mHasGainControl;
    mCore.isMicrophoneProcessed = isOn && mCore.devices.device()->hasMicrophone();
}

int VoEAudioProcessingImpl::SetEcStatus(bool on, int mode) {
    using Echo = AudioProcessor::Echo;
    // `mode` is the index: 1 and 3 are moderate, 2 is high, 4 is mobile. 0 is refused, because
    // switching off goes by `on`.
    constexpr Echo kModes[] = {Echo::Off, Echo::Moderate, Echo::High, Echo::Moderate, Echo::Mobile};
    if (!mCore.isInitialised()) return mCore.fail(8026, "SetEcStatus");
    if (mode < 1 || mode >= static_cast<int>(std::size(kModes))) {
        return fail("SetEcStatus() invalid mode");
    }
    // Switching off a mode that is not the current one changes nothing: with 4 on, a call with
    // false and 1 returns 0 and leaves 4 on.
    if (!on && mode != mEchoMode) return 0;
    // The flag is down while the echo mode changes. updateUse restores it from the noted settings,
    // also after a failure.
    mCore.isMicrophoneProcessed = false;
    // Without a microphone the processor is not asked, yet the mode is noted and the call
    // succeeds.
    const bool isSet = !mCore.devices.device()->hasMicrophone() ||
                       mCore.processor.setEcho(on ? kModes[mode] : Echo::Off);
    if (isSet) mEchoMode = on ? mode : 0;
    updateUse();
    return isSet ? 0 : fail("SetEcStatus() failed to set the echo mode");
}

void VoEAudioProcessingImpl::ForgetEcho() {
    // When nothing was being processed there is nothing to forget, and the flag stays false.
    if (!mCore.isMicrophoneProcessed.exchange(false)) return;
    mCore.processor.forgetEcho();
    updateUse();
}

int VoEAudioProcessingImpl::SetAECMMode(int routing, bool comfortNoise) {
    constexpr int kEarpiece = 1, kLoudSpeakerphone = 4;
    if (!mCore.isInitialised()) return mCore.fail(8026, "SetAECMMode");
    if (routing < kEarpiece || routing > kLoudSpeakerphone ||
        !mCore.processor.setRouting(routing, comfortNoise)) {
        return fail("SetAECMMode() invalid mode");
    }
    return 0;
}

int VoEAudioProcessingImpl::SetNsStatus(bool on, int level) {
    constexpr int kLow = 3, kVeryHigh = 6, kOff = -1;
    if (!mCore.isInitialised()) return mCore.fail(8026, "SetNsStatus");
    if (on && (level < kLow || level > kVeryHigh)) return fail("SetNsStatus() invalid level");
    // Levels 3 to 6 become 0 to 3 for the processor. Switching off passes -1, so `level` is then
    // not checked.
    if (!mCore.processor.setNoiseSuppression(on ? level - kLow : kOff)) {
        return fail("SetNsStatus() failed to set the level");
    }
    mHasNoiseSuppression = on;
    updateUse();
    return 0;
}

int VoEAudioProcessingImpl::SetAgcStatus(bool on, int) {
    if (!mCore.isInitialised()) return mCore.fail(8026, "SetAgcStatus");
    if (!mCore.processor.setGainControl(on)) return fail("SetAgcStatus() failed");
    mHasGainControl = on;
    updateUse();
    return 0;
}

int VoEAudioProcessingImpl::GetAgcConfig(AgcConfig& config) {
    if (!mCore.isInitialised()) return mCore.fail(8026, "GetAgcConfig");
    const AudioProcessor::Gain gain = mCore.processor.gain();
    config = {gain.targetLeveldB, gain.compressionGaindB, gain.limiter};
    return 0;
}

}  // namespace engine
}  // namespace webrtc
