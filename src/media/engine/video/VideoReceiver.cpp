/*
 * Takes RTP packets in, assembles them into encoded pictures and decodes these on a thread of its
 * own, which hands each picture on when its playout time has come. Packets go through received and
 * insert into the assembler, and mHasNews with mChanged wakes the thread, which takes and decodes
 * until nothing is left. Beside this, process asks for missing packets and key frames. The payload
 * table, the current stream and the flags are shared under mMutex, while the decoder and the queue
 * mAhead belong to the decoding thread alone.
 */
#include "VideoReceiver.h"

#include "base/ByteReader.h"
#include "base/ThreadIf.h"
#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr int kTimestampRate = 90'000;

}  // namespace

VideoReceiver::VideoReceiver(ModuleRtpRtcpImpl& rtp, Output output)
    : mRtp(rtp), mOutput(std::move(output)) {}

// ---- The owner's thread

void VideoReceiver::start() {
    if (mThread.joinable()) return;
    // What an earlier run left behind must go before the new thread can take it.
    mAssembler.clear();
    {
        const std::lock_guard lock(mMutex);
        mIsReceiving = mMustGreet = true;
    }
    mThread = std::thread([this] { run(); });
}

void VideoReceiver::stop() {
    if (!mThread.joinable()) return;
    {
        const std::lock_guard lock(mMutex);
        // Set under the lock, so that the thread cannot miss it between testing its condition and
        // falling asleep. The join comes after the lock is released, since the thread needs the
        // lock to finish.
        mIsReceiving = false;
    }
    mChanged.notify_all();
    mThread.join();
}

void VideoReceiver::setCodecs(std::span<const VideoCodec> codecs) {
    // Built aside and swapped in whole, so packets meet either the old table or the new one. Types
    // that the codecs do not name end up empty. The old table is destroyed after the lock is
    // released.
    std::array<Payload, 128> payloads;
    for (const VideoCodec& codec : codecs) {
        if (codec.plType < 0 || codec.plType > 127) continue;
        Payload& payload = payloads[static_cast<std::size_t>(codec.plType)];
        payload.codec = codec;
        payload.told.note(codec.parameterSets);
        payload.depacketizer = VideoDepacketizer::create(codec.codecType);
        if (payload.depacketizer) {
            mRtp.setReceivePayload(static_cast<std::uint8_t>(codec.plType), kTimestampRate,
                                   kTimestampRate);
        }
    }
    const std::lock_guard lock(mMutex);
    mPayloads.swap(payloads);
}

void VideoReceiver::setRepairs(bool on) {
    mHasRepairs = mLimits.repairs = on;
    mAssembler.setLimits(mLimits);
}

void VideoReceiver::setRepairs(const NackSettings& settings) {
    // Zero or less picks the assembler's default, not the value set before: a list size of 0 gives
    // usual.mostMissing, 250 gives 250. The switches for repairs and damaged pictures stay as they
    // are.
    const FrameAssembler::Limits usual;
    const auto choose = [](int wanted, auto otherwise) {
        return wanted > 0 ? static_cast<decltype(otherwise)>(wanted) : otherwise;
    };
    mLimits.mostMissing = choose(settings.maxNackListSize, usual.mostMissing);
    mLimits.oldestMissing = choose(settings.maxPacketAgeToNack, usual.oldestMissing);
    mLimits.incompleteMs = choose(settings.maxIncompleteTimeMs, usual.incompleteMs);
    mAssembler.setLimits(mLimits);
}

void VideoReceiver::setAllowDamaged(bool on) {
    mAllowDamaged = mLimits.damagedToo = on;
    mAssembler.setLimits(mLimits);
}

// ---- Any thread

bool VideoReceiver::received(std::span<const std::uint8_t> bytes) {
    const auto peek = RtpPacket::parse(bytes);
    if (!peek) return false;
    {
        const std::lock_guard lock(mMutex);
        if (!mIsReceiving) return false;
        mRtp.noteArrival(*peek);
        const VideoCodec& codec = mPayloads[peek->payloadType].codec;
        if (codec.codecType == VideoCodecType::Rtx) {
            // RFC 4588 4: what is repeated, behind the number that it had.
            resip::ByteReader reader(peek->payload);
            RtpPacket repeated = *peek;
            repeated.sequenceNumber = reader.u16();
            repeated.payload = reader.bytes(reader.left());
            // The mask keeps the type within the 128 entries of the table, which insert indexes
            // with it.
            repeated.payloadType = static_cast<std::uint8_t>(codec.repairs & 127);
            // With the current stream's SSRC, insert does not take the repeat for a new stream,
            // which would clear the assembler.
            repeated.ssrc = mSsrc;
            return reader.ok() && !repeated.payload.empty() && insert(repeated);
        }
    }
    const auto packet = mRtp.received(bytes);
    const std::lock_guard lock(mMutex);
    if (!packet) {
        // Only the latest refused packet is kept, for insert to fetch if the next accepted one
        // proves to be from the same new stream.
        mStray.assign(bytes.begin(), bytes.end());
        return false;
    }
    // Asked again because the lock was free during the call into mRtp, and stop may have come in
    // between.
    return mIsReceiving && insert(*packet);
}

