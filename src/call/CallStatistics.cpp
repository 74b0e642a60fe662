/*
 * Gathers the audio and video figures of a call from the media engine, joins them with those of
 * channels the call used before, and rates its quality. Each collect() makes a reader per stream,
 * which asks the engine for what the Choice names; withEarlier() then adds what carryOver() kept
 * in mEarlier. Audio figures go on to rate(), which compares them with the previous look to notice
 * when nothing arrives any more. carryOver() must run while the old streams still exist, because
 * it reads them through the same collect().
 */
#include "CallStatistics.h"

#include <algorithm>

#include "CallStreams.h"
#include "CallVideo.h"
#include "MediaConversion.h"
#include "base/Clock.h"
#include "base/LogSubsystem.h"
#include "media/codecs/CodecFactoryImpl.h"
#include "media/engine/VoECodec.h"
#include "media/engine/VoENetEqStats.h"
#include "media/engine/VoERTP_RTCP.h"
#include "media/engine/video/ViECodec.h"
#include "media/engine/video/ViERTP_RTCP.h"
#include "media/stack/CallQuality.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"
#include "media/stack/VideoRtpStream.h"

namespace Orvane {
namespace SipConversation {
namespace {

// Measured on the monotonic clock, so setting the system time neither hurries nor delays a look.
constexpr std::uint64_t kLeastIntervalMs = 3000;

/// The engine's record and ours name the same things in the same way.
template <typename Statistics>
StreamStatistics toStreamStatistics(const Statistics& from) {
    // Values are matched by position, here and in the converters below, so their order must follow
    // the target's members. Two swapped values of the same type would still compile. The template
    // serves both the engine's call statistics and the report blocks of the peer.
    return {from.fractionLost, from.cumulativeLost, from.extendedMax, from.jitterSamples,
            from.rttMs};
}

XRVoipMetrics toMetrics(const webrtc::RTCPVoIPMetric& m) {
    return {m.lossRate,    m.discardRate,    m.burstDensity,   m.gapDensity,  m.burstDuration,
            m.gapDuration, m.roundTripDelay, m.endSystemDelay, m.signalLevel, m.noiseLevel,
            m.RERL,        m.Gmin,           m.Rfactor,        m.extRfactor,  m.MOSLQ,
            m.MOSCQ,       m.RXconfig,       m.JBnominal,      m.JBmax,       m.JBabsMax};
}

XRStatisticsSummary toSummary(const webrtc::StatisticsSummary& s) {
    return {s.begin_seq,     s.end_seq,       s.lost_packets,   s.dup_packets,
            s.min_jitter,    s.max_jitter,    s.mean_jitter,    s.dev_jitter,
            s.min_ttl_or_hl, s.max_ttl_or_hl, s.mean_ttl_or_hl, s.dev_ttl_or_hl};
}

AudioJitterBufferStatistics toJitterBuffer(const webrtc::NetworkStatistics& n) {
    return {n.currentBufferSizeMs,
            n.preferredBufferSizeMs,
            n.jitterBurstsFound,
            n.currentEffectivePacketLossRate,
            n.currentDiscardRate,
            n.currentSynthesizedAudioInsertRate,
            n.currentSynthesizedAudioPreemptiveInsertRate,
            n.currentAccelerateRate,
            n.clockDriftPPM,
            n.meanWaitingTimeMs,
            n.medianWaitingTimeMs,
            n.minWaitingTimeMs,
            n.maxWaitingTimeMs,
            n.addedSamples};
}

MediaEndpoint toEndpoint(const resip::Tuple& tuple) {
    return {tuple.addressText(), tuple.getPort()};
}

/// Reads the figures of one channel.
class ChannelReader {
public:
    // Keeps references and dereferences the engine at once, so the engine must exist and the
    // stream and stack must outlive the reader. collect() checks the first and keeps readers as
    // locals.
    ChannelReader(const webrtc_recon::RtpStreamImpl& stream, webrtc_recon::MediaStackImpl& stack)
        : mStream(stream), mStack(stack), mEngine(*stack.engine()), mChannel(stream.channel()) {}

