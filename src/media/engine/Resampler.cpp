#include "Resampler.h"

#include <speex/speex_resampler.h>

#include <algorithm>
#include <new>

namespace webrtc {
inline namespace engine {

Resampler::Resampler(int from, int to, int channels)
    : mChannels(static_cast<std::size_t>(channels)) {
    if (from == to) return;
    constexpr int kQuality = 4;
    mState.reset(speex_resampler_init(static_cast<spx_uint32_t>(channels),
                                      static_cast<spx_uint32_t>(from),
                                      static_cast<spx_uint32_t>(to), kQuality, nullptr));
    if (!mState) throw std::bad_alloc();
}

void Resampler::Destroy::operator()(SpeexResamplerState_* state) const {
    speex_resampler_destroy(state);
}

std::size_t Resampler::process(std::span<const std::int16_t> in, std::span<std::int16_t> out) {
    if (!mState) {
        const auto count = std::min(in.size(), out.size());
        std::copy_n(in.begin(), count, out.begin());
        return count;
    }
    auto taken = static_cast<spx_uint32_t>(in.size() / mChannels);
    auto given = static_cast<spx_uint32_t>(out.size() / mChannels);
    speex_resampler_process_interleaved_int(mState.get(), in.data(), &taken, out.data(), &given);
    return given * mChannels;
}

}  // namespace engine
}  // namespace webrtc
