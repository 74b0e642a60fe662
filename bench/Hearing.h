#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <cstdint>
#include <cstdlib>
#include <numbers>
#include <span>
#include <vector>

/// Judges what has become of a sound on its way. Everything is 48 kHz, one channel.
namespace hearing {

using Sound = std::vector<std::int16_t>;
inline constexpr std::size_t kSecond = 48000;

/// The energy of all that is not a tone of `hertz`, against the tone; second by second, since the
/// way may become longer or shorter.
inline double besidesTone(std::span<const std::int16_t> sound, double hertz) {
    double tone = 0, rest = 0;
    for (; sound.size() >= kSecond; sound = sound.subspan(kSecond)) {
        std::complex<double> sum = 0;
        double energy = 0;
        for (std::size_t i = 0; i < kSecond; ++i) {
            const double angle = 2 * std::numbers::pi * hertz * static_cast<double>(i) / kSecond;
            sum += std::polar(1.0, angle) * static_cast<double>(sound[i]);
            energy += static_cast<double>(sound[i]) * sound[i];
        }
        const double part = 2 * std::norm(sum) / kSecond;
        tone += part;
        rest += energy - part;
    }
    return rest / tone;
}

/// Where clicks are: the highest sample of each second that has one.
inline std::vector<std::size_t> clicks(std::span<const std::int16_t> sound) {
    constexpr int kLoud = 3000;
    std::vector<std::size_t> places;
    for (std::size_t i = 0; i < sound.size(); ++i) {
        if (std::abs(sound[i]) < kLoud) continue;
        const auto end =
            sound.begin() + static_cast<std::ptrdiff_t>(std::min(i + 960, sound.size()));
        const auto highest =
            std::max_element(sound.begin() + static_cast<std::ptrdiff_t>(i), end,
                             [](int a, int b) { return std::abs(a) < std::abs(b); });
        places.push_back(static_cast<std::size_t>(highest - sound.begin()));
        i += kSecond / 2;
    }
    return places;
}

inline constexpr std::size_t kFrame = 960;  // 20 ms
using Bands = std::array<double, 24>;

/// The loudness of 24 bands in decibel, the wider the higher, from 100 Hz to 12 kHz.
inline Bands bands(std::span<const std::int16_t> frame) {
    constexpr std::size_t kSize = 1024;
    std::array<std::complex<double>, kSize> values{};
    for (std::size_t i = 0; i < kFrame; ++i) {  // in the order that the butterflies want
        std::size_t place = 0;
        for (std::size_t bit = 1; bit < kSize; bit *= 2) place = 2 * place + ((i & bit) != 0);
        const double window =
            0.5 - 0.5 * std::cos(2 * std::numbers::pi * static_cast<double>(i) / kFrame);
        values[place] = frame[i] * window;
    }
    for (std::size_t size = 2; size <= kSize; size *= 2) {
        const auto step = std::polar(1.0, -2 * std::numbers::pi / static_cast<double>(size));
        for (std::size_t begin = 0; begin < kSize; begin += size) {
            std::complex<double> turn = 1;
            for (std::size_t i = begin; i < begin + size / 2; ++i, turn *= step) {
                const auto other = turn * values[i + size / 2];
                values[i + size / 2] = values[i] - other;
                values[i] += other;
            }
        }
    }
    Bands bands;
    std::size_t from = 2;
    for (std::size_t band = 0; band < bands.size(); ++band) {
        const double edge = 2 * std::pow(128.0, (static_cast<double>(band) + 1) / 24);
        const std::size_t to = std::max(from + 1, static_cast<std::size_t>(edge));
        constexpr double kInaudible = 1e7;
        double energy = kInaudible;
        for (; from < to; ++from) energy += std::norm(values[from]);
        bands[band] = 10 * std::log10(energy);
    }
    return bands;
}

/// How many decibel the bands of what was heard are from those of what was said, on average. For
/// each half second by the delay that makes them most alike, near `delay` samples.
inline double spectrumDistance(std::span<const std::int16_t> said,
                               std::span<const std::int16_t> heard, std::size_t delay) {
    constexpr std::size_t kStep = 96, kReach = 2880, kPart = kSecond / 2;
    double sum = 0;
    std::size_t parts = 0;
    for (std::size_t begin = 0; begin + kPart + delay + kReach < heard.size(); begin += kPart) {
        if (begin + kPart > said.size()) break;
        std::vector<Bands> original;
        for (std::size_t at = begin; at < begin + kPart; at += kFrame) {
            original.push_back(bands(said.subspan(at, kFrame)));
        }
        double best = 1e9;
        const std::size_t least = delay > kReach ? delay - kReach : 0;
        for (std::size_t shift = least; shift <= delay + kReach; shift += kStep) {
            double distance = 0;
            for (std::size_t i = 0; i < original.size() && distance < best; ++i) {
                const Bands other = bands(heard.subspan(begin + i * kFrame + shift, kFrame));
                for (std::size_t band = 0; band < other.size(); ++band) {
                    distance += std::abs(other[band] - original[i][band]);
                }
            }
            best = std::min(best, distance);
        }
        sum += best / static_cast<double>(original.size() * Bands().size());
        ++parts;
    }
    return parts == 0 ? 1e9 : sum / static_cast<double>(parts);
}

}  // namespace hearing
