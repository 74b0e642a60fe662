#pragma once

#include <cstdint>
#include <memory>
#include <span>

namespace webrtc {
inline namespace engine {

/// ITU-T G.729 Annex A with Annex B, whichever library has it. Frames of 80 samples: 10 bytes of
/// speech, 2 that describe silence, or none where nothing is sent.
class ICodecLibG729Encoder {
public:
    static constexpr std::size_t kSamples = 80, kSpeech = 10, kSilence = 2;

    static std::unique_ptr<ICodecLibG729Encoder> create(bool annexB);
    virtual ~ICodecLibG729Encoder() = default;

    /// Bytes written; `out` has room for `kSpeech`.
    virtual std::size_t encode(std::span<const std::int16_t, kSamples> in,
                               std::span<std::uint8_t> out) = 0;
};

class ICodecLibG729Decoder {
public:
    static std::unique_ptr<ICodecLibG729Decoder> create();
    virtual ~ICodecLibG729Decoder() = default;

    /// No bytes: the silence goes on.
    virtual void decode(std::span<const std::uint8_t> frame,
                        std::span<std::int16_t, ICodecLibG729Encoder::kSamples> out) = 0;

    /// Guesses a frame that was lost.
    virtual void conceal(std::span<std::int16_t, ICodecLibG729Encoder::kSamples> out) = 0;
};

}  // namespace engine
}  // namespace webrtc
