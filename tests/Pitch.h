#pragma once

#include <algorithm>
#include <complex>
#include <cstdint>
#include <numbers>
#include <span>

namespace resip {

/// How much of a piece of sound is a tone of `hertz`: 1 when it is nothing else, 0 when it has
/// none. It looks at 50 ms after 50 ms, since a jitter buffer may shift what it plays.
inline double pitch(std::span<const std::int16_t> sound, int rate, double hertz) {
    double tone = 0, energy = 0;
    while (!sound.empty()) {
        const std::size_t size = std::min(static_cast<std::size_t>(rate / 20), sound.size());
        std::complex<double> sum = 0;
        for (std::size_t i = 0; i < size; ++i) {
            const double angle = 2 * std::numbers::pi * hertz * static_cast<double>(i) / rate;
            sum += std::polar(1.0, angle) * static_cast<double>(sound[i]);
            energy += static_cast<double>(sound[i]) * sound[i];
        }
        tone += 2 * std::norm(sum) / static_cast<double>(size);
        sound = sound.subspan(size);
    }
    return energy == 0 ? 0 : tone / energy;
}

}  // namespace resip
