/*
 * Runs one sound stream on a VoiceChannel of the engine: sending, receiving, holding, and the
 * figures read from it. Starting either way connects the channel's flows; they are disconnected
 * once both ways have stopped. What the engine reports comes through Observer, which posts it to
 * the worker. shutdown() gives up the channel for good and leaves mChannel null, hence the many
 * tests for it. The mixer is told of changes in sending and holding, so that it can update its
 * conferences.
 */
#include "AudioRtpStream.h"

#include "EngineInterfaces.h"
#include "MediaStackImpl.h"
#include "MixerImpl.h"
#include "MoHSequenceCtl.h"
#include "SendCodec.h"
#include "StreamLog.h"
#include "VoiceChannel.h"
#include "base/Clock.h"
#include "base/Random.h"
#include "media/codecs/CodecFactoryImpl.h"
#include "media/engine/EngineClock.h"
#include "media/engine/VoEBase.h"
#include "media/engine/VoECodec.h"
#include "media/engine/VoEDtmf.h"
#include "media/engine/VoEFile.h"
#include "media/engine/VoENetEqStats.h"
#include "media/engine/VoERTP_RTCP.h"
#include "media/engine/VoEVolumeControl.h"
#include "media/sdp/SdpCodec.h"
#include "reactor/Reactor.h"

