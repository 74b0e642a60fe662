/*
 * Describes background noise by its loudness and the shape of its spectrum, and makes similar
 * noise from that. The sender's path is analyse, then write; the receiver's is read, then set,
 * then generate for as long as the noise is to last. Reflection coefficients carry the shape
 * between the two, and extend turns them into predictor weights on both sides. The generator keeps
 * its gain and past samples over a new set, so one description blends into the next.
 */
#include "NoiseModel.h"

#include <algorithm>
#include <cmath>

namespace webrtc {
inline namespace engine {
namespace {

constexpr double kFullScale = 32768;
constexpr int kLowestLevel = 127;  // dB below full scale

/// The predictor of one coefficient more (Levinson's recursion). RFC 3389 sends them with the other
/// sign.
void extend(std::vector<double>& predictor, double reflection) {
    // Each weight needs the old value of its mirror image, hence the copy. With {0.5} and a
    // reflection of 0.2, the result is {0.4, 0.2}.
    const std::vector<double> before = predictor;
    for (std::size_t i = 0; i < before.size(); ++i) {
        predictor[i] -= reflection * before[before.size() - 1 - i];
    }
    predictor.push_back(reflection);
}

}  // namespace

NoiseModel NoiseModel::analyse(std::span<const std::int16_t> sound, std::size_t coefficients) {
    NoiseModel model;
    // Lag 0 has a place as well, so coefficients may be kMostCoefficients at most.
    std::array<double, kMostCoefficients + 1> correlation{};
    for (std::size_t lag = 0; lag <= coefficients; ++lag) {
        for (std::size_t i = lag; i < sound.size(); ++i) {
            correlation[lag] += static_cast<double>(sound[i]) * sound[i - lag];
        }
    }
    // Empty or all-zero sound leaves here, before anything is divided by its size or power.
    if (correlation[0] == 0) return model;
    model.level = std::sqrt(correlation[0] / static_cast<double>(sound.size()));

    double error = correlation[0] * 1.0001;  // as if a little white noise were in it
    std::vector<double> predictor;
    for (std::size_t order = 1; order <= coefficients; ++order) {
        double rest = correlation[order];
        for (std::size_t i = 0; i < predictor.size(); ++i) {
            rest -= predictor[i] * correlation[order - 1 - i];
        }
        const double reflection = rest / error;
        model.reflections.push_back(reflection);
        extend(predictor, reflection);
        // What is still unpredicted shrinks with each order: a reflection of 0.5 leaves three
        // quarters.
        error *= 1 - reflection * reflection;
    }
    return model;
}

NoiseModel NoiseModel::read(std::span<const std::uint8_t> payload) {
    NoiseModel model;
    if (payload.empty()) return model;
    const int level = payload[0] & kLowestLevel;
    // 20 gives a tenth of full scale, 3276.8. The lowest level is taken as no sound at all, which
    // matches what write does with 0.
    model.level = level == kLowestLevel ? 0 : kFullScale * std::pow(10, -level / 20.0);
    for (const std::uint8_t index : payload.subspan(1)) {
        if (model.reflections.size() == kMostCoefficients) break;
        // Index 63 gives 258 * 64 / 32768, about 0.504. 255 is read as 254, because it would give
        // a value beyond -1 and the filter would run away; 0 and 254 stay just inside 1.
        model.reflections.push_back(258.0 * (127 - std::min<int>(index, 254)) / kFullScale);
    }
    return model;
}

std::size_t NoiseModel::write(std::span<std::uint8_t> payload) const {
    const double decibel = level > 0 ? -20 * std::log10(level / kFullScale) : kLowestLevel;
    // The payload needs room for this byte and one for each reflection.
    payload[0] = static_cast<std::uint8_t>(std::clamp<long>(std::lround(decibel), 0, kLowestLevel));
    for (std::size_t i = 0; i < reflections.size(); ++i) {
        const long index = 127 - std::lround(reflections[i] * kFullScale / 258);
        payload[i + 1] = static_cast<std::uint8_t>(std::clamp<long>(index, 0, 254));
    }
    return reflections.size() + 1;
}

void NoiseGenerator::set(const NoiseModel& model) {
    // The filter raises the power by 1 / (1 - r * r) for each reflection r. A single 0.5 makes
    // this 0.75, so the gain is about 0.87 of the level.
    double excitation = 1;  // what the filter makes louder again
    mPredictor.clear();
    for (const double reflection : model.reflections) {
        extend(mPredictor, reflection);
        excitation *= 1 - reflection * reflection;
    }
    mTargetGain = model.level * std::sqrt(excitation);
}

void NoiseGenerator::generate(std::span<std::int16_t> out) {
    constexpr double kStep = 1.0 / 400;
    // An even distribution has the variance width * width / 12, and this width squared is 12.
    const double width = 2 * std::sqrt(3.0);  // of an even distribution with the variance 1
    for (auto& sample : out) {
        // Glides to the new loudness without a click: after 400 samples, 50 ms at 8 kHz, about 63%
        // of the way is done.
        mGain += (mTargetGain - mGain) * kStep;
        mRandom = mRandom * 1664525 + 1013904223;
        double value = mGain * width * (mRandom / 4294967296.0 - 0.5);
        for (std::size_t i = 0; i < mPredictor.size(); ++i) value += mPredictor[i] * mHistory[i];
        // The newest sample comes first, as mPredictor[0] weighs the one just before. The history
        // takes the value before it is clamped and rounded.
        std::copy_backward(mHistory.begin(), mHistory.end() - 1, mHistory.end());
        mHistory[0] = value;
        sample = static_cast<std::int16_t>(std::lround(std::clamp(value, -32768.0, 32767.0)));
    }
}

}  // namespace engine
}  // namespace webrtc
