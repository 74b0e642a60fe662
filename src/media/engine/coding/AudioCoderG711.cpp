/*
 * Converts between 16-bit samples and the one-byte codes of the two G.711 laws. Encoding works out
 * each code from the bits of the sample, while decoding looks it up in a table of 256 samples that
 * is computed at compile time. The encoder gathers blocks until a packet is full; the decoder
 * turns a payload into samples at once and keeps nothing between calls.
 */
#include "AudioCoderG711.h"

#include <algorithm>
#include <array>
#include <bit>

namespace webrtc {
inline namespace engine {
namespace {

// Both laws keep a sign, a segment that doubles the step from one to the next, and one of 16 steps
// in it. The mu-law shifts its curve by 33 (in 14 bits), so that the segments are powers of two.

constexpr std::int16_t decodeMu(std::uint8_t code) {
    // The code travels inverted. 0xCE gives 0x31, which is segment 3 and step 1: ((2 + 33) << 3) -
    // 33 = 247, and four times that is 988.
    const int bits = ~code & 0xff;
    const int magnitude = ((2 * (bits & 15) + 33) << (bits >> 4 & 7)) - 33;
    return static_cast<std::int16_t>(bits & 0x80 ? -4 * magnitude : 4 * magnitude);
}

constexpr std::uint8_t encodeMu(std::int16_t sample) {
    const bool negative = sample < 0;
    // The limit keeps the sum within 8191, thirteen bits, so the segment cannot pass 7; the 33
    // gives it at least six bits, so the segment cannot fall below 0. The negation happens in int,
    // where -32768 does not overflow.
    const unsigned magnitude =
        std::min(static_cast<unsigned>(negative ? -sample : sample) >> 2, 8158U) + 33;
    // 1000 becomes 250 + 33 = 283, nine bits: segment 3, step 283 >> 4 & 15 = 1, sent as 0xCE.
    const unsigned segment = static_cast<unsigned>(std::bit_width(magnitude)) - 6;
    const unsigned step = magnitude >> (segment + 1) & 15;
    return static_cast<std::uint8_t>(~(unsigned{negative} << 7 | segment << 4 | step));
}

constexpr std::uint8_t kAlternate = 0x55;  // the A-law sends every other bit inverted

constexpr std::int16_t decodeA(std::uint8_t code) {
    const int bits = code ^ kAlternate;
    const int segment = bits >> 4 & 7;
    const int step = 2 * (bits & 15);
    // Segment 0 lacks the leading 32 of the others, so its steps are as wide as those of segment
    // 1. The odd term puts the result in the middle of a step, so there is no zero: the smallest
    // results are 8 and -8.
    const int magnitude = segment == 0 ? step + 1 : (step + 33) << (segment - 1);
    return static_cast<std::int16_t>(bits & 0x80 ? 8 * magnitude : -8 * magnitude);
}

constexpr std::uint8_t encodeA(std::int16_t sample) {
    // The complement takes -1 to 0 and -32768 to 32767, so both signs have the same range and
    // nothing overflows.
    const unsigned magnitude = static_cast<unsigned>(sample < 0 ? ~sample : sample) >> 3;
    const unsigned segment =
        magnitude < 32 ? 0 : static_cast<unsigned>(std::bit_width(magnitude)) - 5;
    // 1000 >> 3 is 125, seven bits: segment 2, step 125 >> 2 & 15 = 15, so 0xAF, sent as 0xFA.
    // Segments 0 and 1 both shift by 1.
    const unsigned step = magnitude >> std::max(segment, 1U) & 15;
    const unsigned sign = sample < 0 ? 0 : 0x80;
    return static_cast<std::uint8_t>((sign | segment << 4 | step) ^ kAlternate);
}

using Table = std::array<std::int16_t, 256>;

constexpr Table table(std::int16_t (*decode)(std::uint8_t)) {
    Table samples{};
    for (unsigned code = 0; code < samples.size(); ++code) {
        samples[code] = decode(static_cast<std::uint8_t>(code));
    }
    return samples;
}

constexpr Table kMu = table(decodeMu);
constexpr Table kA = table(decodeA);

const Table& tableOf(G711Law law) {
    return law == G711Law::Mu ? kMu : kA;
}

}  // namespace

std::int16_t decodeG711(G711Law law, std::uint8_t code) {
    return tableOf(law)[code];
}

AudioEncoderG711::AudioEncoderG711(G711Law law, int payloadType, int blocksInPacket, int channels)
    : mLaw(law),
      mPayloadType(payloadType),
      mBlocks(blocksInPacket),
      mChannels(channels),
      mSize(static_cast<std::size_t>(80 * blocksInPacket * channels)) {
    mPacket.reserve(mSize);
}

EncodedInfo AudioEncoderG711::encode(std::uint32_t timestamp, std::span<const std::int16_t> block,
                                     std::span<std::uint8_t> out) {
    if (mPacket.empty()) mTimestamp = timestamp;
    const auto encode = mLaw == G711Law::Mu ? encodeMu : encodeA;
    for (const auto sample : block) mPacket.push_back(encode(sample));
    // An empty result means that the packet still lacks blocks. With two mono blocks the first
    // call stores 80 bytes and ends here; the second reaches 160 and goes on.
    if (mPacket.size() < mSize) return {};

    EncodedInfo info{mPacket.size(), mTimestamp, mPayloadType};
    info.speech = true;
    // The copy relies on `out` having room for `maxEncodedBytes()`.
    std::copy(mPacket.begin(), mPacket.end(), out.begin());
    mPacket.clear();
    return info;
}

int AudioDecoderG711::packetDuration(std::span<const std::uint8_t> payload) const {
    // Counted for each channel: 320 bytes in stereo are 160 samples, or 20 ms.
    return static_cast<int>(payload.size()) / mChannels;
}

int AudioDecoderG711::decode(std::span<const std::uint8_t> payload, std::span<std::int16_t> out,
                             bool& speech) {
    constexpr int kShortest = 8;  // samples
    const int samples = packetDuration(payload);
    // The shortest length is for each channel, but the room needed is for all of them together,
    // one sample for each byte.
    if (samples < kShortest || payload.size() > out.size()) return -1;
    const Table& table = tableOf(mLaw);
    std::transform(payload.begin(), payload.end(), out.begin(),
                   [&](std::uint8_t code) { return table[code]; });
    speech = true;
    return samples;
}

}  // namespace engine
}  // namespace webrtc
