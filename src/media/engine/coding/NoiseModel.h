#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace webrtc {
inline namespace engine {

/// How loud a noise is and how it sounds, as RFC 3389 sends it: a level and the reflection
/// coefficients of an all-pole filter.
struct NoiseModel {
    static constexpr std::size_t kMostCoefficients = 12;

    static NoiseModel analyse(std::span<const std::int16_t> sound, std::size_t coefficients);

    /// The level alone will do; coefficients beyond those that count are passed over.
    static NoiseModel read(std::span<const std::uint8_t> payload);
    std::size_t write(std::span<std::uint8_t> payload) const;

    double level = 0;  ///< effective value of the samples
    std::vector<double> reflections;
};

/// Sounds like a model, in samples of any rate.
class NoiseGenerator {
public:
    /// Changes over in about 50 ms.
    void set(const NoiseModel& model);
    void generate(std::span<std::int16_t> out);

private:
    std::vector<double> mPredictor;
    double mGain = 0, mTargetGain = 0;
    std::array<double, NoiseModel::kMostCoefficients> mHistory{};
    std::uint32_t mRandom = 1;
};

}  // namespace engine
}  // namespace webrtc
