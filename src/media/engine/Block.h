#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <span>

namespace webrtc {
inline namespace engine {

inline constexpr int kSampleRate = 48000;
inline constexpr std::size_t kBlockSize = 480;

/// 10 ms of the sound between devices and codecs: one channel, 48 kHz.
using Block = std::array<std::int16_t, kBlockSize>;
using BlockView = std::span<const std::int16_t, kBlockSize>;
using MutableBlockView = std::span<std::int16_t, kBlockSize>;

/// A sum of blocks, before it is limited to 16 bits.
using WideBlock = std::array<std::int32_t, kBlockSize>;

inline void addTo(WideBlock& sum, BlockView block) {
    for (std::size_t i = 0; i < kBlockSize; ++i) sum[i] += block[i];
}

inline std::int16_t toSample(float value) {
    return static_cast<std::int16_t>(std::clamp(value, -32768.f, 32767.f));
}

inline void scale(MutableBlockView block, float factor) {
    if (factor == 1) return;
    for (auto& sample : block) sample = toSample(static_cast<float>(sample) * factor);
}

inline int peak(BlockView block) {
    int highest = 0;
    for (const int sample : block) highest = std::max(highest, std::min(std::abs(sample), 32767));
    return highest;
}

}  // namespace engine
}  // namespace webrtc
