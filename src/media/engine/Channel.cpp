/*
 * Joins the parts of one audio channel: microphone blocks are muted or mixed with a file on their
 * way out, and received packets pass through mRtp into the jitter buffer, from which pull() takes
 * sound for playout. Receiving is guarded by one lock and the tap by another, so the two do not
 * hold each other up. process() has to be called again and again: it drives RTP, sends waiting
 * digits and tells observers about reports and ended files.
 */
#include "Channel.h"

#include <algorithm>

#include "EngineClock.h"

namespace webrtc {
inline namespace engine {
namespace {

// The payload type plays no part, so the same codec under two numbers counts as the same.
bool isSameCodec(const CodecInst& a, const CodecInst& b) {
    return CodecTable::decoderIdentifier(a) == CodecTable::decoderIdentifier(b);
}

}  // namespace

Channel::Channel(int id, DtmfInbandExt& localTone)
    : mId(id),
      mLocalTone(localTone),
      mTransport(id),
      mRtp(*this),
      mObservers(id),
      mSendPath(id, mRtp, [this] { return mTransport.isReady(); }),
      mTone(id) {
    mJitter.onPayload = [this](const RtpPacket& packet) { mForwarder.forward(packet); };
}

void Channel::startSend() {
    // RTP is switched on before the send path can produce anything; stopSend goes the other way
    // round.
    mRtp.setSending(true);
    mSendPath.start();
}

void Channel::stopSend() {
    mSendPath.stop();
    mRtp.setSending(false);
    // Otherwise a tone or waiting digits would carry over into the next startSend.
    mTone.StopTone();
    mDigits.clear();
}

// A negative payload type unbinds the codec. Codec and number both stay unique: with A on 96 and B
// on 97, binding A to 97 removes both entries and leaves A on 97.
bool Channel::bind(const CodecInst& codec) {
    if (CodecTable::decoderIdentifier(codec) < 0 || codec.pltype > 127) return false;
    std::vector<CodecInst> codecs = mReceiveCodecs;
    std::erase_if(codecs, [&](const CodecInst& other) {
        return isSameCodec(other, codec) || other.pltype == codec.pltype;
    });
    if (codec.pltype >= 0) codecs.push_back(codec);
    return bindOnly(codecs);
}

bool Channel::bindOnly(std::span<const CodecInst> codecs) {
    const auto has = [](std::span<const CodecInst> list, const CodecInst& codec) {
        return std::any_of(list.begin(), list.end(), [&](const CodecInst& other) {
            return other.pltype == codec.pltype && isSameCodec(other, codec);
        });
    };
    const auto before = std::exchange(mReceiveCodecs, {});
    for (const CodecInst& codec : before) {
        // Old numbers are released before new decoders are added; the other way round, a number
        // that changes its codec would lose its new decoder.
        if (!has(codecs, codec)) mJitter.unbind(static_cast<std::uint8_t>(codec.pltype));
    }
    bool areKnown = true;
    for (const CodecInst& codec : codecs) {
        // Who is bound already goes on in the middle of his sound.
        if (has(before, codec) || addDecoder(codec)) {
            mReceiveCodecs.push_back(codec);
        } else {
            // An unknown codec is left out while the rest are still bound; the caller learns of it
            // from the result.
            areKnown = false;
        }
    }
    return areKnown;
}

bool Channel::addDecoder(const CodecInst& codec) {
    if (codec.pltype < 0 || codec.pltype > 127) return false;
    auto decoder = CreateAudioDecoder(CodecTable::decoderIdentifier(codec));
    if (!decoder) return false;
    const auto type = static_cast<std::uint8_t>(codec.pltype);
    // Has to come before the next step, which moves the decoder away.
    mRtp.setReceivePayload(type, decoder->timestampRate(), codec.plfreq);
    mJitter.bind(type, std::move(decoder));
    return true;
}

// The pointer leads into mReceiveCodecs and is good until the next bind.
const CodecInst* Channel::bound(const CodecInst& codec) const {
    for (const CodecInst& candidate : mReceiveCodecs) {
        if (isSameCodec(candidate, codec)) return &candidate;
    }
    return nullptr;
}

const CodecInst* Channel::lastDecoded() const {
    const int type = mJitter.lastPayloadType();
    for (const CodecInst& codec : mReceiveCodecs) {
        if (codec.pltype == type) return &codec;
    }
    return nullptr;
}

void Channel::startReceive() {
    const std::lock_guard lock(mReceivingPacket);
    mReceiving = true;
    mRtp.setReceiving(true);
}

void Channel::stopReceive() {
    const std::lock_guard lock(mReceivingPacket);
    mReceiving = false;
    mRtp.setReceiving(false);
    // Under the lock, so no packet can slip in behind the clearing; later ones are refused by
    // mReceiving.
    mJitter.clear();
}

bool Channel::received(std::span<const std::uint8_t> packet) {
    const std::lock_guard lock(mReceivingPacket);
    if (!mReceiving) return false;
    const auto view = mRtp.received(packet);
    if (view) mJitter.insert(*view);
    return view.has_value();
}

bool Channel::receivedRtcp(std::span<const std::uint8_t> packet) {
    const std::lock_guard lock(mReceivingPacket);
    return mReceiving && mRtp.receivedRtcp(packet);
}

void Channel::play(FileSlot& slot, std::unique_ptr<FilePlayer> player) {
    // While no observer hears of the old file's end. It ends without a lock: its source may be
    // slow.
    mObservers.whileQuiet([&] { player = slot.exchange(std::move(player)); });
}

void Channel::playAsMicrophone(std::unique_ptr<FilePlayer> player, bool mix) {
    mMixFile = mix;
    play(mMicrophoneFile, std::move(player));
}

void Channel::playLocally(std::unique_ptr<FilePlayer> player) {
    play(mLocalFile, std::move(player));
}

void Channel::setTap(std::unique_ptr<StreamTap> tap) {
    const std::lock_guard lock(mTapping);
    // The old tap leaves in the parameter and is destroyed after the lock is released, so pull()
    // need not wait for it.
    mTap.swap(tap);
}

// Works in place. A file replaces the microphone or, with mMixFile, is added to it; when muted,
// the file still goes out alone. hasMicrophone ends up true only if the microphone is part of the
// result.
void Channel::replaceMicrophone(MutableBlockView block) {
    mVoice.hasMicrophone = !mSendPath.isMute();
    if (!mVoice.hasMicrophone) std::fill(block.begin(), block.end(), std::int16_t{0});
    if (!mMicrophoneFile.next(mVoice.file)) return mVoice.file.fill(0);
    mVoice.hasMicrophone = mVoice.hasMicrophone && mMixFile;
    // Summed in 32 bits, since 30000 and 10000 make 40000, which 16 bits cannot hold; the limiter
    // brings it back.
    WideBlock sum{};
    addTo(sum, mVoice.file);
    if (mVoice.hasMicrophone) addTo(sum, block);
    mMicrophoneLimiter.limit(sum, block);
}

void Channel::pull(MutableBlockView block) {
    mJitter.pull(block);
    // On hold the jitter buffer is still drained, and the tap records silence.
    if (mPlayoutOnHold) std::fill(block.begin(), block.end(), std::int16_t{0});
    const std::lock_guard lock(mTapping);
    if (mTap) mTap->write(block);
}

void Channel::scaleForSpeaker(MutableBlockView block) {
    // Scaled first, so the measured level includes the volume.
    scale(block, mVolume);
    mOutputLevel.measure(block);
}

bool Channel::nextOfLocalFile(MutableBlockView block) {
    if (!mLocalFile.next(block)) return false;
    mOutputLevel.measureAlso(block);
    return true;
}

void Channel::process() {
    mRtp.process();
    sendDigits();
    mObservers.tellReports(mJitter);
    for (FileSlot* const slot : {&mMicrophoneFile, &mLocalFile}) {
        std::unique_ptr<FilePlayer> ended;
        mObservers.tellFileEnd([&] {
            ended = slot->takeEnded();
            return ended != nullptr;
        });
    }
}

void Channel::sendDigits() {
    // An encrypted call has no way out yet when it is answered. On a busy machine an event can take
    // longer than its digit should.
    if (mSendPath.isOnHold() || !mTransport.isReady() || mRtp.hasTelephoneEvent()) return;
    // At most one digit leaves per call, and none while a telephone event is still being sent.
    const auto digit = mDigits.next(EngineClock::ms(), mTone.isActive());
    if (!digit) return;
    if (digit->outOfBand) {
        mRtp.sendTelephoneEvent(mTelephoneEventType, digit->event, digit->ms, digit->attenuationDb);
    } else {
        mTone.AddTone(digit->event, digit->ms, digit->attenuationDb);
    }
    constexpr int kShorterHere = 80;
    // The local tone is 80 ms shorter than the one sent: a 200 ms digit is heard for 120 ms.
    if (digit->isHeardHere) {
        mLocalTone.AddTone(digit->event, digit->ms - kShorterHere, digit->attenuationDb);
    }
}

void Channel::onReportBlocks(const std::vector<ReportBlock>& blocks) {
    // The report counts loss in 1/256, so 64 becomes 0.25.
    for (const auto& block : blocks) mSendPath.setProjectedLoss(block.fractionLost / 256.0);
    mObservers.reported(blocks);
}

}  // namespace engine
}  // namespace webrtc
