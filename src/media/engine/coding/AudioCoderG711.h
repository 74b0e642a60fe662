/*
 * Declares the G.711 encoder and decoder behind the common `AudioEncoder` and `AudioDecoder`
 * interfaces, with law and channel count fixed at construction. The encoder holds a partly filled
 * packet between calls, so each stream needs its own; the decoder holds nothing but its settings.
 */
#pragma once

#include <vector>

#include "AudioDecoder.h"
#include "AudioEncoder.h"

namespace webrtc {
inline namespace engine {

enum class G711Law { Mu, A };

/// ITU-T G.711: a byte for a sample, 8000 a second.
class AudioEncoderG711 final : public AudioEncoder {
public:
    // A block is 10 ms, so a packet has 80 * `blocksInPacket` * `channels` bytes: two blocks in
    // stereo make 320.
    AudioEncoderG711(G711Law law, int payloadType, int blocksInPacket, int channels);

    int sampleRate() const override { return 8000; }
    int channels() const override { return mChannels; }
    std::size_t maxEncodedBytes() const override { return mSize; }
    int blocksInPacket() const override { return mBlocks; }
    EncodedInfo encode(std::uint32_t timestamp, std::span<const std::int16_t> block,
                       std::span<std::uint8_t> out) override;

private:
    const G711Law mLaw;
    const int mPayloadType, mBlocks, mChannels;
    // Bytes of a full packet; `encode` gives out nothing before `mPacket` has reached it.
    const std::size_t mSize;
    std::vector<std::uint8_t> mPacket;
    // Time of the first block in `mPacket`; without meaning while that is empty.
    std::uint32_t mTimestamp = 0;
};

class AudioDecoderG711 final : public AudioDecoder {
public:
    explicit AudioDecoderG711(G711Law law, int channels = 1) : mLaw(law), mChannels(channels) {}

    int sampleRate() const override { return 8000; }
    int channels() const override { return mChannels; }
    int packetDuration(std::span<const std::uint8_t> payload) const override;
    std::size_t bytesOf10Ms() const override { return 80 * static_cast<std::size_t>(mChannels); }
    int decode(std::span<const std::uint8_t> payload, std::span<std::int16_t> out,
               bool& speech) override;

private:
    const G711Law mLaw;
    const int mChannels;
};

/// One sample, also for files.
std::int16_t decodeG711(G711Law law, std::uint8_t code);

}  // namespace engine
}  // namespace webrtc
