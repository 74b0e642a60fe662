#pragma once

#include "ChannelFlows.h"
#include "RtpStreamImpl.h"
#include "media/engine/video/VideoCodec.h"

namespace webrtc_recon {

class MediaStackImpl;
class VideoInterfaces;

/// A video stream: one channel of the engine between its flows and the phone's pictures. What it
/// sends, and where it is seen, is the mixer's.
class VideoRtpStream final : public RtpStreamImpl,
                             public std::enable_shared_from_this<VideoRtpStream> {
public:
    /// `rtcp` may be null.
    VideoRtpStream(MediaStackImpl& stack, VideoInterfaces& engine, int mixId,
                   std::shared_ptr<flowmanager::Flow> rtp, std::shared_ptr<flowmanager::Flow> rtcp);
    ~VideoRtpStream() override;

    /// As the call has chosen it: VideoMixer::kScreenShareSource, or the camera.
    int captureSource() const { return mCaptureSource; }
    /// That source has been started: a stream that was to wait for it goes on.
    void onSourceStarted();

    /// The peer's next picture has to stand alone, and RTCP may not reach it. Phone's worker.
    using KeyFrameCallback = std::function<void()>;
    void setKeyFrameRequestCallback(KeyFrameCallback callback);
    /// Whether the peer hears of lost pictures by RTCP. He may say so, but behind a router he hears
    /// nothing before he has sent some himself: that can take him five seconds.
    bool canRequestKeyFrame() const {
        return mCanRequestKeyFrame && getReceivedPacketCounts().rtcp > 0;
    }
    /// Makes our next picture one that stands alone.
    void sendKeyFrame();

    // ---- recon::RtpStream

    int mediaType() const override { return mChannel < 0 ? 2 : 1; }
    bool isSending() const override { return mSending; }
    bool isReceiving() const override { return mReceiving; }
    bool isPaused() const override { return mSendPaused || mWaitsForSource; }
    void startRtpSend(const resip::Data& address, int port, const recon::SdpCodecs& local,
                      const recon::SdpCodecs& remote, const recon::RtpSendOptions& options,
                      const recon::RtpNegotiatedOptions& negotiated) override;
    void startRtpReceive(const recon::SdpCodecs& local,
                         const recon::RtpNegotiatedOptions& negotiated) override;
    void stopRtpSend() override;
    void pauseRtpSend() override;
    void resumeRtpSend() override;
    void stopRtpReceive() override;
    void pauseRtpReceive() override;
    void resumeRtpReceive() override;
    void shutdown(bool keepDeviceOpen) override;
    std::uint32_t getLocalSSRC() const override;
    std::uint32_t getRtxSSRC() const override;
    resip::Data getCname() const override { return mCname; }
    void setCname(const resip::Data& name) override { mCname = name; }
    void setCallId(const resip::Data& callId) override { mCallId = callId; }
    void setQos(const resip::Tuple& destination, int mediaType, int dscp) override;

    // ---- RtpStreamImpl

    int channel() const override { return mChannel; }
    int mixId() const override { return mMixId; }
    resip::Data callId() const override { return mCallId; }
    void setErrorCallback(ErrorCallback callback) override { mOnError = std::move(callback); }
    void setCloseAudioDeviceDelay(int) override {}
    resip::Tuple getLocalTuple() const override;
    resip::Tuple getRemoteTuple() const override { return mFlows.getRemoteTuple(); }
    PacketCounts getReceivedPacketCounts() const override {
        return mFlows.getReceivedPacketCounts();
    }
    std::optional<std::int64_t> getLastReceivedRtpTime() const override;

    // ---- Sounds. A picture has none.

    void playTelephoneEvent(int, bool, bool, bool, int, int) override {}
    void playTone(int, int, int) override {}
    int startPlayingTone(int, int) override { return -1; }
    void stopTone() override {}
    int playFile(const resip::Data&, bool) override { return -1; }
    void stopFile() override {}
    void playSeq(const resip::Data&, bool) override {}
    void stopSeq() override {}
    int getSpeechOutputLevel() const override { return 0; }
    std::int64_t startTimeNtpMs() const override { return 0; }
    resip::Data getVQmonSessionReport() const override { return {}; }
    resip::Data getVQmonIntervalReport() const override { return {}; }
    void endVQmonCalls() override {}
    void setReportIdentities(const resip::Data&, const resip::Data&, const resip::Data&) override {}
    void setReportGroups(const resip::Data&, const resip::Data&) override {}
    int getRemoteRTCPXRVoipMetrics(webrtc::RTCPVoIPMetric&) const override { return -1; }
    int playFileStream(std::shared_ptr<webrtc::InStream>) override { return -1; }
    void recordChannelOutput(webrtc::OutStream&, int) override {}

private:
    /// What the engine reports, on a thread of its own; the stream hears it on the worker.
    class Observer;
    void onKeyFrameWanted();
    void onRemoteLoss(int fractionLost);

    int createChannel() const;
    int receive(std::span<const std::uint8_t> packet, bool isRtcp);
    void setTransport(webrtc::Transport* transport);
    void markPackets(int dscp);
    /// False: the engine cannot send it, and the call has heard so.
    bool useCodec(webrtc::VideoCodec codec);
    void configureRtp(const recon::RtpSendOptions& options);
    void keepAlive(bool isWanted, int payloadType);
    void setPaused(bool paused);
    void startReceive();
    void disconnectWhenIdle();

    MediaStackImpl& mStack;
    VideoInterfaces& mEngine;  ///< there as long as the channel
    const int mMixId;
    int mChannel;  ///< -1 after `shutdown`
    ChannelFlows mFlows;
    resip::Data mCname;
    resip::Data mCallId;
    ErrorCallback mOnError;
    KeyFrameCallback mOnKeyFrameWanted;
    std::shared_ptr<Observer> mObserver;

    int mCaptureSource = -1;
    bool mSending = false, mReceiving = false;
    bool mSendPaused = false, mReceivePaused = false;
    bool mHasBegun = false, mWaitsForSource = false;
    bool mCanRequestKeyFrame = false;
    webrtc::VideoCodec mCodec;     ///< as it was agreed
    std::vector<int> mRemoteLoss;  ///< of the last five reports, in 1/256
};

}  // namespace webrtc_recon
