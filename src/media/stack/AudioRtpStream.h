#pragma once

#include "OpusAdaptation.h"
#include "RtpStreamImpl.h"
#include "VQmonHelper.h"

namespace webrtc_recon {

class MediaStackImpl;
class MoHSequenceCtl;
class VoiceChannel;

/// An audio stream: one channel of the engine between its flows and the phone's conferences.
class AudioRtpStream final : public RtpStreamImpl,
                             public std::enable_shared_from_this<AudioRtpStream> {
public:
    AudioRtpStream(MediaStackImpl& stack, std::shared_ptr<VoiceChannel> channel, int mixId);
    ~AudioRtpStream() override;

    /// Takes up what holds for all streams of the phone.
    void applySettings();

    // ---- recon::RtpStream

    int mediaType() const override { return mChannel ? 0 : 2; }
    bool isSending() const override { return mSending; }
    bool isReceiving() const override { return mReceiving; }
    bool isPaused() const override { return mSendPaused; }
    /// Neither side hears the other. Who only holds us is still heard, with the music that he
    /// plays.
    bool isOnHold() const { return mSendPaused && mReceivePaused; }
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
    resip::Data getCname() const override { return mCname; }
    void setCname(const resip::Data& name) override { mCname = name; }
    void setCallId(const resip::Data& callId) override { mCallId = callId; }
    void setQos(const resip::Tuple& destination, int mediaType, int dscp) override;
    void playTelephoneEvent(int event, bool playLocally, bool allowInband, bool useRfc2833, int ms,
                            int attenuationDb) override;
    void playTone(int tone1, int tone2, int attenuationDb) override;
    int startPlayingTone(int event, int attenuationDb) override;
    void stopTone() override;
    int playFile(const resip::Data& path, bool loop) override;
    void stopFile() override;
    void playSeq(const resip::Data& sequence, bool loop) override;
    void stopSeq() override;

    // ---- RtpStreamImpl

    int channel() const override;
    int mixId() const override { return mMixId; }
    resip::Data callId() const override { return mCallId; }
    void setErrorCallback(ErrorCallback callback) override { mOnError = std::move(callback); }
    void setCloseAudioDeviceDelay(int ms) override { mCloseDeviceDelayMs = ms; }
    resip::Tuple getLocalTuple() const override;
    resip::Tuple getRemoteTuple() const override;
    PacketCounts getReceivedPacketCounts() const override;
    std::optional<std::int64_t> getLastReceivedRtpTime() const override;
    int getSpeechOutputLevel() const override;
    std::int64_t startTimeNtpMs() const override { return mStartTimeNtpMs; }
    resip::Data getVQmonSessionReport() const override;
    resip::Data getVQmonIntervalReport() const override;
    void endVQmonCalls() override;
    void setReportIdentities(const resip::Data& localId, const resip::Data& remoteId,
                             const resip::Data& originatorId) override;
    void setReportGroups(const resip::Data& localGroup, const resip::Data& remoteGroup) override;
    int getRemoteRTCPXRVoipMetrics(webrtc::RTCPVoIPMetric& metrics) const override;
    int playFileStream(std::shared_ptr<webrtc::InStream> source) override;
    void recordChannelOutput(webrtc::OutStream& sink, int rate) override;

private:
    /// What the engine reports, on a thread of its own; the stream hears it on the worker.
    class Observer;
    void onFirstPacketDecoded();
    void onPacketsMissing(int outputs, int packets);
    void onPacketsDiscarded(int outputs, int packets);
    void onPeriodicReport(int outputs);
    void onXrMetric(const webrtc::RTCPVoIPMetric& metrics);
    void observe();
    void noteStart();

    void keepAlive(bool isWanted, int payloadType);
    void markPackets(int dscp);
    void setPaused(bool paused);
    void bindPayloadTypes(const recon::SdpCodecs& local);
    void holdPlayout(bool hold);
    void endReception();  ///< all but what closes the speaker
    void disconnectWhenIdle();

    MediaStackImpl& mStack;                  ///< there as long as the channel
    std::shared_ptr<VoiceChannel> mChannel;  ///< until `shutdown`
    const int mMixId;
    resip::Data mCname;
    resip::Data mCallId;
    ErrorCallback mOnError;
    int mCloseDeviceDelayMs = 0;

    bool mSending = false;
    bool mReceiving = false;
    bool mSendPaused = false;
    bool mReceivePaused = false;
    int mTelephoneEventType = -1;  ///< as the peer wants them; -1: it does not take them

    std::shared_ptr<Observer> mObserver;  ///< while the stream receives
    OpusAdaptation mAdaptation;
    std::unique_ptr<VQmonHelper> mQuality;  ///< null when quality is not measured
    ReportIdentities mIdentities;
    std::int64_t mStartTimeNtpMs = 0;

    std::unique_ptr<MoHSequenceCtl> mSequence;
};

}  // namespace webrtc_recon
