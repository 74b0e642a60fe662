/*
 * Runs one engine channel for a video call: packets from the flows go into the channel, the
 * channel sends through the flows, and start, stop and pause calls set up codecs and RTP around
 * it. `mSending`, `mReceiving` and the paused flags are the state that the mixer reads, so they
 * are changed first and `VideoMixer::update` is called after, which then connects sources and
 * renderers. Engine reports arrive through `Observer` and are posted to the worker. A channel of
 * -1 means that the engine gave none or that `shutdown` has run. The flows serve both directions
 * and are disconnected when neither runs.
 */
#include "VideoRtpStream.h"

#include <numeric>

#include "MediaStackImpl.h"
#include "MixerImpl.h"
#include "SendCodec.h"
#include "StreamLog.h"
#include "VideoInterfaces.h"
#include "VideoMixer.h"
#include "VideoSendCodec.h"
#include "base/Random.h"
#include "media/engine/video/ViEBase.h"
#include "media/engine/video/ViECodec.h"
#include "media/engine/video/ViENetwork.h"
#include "media/engine/video/ViERTP_RTCP.h"
#include "media/sdp/SdpCodec.h"
#include "reactor/Reactor.h"

namespace webrtc_recon {
namespace {

constexpr int kCannotSend = 1000;
/// Of lines that carry IPv6, as many a VPN is, less what a relay and SRTP add to each packet. What
/// is longer gets lost there where routers drop the pieces of a packet, or say nothing of its
/// length.
constexpr int kMtu = 1280 - 36 - 16;
constexpr int kSoundBitrate = 64'000;
constexpr int kPictureLoss = 1, kKeyFrameCommand = 3;  // how key frames are asked for

void logH264(const webrtc::VideoCodec& codec) {
    LOG_AT(Info, kStreamLog,
           "Using " << codec.plName << " codec with packetization mode "
                    << (codec.packetizationMode != 0 ? "non-interleaved" : "single") << " for "
                    << (codec.screenSharing ? "screen sharing" : "video")
                    << " with bitrate (target/max) " << codec.targetBitrate << "/"
                    << codec.maxBitrate << " and profile " << codec.profile << " level "
                    << codec.level << " dimensions " << codec.width << "x" << codec.height);
}

}  // namespace

// Registered with the engine as a plain reference, so the stream holds it in `mObserver`. It
// points back weakly, since a strong pointer would make the two keep each other alive.
class VideoRtpStream::Observer final : public webrtc::ViEDecoderObserver,
                                       public webrtc::RtcpStatisticsCallback {
public:
    Observer(resip::Reactor& worker, std::weak_ptr<VideoRtpStream> stream)
        : mWorker(worker), mStream(std::move(stream)) {}

private:
    void RequestNewKeyFrame(int) override {
        mWorker.post(resip::makeReadCallback(&VideoRtpStream::onKeyFrameWanted, mStream));
    }
    void StatisticsUpdated(int, const webrtc::ReportBlock& block) override {
        // The number is copied out of the block here, as the posted call runs later and must not
        // rely on the reference.
        mWorker.post(resip::makeReadCallback(&VideoRtpStream::onRemoteLoss, mStream,
                                             int{block.fractionLost}));
    }

    resip::Reactor& mWorker;
    const std::weak_ptr<VideoRtpStream> mStream;
};

// The order of the members matters: `mEngine` is needed by `createChannel`, and `mChannel` has to
// be set before `mFlows` gets callbacks that use it. The observer cannot be made yet, as
// `weak_from_this` is empty until a shared pointer owns the stream.
VideoRtpStream::VideoRtpStream(MediaStackImpl& stack, VideoInterfaces& engine, int mixId,
                               std::shared_ptr<flowmanager::Flow> rtp,
                               std::shared_ptr<flowmanager::Flow> rtcp)
    : mStack(stack),
      mEngine(engine),
      mMixId(mixId),
      mChannel(createChannel()),
      mFlows(
          std::move(rtp), std::move(rtcp), "video",
          [this](auto packet, bool isRtcp) { return receive(packet, isRtcp); },
          [this](webrtc::Transport* transport) { setTransport(transport); },
          [this] { mEngine.codec->SendKeyFrame(mChannel); }),  // not every peer asks for one
      mCname(resip::Random::cryptoBase64(12)) {}

VideoRtpStream::~VideoRtpStream() {
    // Does nothing if `shutdown` was called before, as the channel is -1 then.
    shutdown(false);
}

int VideoRtpStream::createChannel() const {
    int channel = -1;
    // If the engine refuses, the stream exists with channel -1, and starting it has no effect.
    return mEngine.base->CreateChannel(channel) == 0 ? channel : -1;
}

int VideoRtpStream::receive(std::span<const std::uint8_t> packet, bool isRtcp) {
    webrtc::ViENetwork& network = *mEngine.network;
    return isRtcp ? network.ReceivedRTCPPacket(mChannel, packet.data(), packet.size())
                  : network.ReceivedRTPPacket(mChannel, packet.data(), packet.size());
}

void VideoRtpStream::setTransport(webrtc::Transport* transport) {
    transport ? mEngine.network->RegisterSendTransport(mChannel, *transport)
              : mEngine.network->DeregisterSendTransport(mChannel);
}

// ---- Sending

void VideoRtpStream::startRtpSend(const resip::Data& address, int port,
                                  const recon::SdpCodecs& local, const recon::SdpCodecs& remote,
                                  const recon::RtpSendOptions& options,
                                  const recon::RtpNegotiatedOptions& negotiated) {
    LOG_AT(Info, kStreamLog, "RtpStreamImpl::startRtpSend(..) video to " << address << ":" << port);
    if (mChannel < 0 || local.empty() || remote.empty()) return;
    mFlows.connect();
    mFlows.setRtcpMux(negotiated.rtcpMux);
    markPackets(mStack.config().mediaDscp);
    mCaptureSource = options.videoCaptureDeviceId;
    // Just the first start can make the stream wait. Until `onSourceStarted` it counts as paused
    // and the mixer gives it no source; a later start with new options neither begins nor ends the
    // waiting.
    if (!std::exchange(mHasBegun, true)) mWaitsForSource = options.beginsWithSource;

    const webrtc::VideoCodec codec =
        chooseVideoSendCodec(mStack.codecs(), local, remote, options, negotiated);
    if (!useCodec(codec)) return;
    configureRtp(options);
    // -1 if the peer offers no retransmission for the chosen codec.
    mEngine.rtpRtcp->SetRtxSendPayloadType(mChannel, rtxTypeFor(codec, remote), codec.plType);

    // Also runs when the stream sends already, with possibly new settings. The flag takes the new
    // result and the old value tells whether this is a real start, which is what gets logged.
    const bool wasSending = std::exchange(mSending, mEngine.base->StartSend(mChannel) == 0);
    if (!mSending) {
        LOG_AT(Err, kStreamLog, "mViEBase->StartSend(..) failed for channel " << mChannel);
    } else if (!wasSending) {
        LOG_AT(Debug, kStreamLog,
               "onRtpStreamStartedSend - channel:" << mChannel << "; mediaType=video");
    }
    keepAlive(options.keepAliveEnabled, keepAlivePayloadType(local, remote));
    // Also after a renewed start, so that the peer can decode from here on without older pictures.
    mEngine.codec->SendKeyFrame(mChannel);
    // Has to follow the change of `mSending`, without which the mixer finds no source for the
    // stream.
    mStack.mixer().video().update();
}

bool VideoRtpStream::useCodec(webrtc::VideoCodec codec) {
    const auto& config = mStack.config();
    // The interval counts frames: at 15 per second, 3 * 15 = 45, so a key frame about every three
    // seconds. This wins over the configured period, and both replace what the codec brought
    // along, also for a shared screen.
    if (config.brokenKeyFrameSupport) {
        codec.keyFrameInterval = 3 * codec.maxFramerate;
    } else if (config.keyFramePeriod > 0) {
        codec.keyFrameInterval = config.keyFramePeriod;
    }
    // With the same codec, a running channel is left alone. `mCodec` holds the agreed size and not
    // the one `onRemoteLoss` may have halved, so a renewed start does not bring the large picture
    // back.
    if (codec == mCodec && mSending) return true;
    mCodec = codec;
    // Loss reported for the former codec must not make the new one smaller.
    mRemoteLoss.clear();
    if (mEngine.codec->SetSendCodec(mChannel, codec) != 0) {
        LOG_AT(Err, kStreamLog, "mViECodec->SetSendCodec(..) failed for channel " << mChannel);
        if (mOnError) mOnError(kCannotSend, "");
        return false;
    }
    if (codec.codecType == webrtc::VideoCodecType::H264) logH264(codec);
    return true;
}

void VideoRtpStream::configureRtp(const recon::RtpSendOptions& options) {
    webrtc::ViERTP_RTCP& rtp = *mEngine.rtpRtcp;
    rtp.SetRTCPCName(mChannel, mCname.toString());
    rtp.SetRTCPStatus(mChannel, options.rtcpEnabled);
    rtp.SetNACKSettings(mChannel, {options.nackMaxListSize, options.nackMaxPacketAge,
                                   options.nackMaxIncompleteTime, options.nackPacketsToStore});
    rtp.SetObeyTMMBR(mChannel, options.tmmbrEnabled);
    if (!options.tmmbrEnabled) LOG_AT(Warning, kStreamLog, "Receiving of TMMBR disabled!");
    // 1280 - 36 - 16 leaves 1228 bytes for a packet.
    mEngine.network->SetMTU(mChannel, kMtu);
    // The options are in kbit/s and the engine takes bit/s: 500 becomes 500000. For the camera all
    // three are set to 0, which also replaces the limits of an earlier start as screen share.
    if (options.isScreenshare) {
        mEngine.network->SetBitrateConfig(mChannel, 1000 * options.videoMinBitrateKbps,
                                          1000 * options.videoStartBitrateKbps,
                                          1000 * options.videoMaxBitrateKbps);
    } else {
        mEngine.network->SetBitrateConfig(mChannel, 0, 0, 0);
    }
    rtp.SetReservedTransmitBitrate(mChannel, kSoundBitrate);
    // Made by whichever direction starts first and then used by both.
    if (!mObserver) mObserver = std::make_shared<Observer>(mStack.worker(), weak_from_this());
    if (options.adaptVideoCodecOnRemotePacketLoss) {
        rtp.RegisterSendChannelRtcpStatisticsCallback(mChannel, *mObserver);
    }
}

void VideoRtpStream::keepAlive(bool isWanted, int payloadType) {
    const int seconds = mStack.config().rtpKeepAliveIntervalSec;
    const bool isOn = isWanted && seconds > 0;
    // The engine is told in either case, so that an earlier keep-alive is switched off. With 0
    // seconds configured it is off and an interval of 1 is passed; a failure matters just when it
    // was to be on.
    const int result =
        mEngine.rtpRtcp->SetRTPKeepAliveStatus(mChannel, isOn, payloadType, std::max(seconds, 1));
    if (result != 0 && isOn) {
        LOG_AT(Err, kStreamLog,
               "mViERtpRtcp->SetRTPKeepAliveStatus(..) failed for channel " << mChannel);
    }
}

void VideoRtpStream::stopRtpSend() {
    // A second call ends here. The flag falls before `update`, so the mixer takes the capture
    // device away while the channel still exists.
    if (!std::exchange(mSending, false)) return;
    mStack.mixer().video().update();
    mEngine.rtpRtcp->DeregisterSendChannelRtcpStatisticsCallback(mChannel);
    mEngine.base->StopSend(mChannel);
    disconnectWhenIdle();
}

void VideoRtpStream::pauseRtpSend() {
    setPaused(true);
}
void VideoRtpStream::resumeRtpSend() {
    setPaused(false);
}

void VideoRtpStream::onSourceStarted() {
    // Sends the key frame once, for the start it waited for, and not at each later change of
    // device. No `update` here: the mixer calls this from its setters and runs its own right
    // after.
    if (std::exchange(mWaitsForSource, false)) sendKeyFrame();
}

void VideoRtpStream::setPaused(bool paused) {
    // The wish is stored even without a channel; repeating it has no effect. It is separate from
    // waiting for a source, so resuming does not end that wait.
    if (std::exchange(mSendPaused, paused) == paused || mChannel < 0) return;
    // The peer has missed pictures during the pause, so the first one after it must not build on
    // them.
    if (!paused) sendKeyFrame();
    mStack.mixer().video().update();
}

void VideoRtpStream::markPackets(int dscp) {
    const auto& config = mStack.config();
    // With fastlane on but its marking off, packets stay unmarked. Otherwise a DSCP has six bits:
    // values outside 0 to 63 leave the present mark as it is.
    if (config.videoQosFastlane && !config.videoQosFastlaneMarking) return;
    if (dscp >= 0 && dscp <= 63) mFlows.rtp->setDscp(dscp);
}

void VideoRtpStream::setQos(const resip::Tuple&, int, int dscp) {
    markPackets(dscp);
}

void VideoRtpStream::sendKeyFrame() {
    if (mChannel >= 0) mEngine.codec->SendKeyFrame(mChannel);
}

/// A large H.264 picture is too much for such a way. It stays small until sending or the codec
/// begins anew; a shared screen keeps its size, or nobody can read it after a bad moment.
void VideoRtpStream::onRemoteLoss(int fractionLost) {
    // Judges the mean of the last five reports, in 1/256, so one bad report among good ones need
    // not count. 30, 40, 50, 60 and 70 give 50, about 20 percent, which is above 40 and makes the
    // picture smaller. The oldest report then goes, and from now on each new one is judged with
    // the four before it.
    constexpr std::size_t kReports = 5;
    constexpr int kLasting = 40, kLarge = 720;
    mRemoteLoss.push_back(fractionLost);
    if (mRemoteLoss.size() < kReports) return;
    const int average = std::accumulate(mRemoteLoss.begin(), mRemoteLoss.end(), 0) / int{kReports};
    mRemoteLoss.erase(mRemoteLoss.begin());
    webrtc::VideoCodec codec;
    // Asks the engine for the size in use, as `mCodec` keeps the agreed one. 1280x720 becomes
    // 640x360 and is then below `kLarge`, so it shrinks no further; 3840x2160 can be halved twice,
    // down to 960x540.
    if (average <= kLasting || mChannel < 0 || mEngine.codec->GetSendCodec(mChannel, codec) != 0 ||
        codec.codecType != webrtc::VideoCodecType::H264 || codec.height < kLarge ||
        codec.screenSharing) {
        return;
    }
    codec.width /= 2;
    codec.height /= 2;
    mEngine.codec->SetSendCodec(mChannel, codec);
}

// ---- Receiving

void VideoRtpStream::startRtpReceive(const recon::SdpCodecs& local,
                                     const recon::RtpNegotiatedOptions& negotiated) {
    LOG_AT(Info, kStreamLog, "RtpStreamImpl::startRtpReceive(..) video");
    if (mChannel < 0) return;
    mFlows.connect();
    if (!mObserver) mObserver = std::make_shared<Observer>(mStack.worker(), weak_from_this());
    mEngine.codec->SetReceiveCodecs(mChannel, toReceiveCodecs(mStack.codecs(), local));
    mEngine.codec->SetAllowBrokenKeyFrames(mChannel, mStack.config().brokenKeyFrameSupport);
    mEngine.rtpRtcp->SetNACKStatus(mChannel, negotiated.nack);
    mEngine.rtpRtcp->SetTransportNumbers(mChannel, negotiated.transportNumbers);
    // A method is set in any case, though the peer may have agreed to neither.
    // `mCanRequestKeyFrame` below records whether it did, and `canRequestKeyFrame` builds on that.
    if (mEngine.rtpRtcp->SetKeyFrameRequestMethod(
            mChannel, negotiated.nackPli ? kPictureLoss : kKeyFrameCommand) != 0) {
        LOG_AT(Err, kStreamLog,
               "mViERtpRtcp->SetKeyFrameRequestMethod(..) failed for channel " << mChannel);
    }
    mEngine.codec->RegisterDecoderObserver(mChannel, *mObserver);
    mEngine.codec->SetKeyFrameRequestCallbackStatus(mChannel, true);
    mCanRequestKeyFrame = negotiated.nackPli || negotiated.ccmFir;
    constexpr int kHidden = static_cast<int>(0xdeadbeef);
    // Gives the channel a target of type `None`, so that the mixer does not draw it on the default
    // surface. Not done while receiving: a renewed start must not replace a surface that was set
    // since.
    if (!mReceiving && negotiated.videoParameter == kHidden) {
        mStack.mixer().video().addVideoRenderer(mChannel, nullptr, webrtc::SurfaceType::None);
    }
    startReceive();
}

void VideoRtpStream::startReceive() {
    // While paused nothing starts; `resumeRtpReceive` comes back here. The settings made by
    // `startRtpReceive` are in the engine by then.
    if (mReceivePaused || mEngine.base->StartReceive(mChannel) != 0) return;
    if (!std::exchange(mReceiving, true)) {
        LOG_AT(Debug, kStreamLog,
               "onRtpStreamStartedReceive - channel:" << mChannel << "; mediaType=video");
    }
    mStack.mixer().video().update();
}

void VideoRtpStream::stopRtpReceive() {
    if (!std::exchange(mReceiving, false)) return;
    mEngine.codec->DeregisterDecoderObserver(mChannel);
    mEngine.base->StopReceive(mChannel);
    mStack.mixer().video().update();
    disconnectWhenIdle();
}

void VideoRtpStream::pauseRtpReceive() {
    // Kept even if nothing is received yet, so that a later start is held back. Unlike
    // `stopRtpReceive`, this leaves the flows connected and the observer registered.
    mReceivePaused = true;
    if (!std::exchange(mReceiving, false)) return;
    mEngine.base->StopReceive(mChannel);  // reports go on
    mStack.mixer().video().update();
}

void VideoRtpStream::resumeRtpReceive() {
    if (!std::exchange(mReceivePaused, false) || mChannel < 0 || mReceiving) return;
    startReceive();
}

void VideoRtpStream::setKeyFrameRequestCallback(KeyFrameCallback callback) {
    mOnKeyFrameWanted = std::move(callback);
}

void VideoRtpStream::onKeyFrameWanted() {
    // The request was posted from another thread, and receiving may have stopped in the meantime.
    if (mReceiving && mOnKeyFrameWanted) mOnKeyFrameWanted();
}

// ---- The end

void VideoRtpStream::disconnectWhenIdle() {
    if (!mSending && !mReceiving) mFlows.disconnect();
}

void VideoRtpStream::shutdown(bool) {
    if (mChannel < 0) return;
    LOG_AT(Info, kStreamLog, "RtpStreamImpl::shutdown(): " << this);
    // Stopping and leaving the mixer need the channel, so it goes last. The mixer uses its number
    // to remove the target and to leave the conference. The flows are disconnected here in any
    // case, as both stop calls return early when their direction is not running, and before the
    // deletion, as their callbacks use the channel.
    stopRtpReceive();
    stopRtpSend();
    mStack.mixer().video().removeRtpStream(*this);
    mFlows.disconnect();
    mEngine.base->DeleteChannel(std::exchange(mChannel, -1));
}

// ---- Figures

std::uint32_t VideoRtpStream::getLocalSSRC() const {
    unsigned ssrc = 0;
    if (mChannel >= 0) mEngine.rtpRtcp->GetLocalSSRC(mChannel, ssrc);
    return ssrc;
}

std::uint32_t VideoRtpStream::getRtxSSRC() const {
    unsigned ssrc = 0;
    if (mChannel >= 0) mEngine.rtpRtcp->GetRtxSSRC(mChannel, ssrc);
    return ssrc;
}

resip::Tuple VideoRtpStream::getLocalTuple() const {
    return reTurn::toResipTuple(mFlows.rtp->getLocalTuple());
}

std::optional<std::int64_t> VideoRtpStream::getLastReceivedRtpTime() const {
    const std::int64_t ms = mChannel < 0 ? 0 : mEngine.rtpRtcp->LastReceived(mChannel);
    // 0 stands for no packet so far, or no channel, and is given as an empty value.
    return ms == 0 ? std::nullopt : std::optional(ms);
}

}  // namespace webrtc_recon