    // Codecs, interval report, start time and endpoint are read whatever the choice; figures that
    // were not chosen keep their initial values.
    AudioStatistics local(const CallStatistics::Choice& choice) const {
        AudioStatistics local;
        webrtc::CodecInst codec;
        // The engine answers 0 when it has filled the codec. On any other result the encoder or
        // decoder stays as it was initialised.
        if (mEngine.codec->GetSendCodec(mChannel, codec) == 0) local.encoder = named(codec);
        if (mEngine.codec->GetRecCodec(mChannel, codec) == 0) local.decoder = named(codec);
        local.intervalCallQualityReport = mStream.getVQmonIntervalReport();
        local.callStartTimeNTP = static_cast<std::uint64_t>(mStream.startTimeNtpMs());
        local.endpoint = toEndpoint(mStream.getLocalTuple());
        // One engine call yields both the jitter and the discarded packets, so either choice
        // brings it about.
        if (choice.network || choice.jitter) {
            mEngine.rtpRtcp->GetRTPStatistics(mChannel, local.averageJitterMs, local.maxJitterMs,
                                              local.discardedPackets);
        }
        webrtc::CallStatistics figures;
        // The choice is tested first, so the engine is not asked for RTCP figures nobody wants.
        // The packet counts set here are also what rate() and the weighting of the average jitter
        // in add() depend on.
        if (choice.network && mEngine.rtpRtcp->GetRTCPStatistics(mChannel, figures) == 0) {
            local.streamStatistics = toStreamStatistics(figures);
            local.streamDataCounters = {figures.bytesSent, figures.packetsSent,
                                        figures.bytesReceived, figures.packetsReceived};
            webrtc::RTCPVoIPMetric metrics;
            if (mStream.getRemoteRTCPXRVoipMetrics(metrics) == 0) {
                local.XRvoipMetrics = toMetrics(metrics);
            }
        }
        return local;
    }

    // Reads more than the choice asks for: rate() needs the peer's loss and the time of its last
    // RTCP even when the caller does not want remote figures. collect() drops the surplus
    // afterwards.
    RemoteAudioStatistics remote(const CallStatistics::Choice& choice) const {
        RemoteAudioStatistics remote;
        remote.endpoint = toEndpoint(mStream.getRemoteTuple());
        // A negative time is raised to 0 before the cast, as it would otherwise become a huge
        // unsigned number.
        remote.lastRtcpReceived = static_cast<std::uint64_t>(
            std::max<std::int64_t>(mEngine.rtpRtcp->LastReceived(mChannel), 0));
        std::vector<webrtc::ReportBlock> blocks;
        mEngine.rtpRtcp->GetRemoteRTCPReportBlocks(mChannel, blocks);
        // Only the first report block is used. Its presence is also what dates the sender report,
        // with the time of the last RTCP of whatever kind.
        if (!blocks.empty()) {
            remote.sender_SSRC = blocks.front().sender_SSRC;
            remote.source_SSRC = blocks.front().source_SSRC;
            remote.streamStatistics = toStreamStatistics(blocks.front());
            remote.lastSenderReportReceived = remote.lastRtcpReceived;
        }
        if (!choice.remote) return remote;  // the rest is not rated
        webrtc::RTCPVoIPMetric metrics;
        // The metrics and the summary may each be absent without the other; either one is enough
        // to set the XR time, again taken from the last RTCP.
        if (mEngine.rtpRtcp->GetRTCPXRVoipMetric(mChannel, metrics) == 0) {
            remote.XRvoipMetrics = toMetrics(metrics);
            remote.lastRtcpXrReceived = remote.lastRtcpReceived;
        }
        webrtc::StatisticsSummary summary;
        if (mEngine.rtpRtcp->GetRTCPXRStatsSummary(mChannel, summary) == 0) {
            remote.XRstatisticsSummary = toSummary(summary);
            remote.lastRtcpXrReceived = remote.lastRtcpReceived;
        }
        return remote;
    }

