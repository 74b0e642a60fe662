#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "../rtp/ModuleRtpRtcpImpl.h"
#include "../rtp/payload/VideoPacketizer.h"
#include "PictureSize.h"
#include "RateMeter.h"
#include "SendBudget.h"
#include "SizeChoice.h"
#include "ViERTP_RTCP.h"
#include "VideoCodec.h"
#include "VideoFrame.h"
#include "coding/VideoEncoder.h"

namespace webrtc {
inline namespace engine {

/// Codes and sends the pictures of one channel, on a thread of its own while it is started. It
/// takes the latest picture: what comes meanwhile is skipped.
class VideoSender {
public:
    /// Makes the picture that leaves of the channel's own, which may be null; null: none leaves.
    using Composition = std::function<VideoFramePtr(const VideoFramePtr& own)>;

    VideoSender(ModuleRtpRtcpImpl& rtp, Composition compose);
    ~VideoSender() { stop(); }

    // ---- The owner's thread

    void start();
    void stop();
    bool isStarted() const { return mThread.joinable(); }

    /// False for a codec that we do not have.
    bool setCodec(const VideoCodec& codec);
    /// What goes out now; `Unknown` before a codec was set.
    VideoCodec codec() const;
    void setMtu(int bytes);

    /// 0, 0, 0: by the size of the picture.
    void setRateLimits(const SendRate::Limits& limits);
    void setReservedRate(int bitsPerSecond);
    /// Forgets the channel's own picture.
    void dropPicture();

    // ---- Any thread

    void push(VideoFramePtr picture);
    /// Something that the picture is composed of is new.
    void wake();
    void requestKeyFrame();
    /// The peer's requests reach us. Until that is known, key frames also come unasked.
    void setPeerCanAsk() { mCanPeerAsk = true; }

    /// A picture that was coded elsewhere. From the first key frame on such pictures leave in place
    /// of our own, until `sendOwn`.
    void forward(const EncodedImage& image, VideoCodecType type);
    void sendOwn();

    void setPeerLimit(int bitsPerSecond);
    void reported(ReportBlock block);
    void resend(std::span<const std::uint16_t> numbers);

    int targetRate() const { return mTargetRate; }
    SentRates sentRates() const;

private:
    void run();
    bool waitForPicture(VideoFramePtr& picture);
    void prepare(const VideoFrame& picture);
    void code(VideoFramePtr picture);
    bool isKeyFrameDue(std::int64_t nowMs) const;
    PictureSize affordable(PictureSize size, int most, std::int64_t nowMs);
    VideoFramePtr fit(const VideoFramePtr& picture);
    /// What was coded elsewhere leaves as it comes: others wait behind it for theirs.
    enum class Pace { OfLine, AtOnce };
    void send(const EncodedImage& image, VideoCodecType type, std::uint32_t timestamp, Pace pace);
    void waitForLine();
    std::size_t payloadRoom() const;

    ModuleRtpRtcpImpl& mRtp;
    const Composition mCompose;
    std::thread mThread;

    mutable std::mutex mMutex;  // around what follows
    std::condition_variable mChanged;
    bool mIsStopping = false;
    VideoFramePtr mPicture;
    bool mIsNew = false;
    RateMeter mCame;
    VideoCodec mCodec;  // as it was set
    bool mIsNewCodec = false;
    int mMtu = 1500;
    SendRate::Limits mLimits;  // as they were set
    int mReserved = 0;
    PictureSize mSize;  // of what goes out

    SendBudget mBudget;
    std::atomic<bool> mNeedsKeyFrame{false};
    std::atomic<bool> mCanPeerAsk{false};
    std::atomic<int> mTargetRate{0};
    std::int64_t mNextMs = 0;  // when the next picture may leave, at the codec's frame rate

    std::mutex mSending;  // around the packetizer: pictures are coded here or forwarded
    std::unique_ptr<VideoPacketizer> mPacketizer;
    VideoCodecType mPacketizedType = VideoCodecType::Unknown;
    std::uint8_t mPayloadType = 0;
    std::array<std::uint8_t, 1500> mPayload;
    std::optional<std::uint32_t> mForwardOffset;  // from the timestamps there to ours
    std::atomic<bool> mIsForwarding{false};       // changes under the lock
    std::atomic<bool> mIsForwardWaiting{false};   // for the lock

    // The thread's own.
    VideoCodec mUsed;
    std::unique_ptr<VideoEncoder> mEncoder;
    EncodedImage mImage;
    SizeChoice mSizeChoice;
    PictureSize mOpenedFor;  ///< what the encoder has coded last
    VideoFramePool mPool{3};
    std::int64_t mStartMs = 0, mKeyFrameMs = 0;
    std::uint32_t mLatest = 0;  // timestamp of what left last
    RateMeter mPictures, mLeft, mSentBytes, mAgainBytes;
};

}  // namespace engine
}  // namespace webrtc
