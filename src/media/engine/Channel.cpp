#include "Channel.h"

#include "EngineClock.h"

namespace webrtc {
inline namespace engine {
namespace {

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
    mRtp.setSending(true);
    mSendPath.start();
}

void Channel::stopSend() {
    mSendPath.stop();
    mRtp.setSending(false);
    mTone.StopTone();
    mDigits.clear();
}

bool Channel::bind(const CodecInst& codec) {
    const int identifier = CodecTable::decoderIdentifier(codec);
    if (identifier < 0 || codec.pltype > 127) return false;
    const CodecInst* before = bound(codec);
    if (before && before->pltype == codec.pltype) return true;
    if (before) {
        const auto type = static_cast<std::uint8_t>(before->pltype);
        mJitter.unbind(type);
        mReceiveCodecs.erase(type);
    }
    if (codec.pltype < 0) return true;

    auto decoder = CreateAudioDecoder(identifier);
    if (!decoder) return false;
    const auto type = static_cast<std::uint8_t>(codec.pltype);
    mRtp.setReceivePayload(type, decoder->timestampRate(), codec.plfreq);
    mJitter.bind(type, std::move(decoder));
    mReceiveCodecs.insert_or_assign(type, codec);
    return true;
}

const CodecInst* Channel::bound(const CodecInst& codec) const {
    for (const auto& [type, candidate] : mReceiveCodecs) {
        if (isSameCodec(candidate, codec)) return &candidate;
    }
    return nullptr;
}

const CodecInst* Channel::lastDecoded() const {
    const int type = mJitter.lastPayloadType();
    const auto codec = mReceiveCodecs.find(static_cast<std::uint8_t>(type));
    return type < 0 || codec == mReceiveCodecs.end() ? nullptr : &codec->second;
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
    mTap.swap(tap);
}

void Channel::replaceMicrophone(MutableBlockView block) {
    mVoice.hasMicrophone = !mSendPath.isMute();
    if (!mVoice.hasMicrophone) std::fill(block.begin(), block.end(), std::int16_t{0});
    if (!mMicrophoneFile.next(mVoice.file)) return mVoice.file.fill(0);
    mVoice.hasMicrophone = mVoice.hasMicrophone && mMixFile;
    WideBlock sum{};
    addTo(sum, mVoice.file);
    if (mVoice.hasMicrophone) addTo(sum, block);
    mMicrophoneLimiter.limit(sum, block);
}

void Channel::pull(MutableBlockView block) {
    mJitter.pull(block);
    if (mPlayoutOnHold) std::fill(block.begin(), block.end(), std::int16_t{0});
    const std::lock_guard lock(mTapping);
    if (mTap) mTap->write(block);
}

void Channel::scaleForSpeaker(MutableBlockView block) {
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
    if (mSendPath.isOnHold()) return;
    const auto digit = mDigits.next(EngineClock::ms(), mTone.isActive());
    if (!digit) return;
    if (digit->outOfBand) {
        mRtp.sendTelephoneEvent(mTelephoneEventType, digit->event, digit->ms, digit->attenuationDb);
    } else {
        mTone.AddTone(digit->event, digit->ms, digit->attenuationDb);
    }
    constexpr int kShorterHere = 80;
    if (digit->isHeardHere) {
        mLocalTone.AddTone(digit->event, digit->ms - kShorterHere, digit->attenuationDb);
    }
}

void Channel::onReportBlocks(const std::vector<ReportBlock>& blocks) {
    for (const auto& block : blocks) mSendPath.setProjectedLoss(block.fractionLost / 256.0);
    mObservers.reported(blocks);
}

}  // namespace engine
}  // namespace webrtc
