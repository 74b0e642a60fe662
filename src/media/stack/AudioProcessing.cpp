/*
 * Collects what an application wants done about echo, noise and microphone level, and hands it to
 * an engine in applyTo(). The other methods only record, so nothing changes in an engine until
 * then. Each wish is optional, and one never made leaves the engine's setting alone. Use of
 * hardware is stored beside our own mode, not in place of it.
 */
#include "AudioProcessing.h"

#include "StreamLog.h"
#include "media/engine/VoEAudioProcessing.h"

namespace webrtc_recon {
namespace {

constexpr int kModerateEchoControl = 1;
constexpr int kHighEchoControl = 2;
constexpr int kMobileEchoControl = 4;

}  // namespace

AudioProcessing AudioProcessing::defaults() {
    AudioProcessing processing;
    // The empty emplace() takes the defaults of the structs: echo mode 1 with routing 3, and noise
    // level 4. The microphone's level stays unchosen.
    processing.mEcho.emplace();
    processing.mNoise.emplace();
    return processing;
}

void AudioProcessing::choose(Orvane::Media::EchoCancellationMode mode) {
    using namespace Orvane::Media;
    EchoControl& echo = mEcho ? *mEcho : mEcho.emplace();
    echo.inHardware = mode == EchoCancellationMode_NativeAEC;
    switch (mode) {
        case EchoCancellationMode_NativeAEC:
            // The mode is left as it was, for the time when hardware is switched off again.
            break;
        case EchoCancellationMode_None:
            echo.mode = 0;
            break;
        case EchoCancellationMode_AggressiveEchoCancellation:
            echo.mode = kHighEchoControl;
            break;
        case EchoCancellationMode_DefaultEchoCancellation:
            echo.mode = kModerateEchoControl;
            // This choice also sets noise suppression back to level 4 in software, whatever was
            // chosen before.
            mNoise.emplace();
            break;
        case EchoCancellationMode_LoudSpeakerphoneEchoSuppression:
        case EchoCancellationMode_SpeakerphoneEchoSuppression:
        case EchoCancellationMode_LoudEarpieceEchoSuppression:
        case EchoCancellationMode_EarpieceEchoSuppression:
            echo.mode = kMobileEchoControl;
            // Counts back from the earpiece mode, which gives 1; a mode three below it in the enum
            // gives 4. The result therefore hangs on the order of the enumerators.
            echo.routing = EchoCancellationMode_EarpieceEchoSuppression - mode + 1;
            break;
        default:
            echo.mode = kMobileEchoControl;
    }
}

void AudioProcessing::choose(Orvane::Media::NoiseSuppressionMode mode) {
    using namespace Orvane::Media;
    NoiseControl& noise = mNoise ? *mNoise : mNoise.emplace();
    noise.inHardware = mode == NoiseSuppressionMode_NativeNS;
    if (mode == NoiseSuppressionMode_None) noise.level = 0;
    if (mode >= NoiseSuppressionMode_Low && mode <= NoiseSuppressionMode_VeryHigh) {
        // The engine's number is the enum's plus two. The native mode, being outside this range,
        // keeps the earlier level.
        noise.level = mode + 2;
    }
}

void AudioProcessing::useHardwareEchoCancellation(bool on) {
    (mEcho ? *mEcho : mEcho.emplace()).inHardware = on;
}

void AudioProcessing::useHardwareNoiseSuppression(bool on) {
    (mNoise ? *mNoise : mNoise.emplace()).inHardware = on;
}

void AudioProcessing::applyTo(webrtc::VoEAudioProcessing& engine) const {
    if (mEcho) {
        const int chosen = mEcho->inHardware ? 0 : mEcho->mode;
        if (chosen == 0) {
            LOG_AT(Info, kStreamLog, "No AEC");
        } else {
            LOG_AT(Info, kStreamLog, "Using software AEC " << chosen << " - " << mEcho->routing);
        }
        // The others go off before the chosen one goes on, so two never run together. With 2
        // chosen, 4 and 1 are switched off first; with 0, all three are.
        for (const int other : {kMobileEchoControl, kHighEchoControl, kModerateEchoControl}) {
            if (other != chosen) engine.SetEcStatus(false, other);
        }
        if (chosen != 0) engine.SetEcStatus(true, chosen);
        // Routing means something to the mobile mode only.
        if (chosen == kMobileEchoControl) engine.SetAECMMode(mEcho->routing, true);
    }
    if (mNoise) {
        const int level = mNoise->inHardware ? 0 : mNoise->level;
        if (level == 0) {
            LOG_AT(Info, kStreamLog, "SetNsStatus(false)");
        } else {
            LOG_AT(Info, kStreamLog, "SetNsStatus(true, " << level << ")");
        }
        engine.SetNsStatus(level != 0, level);
    }
    if (mAgc) engine.SetAgcStatus(*mAgc);
}

}  // namespace webrtc_recon
