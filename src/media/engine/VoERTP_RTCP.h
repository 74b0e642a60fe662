#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "CallStatistics.h"
#include "Forward.h"

namespace webrtc {
inline namespace engine {

class VoERTCPPacketObserver {
public:
    virtual ~VoERTCPPacketObserver() = default;
    virtual void OnApplicationDataReceived(int channel, std::uint8_t subType, std::uint32_t name,
                                           const std::uint8_t* data, std::uint16_t length) = 0;
    virtual void OnXRVoIPMetricReceived(int channel, const RTCPVoIPMetric& metric) = 0;
};

/// A channel's RTP stream and its reports. Queries answer until `DeleteChannel`, and none changes
/// what the next one sees.
class VoERTP_RTCP {
public:
    static VoERTP_RTCP* GetInterface(VoiceEngine* engine);

    virtual int GetLocalSSRC(int channel, unsigned& ssrc) = 0;

    /// -1 until a packet came.
    virtual int GetRemoteSSRC(int channel, unsigned& ssrc) = 0;

    virtual int SetRTCP_CNAME(int channel, const std::string& name) = 0;

    /// On at first.
    virtual int SetRTCPStatus(int channel, bool on) = 0;

    virtual int GetRTCPStatistics(int channel, CallStatistics&) = 0;

    /// Since `CreateChannel`.
    virtual int GetRTPStatistics(int channel, unsigned& averageJitterMs, unsigned& maxJitterMs,
                                 unsigned& discardedPackets) = 0;

    /// The latest about our stream; may be empty.
    virtual int GetRemoteRTCPReportBlocks(int channel, std::vector<ReportBlock>&) = 0;

    virtual int RegisterRTCPObserver(int channel, VoERTCPPacketObserver&) = 0;
    virtual int DeRegisterRTCPObserver(int channel) = 0;

    /// Cannot be changed while the channel sends.
    virtual int SetRTPKeepaliveStatus(int channel, bool on, unsigned char unknownPayloadType,
                                      int deltaTransmitTimeSeconds) = 0;
    virtual int GetRTPKeepaliveStatus(int channel, bool& on, unsigned char& unknownPayloadType,
                                      int& deltaTransmitTimeSeconds) = 0;

    /// Returns 0; the first burst comes by itself.
    virtual int SendRTPKeepalive(int channel, int packetDelay) = 0;

    /// Sent once, in the next compound packet.
    virtual int SetRTCPVoipMetric(int channel, const RTCPVoIPMetric&) = 0;

    /// Puts a statistics summary into each compound packet.
    virtual int SetRTCPXRStatisticsSummaryStatus(int channel, bool on) = 0;

    /// The peer's latest; -1 when there is none.
    virtual int GetRTCPXRVoipMetric(int channel, RTCPVoIPMetric&) = 0;
    virtual int GetRTCPXRStatsSummary(int channel, StatisticsSummary&) = 0;

    /// `EngineClock::ms()` of the last RTCP packet; 0 for none, -1 without the channel.
    virtual std::int64_t LastReceived(int channel) = 0;

    /// The same of the last RTP packet; false when none came.
    virtual bool LastReceivedRtpTimeMs(int channel, std::int64_t& ms) = 0;

protected:
    ~VoERTP_RTCP() = default;
};

}  // namespace engine
}  // namespace webrtc
