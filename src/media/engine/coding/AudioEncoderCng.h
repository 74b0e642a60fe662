#pragma once

#include <memory>
#include <vector>

#include "../processing/AudioProcessor.h"
#include "AudioEncoder.h"

namespace webrtc {
inline namespace engine {

/// Listens to what another encoder is to send. Silence is not sent but, where the peer is to hear
/// it, described (RFC 3389): at its beginning, every 100 ms while it changes, and once a second.
/// For encoders of 8 kHz and one channel.
class AudioEncoderCng final : public AudioEncoder {
public:
    static constexpr int kPayloadType = 13;

    AudioEncoderCng(std::unique_ptr<AudioEncoder> speech, int vadMode, bool isDescribed);

    int sampleRate() const override { return mSpeech->sampleRate(); }
    std::size_t maxEncodedBytes() const override { return mSpeech->maxEncodedBytes(); }
    int blocksInPacket() const override { return mSpeech->blocksInPacket(); }
    EncodedInfo encode(std::uint32_t timestamp, std::span<const std::int16_t> block,
                       std::span<std::uint8_t> out) override;

private:
    EncodedInfo describe(std::uint32_t timestamp, std::span<std::uint8_t> out);

    const std::unique_ptr<AudioEncoder> mSpeech;
    const bool mIsDescribed;
    VoiceDetector mDetector;
    std::vector<std::int16_t> mPacket;
    std::uint32_t mTimestamp = 0;
    bool mHasVoice = false;  // in the packet
    bool mIsSilent = false;  // since the packet before
    int mSinceDescribedMs = 0;
    std::uint8_t mLevel = 0;  // as described last
};

}  // namespace engine
}  // namespace webrtc
