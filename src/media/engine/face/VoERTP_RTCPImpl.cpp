/*
 * Answers the RTP and RTCP calls by looking up the channel and passing the request to its RTP
 * module, its jitter buffer or its observers. An unknown channel ends a call before anything else
 * happens, and the caller's variables stay as they were. Settings that are refused go through
 * `fail`, while values that have not arrived yet go through `hasNoAnswer`. Most calls return 0 or
 * -1, but the two that ask when something was last received return a time or a bool.
 */
#include "VoERTP_RTCPImpl.h"

#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {
int VoERTP_RTCPImpl::GetLocalSSRC(int id, unsigned& ssrc) {
    const auto channel = mCore.channel(id, "GetLocalSSRC");
    if (!channel) return -1;
    ssrc = channel->rtp().localSsrc();
    return 0;
}

int VoERTP_RTCPImpl::GetRemoteSSRC(int id, unsigned& ssrc) {
    const auto channel = mCore.channel(id, "GetRemoteSSRC");
    if (!channel) return -1;
    // Empty until the other side is known, which is why it is no plain number: `ssrc` is written
    // only when there is one.
    const auto remote = channel->rtp().remoteSsrc();
    if (!remote) return mCore.hasNoAnswer(9033, "GetRemoteSSRC() nothing was received");
    ssrc = *remote;
    return 0;
}

int VoERTP_RTCPImpl::SetRTCP_CNAME(int id, const std::string& name) {
    constexpr std::size_t kLongest = 255;  // RFC 3550 6.5
    const auto channel = mCore.channel(id, "SetRTCP_CNAME");
    if (!channel) return -1;
    // Counts bytes and not characters: 255 are accepted, 256 are not, and a letter that takes two
    // bytes in UTF-8 counts twice.
    if (name.size() > kLongest) return mCore.fail(8005, "SetRTCP_CNAME() name is too long");
    channel->rtp().setCname(name);
    return 0;
}

int VoERTP_RTCPImpl::SetRTCPStatus(int id, bool on) {
    const auto channel = mCore.channel(id, "SetRTCPStatus");
    if (!channel) return -1;
    channel->rtp().setRtcpEnabled(on);
    return 0;
}

int VoERTP_RTCPImpl::GetRTCPStatistics(int id, CallStatistics& statistics) {
    const auto channel = mCore.channel(id, "GetRTCPStatistics");
    if (!channel) return -1;
    statistics = channel->rtp().statistics();
    return 0;
}

int VoERTP_RTCPImpl::GetRTPStatistics(int id, unsigned& averageJitterMs, unsigned& maxJitterMs,
                                      unsigned& discardedPackets) {
    const auto channel = mCore.channel(id, "GetRTPStatistics");
    if (!channel) return -1;
    channel->rtp().jitter(averageJitterMs, maxJitterMs);
    // The jitter is measured by the RTP module, but packets are discarded by the jitter buffer, so
    // the answer is put together from both.
    discardedPackets = channel->jitter().discardedPackets();
    return 0;
}

int VoERTP_RTCPImpl::GetRemoteRTCPReportBlocks(int id, std::vector<ReportBlock>& blocks) {
    const auto channel = mCore.channel(id, "GetRemoteRTCPReportBlocks");
    if (!channel) return -1;
    blocks = channel->rtp().reportBlocks();
    return 0;
}

int VoERTP_RTCPImpl::RegisterRTCPObserver(int id, VoERTCPPacketObserver& observer) {
    const auto channel = mCore.channel(id, "RegisterRTCPObserver");
    if (!channel) return -1;
    // A second observer is refused instead of replacing the first, which would then hear nothing
    // more without knowing why.
    if (channel->observers().hasRtcpObserver()) {
        return mCore.fail(8088, "RegisterRTCPObserver() observer already enabled");
    }
    channel->observers().set(&observer);
    return 0;
}

int VoERTP_RTCPImpl::DeRegisterRTCPObserver(int id) {
    const auto channel = mCore.channel(id, "DeRegisterRTCPObserver");
    if (!channel) return -1;
    // The cast picks the overload for RTCP observers; the statistics observer of the same channel
    // is not touched.
    channel->observers().set(static_cast<VoERTCPPacketObserver*>(nullptr));
    return 0;
}

int VoERTP_RTCPImpl::SetRTPKeepaliveStatus(int id, bool on, unsigned char type, int seconds) {
    Trace::write(TraceKind::ApiCall, "VoiceEngine", id,
                 "SetRTPKeepaliveStatus(channel=%d, enable=%d, unknownPayloadType=%u, "
                 "deltaTransmitTimeSeconds=%d)",
                 id, on, type, seconds);
    const auto channel = mCore.channel(id, "SetRTPKeepaliveStatus");
    if (!channel) return -1;
    // Keepalive can be set up only while the channel is not sending; whoever wants to change it
    // has to stop sending first.
    if (mCore.transmit.has(*channel)) {
        return mCore.fail(8018, "SetRTPKeepaliveStatus() already sending");
    }
    constexpr int kMany = 1000;  // too many in any case; the module says so
    // Limited before the multiplication, so that a huge number of seconds cannot overflow an int:
    // 5 gives 5000 ms, 5000000 gives 1000000 ms, and -3 gives 0. Whether the result is acceptable
    // is left to the module.
    const int ms = std::clamp(seconds, 0, kMany) * 1000;
    if (channel->rtp().SetRTPKeepaliveStatus(on, type, ms) == 0) return 0;
    return mCore.fail(10026, "SetRTPKeepaliveStatus() failed to set RTP keepalive status");
}