    AudioJitterBufferStatistics jitterBuffer() const {
        webrtc::NetworkStatistics figures;
        mEngine.netEqStats->GetNetworkStatistics(mChannel, figures);
        return toJitterBuffer(figures);
    }

private:
    AudioCodec named(const webrtc::CodecInst& codec) const {
        AudioCodec result = toAudioCodec(codec);
        // Looked up by name and frequency together, as one codec name can exist at several rates.
        // A codec the factory does not know keeps what toAudioCodec() gave it.
        const auto known = mStack.codecs().getAudioCodecByName(codec.plname, codec.plfreq);
        if (known) result.displayName = known->facts.displayName;
        return result;
    }

    const webrtc_recon::RtpStreamImpl& mStream;
    webrtc_recon::MediaStackImpl& mStack;
    webrtc_recon::EngineInterfaces& mEngine;
    const int mChannel;
};

/// Reads the figures of the pictures.
class VideoReader {
public:
    VideoReader(const webrtc_recon::VideoRtpStream& stream, webrtc_recon::MediaStackImpl& stack)
        : mStream(stream),
          mCodecs(stack.codecs()),
          mEngine(stack.engine()->video()),
          mChannel(stream.channel()) {
        // Read once, so that local() and jitterBuffer() speak of the same moment.
        mEngine.codec->GetReceiveStatistics(mChannel, mReceived);
    }

    VideoStatistics local(const CallStatistics::Choice& choice) const {
        VideoStatistics local;
        webrtc::VideoCodec codec;
        if (mEngine.codec->GetSendCodec(mChannel, codec) == 0) local.encoder = named(codec);
        if (mEngine.codec->GetRecCodec(mChannel, codec) == 0) local.decoder = named(codec);
        // What comes is up to the peer.
        local.decoder.width = static_cast<unsigned>(mReceived.width);
        local.decoder.height = static_cast<unsigned>(mReceived.height);
        // Without a measured rate the value from the codec settings stands, whereas width and
        // height are replaced in any case.
        if (mReceived.frameRate > 0) {
            local.decoder.maxFramerate = static_cast<unsigned>(mReceived.frameRate);
        }
        mEngine.codec->GetTargetBitrate(mChannel, local.currentTargetBitrate);
        local.endpoint = toEndpoint(mStream.getLocalTuple());
        // The received statistics are already at hand, but the discarded packets are passed on
        // only with the network figures they belong to.
        if (!choice.network) return local;
        webrtc::CallStatistics figures;
        mEngine.rtpRtcp->GetRTPStatistics(mChannel, figures);
        local.streamStatistics = toStreamStatistics(figures);
        local.streamDataCounters = {figures.bytesSent, figures.packetsSent, figures.bytesReceived,
                                    figures.packetsReceived};
        webrtc::SentRates rates;
        mEngine.rtpRtcp->GetSentRates(mChannel, rates);
        local.totalBitrateSent = rates.total;
        local.videoBitrateSent = rates.video;
        local.fecBitrateSent = rates.fec;
        local.nackBitrateSent = rates.nack;
        local.discardedPackets = mReceived.discardedPackets;
        return local;
    }

    RemoteVideoStatistics remote(const CallStatistics::Choice& choice) const {
        RemoteVideoStatistics remote;
        remote.endpoint = toEndpoint(mStream.getRemoteTuple());
        // Unlike the audio side, nothing further is needed here when remote figures are not
        // chosen, because video does not enter the rating.
        if (!choice.remote) return remote;
        remote.lastRtcpReceived =
            static_cast<std::uint64_t>(mEngine.rtpRtcp->LastReceived(mChannel));
        webrtc::ReportBlock block;
        if (mEngine.rtpRtcp->GetSentRTCPStatistics(mChannel, block) == 0) {
            remote.streamStatistics = toStreamStatistics(block);
            remote.lastSenderReportReceived = remote.lastRtcpReceived;
        } else {
            LOG_AT(Debug, LogSubsystem::SIP_CALL, "Video GetSentRTCPStatistics not available");
        }
        return remote;
    }