namespace webrtc_recon {
namespace {

constexpr int kHoldSending = 1;
constexpr int kHoldPlayout = 2;
constexpr int kCannotSend = 1000;
constexpr float kBoost = 1.8F;
constexpr int kFirstKeepAliveGapMs = 100;

/// For calls that may open a device.
template <typename Call>
int timed(const char* name, Call call) {
    // The monotonic clock keeps a change of the system time out of the measured duration.
    const std::uint64_t start = resip::Clock::monoMs();
    const int result = call();
    LOG_AT(Debug, kStreamLog, name << " took " << resip::Clock::monoMs() - start << " ms");
    return result;
}

}  // namespace

// Moves the engine's reports to the worker instead of handling them inside the callback. It holds
// the stream weakly because the stream owns it; a shared pointer would close a circle, and neither
// would ever be freed.
class AudioRtpStream::Observer final : public webrtc::VoENetEqStatsObserver,
                                       public webrtc::VoERTCPPacketObserver {
public:
    Observer(resip::Reactor& worker, std::weak_ptr<AudioRtpStream> stream)
        : mWorker(worker), mStream(std::move(stream)) {}

private:
    template <typename Method, typename... Args>
    void post(Method method, const Args&... args) {
        mWorker.post(resip::makeReadCallback(method, mStream, args...));
    }
    void OnPacketsMissing(int, int outputs, int missing) override {
        post(&AudioRtpStream::onPacketsMissing, outputs, missing);
    }
    void OnPacketsDiscarded(int, int outputs, int discarded) override {
        post(&AudioRtpStream::onPacketsDiscarded, outputs, discarded);
    }
    void OnFirstPacketDecoded(int) override { post(&AudioRtpStream::onFirstPacketDecoded); }
    void OnPeriodicReport(int, int outputs) override {
        post(&AudioRtpStream::onPeriodicReport, outputs);
    }
    void OnUplinkLoss(int, int) override {}
    void OnApplicationDataReceived(int channel, std::uint8_t, std::uint32_t name,
                                   const std::uint8_t*, std::uint16_t) override {
        LOG_AT(Info, kStreamLog,
               "Received RTCP APP packet: " << name << ", on channel " << channel);
    }
    void OnXRVoIPMetricReceived(int, const webrtc::RTCPVoIPMetric& metrics) override {
        post(&AudioRtpStream::onXrMetric, metrics);
    }

    resip::Reactor& mWorker;
    const std::weak_ptr<AudioRtpStream> mStream;
};

// The channel must not be null. mAdaptation is built from mChannel, because the parameter has been
// moved from by then; so mChannel has to be declared before mAdaptation.
AudioRtpStream::AudioRtpStream(MediaStackImpl& stack, std::shared_ptr<VoiceChannel> channel,
                               int mixId)
    : mStack(stack),
      mChannel(std::move(channel)),
      mMixId(mixId),
      mCname(resip::Random::cryptoBase64(12)),
      mAdaptation(mChannel->engine(), mChannel->number()) {}

AudioRtpStream::~AudioRtpStream() {
    // Does nothing if shutdown() has already been called, since mChannel is null then.
    shutdown(false);
}

void AudioRtpStream::applySettings() {
    if (!mChannel) return;
    const auto& settings = mStack.streamSettings();
    const int channel = mChannel->number();
    const EngineInterfaces& engine = mChannel->engine();
    // Who is on hold with music hears the music alone.
    const bool holdWithMusic = mSendPaused && settings.musicOnHold;
    // For music the channel must go on sending, so only the microphone is muted. Paused with
    // music: muted, not on hold. Paused without: on hold, and muted only if the user wants it. All
    // of it is worked out from the current state, so this can be called at any time.
    engine.volume->SetInputMute(channel, settings.micMuted || holdWithMusic);
    engine.base->SetOnHoldStatus(channel, mSendPaused && !settings.musicOnHold, kHoldSending);
    engine.volume->SetChannelOutputVolumeScaling(channel, settings.rxGainBoost ? kBoost : 1);
}

// ---- Sending

void AudioRtpStream::startRtpSend(const resip::Data& address, int port,
                                  const recon::SdpCodecs& local, const recon::SdpCodecs& remote,
                                  const recon::RtpSendOptions& options,
                                  const recon::RtpNegotiatedOptions& negotiated) {
    LOG_AT(Info, kStreamLog, "RtpStreamImpl::startRtpSend(..) to " << address << ":" << port);
    // Without a codec on both sides there is nothing to choose from, and a stream that already
    // sends goes on unchanged.
    if (!mChannel || local.empty() || remote.empty()) return;
    const int channel = mChannel->number();
    const EngineInterfaces& engine = mChannel->engine();

    mChannel->flows().connect();
    mChannel->flows().setRtcpMux(negotiated.rtcpMux);
    markPackets(options.dscp);

    const webrtc::CodecInst codec = chooseSendCodec(mStack.codecs(), local, remote);
    mTelephoneEventType = telephoneEventType(remote);
    if (mTelephoneEventType >= 0) {  // also for digits that wait
        engine.dtmf->SetSendTelephoneEventPayloadType(
            channel, static_cast<unsigned char>(mTelephoneEventType));
    }
    engine.codec->SetSendCodec(channel, codec);
    // The name was drawn once in the constructor, so it stays the same when sending is started
    // again.
    engine.rtpRtcp->SetRTCP_CNAME(channel, mCname.toString());
    engine.rtpRtcp->SetRTCPStatus(channel, options.rtcpEnabled);

    // Has to come before mSending is set below: keepAlive() changes the engine's status only while
    // nothing is being sent.
    keepAlive(options.keepAliveEnabled, keepAlivePayloadType(local, remote));

    // G.729 with Annex B leaves silence out by itself.
    const auto& settings = mStack.streamSettings();
    if (codec.annexB) {
        engine.codec->SetVADStatus(channel, false, 0, false, false);
    } else {
        engine.codec->SetVADStatus(channel, settings.vadEnabled, settings.vadMode);
    }
    engine.codec->SetCodecFECStatus(channel, true);
    mAdaptation.start(resip::equalsNoCase(codec.plname, "opus"), options.forcedBitrateTag,
                      negotiated.forcedBitrateTag);

    // May run again on a stream that already sends, for instance with new codecs; the exchange
    // then keeps the start from being logged twice.
    if (timed("StartSend", [&] { return engine.base->StartSend(channel); }) == 0) {
        if (!std::exchange(mSending, true)) {
            LOG_AT(Debug, kStreamLog,
                   "onRtpStreamStartedSend - channel:" << channel << "; mediaType=audio");
        }
        // A sequence that was set earlier begins only when sending really works.
        if (mSequence) mSequence->start();
    } else if (mOnError) {
        // mSending keeps its value after a failure; the owner hears of it through the code, if he
        // has set a handler.
        mOnError(kCannotSend, "");
    }
    mStack.mixer().updateConferences();
}

void AudioRtpStream::keepAlive(bool isWanted, int payloadType) {
    const int seconds = mStack.config().rtpKeepAliveIntervalSec;
    // Both the caller and the configuration must want it; an interval of 0 turns it off.
    const bool on = isWanted && seconds > 0;
    const int channel = mChannel->number();
    webrtc::VoERTP_RTCP& rtp = *mChannel->engine().rtpRtcp;
    // The interval is at least 1 even when this switches keepalives off: a configured 0 is passed
    // as 1.
    if (!mSending) {
        rtp.SetRTPKeepaliveStatus(channel, on, static_cast<unsigned char>(payloadType),
                                  std::max(seconds, 1));
    }
    // One packet goes out soon, without waiting for the first full interval, which may be many
    // seconds.
    if (on) rtp.SendRTPKeepalive(channel, kFirstKeepAliveGapMs);
}

void AudioRtpStream::markPackets(int dscp) {
    const auto& config = mStack.config();
    // With fastlane on but its marking off, the packets' marks are left alone altogether.
    if (config.audioQosFastlane && !config.audioQosFastlaneMarking) return;
    // DSCP has six bits, so 0 to 63 are valid. 46 is taken as it is; -1 or 64 falls back to the
    // configured value.
    const bool isGiven = dscp >= 0 && dscp <= 63;
    if (isGiven) {
        LOG_AT(Debug, kStreamLog, "ReFlowTransport(): updating audio media dscp: " << dscp);
    }
    mChannel->flows().rtp->setDscp(isGiven ? dscp : config.mediaDscp);
}

void AudioRtpStream::setQos(const resip::Tuple&, int, int dscp) {
    if (mChannel) markPackets(dscp);
}

void AudioRtpStream::stopRtpSend() {
    // mSending is true only while there is a channel, because shutdown() clears both; so mChannel
    // needs no test below.
    if (!std::exchange(mSending, false)) return;
    // The flag is already false here, so the mixer does its work with this stream no longer
    // sending.
    mStack.mixer().updateConferences();
    mChannel->engine().base->StopSend(mChannel->number());
    disconnectWhenIdle();
}

void AudioRtpStream::pauseRtpSend() {
    setPaused(true);
}
void AudioRtpStream::resumeRtpSend() {
    setPaused(false);
}

void AudioRtpStream::setPaused(bool paused) {
    // The wish is stored even without a channel. A repeated call ends here and does not disturb
    // the mixer.
    if (std::exchange(mSendPaused, paused) == paused || !mChannel) return;
    if (paused && mStack.streamSettings().musicOnHold) {
        LOG_AT(Info, kStreamLog, "RtpStreamImpl::pauseRtpSend MoH Enabled");
    }
    // This carries out the pause: applySettings() reads mSendPaused and either mutes the
    // microphone or puts the channel on hold.
    applySettings();
    mStack.mixer().updateConferences();
}

// ---- Receiving

void AudioRtpStream::startRtpReceive(const recon::SdpCodecs& local,
                                     const recon::RtpNegotiatedOptions& negotiated) {
    LOG_AT(Info, kStreamLog, "RtpStreamImpl::startRtpReceive(..)");
    if (!mChannel) return;
    const int channel = mChannel->number();
    const EngineInterfaces& engine = mChannel->engine();
    const auto& config = mStack.config();

    mChannel->keepPlaying();
    mChannel->flows().connect();
    // The payload types must be known before packets are let in by StartReceive().
    bindPayloadTypes(local);
    engine.rtpRtcp->SetRTCPXRStatisticsSummaryStatus(channel, config.rtcpXrStatsSummaryEnabled);
    engine.base->SetOutputMixerEnabled(channel, !config.audioOutputDisabled);
    // The peer's maximum counts if he names one, else his usual length: with maxptime 0 and ptime
    // 20, it is 20.
    mAdaptation.setLongestPacket(negotiated.maxptime > 0 ? negotiated.maxptime : negotiated.ptime);
    // After a failure mReceiving is not set, and neither the observer nor playout is started.
    if (engine.base->StartReceive(channel) != 0) return;
    if (!std::exchange(mReceiving, true)) {
        LOG_AT(Debug, kStreamLog,
               "onRtpStreamStartedReceive - channel:" << channel << "; mediaType=audio");
    }
    // Registered before playout begins, so that the report of the first decoded packet is not
    // missed.
    observe();
    timed("StartPlayout", [&] { return engine.base->StartPlayout(channel); });
}

void AudioRtpStream::bindPayloadTypes(const recon::SdpCodecs& local) {
    std::vector<webrtc::CodecInst> wanted;
    for (const auto& line : local) {
        const auto codec =
            mStack.codecs().getAudioCodecByName(line.mimeSubtype, static_cast<int>(line.rate));
        // Lines that the factory does not know as sound codecs are left out; the others are still
        // bound.
        if (!codec) continue;
        wanted.push_back(codec->codec);
        // The factory's entry gets the number from our description. A codec that stands there
        // twice, say as 111 and as 109, is bound under both.
        wanted.back().pltype = static_cast<int>(line.payloadType);
    }
    mChannel->engine().codec->SetRecPayloadTypes(mChannel->number(), wanted);
}

void AudioRtpStream::observe() {
    const int channel = mChannel->number();
    EngineInterfaces& engine = mChannel->engine();
    // A second start during the same reception must not register twice. endReception() resets the
    // observer, so the next reception registers a new one.
    if (mObserver) return;
    // weak_from_this() gives something useful only if a shared_ptr holds the stream; otherwise the
    // reports would have no target.
    mObserver = std::make_shared<Observer>(mStack.worker(), weak_from_this());
    if (engine.netEqStats->RegisterStatsObserver(channel, *mObserver) != 0) {
        LOG_AT(Warning, kStreamLog, "Failed to RegisterStatsObserver for channel " << channel);
    }
    // From here on it is about voice quality alone; loss statistics are observed in any case.
    if (!mStack.config().vqmonEnabled) return;
    if (engine.rtpRtcp->RegisterRTCPObserver(channel, *mObserver) != 0) {
        LOG_AT(Warning, kStreamLog, "Failed to RegisterRTCPObserver for channel " << channel);
    }
    // The helper outlives a reception, so its reports can still be read after the stop, and the
    // next reception goes on with it.
    if (mQuality) return;
    // Capturing this is sound because the stream owns the helper. Identities and addresses are
    // filled in when a report is made, so values set after the start still get into it.
    mQuality = std::make_unique<VQmonHelper>(engine, channel, mStack.config().vqmonInterval,
                                             [this](QualityReport& report) {
                                                 report.callId = mCallId;
                                                 report.identities = mIdentities;
                                                 report.local.address = getLocalTuple();
                                                 report.remote.address = getRemoteTuple();
                                             });
}

void AudioRtpStream::stopRtpReceive() {
    if (!mReceiving) return;
    // The observers go before playing stops, so the end of playout is not reported as loss.
    endReception();
    mChannel->stopPlaying(mCloseDeviceDelayMs);
    disconnectWhenIdle();
}

void AudioRtpStream::endReception() {
    // Both stopRtpReceive() and shutdown() lead here; the exchange makes the second call harmless.
    if (!std::exchange(mReceiving, false)) return;
    const int channel = mChannel->number();
    LOG_AT(Debug, kStreamLog, "RtpStreamImpl::stopRtpReceive " << channel);
    const EngineInterfaces& engine = mChannel->engine();
    // The engine was given a plain reference to the observer, so it has to let go before the
    // observer is destroyed below.
    engine.netEqStats->DeRegisterStatsObserver(channel);
    engine.rtpRtcp->DeRegisterRTCPObserver(channel);
    mObserver.reset();
    // Needs the channel, and so comes before shutdown() gives it up.
    endVQmonCalls();
    engine.file->StopRecordingPlayout(channel);
}

void AudioRtpStream::pauseRtpReceive() {
    holdPlayout(true);
}
void AudioRtpStream::resumeRtpReceive() {
    holdPlayout(false);
}

void AudioRtpStream::holdPlayout(bool hold) {
    if (!mChannel) return;
    // The engine is told each time, the mixer only when the state has changed.
    mChannel->engine().base->SetOnHoldStatus(mChannel->number(), hold, kHoldPlayout);
    if (std::exchange(mReceivePaused, hold) != hold) mStack.mixer().updateConferences();
}

// ---- The end

void AudioRtpStream::disconnectWhenIdle() {
    // Both ways share the flows, so whichever stops last disconnects them.
    if (!mSending && !mReceiving) mChannel->flows().disconnect();
}

void AudioRtpStream::shutdown(bool keepDeviceOpen) {
    if (!mChannel) return;
    LOG_AT(Info, kStreamLog, "RtpStreamImpl::shutdown(): " << this);
    // Sequence and file end first, while the channel that they play on is still there.
    stopSeq();
    stopFile();
    // The first to stop would close the devices: then all of it ends with the channel.
    keepDeviceOpen ? endReception() : stopRtpReceive();
    // When the destructor calls this, the weak pointer has already expired, and this step is
    // skipped. Otherwise the stream leaves the mixer before stopRtpSend() has the conferences
    // updated.
    if (const auto self = weak_from_this().lock()) mStack.mixer().removeRtpStream(self);
    if (!keepDeviceOpen) stopRtpSend();
    // With the device kept open, stopRtpSend() was not called, so the flag is cleared here.
    mSending = false;

    // mChannel is null before the channel ends, so nothing can reach it through the stream any
    // more, while the local pointer keeps it alive to the last line.
    const auto channel = std::exchange(mChannel, nullptr);
    // A delay counts before the wish to keep the device open, which is then not passed on.
    if (mCloseDeviceDelayMs > 0) return channel->endLater(mCloseDeviceDelayMs);
    channel->end(keepDeviceOpen || mStack.mixer().keepsDeviceOpen());
}

// ---- What the engine reports

void AudioRtpStream::onFirstPacketDecoded() {
    // Reports are posted, so one may still arrive after reception has ended; this test, here and
    // in the handlers below, drops it.
    if (!mReceiving) return;
    // Whichever report comes first sets the start, not only that of a decoded packet.
    noteStart();
    if (mQuality) mQuality->onFirstPacketReceived();
}

void AudioRtpStream::onPacketsMissing(int outputs, int packets) {
    if (!mReceiving) return;
    noteStart();
    // Adaptation works on the losses even when voice quality is not being watched.
    mAdaptation.onPacketsLost(outputs, packets);
    if (mQuality) mQuality->onPacketsLost(outputs, packets);
}

void AudioRtpStream::onPacketsDiscarded(int outputs, int packets) {
    if (!mReceiving) return;
    noteStart();
    if (mQuality) mQuality->onPacketsDiscarded(outputs, packets);
}

void AudioRtpStream::onPeriodicReport(int outputs) {
    if (!mReceiving) return;
    noteStart();
    mAdaptation.onTick();
    if (mQuality) mQuality->onTick(outputs);
}

void AudioRtpStream::onXrMetric(const webrtc::RTCPVoIPMetric& metrics) {
    if (mReceiving && mQuality) mQuality->onRtcpXrReceived(metrics);
}

void AudioRtpStream::noteStart() {
    // 0 stands for not yet begun. The time is set once, and a later reception keeps it.
    if (mStartTimeNtpMs == 0) mStartTimeNtpMs = webrtc::EngineClock::ntpMs();
}

// ---- Figures

int AudioRtpStream::channel() const {
    // Without a channel the figures are neutral: -1 here, 0 for the SSRC and the level, and empty
    // tuples and counts.
    return mChannel ? mChannel->number() : -1;
}

std::uint32_t AudioRtpStream::getLocalSSRC() const {
    unsigned ssrc = 0;
    if (mChannel) mChannel->engine().rtpRtcp->GetLocalSSRC(mChannel->number(), ssrc);
    return ssrc;
}

resip::Tuple AudioRtpStream::getLocalTuple() const {
    return mChannel ? reTurn::toResipTuple(mChannel->flows().rtp->getLocalTuple()) : resip::Tuple();
}

resip::Tuple AudioRtpStream::getRemoteTuple() const {
    return mChannel ? mChannel->flows().getRemoteTuple() : resip::Tuple();
}

RtpStreamImpl::PacketCounts AudioRtpStream::getReceivedPacketCounts() const {
    return mChannel ? mChannel->flows().getReceivedPacketCounts() : PacketCounts();
}

std::optional<std::int64_t> AudioRtpStream::getLastReceivedRtpTime() const {
    std::int64_t ms = 0;
    // ms means something only if the engine says that it knows the time; otherwise the caller gets
    // nullopt rather than 0.
    const bool isKnown =
        mChannel && mChannel->engine().rtpRtcp->LastReceivedRtpTimeMs(mChannel->number(), ms);
    return isKnown ? std::optional(ms) : std::nullopt;
}

resip::Data AudioRtpStream::getVQmonSessionReport() const {
    // Empty as long as no helper exists, which is so when vqmon is off or nothing has been
    // received yet.
    return mQuality ? mQuality->reports().session : "";
}

resip::Data AudioRtpStream::getVQmonIntervalReport() const {
    return mQuality ? mQuality->reports().interval : "";
}

void AudioRtpStream::endVQmonCalls() {
    if (mQuality && mChannel) mQuality->vqmonCallEnd();
}

void AudioRtpStream::setReportIdentities(const resip::Data& localId, const resip::Data& remoteId,
                                         const resip::Data& originatorId) {
    // Only stored here; the callback given to the quality helper copies them into each report. The
    // groups are set separately and are not touched.
    mIdentities.localId = localId;
    mIdentities.remoteId = remoteId;
    mIdentities.originatorId = originatorId;
}

void AudioRtpStream::setReportGroups(const resip::Data& localGroup,
                                     const resip::Data& remoteGroup) {
    mIdentities.localGroup = localGroup;
    mIdentities.remoteGroup = remoteGroup;
}

int AudioRtpStream::getRemoteRTCPXRVoipMetrics(webrtc::RTCPVoIPMetric& metrics) const {
    // Until the peer has sent metrics of his own the result is -1, and the caller's structure
    // stays as it was.
    if (!mQuality || !mQuality->told()) return -1;
    metrics = *mQuality->told();
    return 0;
}

int AudioRtpStream::getSpeechOutputLevel() const {
    unsigned level = 0;
    if (mChannel) {
        mChannel->engine().volume->GetSpeechOutputLevelFullRange(mChannel->number(), level);
    }
    return static_cast<int>(level);
}

}  // namespace webrtc_recon
