#include "Limiter.h"

namespace webrtc {
inline namespace engine {

void Limiter::limit(const WideBlock& sum, MutableBlockView out, int ceiling) {
    const auto bound = static_cast<float>(ceiling);
    constexpr float kRecovery = 1.02F;  // of the gain in 10 ms: 6 dB in a third of a second

    const float before = mGain;
    std::int32_t highest = 0;
    for (const auto sample : sum) highest = std::max(highest, std::abs(sample));
    const float bearable = highest == 0 ? 1 : std::min(1.F, bound / static_cast<float>(highest));
    mGain = std::min(bearable, before * kRecovery);
    if (before == 1 && mGain == 1) {
        std::transform(sum.begin(), sum.end(), out.begin(),
                       [](std::int32_t sample) { return static_cast<std::int16_t>(sample); });
        return;
    }
    // Up in a straight line over the block, down before the first sample that would be too loud.
    std::size_t ramp = kBlockSize;
    if (mGain < before) {
        const auto tooLoud = std::find_if(sum.begin(), sum.end(), [&](std::int32_t sample) {
            return static_cast<float>(std::abs(sample)) * before > bound;
        });
        ramp = std::max<std::size_t>(static_cast<std::size_t>(tooLoud - sum.begin()), 1);
    }
    const float step = (mGain - before) / static_cast<float>(ramp);
    for (std::size_t i = 0; i < kBlockSize; ++i) {
        const float gain = i + 1 < ramp ? before + step * static_cast<float>(i + 1) : mGain;
        out[i] = toSample(static_cast<float>(sum[i]) * gain);
    }
}

}  // namespace engine
}  // namespace webrtc