    // Takes the figures after withEarlier() has joined them, so the discard rate covers the
    // earlier channels too when network figures were chosen.
    VideoJitterBufferStatistics jitterBuffer(const VideoStatistics& local) const {
        constexpr std::uint64_t kAll = 16384, kMost = 65535;
        const unsigned received = local.streamDataCounters.packetsReceived;
        // The share of discarded packets in units of 1/16384: 25 discarded against 1000 received
        // give 25 * 16384 / 1000 = 409, about 2.5 %. With nothing received the result is 0, which
        // avoids dividing by zero. The product is formed in 64 bits, and the cap keeps the cast to
        // unsigned short from wrapping once discards reach four times the received packets.
        const std::uint64_t discarded =
            received ? std::min(local.discardedPackets * kAll / received, kMost) : 0;
        return {mReceived.keyFrames, mReceived.deltaFrames, mReceived.delayMs,
                static_cast<unsigned short>(discarded)};
    }

private:
    VideoCodec named(const webrtc::VideoCodec& codec) const {
        VideoCodec result = toVideoCodec(codec);
        const auto known = mCodecs.getVideoCodecByName(result.plName);
        if (known) result.displayName = known->facts.displayName;
        return result;
    }

    const webrtc_recon::VideoRtpStream& mStream;
    const webrtc_recon::CodecFactoryImpl& mCodecs;
    webrtc_recon::VideoInterfaces& mEngine;
    const int mChannel;
    // Filled in the constructor body, after mEngine and mChannel are set.
    webrtc::VideoReceiveStatistics mReceived;
};

void add(StreamDataCounters& sum, const StreamDataCounters& earlier) {
    sum.bytesSent += earlier.bytesSent;
    sum.packetsSent += earlier.packetsSent;
    sum.bytesReceived += earlier.bytesReceived;
    sum.packetsReceived += earlier.packetsReceived;
}

// Joins an earlier channel into the present one. Counts are summed and the maximum is kept, while
// momentary values such as round trip time and fraction lost stay those of the present channel.
void add(AudioStatistics& sum, const AudioStatistics& earlier, const CallStatistics::Choice& what) {
    // The call began with its first channel, so the earlier start time wins over that of the
    // present stream.
    if (earlier.callStartTimeNTP != 0) sum.callStartTimeNTP = earlier.callStartTimeNTP;
    if (!what.network && !what.jitter) return;
    sum.maxJitterMs = std::max(sum.maxJitterMs, earlier.maxJitterMs);
    sum.discardedPackets += earlier.discardedPackets;
    // The average needs packet counts as weights, and those are read only with the network
    // figures. With jitter alone it remains that of the present channel.
    if (!what.network) return;
    const std::uint64_t before = earlier.streamDataCounters.packetsReceived;
    const std::uint64_t since = sum.streamDataCounters.packetsReceived;
    // Weighted by packets: 20 ms over 100 earlier packets and 10 ms over 300 since give (2000 +
    // 3000) / 400 = 12 ms, rounded down. If neither channel received anything there is no weight
    // to divide by, and the average is left alone.
    if (before + since > 0) {
        sum.averageJitterMs = static_cast<unsigned>(
            (earlier.averageJitterMs * before + sum.averageJitterMs * since) / (before + since));
    }
    sum.streamStatistics.cumulativeLost += earlier.streamStatistics.cumulativeLost;
    add(sum.streamDataCounters, earlier.streamDataCounters);
}

void add(VideoStatistics& sum, const VideoStatistics& earlier, const CallStatistics::Choice& what) {
    if (!what.network) return;
    sum.streamStatistics.cumulativeLost += earlier.streamStatistics.cumulativeLost;
    add(sum.streamDataCounters, earlier.streamDataCounters);
    sum.discardedPackets += earlier.discardedPackets;
}

/// What the peer reports.
template <typename Remote>
void add(Remote& sum, const Remote& earlier, const CallStatistics::Choice& what) {
    // Taken for both remote types. For AudioStatistics and VideoStatistics the plain overloads
    // above match equally well, and a plain function is preferred to a template.
    if (what.remote) sum.streamStatistics.cumulativeLost += earlier.streamStatistics.cumulativeLost;
}

template <typename Channel>
Channel withEarlier(Channel channel, const orv::vector<Channel>& earlier,
                    const CallStatistics::Choice& what) {
    // The earlier list is empty until carryOver() has found a channel of this kind; it holds at
    // most one entry, because collect() adds one per kind.
    if (!earlier.empty()) add(channel, earlier.front(), what);
    return channel;
}

}  // namespace

// To be called once per set of channels, before they are replaced. Looking at the same channels
// again afterwards would count their packets twice. It asks for everything, so it also rates and
// logs like any other look.
void CallStatistics::carryOver(const CallStreams& streams, const CallVideo& video,
                               webrtc_recon::MediaStackImpl& stack) {
    const auto figures = collect(streams, video, stack, {true, true, true});
    // Replaces rather than adds, since collect() has already joined the previous mEarlier: after
    // channels with 100, 200 and 50 packets it holds 350. With no stream or engine to read, the
    // old figures are kept.
    if (figures) mEarlier = figures->conversationStatistics;
}

// A yes also starts the next interval, so ask only when ready to collect. After a yes at 10000 ms
// the answer is no up to 12999 and yes again from 13000. The interval runs from the actual look,
// so a late one does not cause several in quick succession.
bool CallStatistics::isDue() {
    const std::uint64_t now = resip::Clock::monoMs();
    if (now < mNextMs) return false;
    mNextMs = now + kLeastIntervalMs;
    return true;
}

CallQuality CallStatistics::rate(const Figures& figures) {
    // Tested before the empty counters, so a call in which nothing has ever moved ends up as poor
    // and not as unknown for good.
    if (figures.staleLooks > 3) return CallQuality_Poor;
    if (figures.received == 0 && figures.sent == 0) return CallQuality_Unknown;
    // The worse direction counts. Loss is on a scale up to 255 and the division rounds down: 12
    // gives 4 % and can still be good, 13 gives 5 % and is fair, 40 gives 15 % and is still fair,
    // 41 gives 16 % and is poor.
    const unsigned percent = std::max(figures.lossHere, figures.lossThere) * 100 / 255;
    if (percent > 15 || figures.rttMs > 750) return CallQuality_Poor;
    // Loss and delay are judged separately and the worse one decides: no loss with 500 to 750 ms
    // round trip is fair, above 750 ms it is poor.
    if (percent >= 5 || figures.rttMs >= 500) return CallQuality_Fair;
    return CallQuality_Good;
}

void CallStatistics::rate(const AudioStatistics& local, const RemoteAudioStatistics& remote) {
    const unsigned received = local.streamDataCounters.packetsReceived;
    // Stale means that neither a packet nor an RTCP report has come since the last look. One of
    // them is enough to start again at 0, as with a held call that still sends reports. The fourth
    // stale look in a row takes the count past 3 and makes the quality poor.
    const bool isStale = received == mReceived && remote.lastRtcpReceived == mLastRtcp;
    mStaleLooks = isStale ? mStaleLooks + 1 : 0;
    mReceived = received;
    mLastRtcp = remote.lastRtcpReceived;
    mQuality =
        rate({local.streamStatistics.fractionLost, remote.streamStatistics.fractionLost, received,
              local.streamDataCounters.packetsSent, local.streamStatistics.rttMs, mStaleLooks});
}

// Shows mStaleLooks and mQuality from the object, not from the event, so it has to run after
// rate() to match the figures beside them.
void CallStatistics::log(const ConversationStatisticsUpdatedEvent& event) const {
    const ConversationStatistics& figures = event.conversationStatistics;
    const auto& jitter = event.jitterBufferStatistics.audioChannels;
    for (const AudioStatistics& audio : figures.audioChannels) {
        LOG_AT(Info, LogSubsystem::SIP_CALL,
               "=========== Brief audio stats: incoming fraction lost: ("
                   << audio.streamStatistics.fractionLost
                   << "/256), rttMs: " << audio.streamStatistics.rttMs << ", currentJbSizeMs: "
                   << (jitter.empty() ? "n/a" : std::to_string(jitter.front().currentBufferSizeMs))
                   << ", packets received: " << audio.streamDataCounters.packetsReceived
                   << ", packets sent: " << audio.streamDataCounters.packetsSent
                   << ", numIntvWithoutUpdate: " << mStaleLooks
                   << ", call quality: " << getCallQualityText(mQuality));
    }
    for (const VideoStatistics& video : figures.videoChannels) {
        LOG_AT(Info, LogSubsystem::SIP_CALL,
               "=========== Brief video stats: incoming fraction lost: ("
                   << video.streamStatistics.fractionLost
                   << "/256) packets received: " << video.streamDataCounters.packetsReceived
                   << " packets sent: " << video.streamDataCounters.packetsSent);
    }
}

std::optional<ConversationStatisticsUpdatedEvent> CallStatistics::collect(
    const CallStreams& streams, const CallVideo& video, webrtc_recon::MediaStackImpl& stack,
    const Choice& choice) {
    const auto stream = streams.audio();
    const auto pictures = video.stream();
    // The engine is checked here for both readers, which use it unchecked. One kind of stream is
    // enough for an event; the lists of the other kind then stay empty.
    if ((!stream && !pictures) || !stack.engine()) return std::nullopt;
    ConversationStatisticsUpdatedEvent event;
    if (stream) collect(*stream, stack, choice, event);
    if (pictures) {
        const VideoReader reader(*pictures, stack);
        const VideoStatistics local =
            withEarlier(reader.local(choice), mEarlier.videoChannels, choice);
        event.conversationStatistics.videoChannels.push_back(local);
        event.conversationStatistics.remoteVideoChannels.push_back(
            withEarlier(reader.remote(choice), mEarlier.remoteVideoChannels, choice));
        if (choice.jitter) {
            event.jitterBufferStatistics.videoChannels.push_back(reader.jitterBuffer(local));
        }
    }
    // Comes last, so that the line can include the jitter buffer size if that was chosen;
    // otherwise it says "n/a".
    if (choice.network) log(event);
    return event;
}

void CallStatistics::collect(const webrtc_recon::RtpStreamImpl& stream,
                             webrtc_recon::MediaStackImpl& stack, const Choice& choice,
                             ConversationStatisticsUpdatedEvent& event) {
    const ChannelReader reader(stream, stack);
    const AudioStatistics local = withEarlier(reader.local(choice), mEarlier.audioChannels, choice);
    const RemoteAudioStatistics remote =
        withEarlier(reader.remote(choice), mEarlier.remoteAudioChannels, choice);
    // Without network figures the packet counts would be missing and the look could pass for a
    // stale one, so mQuality keeps its last value.
    if (choice.network) rate(local, remote);

    event.conversationStatistics.audioChannels.push_back(local);
    // The loss and RTCP time fetched for the rating go no further unless remote figures were
    // chosen; the endpoint is always given.
    event.conversationStatistics.remoteAudioChannels.push_back(
        choice.remote ? remote : RemoteAudioStatistics{.endpoint = remote.endpoint});
    event.conversationStatistics.callQuality = mQuality;
    if (choice.jitter) {
        event.jitterBufferStatistics.audioChannels.push_back(reader.jitterBuffer());
    }
}

}  // namespace SipConversation
}  // namespace Orvane
