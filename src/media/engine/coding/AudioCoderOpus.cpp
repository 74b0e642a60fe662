#include "AudioCoderOpus.h"

#include <opus.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <new>
#include <numeric>

namespace webrtc {
inline namespace engine {
namespace {

constexpr int kRate = 48000;
constexpr double kStillRoom = 34;  // -75 dB, as the mean square of the samples
/// The library's way with voices makes much of few bits. With many it works three times as hard for
/// a sound that is further from what was said.
int applicationOf(const CodecInst& codec) {
    constexpr int kManyBits = 48000;
    if (codec.application == 2) return OPUS_APPLICATION_RESTRICTED_LOWDELAY;
    const bool isMusic = codec.application == 1 || codec.rate >= kManyBits;
    return isMusic ? OPUS_APPLICATION_AUDIO : OPUS_APPLICATION_VOIP;
}

int bandwidthFor(int playbackRate) {
    if (playbackRate <= 8000) return OPUS_BANDWIDTH_NARROWBAND;
    if (playbackRate <= 12000) return OPUS_BANDWIDTH_MEDIUMBAND;
    if (playbackRate <= 16000) return OPUS_BANDWIDTH_WIDEBAND;
    if (playbackRate <= 24000) return OPUS_BANDWIDTH_SUPERWIDEBAND;
    return OPUS_BANDWIDTH_FULLBAND;
}

}  // namespace

AudioEncoderOpus::AudioEncoderOpus(const CodecInst& codec, bool fec)
    : mPayloadType(codec.pltype),
      mBlocks(codec.pacsize / 480),
      mMayRest(codec.dtx),
      mState(opus_encoder_create(kRate, 1, applicationOf(codec), nullptr)),
      mBackground(kStillRoom) {
    if (!mState) throw std::bad_alloc();
    mPacket.reserve(static_cast<std::size_t>(codec.pacsize));
    setTargetBitrate(codec.rate);
    opus_encoder_ctl(mState.get(), OPUS_SET_INBAND_FEC(fec));
    // From 7 on the library tells music from speech; beyond, it works more for the same sound.
    constexpr int kUsual = 7;
    opus_encoder_ctl(mState.get(),
                     OPUS_SET_COMPLEXITY(std::clamp(codec.complexity.value_or(kUsual), 0, 10)));
    if (codec.maxPlaybackRate) {
        opus_encoder_ctl(mState.get(),
                         OPUS_SET_MAX_BANDWIDTH(bandwidthFor(*codec.maxPlaybackRate)));
    }
}

void AudioEncoderOpus::Destroy::operator()(OpusEncoder* state) const {
    opus_encoder_destroy(state);
}

void AudioEncoderOpus::setTargetBitrate(int bitsPerSecond) {
    opus_encoder_ctl(mState.get(), OPUS_SET_BITRATE(std::clamp(bitsPerSecond, 6000, 510000)));
}

void AudioEncoderOpus::setProjectedPacketLoss(double share) {
    const auto percent = static_cast<int>(std::lround(100 * std::clamp(share, 0.0, 1.0)));
    opus_encoder_ctl(mState.get(), OPUS_SET_PACKET_LOSS_PERC(percent));
}

/// Whether the packet is 10 dB above what is always there. That sinks to the pauses between sounds
/// at once, and takes a minute to rise as much.
bool AudioEncoderOpus::standsOut() {
    const double power = std::transform_reduce(mPacket.begin(), mPacket.end(), 0.0, std::plus<>(),
                                               [](double sample) { return sample * sample; }) /
                         static_cast<double>(mPacket.size());
    mBackground = power < mBackground ? 0.9 * mBackground + 0.1 * power : 1.001 * mBackground;
    mBackground = std::max(mBackground, kStillRoom);
    return power > 10 * mBackground;
}

EncodedInfo AudioEncoderOpus::encode(std::uint32_t timestamp, std::span<const std::int16_t> block,
                                     std::span<std::uint8_t> out) {
    if (mPacket.empty()) mTimestamp = timestamp;
    mPacket.insert(mPacket.end(), block.begin(), block.end());
    if (mPacket.size() < static_cast<std::size_t>(mBlocks) * 480) return {};

    // The library takes for silence what is 25 dB below the loudest voice so far, be it hours ago:
    // a child that cries softly, somebody at the other end of the table.
    if (mMayRest) opus_encoder_ctl(mState.get(), OPUS_SET_DTX(!standsOut()));
    const int bytes =
        opus_encode(mState.get(), mPacket.data(), static_cast<int>(mPacket.size()), out.data(),
                    static_cast<opus_int32>(std::min(out.size(), maxEncodedBytes())));
    mPacket.clear();
    constexpr int kNothingToSay = 2;  // a frame of silence that need not be sent
    if (bytes <= kNothingToSay) return {};
    EncodedInfo info{static_cast<std::size_t>(bytes), mTimestamp, mPayloadType};
    info.speech = true;
    return info;
}

AudioDecoderOpus::AudioDecoderOpus() : mState(opus_decoder_create(kRate, 1, nullptr)) {
    if (!mState) throw std::bad_alloc();
}

void AudioDecoderOpus::Destroy::operator()(OpusDecoder* state) const {
    opus_decoder_destroy(state);
}

int AudioDecoderOpus::packetDuration(std::span<const std::uint8_t> payload) const {
    return std::max(0, opus_packet_get_nb_samples(payload.data(),
                                                  static_cast<opus_int32>(payload.size()), kRate));
}

int AudioDecoderOpus::decode(std::span<const std::uint8_t> payload, std::span<std::int16_t> out,
                             bool& speech) {
    if (payload.empty()) return -1;  // the library would conceal a loss
    const int samples =
        opus_decode(mState.get(), payload.data(), static_cast<opus_int32>(payload.size()),
                    out.data(), static_cast<int>(out.size()), 0);
    speech = true;
    return samples < 0 ? -1 : samples;
}

int AudioDecoderOpus::decodeLost(std::span<const std::uint8_t> next, std::span<std::int16_t> out) {
    if (next.empty()) return 0;
    const int samples = opus_decode(mState.get(), next.data(), static_cast<opus_int32>(next.size()),
                                    out.data(), static_cast<int>(out.size()), 1);
    return std::max(0, samples);
}

int AudioDecoderOpus::conceal(std::span<std::int16_t> out) {
    return std::max(
        0, opus_decode(mState.get(), nullptr, 0, out.data(), static_cast<int>(out.size()), 0));
}

void AudioDecoderOpus::beginAnew() {
    opus_decoder_ctl(mState.get(), OPUS_RESET_STATE);
}

}  // namespace engine
}  // namespace webrtc
