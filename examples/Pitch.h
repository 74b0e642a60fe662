#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

/// How high the tone in a piece of sound is, in steps of 10 Hz; 0 when there is none.
inline int measurePitch(const std::vector<std::int16_t>& sound, int rate) {
    // A tone goes up through zero once in each of its waves.
    std::vector<int> waves;
    for (std::size_t i = 1; i < sound.size(); ++i) {
        if (sound[i - 1] < 0 && sound[i] >= 0) waves.push_back(static_cast<int>(i));
    }
    // Ten waves in a row, and of these lengths the one in the middle: the network may have torn
    // some of them apart.
    std::vector<int> lengths;
    for (std::size_t i = 10; i < waves.size(); ++i) lengths.push_back(waves[i] - waves[i - 10]);
    if (lengths.empty()) return 0;
    const auto middle = lengths.begin() + static_cast<std::ptrdiff_t>(lengths.size() / 2);
    std::nth_element(lengths.begin(), middle, lengths.end());
    return static_cast<int>(std::lround(rate / static_cast<double>(*middle))) * 10;
}
