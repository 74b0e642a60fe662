#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "../TransportSlot.h"
#include "LipSync.h"
#include "VideoReceiver.h"
#include "VideoSender.h"

namespace webrtc {
inline namespace engine {

class VideoConference;
class VideoPassthrough;
class VideoRenders;

/// One stream out and one back. The owner's thread makes, changes and ends it; packets come on any
/// thread, observers are called on the module thread.
class VideoChannel final : public ModuleRtpRtcpImpl::Client, public ModuleThread::Module {
public:
    /// The voice engine, with which pictures keep in step.
    struct Sound {
        std::mutex mutex;  // held while the engine is asked
        VoiceEngine* engine = nullptr;
    };
    struct Neighbours {
        VideoConference& conference;
        VideoPassthrough& passthrough;
        VideoRenders& renders;
        Sound& sound;
    };
    VideoChannel(int id, const Neighbours& neighbours);

    int id() const { return mId; }
    ModuleRtpRtcpImpl& rtp() { return mRtp; }
    TransportSlot& transport() { return mTransport; }
    VideoSender& sender() { return mSender; }
    VideoReceiver& receiver() { return mReceiver; }

    // ---- The owner's thread

    void startSend();
    void stopSend();
    void startReceive();
    void stopReceive();

    void setKeyFrameMethod(int method) { mKeyFrameMethod = method; }
    void setObserverEnabled(bool on) { mIsObserverOn = on; }
    /// Null takes it away and returns when it is not being called.
    void setObserver(ViEDecoderObserver* observer);
    void setObserver(RtcpStatisticsCallback* observer);
    void setObeysPeerLimit(bool on);
    /// The peer's sound waits for no pictures any more. When `process` is called no longer.
    void letSoundGo();

    // ---- Any thread

    bool received(std::span<const std::uint8_t> packet) { return mReceiver.received(packet); }
    bool receivedRtcp(std::span<const std::uint8_t> packet) { return mRtp.receivedRtcp(packet); }
    /// Asks the peer, at most every 300 ms.
    void requestKeyFrame();

    void process() override;

private:
    bool sendRtp(std::span<const std::uint8_t> packet) override {
        return mTransport.sendRtp(packet);
    }
    bool sendRtcp(std::span<const std::uint8_t> packet) override {
        return mTransport.sendRtcp(packet);
    }
    void keepInStep();
    void onReportBlocks(const std::vector<ReportBlock>& blocks) override;
    void onFeedback() override { mSender.setPeerCanAsk(); }
    void onKeyFrameRequested() override;
    void onPacketsRequested(std::span<const std::uint16_t> numbers) override;
    void onRateLimit(int bitsPerSecond) override;

    const int mId;
    const Neighbours mNeighbours;
    TransportSlot mTransport;
    ModuleRtpRtcpImpl mRtp;

    std::atomic<int> mKeyFrameMethod{1};
    std::atomic<std::int64_t> mKeyFrameRequestMs{0};
    std::atomic<bool> mIsObserverOn{true};
    std::atomic<bool> mObeysPeerLimit{true};
    std::atomic<int> mPeerLimit{0};
    std::mutex mCallingBack;  // held while an observer is called
    ViEDecoderObserver* mDecoderObserver = nullptr;
    RtcpStatisticsCallback* mReportObserver = nullptr;
    std::int64_t mReportedMs = 0;

    LipSync mLipSync;      // the module thread's
    std::string mSpeaker;  // whose sound waits
    std::int64_t mInStepMs = 0;
    VideoSender mSender;
    VideoReceiver mReceiver;
};

}  // namespace engine
}  // namespace webrtc
