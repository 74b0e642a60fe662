#include "VideoSender.h"

#include <libyuv/scale.h>

#include <algorithm>

#include "PictureSize.h"
#include "base/ThreadIf.h"
#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr int kTimestampsPerMs = 90;
constexpr int kUnderMtu = 48;  // IPv6 and UDP
constexpr int kRtpHeader = 12;

}  // namespace

VideoSender::VideoSender(ModuleRtpRtcpImpl& rtp, Composition compose)
    : mRtp(rtp), mCompose(std::move(compose)) {}

// ---- The owner's thread

void VideoSender::start() {
    if (mThread.joinable()) return;
    {
        const std::lock_guard lock(mMutex);
        mIsStopping = false;
        mIsNew = mPicture != nullptr;
    }
    mNeedsKeyFrame = true;
    mCanPeerAsk = false;
    mStartMs = EngineClock::ms();
    mThread = std::thread([this] { run(); });
}

void VideoSender::stop() {
    if (!mThread.joinable()) return;
    {
        const std::lock_guard lock(mMutex);
        mIsStopping = true;
    }
    mChanged.notify_all();
    mThread.join();
}

bool VideoSender::setCodec(const VideoCodec& codec) {
    auto packetizer = VideoPacketizer::create(codec);
    if (!packetizer) return false;
    {
        const std::lock_guard lock(mMutex);
        if (mCodec == codec) return true;
        mCodec = codec;
        mIsNewCodec = true;
    }
    mChanged.notify_all();
    const std::lock_guard sending(mSending);
    // The pictures of VP8 are numbered on. Browsers that meet a number again take what follows a
    // lost key frame for the pictures after an old one, and show them damaged until the next.
    const bool goesOn = mPacketizer && codec.codecType == VideoCodecType::VP8 &&
                        mPacketizedType == VideoCodecType::VP8;
    if (!goesOn) mPacketizer = std::move(packetizer);
    if (std::exchange(mPacketizedType, codec.codecType) != codec.codecType) mIsForwarding = false;
    mPayloadType = static_cast<std::uint8_t>(codec.plType);
    mForwardOffset.reset();
    mRtp.setSendPayload(mPayloadType, kTimestampsPerMs * 1000);
    return true;
}

VideoCodec VideoSender::codec() const {
    const std::lock_guard lock(mMutex);
    VideoCodec codec = mCodec;
    if (mSize.width == 0) return codec;
    codec.width = mSize.width;
    codec.height = mSize.height;
    return codec;
}

void VideoSender::setMtu(int bytes) {
    const std::lock_guard lock(mMutex);
    if (std::exchange(mMtu, bytes) != bytes) mIsNewCodec = true;
}

void VideoSender::setRateLimits(const SendRate::Limits& limits) {
    const std::lock_guard lock(mMutex);
    mLimits = limits;
}

void VideoSender::setReservedRate(int bitsPerSecond) {
    const std::lock_guard lock(mMutex);
    mReserved = bitsPerSecond;
}

void VideoSender::dropPicture() {
    const std::lock_guard lock(mMutex);
    mPicture.reset();
}

// ---- Any thread

void VideoSender::push(VideoFramePtr picture) {
    {
        const std::lock_guard lock(mMutex);
        mPicture.swap(picture);
        mIsNew = true;
        mCame.add(1, EngineClock::ms());
    }
    mChanged.notify_all();
}

void VideoSender::wake() {
    {
        const std::lock_guard lock(mMutex);
        mIsNew = true;
    }
    mChanged.notify_all();
}

void VideoSender::requestKeyFrame() {
    mNeedsKeyFrame = true;
}

void VideoSender::setPeerLimit(int bitsPerSecond) {
    mBudget.setPeerLimit(bitsPerSecond);
}