/// Under the lock.
bool VideoReceiver::insert(RtpPacket packet) {
    // The new SSRC is stored before the kept packet goes through insert, so the inner call sees no
    // change and ends there. If 100 was refused and 101 accepted, 100 goes in first and becomes
    // the greeting, then 101 follows.
    if (std::exchange(mSsrc, packet.ssrc) != packet.ssrc) {
        mAssembler.clear();
        mParameters = {};
        mMustGreet = true;
        // Another stream is believed with its second packet, but its key frame begins with the
        // first.
        const auto bytes = std::exchange(mStray, {});
        const auto first = RtpPacket::parse(bytes);
        if (first && first->ssrc == packet.ssrc) insert(*first);
    }
    if (std::exchange(mMustGreet, false)) mGreeting = packet.sequenceNumber;
    VideoPayload payload;
    VideoDepacketizer* const depacketizer = mPayloads[packet.payloadType].depacketizer.get();
    const bool isPicture = depacketizer && depacketizer->parse(packet.payload, payload);
    // The assembler gets a packet without a picture too, with an empty payload, but the decoding
    // thread is not woken for it.
    if (!isPicture) payload = {};
    if (payload.parameters) mParameters.note(payload.data);
    mAssembler.insert(packet, payload, EngineClock::ms());
    if (!isPicture) return false;
    mHasNews = true;
    mChanged.notify_all();
    return true;
}

bool VideoReceiver::currentCodec(VideoCodec& codec) const {
    // Set by decode, so the answer describes the picture last taken for decoding, not the packet
    // last received.
    const int type = mPayloadType;
    const std::lock_guard lock(mMutex);
    if (type < 0) return false;
    codec = mPayloads[static_cast<std::size_t>(type)].codec;
    codec.width = mWidth;
    codec.height = mHeight;
    return codec.codecType != VideoCodecType::Unknown;
}

VideoReceiveStatistics VideoReceiver::statistics() const {
    VideoReceiveStatistics figures;
    figures.width = mWidth;
    figures.height = mHeight;
    figures.frameRate = static_cast<int>(mPictures.perSecond(EngineClock::ms()));
    figures.delayMs = mDelayMs;
    figures.keyFrames = mKeyFrames;
    figures.deltaFrames = mDeltaFrames;
    figures.discardedPackets = mAssembler.discarded();
    return figures;
}

ModuleRtpRtcpImpl::Moment VideoReceiver::shown() const {
    const std::lock_guard lock(mMutex);
    return mShown;
}

void VideoReceiver::process() {
    const std::int64_t nowMs = EngineClock::ms();
    greet();
    const auto missing = mAssembler.missing(nowMs, mRtp.statistics().rttMs);
    if (!missing.empty()) mRtp.requestPackets(missing);
    if (!mAssembler.needsKeyFrame(nowMs)) return;
    mOutput.keyFrameWanted();
    // A whole key frame may wait until what is before it is given up.
    const std::lock_guard lock(mMutex);
    mHasNews = true;
    mChanged.notify_all();
}

/// Asks for a packet that is there, so that the sender knows that he hears when we miss something.
void VideoReceiver::greet() {
    std::optional<std::uint16_t> number;
    {
        const std::lock_guard lock(mMutex);
        // Swapping empties the member, so a number is asked for once at most, and the request goes
        // out without the lock. Without repairs the number is simply dropped.
        number.swap(mGreeting);
    }
    if (number && mHasRepairs) mRtp.requestPackets({{*number}});
}

// ---- The thread

void VideoReceiver::run() {
    resip::nameThisThread("VideoDecode");
    while (true) {
        {
            std::unique_lock lock(mMutex);
            mChanged.wait(lock, [this] { return mHasNews || !mIsReceiving; });
            if (!mIsReceiving) break;
            // Cleared before the assembler is emptied: a packet that comes in meanwhile sets it
            // again and causes another round.
            mHasNews = false;
        }
        while (takeNext()) decode();
    }
    // Released on the thread that used them, so that the next start begins with no old pictures
    // and a fresh decoder.
    mAhead.clear();
    mDecoder.reset();
    mDecoderType = VideoCodecType::Unknown;
}

VideoCodecType VideoReceiver::typeOf(const EncodedImage& image) const {
    const std::lock_guard lock(mMutex);
    return mPayloads[image.payloadType].codec.codecType;
}

// Parameter sets seen in the stream win; those told with the codec serve only while the stream has
// brought none.
void VideoReceiver::addParameters(EncodedImage& image) const {
    const std::lock_guard lock(mMutex);
    const Payload& payload = mPayloads[image.payloadType];
    if (payload.codec.codecType != VideoCodecType::H264) return;
    (mParameters.empty() ? payload.told : mParameters).complete(image.bytes);
}

