/*
 * Packs and unpacks G.729 on top of a codec that sees one frame of `kSamples` samples at a time.
 * The encoder gathers frames until the packet has covered its blocks or speech pauses. The decoder
 * remembers whether its last frame was silence, and that decides how `conceal` fills a gap.
 */
#include "AudioCoderG729.h"

#include <algorithm>

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::size_t kSamples = ICodecLibG729Encoder::kSamples;
constexpr std::size_t kSpeech = ICodecLibG729Encoder::kSpeech;

}  // namespace

AudioEncoderG729::AudioEncoderG729(int payloadType, int blocksInPacket, bool annexB)
    : mPayloadType(payloadType),
      mBlocks(blocksInPacket),
      mEncoder(ICodecLibG729Encoder::create(annexB)) {
    mPacket.reserve(maxEncodedBytes());
}

std::size_t AudioEncoderG729::maxEncodedBytes() const {
    return static_cast<std::size_t>(mBlocks) * kSpeech;
}

EncodedInfo AudioEncoderG729::encode(std::uint32_t timestamp, std::span<const std::int16_t> block,
                                     std::span<std::uint8_t> out) {
    std::array<std::uint8_t, kSpeech> frame;
    const std::size_t bytes = mEncoder->encode(block.first<kSamples>(), frame);
    // While blocks yield no octets the packet stays empty and this time moves on, so a packet
    // bears the time of its first frame and not that of the unsent blocks before it.
    if (mPacket.empty()) mTimestamp = timestamp;
    mPacket.insert(mPacket.end(), frame.begin(),
                   frame.begin() + static_cast<std::ptrdiff_t>(bytes));

    // Frames in a packet follow each other without a gap, so the first that is not sent ends it.
    const bool isSpeech = bytes == kSpeech;
    // Blocks without octets count too. With three blocks in a packet, one of speech and one unsent
    // end it after two; three unsent ones only set the count back.
    const bool isOver = ++mCoded == mBlocks || (!isSpeech && !mPacket.empty());
    if (!isOver) return {};
    mCoded = 0;
    if (mPacket.empty()) return {};
    EncodedInfo info{mPacket.size(), mTimestamp, mPayloadType};
    // Judged by the last block alone: a packet that began with speech but was ended by silence is
    // not marked as speech.
    info.speech = isSpeech;
    std::copy(mPacket.begin(), mPacket.end(), out.begin());
    mPacket.clear();
    return info;
}

int AudioDecoderG729::packetDuration(std::span<const std::uint8_t> payload) const {
    // Rounded up, because a shorter rest is a silence frame and lasts as long as a full one. With
    // 10 octets to a speech frame, 22 octets are three frames.
    return static_cast<int>((payload.size() + kSpeech - 1) / kSpeech * kSamples);
}

int AudioDecoderG729::decode(std::span<const std::uint8_t> payload, std::span<std::int16_t> out,
                             bool& speech) {
    const int samples = packetDuration(payload);
    if (payload.empty() || static_cast<std::size_t>(samples) > out.size()) return -1;
    for (; !payload.empty(); out = out.subspan(kSamples)) {
        const bool isSpeech = payload.size() >= kSpeech;
        const std::size_t size =
            isSpeech ? kSpeech : std::min(payload.size(), ICodecLibG729Encoder::kSilence);
        mDecoder->decode(payload.first(size), out.first<kSamples>());
        // A short rest can only be the last frame, so emptying the payload ends the loop.
        payload = isSpeech ? payload.subspan(kSpeech) : payload.last(0);
        mIsSilent = !isSpeech;
    }
    speech = !mIsSilent;
    return samples;
}

int AudioDecoderG729::conceal(std::span<std::int16_t> out) {
    const std::size_t frames = out.size() / kSamples;
    for (std::size_t i = 0; i < frames; ++i) {
        const auto frame = out.subspan(i * kSamples).first<kSamples>();
        // After silence a gap is taken as more of the same pause, and the decoder gets an empty
        // frame; after speech it is taken as a loss.
        if (mIsSilent) {
            mDecoder->decode({}, frame);
        } else {
            mDecoder->conceal(frame);
        }
    }
    // Whole frames only; a rest of `out` shorter than a frame stays untouched and is not counted.
    return static_cast<int>(frames * kSamples);
}

}  // namespace engine
}  // namespace webrtc
