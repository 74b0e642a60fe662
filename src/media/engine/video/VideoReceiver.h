#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "../rtp/ModuleRtpRtcpImpl.h"
#include "../rtp/payload/FrameAssembler.h"
#include "Playout.h"
#include "RateMeter.h"
#include "ViECodec.h"
#include "ViERTP_RTCP.h"
#include "VideoFrame.h"
#include "coding/H264Parameters.h"
#include "coding/VideoDecoder.h"

namespace webrtc {
inline namespace engine {

/// Makes pictures of the packets of one channel, on a thread of its own while it is started.
class VideoReceiver {
public:
    struct Output {
        /// Each good picture, and before it is decoded what came. On the decoding thread.
        std::function<void(const VideoFramePtr&)> picture;
        std::function<void(const EncodedImage&, VideoCodecType)> encoded;
        /// Nothing but a key frame helps. On the module thread.
        std::function<void()> keyFrameWanted;
    };

    VideoReceiver(ModuleRtpRtcpImpl& rtp, Output output);
    ~VideoReceiver() { stop(); }

    // ---- The owner's thread

    void start();
    void stop();
    bool isStarted() const { return mThread.joinable(); }
    void setCodecs(std::span<const VideoCodec> codecs);
    void setRepairs(bool on);
    void setRepairs(const NackSettings& settings);
    void setAllowDamaged(bool on);
    /// Pictures are shown so long after they could be, or later. Any thread.
    void setLeastDelay(int ms) { mLeastDelayMs = ms; }

    // ---- Any thread

    /// False for what is no packet of the channel.
    bool received(std::span<const std::uint8_t> packet);
    bool currentCodec(VideoCodec& codec) const;
    VideoReceiveStatistics statistics() const;
    /// When the latest picture was shown.
    ModuleRtpRtcpImpl::Moment shown() const;

    /// Every 10 ms, on the module thread: asks for what is missing.
    void process();

private:
    struct Payload {
        VideoCodec codec;
        std::unique_ptr<VideoDepacketizer> depacketizer;
        H264Parameters told;  ///< beside the stream
    };

    bool insert(RtpPacket packet);
    void greet();
    void run();
    VideoCodecType typeOf(const EncodedImage& image) const;
    void addParameters(EncodedImage& image) const;
    bool takeFromWire(EncodedImage& image);
    bool takeNext();
    void decode();
    void waitForTurn(std::int64_t readyMs);
    void waitForKeyFrame();

    ModuleRtpRtcpImpl& mRtp;
    const Output mOutput;
    std::thread mThread;

    mutable std::mutex mMutex;  // around what follows
    std::condition_variable mChanged;
    bool mIsReceiving = false;
    bool mHasNews = false;
    std::array<Payload, 128> mPayloads;
    std::uint32_t mSsrc = 0;           // of the packets that wait
    std::vector<std::uint8_t> mStray;  // the latest packet of another source
    H264Parameters mParameters;        // in the same stream
    bool mMustGreet = false;
    std::optional<std::uint16_t> mGreeting;
    ModuleRtpRtcpImpl::Moment mShown;

    FrameAssembler::Limits mLimits;  // the owner's
    FrameAssembler mAssembler;

    // The thread's own.
    EncodedImage mImage;
    std::deque<EncodedImage> mAhead;  // whole already while the one before waits for its turn
    std::unique_ptr<VideoDecoder> mDecoder;
    VideoCodecType mDecoderType = VideoCodecType::Unknown;
    VideoFramePool mPool{12};
    Playout mPlayout;

    std::atomic<int> mPayloadType{-1};  // decoded last
    std::atomic<int> mWidth{0}, mHeight{0}, mDelayMs{0};
    std::atomic<unsigned> mKeyFrames{0}, mDeltaFrames{0};
    std::atomic<bool> mAllowDamaged{false}, mHasRepairs{false};
    std::atomic<int> mLeastDelayMs{0};
    RateMeter mPictures;
};

}  // namespace engine
}  // namespace webrtc
