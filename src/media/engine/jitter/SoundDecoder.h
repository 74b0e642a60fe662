#pragma once

#include <algorithm>
#include <array>
#include <memory>

#include "../Block.h"
#include "../Resampler.h"
#include "../coding/AudioDecoder.h"

namespace webrtc {
inline namespace engine {

/// A decoder with the way from its rate to ours. All sound comes out as 48 kHz, one channel, and
/// all times count its samples. What it returns is valid until the next call.
class SoundDecoder {
public:
    using Sound = std::span<const std::int16_t>;

    explicit SoundDecoder(std::unique_ptr<AudioDecoder> decoder)
        : decoder(std::move(decoder)), mResampler(this->decoder->sampleRate(), kSampleRate) {}

    /// Takes what it decodes from the beginning of the payload: 120 ms at most.
    Sound decode(std::span<const std::uint8_t>& payload) {
        const std::size_t most =
            duration(payload) > kLongest ? 12 * decoder->bytesOf10Ms() : payload.size();
        const auto piece = payload.first(std::min(most, payload.size()));
        payload = piece.empty() ? piece : payload.subspan(piece.size());
        bool speech = false;
        const int samples = decoder->decode(piece, mDecoded, speech);
        mIsSilenceDescribed = !speech;
        return convert(samples);
    }

    /// Both may give nothing.
    Sound decodeLost(std::span<const std::uint8_t> next, std::size_t samples) {
        return convert(decoder->decodeLost(next, room(samples)));
    }
    Sound conceal(std::size_t samples) { return convert(decoder->conceal(room(samples))); }

    /// Whether what it decoded last tells how the silence sounds that follows.
    bool isSilenceDescribed() const { return mIsSilenceDescribed; }

    std::size_t duration(std::span<const std::uint8_t> payload) const {
        const std::int64_t samples = decoder->packetDuration(payload);
        return static_cast<std::size_t>(samples * kSampleRate / decoder->sampleRate());
    }

    static constexpr std::size_t kLongest = 5760;

    const std::unique_ptr<AudioDecoder> decoder;

private:
    std::span<std::int16_t> room(std::size_t samples) {
        const auto rate = static_cast<std::size_t>(decoder->sampleRate());
        const auto channels = static_cast<std::size_t>(decoder->channels());
        return std::span(mDecoded).first(
            std::min(samples * rate / kSampleRate * channels, mDecoded.size()));
    }
    Sound convert(int samples) {
        if (samples <= 0) return {};
        const auto count = static_cast<std::size_t>(samples);
        for (std::size_t i = 0; decoder->channels() == 2 && i < count; ++i) {
            mDecoded[i] = static_cast<std::int16_t>((mDecoded[2 * i] + mDecoded[2 * i + 1]) / 2);
        }
        if (decoder->sampleRate() == kSampleRate) return {mDecoded.data(), count};
        return {mResampled.data(), mResampler.process({mDecoded.data(), count}, mResampled)};
    }

    Resampler mResampler;
    bool mIsSilenceDescribed = false;
    std::array<std::int16_t, kLongest> mDecoded, mResampled;
};

}  // namespace engine
}  // namespace webrtc