/// The round trip is told by reports that had to pass the queues themselves. What should have come
/// by now tells sooner, unless a report of ours has overtaken it: then it is lost, and waits
/// nowhere. Queues on the way back are filled by others.
void VideoSender::reported(ReportBlock block) {
    constexpr unsigned kLostPerhaps = 3;
    const std::int64_t nowMs = EngineClock::ms();
    const auto leftMs = mRtp.leftMs(static_cast<std::uint16_t>(block.extendedMax + kLostPerhaps));
    const std::int64_t awayMs = leftMs ? nowMs - *leftMs : 0;
    if (block.sinceReportMs == 0 || awayMs < block.sinceReportMs) {
        block.rttMs = std::max(block.rttMs, awayMs);
    }
    if (block.rttMs > 0) block.rttMs = std::max<std::int64_t>(block.rttMs - block.returnWaitMs, 1);
    mBudget.reported(block, nowMs);
}

void VideoSender::resend(std::span<const std::uint16_t> numbers) {
    for (const std::uint16_t number : numbers) {
        const std::int64_t nowMs = EngineClock::ms();
        // A peer may ask for everything, again and again.
        if (!mBudget.mayRepeat(nowMs)) return;
        const std::size_t size = mRtp.resend(number);
        if (size == 0) continue;
        mBudget.repeated(size, nowMs);
        mAgainBytes.add(static_cast<unsigned>(size), nowMs);
    }
}

SentRates VideoSender::sentRates() const {
    const std::int64_t nowMs = EngineClock::ms();
    SentRates rates;
    rates.video = 8 * mSentBytes.perSecond(nowMs);
    rates.nack = 8 * mAgainBytes.perSecond(nowMs);
    rates.total = rates.video + rates.nack;
    return rates;
}

// ---- The thread

void VideoSender::run() {
    resip::nameThisThread("VideoEncode");
    VideoFramePtr picture;
    while (waitForPicture(picture)) {
        if (mIsForwarding) {
            mLatest = static_cast<std::uint32_t>(EngineClock::ms() * kTimestampsPerMs);
            continue;
        }
        picture = mCompose(picture);
        if (!picture) continue;
        // Our own one alone again, when the others have left, is older than what they were in.
        if (static_cast<std::int32_t>(picture->timestamp - mLatest) <= 0) {
            picture = stamped(picture, EngineClock::ms());
        }
        mLatest = picture->timestamp;
        prepare(*picture);
        if (!mEncoder) continue;
        picture = fit(picture);
        if (picture) code(std::move(picture));
    }
    mEncoder.reset();
}

/// False: the thread is to end. Pictures that come faster than the codec's frame rate are skipped.
bool VideoSender::waitForPicture(VideoFramePtr& picture) {
    std::unique_lock lock(mMutex);
    mChanged.wait(lock, [this] { return mIsNew || mIsStopping; });
    const std::int64_t interval = 1000 / std::max(mCodec.maxFramerate, 1);
    const std::int64_t early = mNextMs - EngineClock::ms();
    if (early > 0) {
        mChanged.wait_for(lock, std::chrono::milliseconds(early), [this] { return mIsStopping; });
    }
    // Half an interval of slack: cameras do not tick evenly.
    mNextMs = std::max(mNextMs + interval, EngineClock::ms() + interval / 2);
    mIsNew = false;
    picture = mPicture;
    return !mIsStopping;
}

