#pragma once

#include "AudioDecoder.h"
#include "NoiseModel.h"

namespace webrtc {
inline namespace engine {

/// Comfort noise (RFC 3389). A payload has no length of its own: its noise goes on, by `conceal`,
/// until something else comes.
class AudioDecoderCn final : public AudioDecoder {
public:
    explicit AudioDecoderCn(int sampleRate) : mRate(sampleRate) {}

    Content content() const override { return Content::ComfortNoise; }
    int sampleRate() const override { return mRate; }
    int packetDuration(std::span<const std::uint8_t>) const override { return 0; }
    int decode(std::span<const std::uint8_t> payload, std::span<std::int16_t>,
               bool& speech) override {
        speech = false;
        mNoise.set(NoiseModel::read(payload));
        return 0;
    }
    int conceal(std::span<std::int16_t> out) override {
        mNoise.generate(out);
        return static_cast<int>(out.size());
    }

private:
    const int mRate;
    NoiseGenerator mNoise;
};

}  // namespace engine
}  // namespace webrtc
