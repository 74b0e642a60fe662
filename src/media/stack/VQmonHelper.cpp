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
    if (mCall || mEngine.codec->GetRecCodec(mChannel, codec) != 0 || codec.plfreq == 0) return;
    const int packetMs = std::max(codec.pacsize * 1000 / codec.plfreq, 10);
    const std::time_t now = std::time(nullptr);
    mLastReportMs = resip::Clock::monoMs();
    webrtc::CallStatistics statistics;
    mEngine.rtpRtcp->GetRTCPStatistics(mChannel, statistics);
    mCall.emplace(Call{VoiceQuality(codec.plname, packetMs), codec.plname, codec.pltype,
                       codec.plfreq, packetMs, now, mLastReportMs, statistics.packetsReceived,
                       discardedPackets()});
    mRemote.reset();
    mIntervalStart = now;
}

// The blocks since the latest loss hold what was lost now, too: it was played as something else.
void VQmonHelper::onPacketsLost(int outputs, int lost) {
    if (!mCall) return;
    mCall->quality.lost(packets(outputs) - lost, lost);
    mCall->lastLossMs = resip::Clock::monoMs();
}

void VQmonHelper::onPacketsDiscarded(int outputs, int discarded) {
    if (!mCall) return;
    mCall->quality.discarded(packets(outputs) - discarded, discarded);
    mCall->lastLossMs = resip::Clock::monoMs();
}

void VQmonHelper::onTick(int outputs) {
    if (!mCall) return;
    mCall->quality.setReceived(packets(outputs));
    const std::uint64_t now = resip::Clock::monoMs();
    if (now - mLastReportMs < static_cast<std::uint64_t>(mIntervalSeconds) * 1000) return;
    mLastReportMs = now;

    mTold = measure();
    mEngine.rtpRtcp->SetRTCPVoipMetric(mChannel, *mTold);
    mReports.interval = report(QualityReport::Kind::Interval, mIntervalStart);
    LOG_AT(Info, kStreamLog,
           "VQmonUtilSIPCreateIntervalReport result for term pt " << mChannel << ": "
                                                                  << mReports.interval);
    mIntervalStart = std::time(nullptr);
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
    mCall->quality.setReceived(sinceLossMs / mCall->packetMs);
    mTold = measure();
    mReports.session = report(QualityReport::Kind::Session, mCall->start);
    LOG_AT(Info, kStreamLog,
           "VQmonUtilSIPCreateSessionReport result for term pt " << mChannel << ": "
                                                                 << mReports.session);
    LOG_AT(Debug, kStreamLog,
           "vqmonCallEnd; mLostPackets: " << mCall->quality.lostPackets() << ", mDiscardedPackets: "
                                          << mCall->quality.discardedPackets());
    mCall.reset();
}

/// Also those that came too late, which the engine reports as lost.
std::uint32_t VQmonHelper::discardedPackets() const {
    unsigned averageJitterMs = 0, maxJitterMs = 0, discarded = 0;
    mEngine.rtpRtcp->GetRTPStatistics(mChannel, averageJitterMs, maxJitterMs, discarded);
    return discarded;
}

webrtc::RTCPVoIPMetric VQmonHelper::measure() {
    VoiceQuality::Delay delay;
    webrtc::CallStatistics statistics;
    if (mEngine.rtpRtcp->GetRTCPStatistics(mChannel, statistics) == 0) {
        delay.roundTripMs = static_cast<int>(statistics.rttMs);
        mCall->quality.setArrived(
            statistics.packetsReceived - mCall->packetsBefore,
            discardedPackets() - mCall->discardedBefore - mCall->quality.discardedPackets());
    }
    webrtc::NetworkStatistics network;
    if (mEngine.netEqStats->GetNetworkStatistics(mChannel, network) == 0) {
        delay.bufferMs = network.currentBufferSizeMs;
    }
    return mCall->quality.metrics(delay);
}

resip::Data VQmonHelper::report(QualityReport::Kind kind, std::time_t since) const {
    QualityReport report;
    report.kind = kind;
    mDescribe(report);
    mEngine.rtpRtcp->GetLocalSSRC(mChannel, report.local.ssrc);
    mEngine.rtpRtcp->GetRemoteSSRC(mChannel, report.remote.ssrc);
    report.period = {since, std::time(nullptr)};
    report.codec = mCall->codec;
    report.payloadType = mCall->payloadType;
    report.rate = mCall->rate;
    report.packetMs = mCall->packetMs;
    report.localMetrics = *mTold;
    if (kind == QualityReport::Kind::Session || mRemoteIsNew) report.remoteMetrics = mRemote;
    return report.text();
}

}  // namespace webrtc_recon