/// Takes up what has changed: codec, size and rate.
void VideoSender::prepare(const VideoFrame& picture) {
    const std::int64_t nowMs = EngineClock::ms();
    bool isNewCodec = false;
    std::size_t room = 0;
    {
        const std::lock_guard lock(mMutex);
        isNewCodec = std::exchange(mIsNewCodec, false) || !mEncoder;
        mUsed = mCodec;
        const auto size = fitInto({picture.width, picture.height}, {mUsed.width, mUsed.height});
        SendRate::Limits limits =
            mLimits.max > 0 ? mLimits : SendRate::usual(size.width, size.height);
        if (mUsed.maxBitrate > 0) limits.max = std::min(limits.max, mUsed.maxBitrate * 1000);
        limits.max = std::max(limits.max - mReserved, limits.max / 2);
        mBudget.setLimits(limits);
        mTargetRate = mBudget.target(nowMs);
        mSize = affordable(size, limits.max, nowMs);
        room = payloadRoom();
    }
    const int kbps = mBudget.pictureRate(nowMs) / 1000;
    if (isNewCodec) {
        VideoCodec settings = mUsed;
        settings.startBitrate = kbps;
        if (settings.maxBitrate == 0) settings.maxBitrate = std::max(kbps, 2000);
        mEncoder = VideoEncoder::create(mUsed.codecType);
        if (mEncoder && mEncoder->InitEncode(settings, room) != 0) mEncoder.reset();
        mOpenedFor = {};
        mNeedsKeyFrame = true;
    }
    const int frames = static_cast<int>(mPictures.perSecond(nowMs));
    if (mEncoder) mEncoder->SetRates(kbps, std::max(frames, mUsed.maxFramerate / 3));
}

/// Under the lock.
PictureSize VideoSender::affordable(PictureSize size, int most, std::int64_t nowMs) {
    constexpr int kSmall = 640 * 360;
    // On a screen there is text, which wants its pixels.
    if (mUsed.screenSharing || size.width * size.height <= kSmall) return size;
    const bool isHalved = mSizeChoice.isHalved(mCame.perSecond(nowMs), mLeft.perSecond(nowMs),
                                               mTargetRate, most, nowMs);
    return isHalved ? PictureSize{size.width / 2 & ~1, size.height / 2 & ~1} : size;
}

VideoFramePtr VideoSender::fit(const VideoFramePtr& picture) {
    const PictureSize size = mSize;
    if (size.width == picture->width && size.height == picture->height) return picture;
    const auto scaled = mPool.take(size.width, size.height);
    if (!scaled) return nullptr;
    libyuv::I420Scale(picture->planes[0].data(), picture->strides[0], picture->planes[1].data(),
                      picture->strides[1], picture->planes[2].data(), picture->strides[2],
                      picture->width, picture->height, scaled->planes[0].data(), scaled->strides[0],
                      scaled->planes[1].data(), scaled->strides[1], scaled->planes[2].data(),
                      scaled->strides[2], size.width, size.height, libyuv::kFilterBox);
    scaled->timestamp = picture->timestamp;
    scaled->ntpMs = picture->ntpMs;
    return scaled;
}

/// Servers between phones and web pages keep to themselves what a page asks for, when the phone's
/// side is plain RTP/AVP. The page would never see a picture if it missed the first one.
bool VideoSender::isKeyFrameDue(std::int64_t nowMs) const {
    constexpr std::int64_t kLeastMs = 300, kFirstUnaskedMs = 1000, kUnaskedMs = 5000;
    const std::int64_t sinceMs = nowMs - mKeyFrameMs;
    if (mNeedsKeyFrame) return sinceMs >= kLeastMs;
    return !mCanPeerAsk &&
           sinceMs >= std::clamp(mKeyFrameMs - mStartMs, kFirstUnaskedMs, kUnaskedMs);
}

void VideoSender::code(VideoFramePtr picture) {
    const std::int64_t nowMs = EngineClock::ms();
    const bool isKeyFrame = isKeyFrameDue(nowMs);
    if (isKeyFrame) mNeedsKeyFrame = false;
    mPictures.add(1, nowMs);
    if (mEncoder->Encode(*picture, isKeyFrame, mImage) != 0) {
        Trace::write(TraceKind::Error, "VideoEngine", -1, "a picture of %dx%d cannot be coded",
                     picture->width, picture->height);
        mNeedsKeyFrame = true;
        return;
    }
    const PictureSize size{picture->width, picture->height};
    if (std::exchange(mOpenedFor, size) != size) mSizeChoice.opened(EngineClock::ms());
    if (mImage.bytes.empty()) {
        if (isKeyFrame) mNeedsKeyFrame = true;
        return;
    }
    if (mImage.keyFrame) mNeedsKeyFrame = false;
    mLeft.add(1, nowMs);
    picture.reset();  // a slow line takes seconds, and its source has only a few
    send(mImage, mUsed.codecType, mImage.timestamp, Pace::OfLine);
    // On a slow line that takes a while, and the peer asks again before it has all of it.
    if (mImage.keyFrame) mKeyFrameMs = EngineClock::ms();
}

