#pragma once

#include "AudioDecoder.h"

namespace webrtc {
inline namespace engine {

/// Stands for RFC 4733 in a list of codecs. The jitter buffer makes the tone itself.
class AudioDecoderTelephoneEvent final : public AudioDecoder {
public:
    Content content() const override { return Content::TelephoneEvent; }
    int sampleRate() const override { return 8000; }
    int packetDuration(std::span<const std::uint8_t>) const override { return 0; }
    int decode(std::span<const std::uint8_t>, std::span<std::int16_t>, bool& speech) override {
        speech = true;
        return 0;
    }
};

}  // namespace engine
}  // namespace webrtc
