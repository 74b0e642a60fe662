#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

struct SpeexResamplerState_;

namespace webrtc {
inline namespace engine {

/// Changes the rate of a stream of sound. Costs nothing where the rates are alike.
class Resampler {
public:
    struct Rates {
        int from, to, channels;
        bool operator==(const Rates&) const = default;
    };

    Resampler(int from, int to, int channels = 1);

    /// Takes all of `in`, which `out` must have room for; returns how many samples it wrote. 10 ms
    /// give 10 ms wherever both are whole samples. Samples of several channels are interleaved.
    std::size_t process(std::span<const std::int16_t> in, std::span<std::int16_t> out);

private:
    struct GiveBack {
        Rates rates;
        void operator()(SpeexResamplerState_* state) const;
    };
    const std::size_t mChannels;
    std::unique_ptr<SpeexResamplerState_, GiveBack> mState{nullptr, GiveBack{}};
};

}  // namespace engine
}  // namespace webrtc
