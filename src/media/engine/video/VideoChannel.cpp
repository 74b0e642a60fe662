/*
 * Ties one RTP stream out and one back to the rest of the engine. Decoded pictures go from the
 * receiver to the renders and the conference, encoded ones to the passthrough, and the conference
 * composes what the sender codes. What the peer asks for or reports arrives in the `on...` methods
 * and is handed to the sender. `process` has to be called steadily: it drives the RTP module and
 * the receiver, and about once a second lip sync and the check for a silent peer.
 */
#include "VideoChannel.h"

#include "../VoiceEngine.h"
#include "VideoConference.h"
#include "VideoPassthrough.h"
#include "render/VideoRenders.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::size_t kKeptPackets = 1000;
constexpr int kReportIntervalMs = 500;
constexpr std::int64_t kBetweenRequestsMs = 300, kMostBetweenRequestsMs = 3000;
constexpr std::int64_t kBetweenReportsMs = 100;  // for observers, whatever a peer sends
constexpr std::int64_t kInStepMs = 1000;
constexpr std::int64_t kGoneMs = 10'000;  // some report every five seconds, more or less
constexpr int kLeastFrameRate = 8;
constexpr int kPictureLoss = 1, kKeyFrameCommand = 3;

}  // namespace

VideoChannel::VideoChannel(int id, const Neighbours& neighbours)
    : mId(id),
      mNeighbours(neighbours),
      mTransport(id),
      mRtp(*this),
      mSender(
          mRtp,
          [this](const VideoFramePtr& own) { return mNeighbours.conference.compose(mId, own); }),
      mReceiver(mRtp, {.picture =
                           [this](const VideoFramePtr& picture) {
                               mNeighbours.renders.show(mId, picture);
                               mNeighbours.conference.received(mId, picture);
                           },
                       .encoded =
                           [this](const EncodedImage& image, VideoCodecType type) {
                               mNeighbours.passthrough.pass(*this, image, type);
                           },
                       .keyFrameWanted = [this] { requestKeyFrame(); }}) {
    mRtp.setReportInterval(kReportIntervalMs);
    mRtp.keepPackets(kKeptPackets);
}

void VideoChannel::startSend() {
    mRtp.setSending(true);
    mSender.start();
}

void VideoChannel::stopSend() {
    mSender.stop();
    mRtp.setSending(false);
}

void VideoChannel::startReceive() {
    mRtp.setReceiving(true);
    mReceiver.start();
}

void VideoChannel::stopReceive() {
    mReceiver.stop();
    mRtp.setReceiving(false);
}

// Waits for `mCallingBack`, which is held during each call to the observer, so after passing null
// the old observer may be destroyed. An observer must not call this from its own callback, as the
// mutex is not recursive.
void VideoChannel::setObserver(ViEDecoderObserver* observer) {
    const std::lock_guard lock(mCallingBack);
    mDecoderObserver = observer;
}

void VideoChannel::setObserver(RtcpStatisticsCallback* observer) {
    const std::lock_guard lock(mCallingBack);
    mReportObserver = observer;
}

void VideoChannel::setObeysPeerLimit(bool on) {
    mObeysPeerLimit = on;
    // The peer's last limit is remembered even while it is not obeyed, so switching on applies it
    // at once.
    mSender.setPeerLimit(on ? mPeerLimit.load() : 0);
}

void VideoChannel::requestKeyFrame() {
    const std::int64_t nowMs = EngineClock::ms();
    // Browsers answer each one. What was asked for is on its way, perhaps in a long queue.
    const std::int64_t leastMs =
        std::clamp(mRtp.statistics().rttMs, kBetweenRequestsMs, kMostBetweenRequestsMs);
    // A round trip of 120 ms gives a gap of 300 ms, one of 800 gives 800, and one of 5000 gives
    // 3000. A request inside the gap is dropped, not put off.
    if (nowMs - mKeyFrameRequestMs < leastMs) return;
    mKeyFrameRequestMs = nowMs;
    const int method = mKeyFrameMethod;
    // With method 0 nothing is sent to the peer, but the observer below is still told.
    if (method == kPictureLoss || method == kKeyFrameCommand) {
        mRtp.requestKeyFrame(method == kKeyFrameCommand);
    }
    const std::lock_guard lock(mCallingBack);
    if (mIsObserverOn && mDecoderObserver) mDecoderObserver->RequestNewKeyFrame(mId);
}

void VideoChannel::process() {
    mRtp.process();
    mReceiver.process();
    const std::int64_t nowMs = EngineClock::ms();
    if (nowMs - mInStepMs < kInStepMs) return;
    mInStepMs = nowMs;
    keepInStep();
    // Whose phone has no power or network any more does not say so.
    if (nowMs - std::max(mRtp.lastRtpMs(), mRtp.lastRtcpMs()) > kGoneMs) {
        // Repeated every second while the silence lasts; the conference ignores a null that
        // changes nothing.
        mNeighbours.conference.received(mId, nullptr);
    }
}

void VideoChannel::keepInStep() {
    const auto transit = mRtp.transit(mReceiver.shown());
    const std::lock_guard lock(mNeighbours.sound.mutex);
    VoiceEngine* const voice = mNeighbours.sound.engine;
    const auto heardMs = voice && transit ? voice->soundDelay(transit->cname) : std::nullopt;
    // Pictures that come seldom are late, and show no lips: the sound does not wait for them.
    const bool showsLips = heardMs && mReceiver.statistics().frameRate >= kLeastFrameRate;
    // Remembered so that the delay can later be lifted from the same speaker, when `transit` may
    // no longer name one.
    if (showsLips) mSpeaker = transit->cname;
    if (!(showsLips ? mLipSync.update(transit->ms, *heardMs) : mLipSync.stop())) return;
    mReceiver.setLeastDelay(mLipSync.pictureWaitMs());
    if (voice) voice->setLeastSoundDelay(mSpeaker, mLipSync.soundWaitMs());
}

void VideoChannel::letSoundGo() {
    const std::lock_guard lock(mNeighbours.sound.mutex);
    VoiceEngine* const voice = mNeighbours.sound.engine;
    // If `process` still ran, `keepInStep` could set a new delay after this one was lifted.
    if (mLipSync.stop() && voice) voice->setLeastSoundDelay(mSpeaker, 0);
}

void VideoChannel::onReportBlocks(const std::vector<ReportBlock>& blocks) {
    for (const auto& block : blocks) mSender.reported(block);
    const std::lock_guard lock(mCallingBack);
    const std::int64_t nowMs = EngineClock::ms();
    // The sender has had every block by now; blocks that come too soon are lost to the observer.
    if (!mReportObserver || nowMs - mReportedMs < kBetweenReportsMs) return;
    mReportedMs = nowMs;
    for (const auto& block : blocks) mReportObserver->StatisticsUpdated(mId, block);
}

void VideoChannel::onKeyFrameRequested() {
    mSender.requestKeyFrame();
    mNeighbours.passthrough.requestKeyFrame(*this);
}

void VideoChannel::onPacketsRequested(std::span<const std::uint16_t> numbers) {
    mSender.resend(numbers);
}

void VideoChannel::onRateLimit(int bitsPerSecond) {
    mPeerLimit = bitsPerSecond;
    if (mObeysPeerLimit) mSender.setPeerLimit(bitsPerSecond);
}

}  // namespace engine
}  // namespace webrtc
