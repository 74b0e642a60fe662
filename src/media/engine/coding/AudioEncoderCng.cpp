/*
 * Holds back whole packets until it is known whether there is a voice in them. A packet with voice
 * goes block by block through the wrapped encoder; one without is described as noise or yields
 * nothing. Both paths share the packet's first timestamp, and mIsSilent tells describe whether the
 * silence has just begun.
 */
#include "AudioEncoderCng.h"

#include <cstdlib>

#include "NoiseModel.h"

namespace webrtc {
inline namespace engine {
namespace {

// 10 ms at 8 kHz.
constexpr std::size_t kBlock = 80;
constexpr std::size_t kCoefficients = 8;

}  // namespace

AudioEncoderCng::AudioEncoderCng(std::unique_ptr<AudioEncoder> speech, int vadMode,
                                 bool isDescribed)
    : mSpeech(std::move(speech)), mIsDescribed(isDescribed), mDetector(vadMode) {
    mPacket.reserve(static_cast<std::size_t>(blocksInPacket()) * kBlock);
}

EncodedInfo AudioEncoderCng::encode(std::uint32_t timestamp, std::span<const std::int16_t> block,
                                    std::span<std::uint8_t> out) {
    if (mPacket.empty()) mTimestamp = timestamp;
    mPacket.insert(mPacket.end(), block.begin(), block.end());
    // One block with voice makes the whole packet speech, so quiet beginnings and ends of words
    // are kept.
    mHasVoice |= mDetector.hasVoice(block);
    if (mPacket.size() < static_cast<std::size_t>(blocksInPacket()) * kBlock) return {};

    EncodedInfo info;
    if (mHasVoice) {
        mIsSilent = false;
        const std::span<const std::int16_t> sound = mPacket;
        // The wrapped encoder has the same number of blocks in a packet, so it is full at the last
        // one and that result is the one to keep.
        for (std::size_t at = 0; at < sound.size(); at += kBlock) {
            info = mSpeech->encode(mTimestamp + static_cast<std::uint32_t>(at),
                                   sound.subspan(at, kBlock), out);
        }
    } else if (mIsDescribed) {
        info = describe(mTimestamp, out);
    }
    mPacket.clear();
    mHasVoice = false;
    return info;
}

EncodedInfo AudioEncoderCng::describe(std::uint32_t timestamp, std::span<std::uint8_t> out) {
    constexpr int kOftenMs = 100, kSeldomMs = 1000, kAudibleChange = 3;  // dB
    mSinceDescribedMs += 10 * blocksInPacket();
    // The first silent packet after speech passes here, however recent the last description is.
    if (mIsSilent && mSinceDescribedMs < kOftenMs) return {};

    const NoiseModel model = NoiseModel::analyse(mPacket, kCoefficients);
    const std::size_t bytes = model.write(out);
    // Both are dB below full scale: after 60, a level of 58 counts as the same and 57 does not.
    // The bytes are in out already, but an empty result leaves them unsent.
    const bool isSame = std::abs(out[0] - mLevel) < kAudibleChange;
    if (mIsSilent && isSame && mSinceDescribedMs < kSeldomMs) return {};
    mIsSilent = true;
    mSinceDescribedMs = 0;
    mLevel = out[0];
    return {bytes, timestamp, kPayloadType, true, false};
}

}  // namespace engine
}  // namespace webrtc
