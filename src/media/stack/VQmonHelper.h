#pragma once

#include <functional>
#include <optional>

#include "QualityReport.h"
#include "VoiceQuality.h"

namespace webrtc_recon {

class EngineInterfaces;

/// Watches over the sound that one channel receives, tells the peer (RFC 3611) and writes reports
/// for a collector. Phone's worker.
///
/// A call begins with its first packet and ends with `vqmonCallEnd`; then another may begin.
class VQmonHelper {
public:
    /// The latest of each kind; empty at first.
    struct Reports {
        resip::Data session;
        resip::Data interval;
    };

    /// Who is who at this moment.
    using Describe = std::function<void(QualityReport&)>;

    VQmonHelper(EngineInterfaces& engine, int channel, int intervalSeconds, Describe describe);

    // ---- What the engine reports. `outputs` counts the blocks of 10 ms since the latest loss or
    // the first packet.

    void onFirstPacketReceived();
    void onPacketsLost(int outputs, int packets);
    void onPacketsDiscarded(int outputs, int packets);
    void onTick(int outputs);
    void onRtcpXrReceived(const webrtc::RTCPVoIPMetric& metrics);

    void vqmonCallEnd();

    const Reports& reports() const { return mReports; }
    /// What the peer was told last.
    const std::optional<webrtc::RTCPVoIPMetric>& told() const { return mTold; }

private:
    /// What has come since a certain moment.
    struct Span {
        VoiceQuality quality;
        std::uint32_t packetsBefore, discardedBefore;
        int outputsBefore;  ///< and since the latest loss
    };
    struct Call {
        resip::Data codec;
        int payloadType, rate, packetMs;
        std::time_t start;
        std::uint64_t lastLossMs;  ///< or the start
        Span whole, interval;
    };
    Span begin(const resip::Data& codec, int packetMs, int outputs) const;
    int packets(const Span& span, int outputs) const {
        return (outputs - span.outputsBefore) * 10 / mCall->packetMs;
    }
    void onPacketsMissing(int outputs, int packets, void (VoiceQuality::*note)(int, int));
    webrtc::RTCPVoIPMetric measure(Span& span) const;
    resip::Data report(QualityReport::Kind kind, std::time_t since,
                       const webrtc::RTCPVoIPMetric& metrics) const;

    EngineInterfaces& mEngine;
    const int mChannel;
    const int mIntervalSeconds;
    const Describe mDescribe;

    std::optional<Call> mCall;
    std::time_t mIntervalStart = 0;
    std::uint64_t mLastReportMs = 0;
    std::optional<webrtc::RTCPVoIPMetric> mRemote;
    bool mRemoteIsNew = false;  ///< since the last interval report
    std::optional<webrtc::RTCPVoIPMetric> mTold;
    Reports mReports;
};

}  // namespace webrtc_recon
