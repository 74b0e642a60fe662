#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>
#include <span>

namespace resip {

/// How much of a piece of sound is a tone of `hertz`: 1 when it is nothing else, 0 when it has
/// none.
inline double pitch(std::span<const std::int16_t> sound, int rate, double hertz) {
    double real = 0, imaginary = 0, energy = 0;
    for (std::size_t i = 0; i < sound.size(); ++i) {
        const double angle = 2 * std::numbers::pi * hertz * static_cast<double>(i) / rate;
        real += sound[i] * std::cos(angle);
        imaginary += sound[i] * std::sin(angle);
        energy += static_cast<double>(sound[i]) * sound[i];
    }
    if (energy == 0) return 0;
    return 2 * (real * real + imaginary * imaginary) / (energy * static_cast<double>(sound.size()));
}

}  // namespace resip
