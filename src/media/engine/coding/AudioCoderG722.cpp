/*
 * Wraps spandsp's G.722 codec, which handles one channel at a time, for packets in which the
 * channels are interleaved. Each channel has its own library state, because the codec adapts to
 * the signal it has seen so far. Both directions pick the channels apart, run the library on each
 * and weave the results together again. A long run of concealed sound puts the decoder's states
 * back to their beginning.
 */
#include "AudioCoderG722.h"

#include <spandsp.h>

#include <algorithm>
#include <array>
#include <new>

namespace webrtc {
inline namespace engine {
namespace {

constexpr int kRate = 64000;
constexpr std::size_t kBlock = 160;  // samples in 10 ms

}  // namespace

AudioEncoderG722::AudioEncoderG722(int payloadType, int blocksInPacket, int channels)
    : mPayloadType(payloadType),
      mBlocks(blocksInPacket),
      mSize(static_cast<std::size_t>(blocksInPacket * channels) * kBlock / 2) {
    for (int i = 0; i < channels; ++i) {
        // Given null, the library allocates the state. It is owned at once, so the states made
        // earlier are freed if a later one fails.
        mStates.emplace_back(g722_encode_init(nullptr, kRate, 0));
        if (!mStates.back()) throw std::bad_alloc();
    }
    mPacket.reserve(mSize);
}

void AudioEncoderG722::Destroy::operator()(g722_encode_state_s* state) const {
    g722_encode_free(state);
}

EncodedInfo AudioEncoderG722::encode(std::uint32_t timestamp, std::span<const std::int16_t> block,
                                     std::span<std::uint8_t> out) {
    const std::size_t channels = mStates.size();
    if (mPacket.empty()) mTimestamp = timestamp;
    const std::size_t begin = mPacket.size();
    // Makes room for this block of all channels first, since the loop fills it one channel after
    // the other and not in order.
    mPacket.resize(begin + channels * kBlock / 2);
    for (std::size_t channel = 0; channel < channels; ++channel) {
        std::array<std::int16_t, kBlock> samples;
        std::array<std::uint8_t, kBlock / 2> octets;
        // In stereo, channel 1 takes places 1, 3, 5 and so on.
        for (std::size_t i = 0; i < kBlock; ++i) samples[i] = block[i * channels + channel];
        g722_encode(mStates[channel].get(), octets.data(), samples.data(), kBlock);
        for (std::size_t i = 0; i < octets.size(); ++i) {
            mPacket[begin + i * channels + channel] = octets[i];
        }
    }
    if (mPacket.size() < mSize) return {};

    EncodedInfo info{mPacket.size(), mTimestamp, mPayloadType};
    info.speech = true;
    std::copy(mPacket.begin(), mPacket.end(), out.begin());
    mPacket.clear();
    return info;
}

AudioDecoderG722::AudioDecoderG722(int channels) : mStates(static_cast<std::size_t>(channels)) {
    for (auto& state : mStates) {
        state.reset(g722_decode_init(nullptr, kRate, 0));
        if (!state) throw std::bad_alloc();
    }
}

void AudioDecoderG722::Destroy::operator()(g722_decode_state_s* state) const {
    g722_decode_free(state);
}

int AudioDecoderG722::packetDuration(std::span<const std::uint8_t> payload) const {
    // An octet gives two samples at 16 kHz: 160 octets in mono are 320 samples, or 20 ms.
    return static_cast<int>(2 * payload.size() / mStates.size());
}

int AudioDecoderG722::decode(std::span<const std::uint8_t> payload, std::span<std::int16_t> out,
                             bool& speech) {
    // Octets handed to the library at once, which bounds the arrays on the stack. The state
    // carries over from piece to piece, so 200 octets can go as 80, 80 and 40 without a seam.
    constexpr std::size_t kPiece = 80;
    const std::size_t channels = mStates.size();
    // Octets that do not make a full set for all channels are dropped.
    const std::size_t octets = payload.size() / channels;
    if (octets == 0 || 2 * octets * channels > out.size()) return -1;
    for (std::size_t channel = 0; channel < channels; ++channel) {
        for (std::size_t begin = 0; begin < octets; begin += kPiece) {
            const std::size_t count = std::min(kPiece, octets - begin);
            std::array<std::uint8_t, kPiece> piece;
            std::array<std::int16_t, 2 * kPiece> samples;
            for (std::size_t i = 0; i < count; ++i) {
                piece[i] = payload[(begin + i) * channels + channel];
            }
            g722_decode(mStates[channel].get(), samples.data(), piece.data(),
                        static_cast<int>(count));
            for (std::size_t i = 0; i < 2 * count; ++i) {
                out[(2 * begin + i) * channels + channel] = samples[i];
            }
        }
    }
    speech = true;
    // Decoded sound ends the run that `conceal` counts.
    mMissing = 0;
    return static_cast<int>(2 * octets);
}

/// After a hold many encoders begin anew. What such a one says is a bang to a decoder that is still
/// used to a loud voice.
int AudioDecoderG722::conceal(std::span<std::int16_t> out) {
    // One second at 16 kHz. `out` serves only for its length; nothing is written into it, hence
    // the 0. Calls of 10 ms in mono add 160 each, so the hundredth in a row resets the decoder.
    constexpr std::size_t kSecond = 16000;
    mMissing += out.size() / mStates.size();
    if (mMissing >= kSecond) beginAnew();
    return 0;
}

void AudioDecoderG722::beginAnew() {
    // Given an existing state, the library resets it in place, so nothing is allocated and the
    // pointers stay as they are.
    for (const auto& state : mStates) g722_decode_init(state.get(), kRate, 0);
    mMissing = 0;
}

}  // namespace engine
}  // namespace webrtc