/// Whoever gets pictures as they came does not wait for the turn of those before.
bool VideoReceiver::takeFromWire(EncodedImage& image) {
    if (!mAssembler.next(image, EngineClock::ms())) return false;
    if (image.keyFrame) addParameters(image);
    mOutput.encoded(image, typeOf(image));
    return true;
}

bool VideoReceiver::takeNext() {
    // Pictures in mAhead went through takeFromWire already, so they are not given to
    // mOutput.encoded a second time.
    if (mAhead.empty()) return takeFromWire(mImage);
    std::swap(mImage, mAhead.front());
    mAhead.pop_front();
    return true;
}

// Holds the decoded picture back until it is due, and meanwhile moves whole pictures from the
// assembler to mAhead, so that those who want them encoded get them at once.
void VideoReceiver::waitForTurn(std::int64_t readyMs) {
    // As much as comes in the longest wait; the rest stays in the assembler, which has its limits.
    constexpr std::size_t kMostAhead = 60, kMostBytesAhead = 1'000'000;
    std::size_t bytesAhead = 0;
    for (const EncodedImage& image : mAhead) bytesAhead += image.bytes.size();
    // Tested before a picture is taken, so the last one may go beyond the limit: at 999,999 bytes
    // one of 50,000 is still accepted.
    const auto hasRoom = [&] { return mAhead.size() < kMostAhead && bytesAhead < kMostBytesAhead; };
    const std::int64_t dueMs = mPlayout.dueMs(mImage.timestamp, readyMs, mLeastDelayMs);
    // Worked out anew after each wake: due at 5,040, it sleeps up to 40 ms at 5,000, and if news
    // comes at 5,010, up to 30 more. A late picture does not wait.
    for (std::int64_t early; (early = dueMs - EngineClock::ms()) > 0;) {
        for (EncodedImage image; hasRoom() && takeFromWire(image);) {
            bytesAhead += image.bytes.size();
            mAhead.push_back(std::exchange(image, {}));
        }
        std::unique_lock lock(mMutex);
        // Without room, news neither ends the wait nor is cleared; otherwise the loop would spin
        // until the picture is due.
        mChanged.wait_for(lock, std::chrono::milliseconds(early),
                          [&] { return !mIsReceiving || (mHasNews && hasRoom()); });
        if (!mIsReceiving) return;
        if (hasRoom()) mHasNews = false;
    }
}

void VideoReceiver::waitForKeyFrame() {
    while (!mAhead.empty() && !mAhead.front().keyFrame) mAhead.pop_front();
    // The assembler has to look for a key frame only if none is queued already; a queued one is
    // where decoding resumes.
    if (mAhead.empty()) mAssembler.waitForKeyFrame();
}

void VideoReceiver::decode() {
    {
        const std::lock_guard lock(mMutex);
        if (!mIsReceiving) return;
    }
    const VideoCodecType type = typeOf(mImage);
    mPayloadType = mImage.payloadType;
    ++(mImage.keyFrame ? mKeyFrames : mDeltaFrames);
    // A new payload type with the same codec keeps the decoder. One that cannot be initialised is
    // dropped, and the next picture tries again.
    if (!mDecoder || mDecoderType != type) {
        mDecoder = VideoDecoder::create(type);
        mDecoderType = type;
        if (mDecoder && mDecoder->InitDecode() != 0) mDecoder.reset();
    }
    if (!mDecoder) return;

    VideoFramePtr picture;
    // Whole at 1,000, begun at 1,030 and decoded in 12 ms, a picture counts as ready at 1,012, not
    // 1,042.
    const std::int64_t beginMs = EngineClock::ms();
    const auto result = mDecoder->Decode(mImage, mPool, picture);
    // A damaged picture is shown only if that is allowed and the decoder gave one. After an
    // outright failure the decoder is replaced even if its picture is shown.
    const bool isUseless = result != VideoDecoder::Ok && !(mAllowDamaged && picture);
    // It may have lost itself.
    if (result == VideoDecoder::Failed || (isUseless && mImage.keyFrame)) mDecoder.reset();
    if (isUseless) {
        waitForKeyFrame();
        return;
    }
    if (!picture) return;
    // The picture before may have kept this one waiting: that is not what it needed itself.
    waitForTurn(mImage.wholeMs + EngineClock::ms() - beginMs);
    const std::int64_t nowMs = EngineClock::ms();
    mWidth = picture->width;
    mHeight = picture->height;
    mDelayMs = static_cast<int>(nowMs - mImage.ntpMs);
    mPictures.add(1, nowMs);
    {
        // The two times are written together, so shown never returns a mixture of two pictures.
        const std::lock_guard lock(mMutex);
        mShown = {mImage.timestamp, nowMs};
    }
    mOutput.picture(picture);
}

}  // namespace engine
}  // namespace webrtc
