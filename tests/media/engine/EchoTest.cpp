// Speaker and microphone in one room, without either.

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "media/engine/processing/AudioProcessor.h"

namespace webrtc {
namespace {

constexpr std::size_t kRate = 48'000, kBlock = 480;

/// Noise that comes and goes as syllables do.
std::vector<std::int16_t> babble(std::size_t seconds) {
    // The fixed seed gives the same noise in each run.
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 4000);
    std::vector<std::int16_t> sound(seconds * kRate);
    double smooth = 0, loudness = 1;
    for (std::size_t i = 0; i < sound.size(); ++i) {
        // A new loudness comes every 6000 samples, an eighth of a second. The noise under it is
        // smoothed by going a quarter of the way to each new value.
        if (i % (kRate / 8) == 0) loudness = std::abs(noise(random)) / 4000;
        smooth += (noise(random) - smooth) / 4;
        sound[i] = static_cast<std::int16_t>(smooth * loudness);
    }
    return sound;
}

double energy(std::span<const std::int16_t> sound) {
    double sum = 0;
    for (const double sample : sound) sum += sample * sample;
    return sum;
}

/// The rest of an echo after five seconds, as a part of it.
double hearRest(AudioProcessor& processor, std::size_t delayMs) {
    static const std::vector<std::int16_t> played = babble(6);
    const std::size_t delay = delayMs * kRate / 1000;
    std::vector<std::int16_t> heard(played.size());
    for (std::size_t i = delay; i < heard.size(); ++i) {
        heard[i] = static_cast<std::int16_t>(played[i - delay] / 2);
    }
    // Has to be taken before the loop, as process() writes its result over `heard`.
    const double echo = energy(std::span(heard).last(kRate));
    for (std::size_t i = 0; i < heard.size(); i += kBlock) {
        // The speaker's block goes in before the microphone's block of the same 10 ms. The 40
        // stays the same whether the echo comes after 60, 200 or 300 ms, so it does not give the
        // true delay away.
        processor.hearSpeaker(std::span(played).subspan(i, kBlock));
        processor.process(std::span(heard).subspan(i, kBlock), 40);
    }
    return energy(std::span(heard).last(kRate)) / echo;
}

TEST(Echo, IsGoneAfterSecondsWhateverItsDelay) {
    AudioProcessor processor;
    EXPECT_TRUE(processor.setEcho(AudioProcessor::Echo::Moderate));
    for (const std::size_t delayMs : {300, 60, 200}) {
        // A thousandth of the energy is 30 dB less.
        EXPECT_LT(hearRest(processor, delayMs), .001) << delayMs;
        processor.forgetEcho();  // another device
    }
}

}  // namespace
}  // namespace webrtc
