/*
 * Puts the WebRTC audio processing library behind two small classes. Each block becomes floats,
 * goes through the library in place and, for the microphone alone, comes back as 16 bits.
 * hearSpeaker tells the library what is played so that process can find its echo, and process
 * counts blocks so that forgetEcho knows whether enough was learned to matter. The voice detector
 * has a library object of its own.
 */
#include "AudioProcessor.h"

#include <webrtc/modules/audio_processing/include/audio_processing.h>

#include <algorithm>
#include <array>
#include <mutex>

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::size_t kLongestBlock = 480;

/// A block as the library wants it: numbers from -1 to 1.
class FloatBlock {
public:
    // The rate follows from the length, as a block is 10 ms: 480 samples mean 48000 Hz. That is
    // also the most that mSamples holds.
    explicit FloatBlock(std::span<const std::int16_t> block)
        : config(static_cast<int>(block.size()) * 100, 1) {
        std::transform(block.begin(), block.end(), mSamples.begin(),
                       [](std::int16_t sample) { return static_cast<float>(sample) / 32768; });
    }
    void copyTo(std::span<std::int16_t> block) const {
        std::transform(
            mSamples.begin(), mSamples.begin() + static_cast<std::ptrdiff_t>(block.size()),
            block.begin(), [](float value) {
                // 1.0 would become 32768, one more than 16 bits can hold.
                return static_cast<std::int16_t>(std::clamp(value * 32768, -32768.f, 32767.f));
            });
    }
    float* const* channels() { return &mChannel; }

    const StreamConfig config;

private:
    std::array<float, kLongestBlock> mSamples;
    // Points into this very object, so a copy would go on using the samples of the first.
    float* const mChannel = mSamples.data();
};

std::unique_ptr<AudioProcessing> create() {
    // The configuration owns both options. The extended filter covers longer echoes; the other
    // makes the library estimate the delay itself rather than rely on the one it is told.
    Config config;
    config.Set<ExtendedFilter>(new ExtendedFilter(true));
    config.Set<DelayAgnostic>(new DelayAgnostic(true));
    return std::unique_ptr<AudioProcessing>(AudioProcessing::Create(config));
}

}  // namespace

struct AudioProcessor::Impl {
    const std::unique_ptr<AudioProcessing> library = create();
};

AudioProcessor::AudioProcessor() : mImpl(new Impl) {}
AudioProcessor::~AudioProcessor() = default;

bool AudioProcessor::setEcho(Echo mode) {
    auto& canceller = *mImpl->library->echo_cancellation();
    auto& mobile = *mImpl->library->echo_control_mobile();
    // The library refuses to run both.
    if (mode == Echo::Mobile) return canceller.Enable(false) == 0 && mobile.Enable(true) == 0;
    if (mobile.Enable(false) != 0) return false;
    canceller.set_suppression_level(mode == Echo::High ? EchoCancellation::kHighSuppression
                                                       : EchoCancellation::kModerateSuppression);
    // Between Moderate and High only the level changes and what was learned stays; the warm-up is
    // for a canceller that was off.
    const bool wasOn = canceller.is_enabled();
    if (canceller.Enable(mode != Echo::Off) != 0) return false;
    if (mode != Echo::Off && !wasOn) warmUp();
    return true;
}

void AudioProcessor::forgetEcho() {
    constexpr int kTooFewToMatter = 100;
    auto& canceller = *mImpl->library->echo_cancellation();
    // 100 blocks are 1 s of sound. When echo is off or mobile, this canceller does not run and
    // there is nothing to learn anew.
    if (mLearned < kTooFewToMatter || !canceller.is_enabled()) return;
    canceller.Enable(false);
    canceller.Enable(true);
    warmUp();
}

/// The canceller adapts to delays above a tenth of a second only after its first 15 s of sound.
/// Without these peers would hear themselves for as long.
void AudioProcessor::warmUp() {
    constexpr int kBlocks = 1500, kDelayMs = 40;
    for (int i = 0; i < kBlocks; ++i) {
        // Zeroed anew in each round, because process writes its result into it. 1500 blocks of 10
        // ms make the 15 s.
        std::array<std::int16_t, kLongestBlock> silence{};
        hearSpeaker(silence);
        process(silence, kDelayMs);
    }
    // process has counted these 1500 blocks as well; without this forgetEcho would take them for
    // learned sound.
    mLearned = 0;
}

bool AudioProcessor::setRouting(int routing, bool comfortNoise) {
    auto& mobile = *mImpl->library->echo_control_mobile();
    return mobile.set_routing_mode(static_cast<EchoControlMobile::RoutingMode>(routing)) == 0 &&
           mobile.enable_comfort_noise(comfortNoise) == 0;
}

bool AudioProcessor::setNoiseSuppression(int level) {
    auto& noise = *mImpl->library->noise_suppression();
    if (level < 0) return noise.Enable(false) == 0;
    // The level comes first, so that suppression does not start with the one before; a refused
    // level leaves it as it was.
    return noise.set_level(static_cast<NoiseSuppression::Level>(level)) == 0 &&
           noise.Enable(true) == 0;
}

bool AudioProcessor::setGainControl(bool on) {
    auto& gain = *mImpl->library->gain_control();
    return gain.set_mode(GainControl::kAdaptiveDigital) == 0 && gain.enable_limiter(true) == 0 &&
           gain.Enable(on) == 0;
}

AudioProcessor::Gain AudioProcessor::gain() const {
    const auto& gain = *mImpl->library->gain_control();
    return {gain.target_level_dbfs(), gain.compression_gain_db(), gain.is_limiter_enabled()};
}

void AudioProcessor::hearSpeaker(std::span<const std::int16_t> block) {
    FloatBlock sound(block);
    // The result is thrown away: the library gets to know what is played, and the caller's block
    // stays as it is.
    mImpl->library->ProcessReverseStream(sound.channels(), sound.config, sound.config,
                                         sound.channels());
}

void AudioProcessor::process(std::span<std::int16_t> block, int delayMs) {
    FloatBlock sound(block);
    ++mLearned;
    // The library wants the delay anew before each block while it cancels echo. If processing then
    // fails, the block stays as it was recorded.
    mImpl->library->set_stream_delay_ms(delayMs);
    const int error = mImpl->library->ProcessStream(sound.channels(), sound.config, sound.config,
                                                    sound.channels());
    if (error == AudioProcessing::kNoError) sound.copyTo(block);
}

struct VoiceDetector::Impl {
    const std::unique_ptr<AudioProcessing> library{AudioProcessing::Create()};
};

VoiceDetector::VoiceDetector(int mode) : mImpl(new Impl) {
    auto& detection = *mImpl->library->voice_detection();
    detection.set_likelihood(
        static_cast<VoiceDetection::Likelihood>(VoiceDetection::kHighLikelihood - mode));
    detection.Enable(true);
}
VoiceDetector::~VoiceDetector() = default;

bool VoiceDetector::hasVoice(std::span<const std::int16_t> block) {
    FloatBlock sound(block);
    // The answer below is about the block processed last, so this has to come first. The samples
    // it gives back are not used.
    mImpl->library->ProcessStream(sound.channels(), sound.config, sound.config, sound.channels());
    return mImpl->library->voice_detection()->stream_has_voice();
}

}  // namespace engine
}  // namespace webrtc
