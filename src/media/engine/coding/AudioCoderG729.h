#pragma once

#include <vector>

#include "AudioDecoder.h"
#include "AudioEncoder.h"
#include "CodecLibG729.h"

namespace webrtc {
inline namespace engine {

/// G.729 in RTP (RFC 3551 4.5.6). With Annex B a packet begins with the first frame that is sent,
/// and a description of silence ends it.
class AudioEncoderG729 final : public AudioEncoder {
public:
    AudioEncoderG729(int payloadType, int blocksInPacket, bool annexB);

    int sampleRate() const override { return 8000; }
    std::size_t maxEncodedBytes() const override;
    int blocksInPacket() const override { return mBlocks; }
    EncodedInfo encode(std::uint32_t timestamp, std::span<const std::int16_t> block,
                       std::span<std::uint8_t> out) override;

private:
    const int mPayloadType, mBlocks;
    const std::unique_ptr<ICodecLibG729Encoder> mEncoder;
    std::vector<std::uint8_t> mPacket;
    std::uint32_t mTimestamp = 0;  // of the packet's first frame
    int mCoded = 0;                // blocks since the packet's time began
};

class AudioDecoderG729 final : public AudioDecoder {
public:
    int sampleRate() const override { return 8000; }
    int packetDuration(std::span<const std::uint8_t> payload) const override;
    std::size_t bytesOf10Ms() const override { return 10; }
    int decode(std::span<const std::uint8_t> payload, std::span<std::int16_t> out,
               bool& speech) override;
    int conceal(std::span<std::int16_t> out) override;

private:
    const std::unique_ptr<ICodecLibG729Decoder> mDecoder = ICodecLibG729Decoder::create();
    bool mIsSilent = false;
};

}  // namespace engine
}  // namespace webrtc