std::size_t VideoSender::payloadRoom() const {
    return static_cast<std::size_t>(mMtu - kUnderMtu - kRtpHeader);
}

void VideoSender::send(const EncodedImage& image, VideoCodecType type, std::uint32_t timestamp,
                       Pace pace) {
    std::size_t room = 0;
    {
        const std::lock_guard lock(mMutex);
        room = payloadRoom();
    }
    const std::lock_guard sending(mSending);
    if (type != mPacketizedType) return;  // another codec was set while it was being coded
    if (pace == Pace::OfLine && mIsForwarding) return;
    if (!mPacketizer->start(image, room)) {
        Trace::write(TraceKind::Error, "VideoEngine", -1,
                     "a picture of %zu bytes does not fit into packets", image.bytes.size());
        return;
    }
    const std::int64_t beganMs = EngineClock::ms();
    mRtp.setTimestamp(static_cast<std::uint32_t>(beganMs * kTimestampsPerMs));
    bool last = false;
    while (!last) {
        if (pace == Pace::OfLine) waitForLine();
        const std::size_t size = mPacketizer->next(mPayload, last);
        if (size == 0) return;
        mRtp.send(mPayloadType, last, timestamp, std::span(mPayload).first(size));
        if (pace == Pace::OfLine) mBudget.sentPicture(size, EngineClock::ms());
        mSentBytes.add(static_cast<unsigned>(size), beganMs);
    }
}

/// A large picture would fill the queues on its way: it leaves over some time.
void VideoSender::waitForLine() {
    std::unique_lock lock(mMutex);
    // The owner waits, or somebody else's picture, and others behind it.
    const auto isUrgent = [this] { return mIsStopping || mIsNewCodec || mIsForwardWaiting; };
    while (!isUrgent()) {
        const std::int64_t early = mBudget.pictureWaitMs(EngineClock::ms());
        if (early <= 0) return;
        // A report may say meanwhile that nothing waits on the line any more.
        constexpr std::int64_t kLookAgainMs = 50;
        const std::chrono::milliseconds wait(std::min(early, kLookAgainMs));
        mChanged.wait_for(lock, wait, isUrgent);
    }
}

void VideoSender::forward(const EncodedImage& image, VideoCodecType type) {
    const auto now = static_cast<std::uint32_t>(EngineClock::ms() * kTimestampsPerMs);
    std::uint32_t offset = 0;
    if (!mIsForwarding && !image.keyFrame) return;
    mIsForwardWaiting = true;
    {
        const std::lock_guard sending(mSending);
        mIsForwardWaiting = false;
        if (type != mPacketizedType || (!mIsForwarding && !image.keyFrame)) return;
        mIsForwarding = true;
        if (!mForwardOffset) mForwardOffset = now - image.timestamp;
        offset = *mForwardOffset;
    }
    send(image, type, image.timestamp + offset, Pace::AtOnce);
}

void VideoSender::sendOwn() {
    if (!mIsForwarding) return;  // a large picture of our own may be leaving, under the lock
    {
        const std::lock_guard sending(mSending);
        mIsForwarding = false;
        mForwardOffset.reset();
    }
    mNeedsKeyFrame = true;
    wake();
}

}  // namespace engine
}  // namespace webrtc
