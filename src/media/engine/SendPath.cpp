/*
 * Turns a channel's 10 ms blocks into RTP payloads, either by encoding them or by sending on what
 * another channel received. The owner's thread prepares a complete stage (encoder, resampler,
 * buffers) and leaves it in mOther; encode() takes it over between two packets. mEncoding guards
 * stages, observer, passthrough and timestamp, while mute, hold and projected loss are atomics.
 * The RTP timestamp advances with each block while the path runs, whether or not anything leaves.
 */
#include "SendPath.h"

#include <cstring>
#include <vector>

#include "EngineClock.h"
#include "Resampler.h"
#include "VoEBase.h"
#include "rtp/ModuleRtpRtcpImpl.h"

namespace webrtc {
inline namespace engine {

/// An encoder with what it needs around it, made at once so that audio threads allocate nothing.
struct SendPath::Stage {
    // Members are initialised in the order of their declaration, so encoder must stay declared
    // before resampler, sound and payload, which ask it for their sizes. At 48000 Hz and two
    // channels, sound holds 480 * 2 = 960 samples.
    Stage(const CodecInst& codec, std::unique_ptr<AudioEncoder> e)
        : payloadType(static_cast<std::uint8_t>(codec.pltype)),
          codecBitrate(codec.rate),
          bitrate(codec.rate),
          encoder(std::move(e)),
          resampler(kSampleRate, encoder->sampleRate()),
          sound(static_cast<std::size_t>(encoder->sampleRate() / 100 * encoder->channels())),
          payload(encoder->maxEncodedBytes()) {}

    std::span<const std::int16_t> prepare(BlockView block) {
        const std::size_t samples = resampler.process(block, sound);
        if (encoder->channels() == 1) return {sound.data(), samples};
        // Spreads mono to stereo in place, from the end: going forward, sample 0 would overwrite
        // sample 1 before it was read.
        for (std::size_t i = samples; i-- > 0;) sound[2 * i] = sound[2 * i + 1] = sound[i];
        return {sound.data(), 2 * samples};
    }

    const std::uint8_t payloadType;
    const int codecBitrate;
    int bitrate;
    double projectedLoss = 0;
    std::unique_ptr<AudioEncoder> encoder;
    Resampler resampler;
    std::vector<std::int16_t> sound;
    std::vector<std::uint8_t> payload;
    int blocks = 0;  // in the packet that is being filled
};

SendPath::SendPath(int channel, ModuleRtpRtcpImpl& rtp, std::function<bool()> isReady)
    : mChannel(channel), mRtp(rtp), mIsReady(std::move(isReady)) {
    configure([](EncoderSettings& settings) { settings.codec = CodecTable::codecs().front(); });
}

SendPath::~SendPath() = default;

bool SendPath::use(const EncoderSettings& settings) {
    auto encoder = CodecTable::createEncoder(settings);
    if (!encoder) return false;
    mSettings = settings;
    auto stage = std::make_unique<Stage>(settings.codec, std::move(encoder));
    const std::lock_guard lock(mEncoding);
    // Declared before the lock, the stage swapped out is destroyed after unlocking, so encode()
    // waits for neither the making nor the end of an encoder.
    mOther.swap(stage);
    mOtherIsNext = true;
    // Without running blocks nobody else would make the exchange.
    if (!mRunning) replaceStage();
    return true;
}

// Call it with mEncoding held. The old stage stays in mOther until the next use(), so the audio
// thread frees nothing.
void SendPath::replaceStage() {
    mStage.swap(mOther);
    mOtherIsNext = false;
    mRtp.setSendPayload(mStage->payloadType, mStage->encoder->timestampRate());
}

void SendPath::start() {
    // It locks mEncoding itself and so must come before the lock below.
    use(mSettings);  // afresh, without the rest of an old packet
    const std::lock_guard lock(mEncoding);
    if (mStoppedMs != 0) {
        // Adds the pause to the timestamp: 2000 ms at a timestamp rate of 8000 add 16000. A zero
        // mStoppedMs means that there was no stop yet.
        mTimestamp += static_cast<std::uint32_t>((EngineClock::ms() - mStoppedMs) *
                                                 mStage->encoder->timestampRate() / 1000);
    }
    mRunning = true;
    mSilent = true;
}

void SendPath::stop() {
    const std::lock_guard lock(mEncoding);
    mRunning = false;
    mStoppedMs = EngineClock::ms();
}

bool SendPath::setObserver(EncodedAudioObserver& observer) {
    const std::lock_guard lock(mEncoding);
    if (mObserver) return false;
    mObserver = &observer;
    return true;
}

void SendPath::setPassthrough(std::unique_ptr<Passthrough> passthrough) {
    const std::lock_guard lock(mEncoding);
    mPassthrough.swap(passthrough);
    // The offset belongs to the timestamps of the former source; the next payload sets a new one.
    mPassthroughOffset.reset();
}

void SendPath::encode(BlockView block) {
    const std::lock_guard lock(mEncoding);
    if (!mRunning) return;
    // Changing in mid-packet would lose the blocks that the old encoder has already taken.
    if (mOtherIsNext && mStage->blocks == 0) replaceStage();
    // Between two packets of our own: one that has begun would keep the next codec waiting.
    if (mPassthrough && mStage->blocks == 0 && mPassthrough->hasBegun()) {
        passOn(*mPassthrough);
    } else {
        encodeVoice(block);
    }
    mTimestamp += static_cast<std::uint32_t>(mStage->encoder->timestampRate() / 100);
    mRtp.setTimestamp(mTimestamp);
}

void SendPath::passOn(Passthrough& passthrough) {
    mSilent = true;  // for the own voice afterwards
    if (!mIsReady()) return;
    Passthrough::Payload payload;
    for (std::size_t i = passthrough.due(); i > 0 && passthrough.take(payload); --i) {
        // The first payload is placed at our present time and later ones keep their distance to
        // it. Unsigned wrapping makes this work in both directions: from 1000 to 160 the offset is
        // 2^32 - 840, and the sum is 160 again.
        if (!mPassthroughOffset) mPassthroughOffset = mTimestamp - payload.timestamp;
        // Skipped after take(), so that payloads from the time on hold are not sent late.
        if (mOnHold) continue;
        mRtp.send(mStage->payloadType, payload.marker, payload.timestamp + *mPassthroughOffset,
                  payload.view());
    }
}

void SendPath::encodeVoice(BlockView block) {
    Stage& stage = *mStage;
    AudioEncoder& encoder = *stage.encoder;
    // Opus says what has changed: a decoder that does not hear the beginning makes a bang of it.
    if (!mObserver && stage.blocks == 0 && !mIsReady()) {
        mSilent = true;
        return;
    }

    const int bitrate = mRtp.isForcedBitrateEnabled() ? mRtp.forcedBitrate() : stage.codecBitrate;
    // The stage remembers what its encoder was last told, so a new stage gets the current values
    // with its first block.
    if (stage.bitrate != bitrate) encoder.setTargetBitrate(stage.bitrate = bitrate);
    const double loss = mProjectedLoss;
    if (stage.projectedLoss != loss) encoder.setProjectedPacketLoss(stage.projectedLoss = loss);

    // On hold, only a packet that has begun is coded to its end.
    const bool onHold = mOnHold;
    if (!onHold || stage.blocks != 0) {
        const EncodedInfo info = encoder.encode(mTimestamp, stage.prepare(block), stage.payload);
        const bool full = ++stage.blocks == encoder.blocksInPacket();
        if (!onHold && (info.bytes != 0 || info.sendEvenIfEmpty)) {
            send(info);
        } else if (onHold || full) {
            // A full packet without payload counts as silence; an unfilled one says nothing yet.
            mSilent = true;
        }
        // Bytes end the packet even before the count is full.
        if (full || info.bytes != 0) stage.blocks = 0;
    }
}

void SendPath::send(const EncodedInfo& info) {
    const std::span<const std::uint8_t> payload{mStage->payload.data(), info.bytes};
    if (mObserver) {
        mObserver->OnEncodedAudio(mChannel, info.timestamp, payload.data(), payload.size());
    } else {
        // The marker goes on the first speech after silence: speech, speech, no speech, speech
        // gives 1, 0, 0, 1.
        mRtp.send(static_cast<std::uint8_t>(info.payloadType), mSilent && info.speech,
                  info.timestamp, payload);
    }
    mSilent = !info.speech;
}

}  // namespace engine
}  // namespace webrtc
