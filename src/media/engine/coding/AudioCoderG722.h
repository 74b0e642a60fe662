/*
 * Declares the G.722 encoder and decoder, which own one library state for each channel and derive
 * their channel count from the number of states. The library's types are only named here, so
 * whoever includes this header does not need spandsp's. Two rates apply: samples and durations
 * count at 16 kHz but timestamps at 8 kHz, so 20 ms are 320 samples and 160 units of timestamp.
 */
#pragma once

#include <memory>
#include <vector>

#include "AudioDecoder.h"
#include "AudioEncoder.h"

struct g722_encode_state_s;
struct g722_decode_state_s;

namespace webrtc {
inline namespace engine {

/// ITU-T G.722 at 64 kbit/s: 16 kHz, though its timestamps count 8000 a second (RFC 3551 4.5.2).
/// Octets of two channels take turns.
class AudioEncoderG722 final : public AudioEncoder {
public:
    AudioEncoderG722(int payloadType, int blocksInPacket, int channels);

    int sampleRate() const override { return 16000; }
    int channels() const override { return static_cast<int>(mStates.size()); }
    int timestampRate() const override { return 8000; }
    std::size_t maxEncodedBytes() const override { return mSize; }
    int blocksInPacket() const override { return mBlocks; }
    EncodedInfo encode(std::uint32_t timestamp, std::span<const std::int16_t> block,
                       std::span<std::uint8_t> out) override;

private:
    // The library allocated the state and has to free it, so plain `delete` would be wrong. The
    // body is in the source file, where the library's header is included.
    struct Destroy {
        void operator()(g722_encode_state_s* state) const;
    };
    const int mPayloadType, mBlocks;
    const std::size_t mSize;
    std::vector<std::unique_ptr<g722_encode_state_s, Destroy>> mStates;  // one for each channel
    std::vector<std::uint8_t> mPacket;
    std::uint32_t mTimestamp = 0;
};

class AudioDecoderG722 final : public AudioDecoder {
public:
    explicit AudioDecoderG722(int channels = 1);

    int sampleRate() const override { return 16000; }
    int channels() const override { return static_cast<int>(mStates.size()); }
    int timestampRate() const override { return 8000; }
    int packetDuration(std::span<const std::uint8_t> payload) const override;
    // 64 kbit/s make 640 bits in 10 ms, or 80 octets for each channel.
    std::size_t bytesOf10Ms() const override { return 80 * mStates.size(); }
    int decode(std::span<const std::uint8_t> payload, std::span<std::int16_t> out,
               bool& speech) override;
    void beginAnew() override;
    int conceal(std::span<std::int16_t> out) override;

private:
    struct Destroy {
        void operator()(g722_decode_state_s* state) const;
    };
    std::vector<std::unique_ptr<g722_decode_state_s, Destroy>> mStates;
    // Counted for each channel since the last decoded packet or reset; at 16000 `conceal` resets
    // the states.
    std::size_t mMissing = 0;  // samples in a row
};

}  // namespace engine
}  // namespace webrtc
