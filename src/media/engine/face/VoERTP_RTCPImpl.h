/*
 * Declares the RTP and RTCP interface over a borrowed `EngineCore`, which must outlive it. The
 * class has no state besides that reference: settings, observers and statistics belong to the
 * channel that the number names. Observers are taken by reference and not owned, so they have to
 * live until they are deregistered.
 */
#pragma once

#include "../EngineCore.h"
#include "../VoERTP_RTCP.h"

namespace webrtc {
inline namespace engine {

class VoERTP_RTCPImpl final : public VoERTP_RTCP {
public:
    explicit VoERTP_RTCPImpl(EngineCore& core) : mCore(core) {}

    int GetLocalSSRC(int channel, unsigned& ssrc) override;
    int GetRemoteSSRC(int channel, unsigned& ssrc) override;
    int SetRTCP_CNAME(int channel, const std::string& name) override;
    int SetRTCPStatus(int channel, bool on) override;
    int GetRTCPStatistics(int channel, CallStatistics& statistics) override;
    int GetRTPStatistics(int channel, unsigned& averageJitterMs, unsigned& maxJitterMs,
                         unsigned& discardedPackets) override;
    int GetRemoteRTCPReportBlocks(int channel, std::vector<ReportBlock>& blocks) override;
    int RegisterRTCPObserver(int channel, VoERTCPPacketObserver& observer) override;
    int DeRegisterRTCPObserver(int channel) override;
    int SetRTPKeepaliveStatus(int channel, bool on, unsigned char unknownPayloadType,
                              int deltaTransmitTimeSeconds) override;
    int GetRTPKeepaliveStatus(int channel, bool& on, unsigned char& unknownPayloadType,
                              int& deltaTransmitTimeSeconds) override;
    int SendRTPKeepalive(int channel, int packetDelay) override;
    int SetRTCPVoipMetric(int channel, const RTCPVoIPMetric& metric) override;
    int SetRTCPXRStatisticsSummaryStatus(int channel, bool on) override;
    int GetRTCPXRVoipMetric(int channel, RTCPVoIPMetric& metric) override;
    int GetRTCPXRStatsSummary(int channel, StatisticsSummary& summary) override;
    // The time itself is returned here, so a caller must not compare it with 0 as it does with the
    // statuses above.
    std::int64_t LastReceived(int channel) override;
    // True when `ms` was written, which is the opposite of the int methods, where 0 means success.
    bool LastReceivedRtpTimeMs(int channel, std::int64_t& ms) override;

private:
    EngineCore& mCore;
};

}  // namespace engine
}  // namespace webrtc
