#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>

namespace webrtc {
inline namespace engine {

/// Takes echo and noise out of what a microphone hears, and evens out its loudness. Blocks hold
/// 10 ms of any of the rates 8000, 16000, 32000 and 48000 Hz. All is off at first.
///
/// Its source alone includes Debian's audio processing library, whose classes have names like the
/// engine's; so this header names none of them.
class AudioProcessor {
public:
    enum class Echo { Off, Moderate, High, Mobile };
    struct Gain {
        int targetLeveldB, compressionGaindB;
        bool limiter;
    };

    AudioProcessor();
    ~AudioProcessor();

    // The owner's thread; false when the library refuses.

    /// To switch it on takes 0.1 s. Nobody should process meanwhile.
    bool setEcho(Echo mode);
    /// Another speaker or microphone serves, whose echo may take longer or shorter: learns that
    /// anew. As slow as to switch it on, but for changes within a second.
    void forgetEcho();
    /// 0 (earpiece of a headset) to 4 (loud speakerphone), for `Echo::Mobile`.
    bool setRouting(int routing, bool comfortNoise);
    /// Level 0 to 3; -1 is off.
    bool setNoiseSuppression(int level);
    bool setGainControl(bool on);
    Gain gain() const;

    /// What the speaker plays. The playout thread.
    void hearSpeaker(std::span<const std::int16_t> block);

    /// `delayMs`: from a block's way to the speaker until its echo comes back. The record thread.
    void process(std::span<std::int16_t> block, int delayMs);

private:
    void warmUp();

    struct Impl;
    std::unique_ptr<Impl> mImpl;
    std::atomic<int> mLearned{0};  ///< blocks since the last warm-up
};

/// Tells speech from noise.
class VoiceDetector {
public:
    /// 0 hears the most as speech, 3 the least.
    explicit VoiceDetector(int mode);
    ~VoiceDetector();

    /// 10 ms at 8000 Hz.
    bool hasVoice(std::span<const std::int16_t> block);

private:
    struct Impl;
    std::unique_ptr<Impl> mImpl;
};

}  // namespace engine
}  // namespace webrtc