int VoERTP_RTCPImpl::GetRTPKeepaliveStatus(int id, bool& on, unsigned char& type, int& seconds) {
    Trace::write(TraceKind::ApiCall, "VoiceEngine", id, "GetRTPKeepaliveStatus(channel=%d)", id);
    const auto channel = mCore.channel(id, "GetRTPKeepaliveStatus");
    if (!channel) return -1;
    // The module writes ints, so these stand between it and the narrower types of the interface.
    // The payload type and the time reach the caller only after success, whereas `on` is handed to
    // the module directly.
    int payloadType = 0, ms = 0;
    if (channel->rtp().RTPKeepaliveStatus(&on, &payloadType, &ms) != 0) {
        return mCore.fail(10026, "GetRTPKeepaliveStatus() failed to retrieve RTP keepalive status");
    }
    type = static_cast<unsigned char>(payloadType);
    // Whole seconds, rounded down: 1500 ms is reported as 1.
    seconds = ms / 1000;
    return 0;
}

int VoERTP_RTCPImpl::SendRTPKeepalive(int id, int packetDelay) {
    Trace::write(TraceKind::ApiCall, "VoiceEngine", id,
                 "SendRTPKeepalive(channel=%d, packetDelay=%d)", id, packetDelay);
    const auto channel = mCore.channel(id, "SetRTPKeepalive");
    if (!channel) return -1;
    if (channel->rtp().SendRTPKeepaliveNow(packetDelay) == 0) return 0;
    return mCore.fail(10026, "SendRTPKeepalive() failed to send RTP keepalive ");
}

int VoERTP_RTCPImpl::SetRTCPVoipMetric(int id, const RTCPVoIPMetric& metric) {
    Trace::write(TraceKind::ApiCall, "VoiceEngine", id, "SetRTCPVoipMetric(channel=%d)", id);
    const auto channel = mCore.channel(id, "SetRTCPVoipMetric");
    if (!channel) return -1;
    channel->rtp().setVoipMetric(metric);
    return 0;
}

int VoERTP_RTCPImpl::SetRTCPXRStatisticsSummaryStatus(int id, bool on) {
    Trace::write(TraceKind::ApiCall, "VoiceEngine", id,
                 "SetRTCPXRStatisticsSummaryStatus(channel=%d,enable=%d)", id, on);
    const auto channel = mCore.channel(id, "SetRTCPXRStatisticsSummaryStatus");
    if (!channel) return -1;
    channel->rtp().setStatisticsSummaryEnabled(on);
    return 0;
}

int VoERTP_RTCPImpl::GetRTCPXRVoipMetric(int id, RTCPVoIPMetric& metric) {
    Trace::write(TraceKind::ApiCall, "VoiceEngine", id, "GetRTCPXRVoipMetric(channel=%d)", id);
    const auto channel = mCore.channel(id, "GetRTCPXRVoipMetric");
    if (!channel) return -1;
    const auto received = channel->rtp().remoteVoipMetric();
    // Nothing has come from the other side yet. That is an answer too, so `metric` is left alone
    // instead of being filled with zeros.
    if (!received) {
        return mCore.hasNoAnswer(10026,
                                 "GetRemoteRtcpXrVoipMetric() failed to read RTCP XR VoIP metric.");
    }
    metric = *received;
    return 0;
}

int VoERTP_RTCPImpl::GetRTCPXRStatsSummary(int id, StatisticsSummary& summary) {
    Trace::write(TraceKind::ApiCall, "VoiceEngine", id, "GetRTCPXRStatsSummary(channel=%d)", id);
    const auto channel = mCore.channel(id, "GetRTCPXRStatsSummary");
    if (!channel) return -1;
    const auto received = channel->rtp().remoteStatisticsSummary();
    // As with the VoIP metric, `summary` is written only when one was received.
    if (!received) {
        return mCore.hasNoAnswer(
            10026, "GetRemoteRtcpXrStatsSummary() failed to read RTCP XR stats summary.");
    }
    summary = *received;
    return 0;
}

std::int64_t VoERTP_RTCPImpl::LastReceived(int id) {
    Trace::write(TraceKind::ApiCall, "VoiceEngine", id, "LastReceived(channel=%d)", id);
    const auto channel = mCore.channel(id, "LastReceived");
    // A time in milliseconds and not a status: -1 stands for a missing channel, and anything else
    // is what the RTP module holds for RTCP.
    return channel ? channel->rtp().lastRtcpMs() : -1;
}

bool VoERTP_RTCPImpl::LastReceivedRtpTimeMs(int id, std::int64_t& ms) {
    const auto channel = mCore.channel(id, "LastReceivedRtpTimeMs");
    // A time of 0 means that no RTP packet has come. False therefore covers both a missing channel
    // and a silent one, and `ms` keeps its old value in either case.
    if (!channel || channel->rtp().lastRtpMs() == 0) return false;
    ms = channel->rtp().lastRtpMs();
    return true;
}

}  // namespace engine
}  // namespace webrtc
