/*
 * Carries one channel of sound to and from the Opus library at 48 kHz. The encoder gathers blocks
 * of 10 ms until a packet is full, then codes them in one call. The decoder keeps the library's
 * state from packet to packet, so payloads, restored losses and guesses must reach it in the order
 * of the sound.
 */
#pragma once

#include <memory>
#include <vector>

#include "../CodecInst.h"
#include "AudioDecoder.h"
#include "AudioEncoder.h"

struct OpusEncoder;
struct OpusDecoder;

namespace webrtc {
inline namespace engine {

/// RFC 6716 and 7587. One channel both ways: there is one microphone, and voices are mixed.
class AudioEncoderOpus final : public AudioEncoder {
public:
    AudioEncoderOpus(const CodecInst& codec, bool fec);

    int sampleRate() const override { return 48000; }
    std::size_t maxEncodedBytes() const override { return 1275; }
    int blocksInPacket() const override { return mBlocks; }
    void setTargetBitrate(int bitsPerSecond) override;
    void setProjectedPacketLoss(double share) override;
    EncodedInfo encode(std::uint32_t timestamp, std::span<const std::int16_t> block,
                       std::span<std::uint8_t> out) override;

private:
    // The library's type is incomplete here, so the call that frees it has to stay in the source
    // file.
    struct Destroy {
        void operator()(OpusEncoder* state) const;
    };
    bool standsOut();

    const int mPayloadType, mBlocks;
    const bool mMayRest;  ///< silence is not sent
    std::unique_ptr<OpusEncoder, Destroy> mState;
    std::vector<std::int16_t> mPacket;
    std::uint32_t mTimestamp = 0;
    // Updated once for a full packet, where mMayRest is set; it never sinks below kStillRoom.
    double mBackground;  ///< the power of what is always there
};

class AudioDecoderOpus final : public AudioDecoder {
public:
    AudioDecoderOpus();

    int sampleRate() const override { return 48000; }
    int packetDuration(std::span<const std::uint8_t> payload) const override;
    int decode(std::span<const std::uint8_t> payload, std::span<std::int16_t> out,
               bool& speech) override;
    bool hasRedundancy() const override { return true; }
    // To be called before next itself is decoded, with out as long as the gap.
    int decodeLost(std::span<const std::uint8_t> next, std::span<std::int16_t> out) override;
    int conceal(std::span<std::int16_t> out) override;
    void beginAnew() override;

private:
    struct Destroy {
        void operator()(OpusDecoder* state) const;
    };
    std::unique_ptr<OpusDecoder, Destroy> mState;
};

}  // namespace engine
}  // namespace webrtc
