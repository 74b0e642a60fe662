/*
 * Keeps quality figures for the sound a channel receives, over the whole call and over the current
 * interval. The first packet opens a call with two equal spans; losses, discards and ticks then
 * update both, using the engine's count of 10 ms blocks since the latest loss. When an interval is
 * over, a tick gives the whole call's figures to the engine for the peer, writes an interval
 * report and starts a new interval span. Ending the call writes the session report and drops the
 * call, after which events about packets are ignored until another first packet.
 */
#include "VQmonHelper.h"

#include "EngineInterfaces.h"
#include "StreamLog.h"
#include "base/Clock.h"
#include "media/engine/CodecInst.h"
#include "media/engine/VoECodec.h"
#include "media/engine/VoENetEqStats.h"
#include "media/engine/VoERTP_RTCP.h"

namespace webrtc_recon {

VQmonHelper::VQmonHelper(EngineInterfaces& engine, int channel, int intervalSeconds,
                         Describe describe)
    : mEngine(engine),
      mChannel(channel),
      mIntervalSeconds(intervalSeconds),
      mDescribe(std::move(describe)) {}

void VQmonHelper::onFirstPacketReceived() {
    webrtc::CodecInst codec;
    // A running call is not restarted. A codec without a clock rate is turned away because the
    // next line divides by that rate.
    if (mCall || mEngine.codec->GetRecCodec(mChannel, codec) != 0 || codec.plfreq == 0) return;
    // 160 samples at 8000 Hz give 20 ms. The minimum of 10 keeps packets(), which divides by this
    // value, away from zero.
    const int packetMs = std::max(codec.pacsize * 1000 / codec.plfreq, 10);
    const std::time_t now = std::time(nullptr);
    // Counting from now makes the first interval report wait a full interval.
    mLastReportMs = resip::Clock::monoMs();
    const Span span = begin(codec.plname, packetMs, 0);
    mCall.emplace(
        Call{codec.plname, codec.pltype, codec.plfreq, packetMs, now, mLastReportMs, span, span});
    // What the peer measured in an earlier call must not show up in the reports of this one.
    mRemote.reset();
    mIntervalStart = now;
}

// Notes the engine's running totals, so that measure() can subtract what came before the span.
// Codec and packet length are passed in because the first span is made while mCall is still empty.
VQmonHelper::Span VQmonHelper::begin(const resip::Data& codec, int packetMs, int outputs) const {
    webrtc::CallStatistics statistics;
    mEngine.rtpRtcp->GetRTCPStatistics(mChannel, statistics);
    unsigned averageJitterMs = 0, maxJitterMs = 0, discarded = 0;
    mEngine.rtpRtcp->GetRTPStatistics(mChannel, averageJitterMs, maxJitterMs, discarded);
    return {VoiceQuality(codec, packetMs), statistics.packetsReceived, discarded, outputs};
}

void VQmonHelper::onPacketsLost(int outputs, int lost) {
    onPacketsMissing(outputs, lost, &VoiceQuality::lost);
}

void VQmonHelper::onPacketsDiscarded(int outputs, int discarded) {
    onPacketsMissing(outputs, discarded, &VoiceQuality::discarded);
}

// The blocks since the latest loss hold what is missing now, too: it was played as something else.
void VQmonHelper::onPacketsMissing(int outputs, int missing, void (VoiceQuality::*note)(int, int)) {
    if (!mCall) return;
    // With 20 ms packets, 50 blocks are 25 packets; if 2 are missing, 23 came before them. An
    // interval that began at block 30 sees 10 packets, hence 8 and 2.
    for (Span* const span : {&mCall->whole, &mCall->interval}) {
        (span->quality.*note)(packets(*span, outputs) - missing, missing);
        // The engine counts blocks anew from this loss, so an offset into the old count no longer
        // applies.
        span->outputsBefore = 0;
    }
    // vqmonCallEnd() works out from this time how much came after the latest loss.
    mCall->lastLossMs = resip::Clock::monoMs();
}

void VQmonHelper::onTick(int outputs) {
    if (!mCall) return;
    for (Span* const span : {&mCall->whole, &mCall->interval}) {
        // The figure covers the whole run since the latest loss or the span's start, not just what
        // came since the previous tick.
        span->quality.setReceived(packets(*span, outputs));
    }
    constexpr int kShortestSeconds = 5;  // now and then two ticks come close together
    // A setting of 0 or 3 seconds therefore acts as 5.
    const auto seconds = static_cast<std::uint64_t>(std::max(mIntervalSeconds, kShortestSeconds));
    const std::uint64_t now = resip::Clock::monoMs();
    if (now - mLastReportMs < seconds * 1000) return;
    mLastReportMs = now;

    // The peer gets figures for the whole call, while the interval report below covers only its
    // own span.
    mTold = measure(mCall->whole);
    mEngine.rtpRtcp->SetRTCPVoipMetric(mChannel, *mTold);
    mReports.interval =
        report(QualityReport::Kind::Interval, mIntervalStart, measure(mCall->interval));
    LOG_AT(Info, kStreamLog,
           "VQmonUtilSIPCreateIntervalReport result for term pt " << mChannel << ": "
                                                                  << mReports.interval);
    mIntervalStart = std::time(nullptr);
    // Only after the report, which still needs the old span. The current block count becomes the
    // offset: with 20 ms packets, a start at block 1000 and a tick at 1500 make 250 packets.
    mCall->interval = begin(mCall->codec, mCall->packetMs, outputs);
    // Unless the peer sends new figures, the next interval report goes without them.
    mRemoteIsNew = false;
}

void VQmonHelper::onRtcpXrReceived(const webrtc::RTCPVoIPMetric& metrics) {
    LOG_AT(Info, kStreamLog,
           "Received RTCP XR VoIP Metric: channel="
               << mChannel << ", lossRate=" << int(metrics.lossRate)
               << ", discardRate=" << int(metrics.discardRate) << ", MOSCQ=" << int(metrics.MOSCQ)
               << ", MOSLQ=" << int(metrics.MOSLQ));
    mRemote = metrics;
    mRemoteIsNew = true;
}

void VQmonHelper::vqmonCallEnd() {
    if (!mCall) return;
    // The latest tick may be ten seconds old.
    const auto sinceLossMs = static_cast<int>(resip::Clock::monoMs() - mCall->lastLossMs);
    VoiceQuality& quality = mCall->whole.quality;
    // Clock time stands in for the block count: 4000 ms since the latest loss, at 20 ms a packet,
    // make 200 packets. Without a loss, the time runs from the call's start.
    quality.setReceived(sinceLossMs / mCall->packetMs);
    mTold = measure(mCall->whole);
    mReports.session = report(QualityReport::Kind::Session, mCall->start, *mTold);
    LOG_AT(Info, kStreamLog,
           "VQmonUtilSIPCreateSessionReport result for term pt " << mChannel << ": "
                                                                 << mReports.session);
    LOG_AT(Debug, kStreamLog,
           "vqmonCallEnd; mLostPackets: " << quality.lostPackets()
                                          << ", mDiscardedPackets: " << quality.discardedPackets());
    // Comes last, because report() reads mCall and `quality` refers into it.
    mCall.reset();
}

// Adds the engine's totals to the span before computing its metrics. If the engine has discarded
// 12 packets, 4 of them before the span and 3 already noted in it, the remaining 5 are passed on
// as discarded.
webrtc::RTCPVoIPMetric VQmonHelper::measure(Span& span) const {
    VoiceQuality::Delay delay;
    webrtc::CallStatistics statistics;
    unsigned averageJitterMs = 0, maxJitterMs = 0, discarded = 0;
    // If either query fails, the round trip keeps its default and the span its earlier arrival
    // counts.
    if (mEngine.rtpRtcp->GetRTCPStatistics(mChannel, statistics) == 0 &&
        mEngine.rtpRtcp->GetRTPStatistics(mChannel, averageJitterMs, maxJitterMs, discarded) == 0) {
        delay.roundTripMs = static_cast<int>(statistics.rttMs);
        // The engine counts as discarded what came too late, too, but has reported it as lost.
        span.quality.setArrived(statistics.packetsReceived - span.packetsBefore,
                                discarded - span.discardedBefore - span.quality.discardedPackets());
    }
    webrtc::NetworkStatistics network;
    if (mEngine.netEqStats->GetNetworkStatistics(mChannel, network) == 0) {
        delay.bufferMs = network.currentBufferSizeMs;
    }
    return span.quality.metrics(delay);
}

// Needs a running call, since codec and packet length are read from mCall.
resip::Data VQmonHelper::report(QualityReport::Kind kind, std::time_t since,
                                const webrtc::RTCPVoIPMetric& metrics) const {
    QualityReport report;
    report.kind = kind;
    // Runs after the kind is set, so the callback can see it, and before the fields below, which
    // overwrite anything it put there.
    mDescribe(report);
    mEngine.rtpRtcp->GetLocalSSRC(mChannel, report.local.ssrc);
    mEngine.rtpRtcp->GetRemoteSSRC(mChannel, report.remote.ssrc);
    report.period = {since, std::time(nullptr)};
    report.codec = mCall->codec;
    report.payloadType = mCall->payloadType;
    report.rate = mCall->rate;
    report.packetMs = mCall->packetMs;
    report.localMetrics = metrics;
    // A session report takes the peer's latest figures however old they are; an interval report
    // takes them only if they came since the previous one.
    if (kind == QualityReport::Kind::Session || mRemoteIsNew) report.remoteMetrics = mRemote;
    return report.text();
}

}  // namespace webrtc_recon
