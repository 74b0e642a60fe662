#pragma once

#include <cstdint>
#include <string>

#include "../CallStatistics.h"

namespace webrtc {
inline namespace engine {

class VideoEngine;

/// Hears what the peer reports about a stream of ours, on the module thread.
class RtcpStatisticsCallback {
public:
    virtual ~RtcpStatisticsCallback() = default;
    virtual void StatisticsUpdated(int channel, const ReportBlock& block) = 0;
};

/// How lost packets are made up for. Values below 1 leave the engine's own.
struct NackSettings {
    int maxNackListSize = -1;
    int maxPacketAgeToNack = -1;     ///< in packets
    int maxIncompleteTimeMs = -1;    ///< until a key frame is asked for instead
    int nackHistorySizeSender = -1;  ///< packets kept for the peer
};

/// bit/s in the last second.
struct SentRates {
    unsigned total = 0;
    unsigned video = 0;
    unsigned fec = 0;   ///< there is none
    unsigned nack = 0;  ///< sent again
};

/// RTP and RTCP of the channels.
class ViERTP_RTCP {
public:
    static ViERTP_RTCP* GetInterface(VideoEngine* engine);

    virtual int GetLocalSSRC(int channel, unsigned& ssrc) = 0;
    virtual int GetRtxSSRC(int channel, unsigned& ssrc) = 0;
    virtual int SetRTCPCName(int channel, const std::string& name) = 0;
    virtual int SetRTCPStatus(int channel, bool on) = 0;

    /// Asks the peer to send again what is missing. What the peer misses is always sent again.
    virtual int SetNACKStatus(int channel, bool on) = 0;
    virtual int SetNACKSettings(int channel, const NackSettings& settings) = 0;

    /// Keeps to the rate that the peer allows (TMMBR). On at first.
    virtual int SetObeyTMMBR(int channel, bool on) = 0;

    /// Tells the peer when each packet came, by the numbers in this extension of theirs; 0: does
    /// not.
    virtual int SetTransportNumbers(int channel, int extension) = 0;

    /// How key frames are asked for: 0 not at all, 1 by PLI, 3 by FIR.
    virtual int SetKeyFrameRequestMethod(int channel, int method) = 0;
    virtual int RequestKeyFrame(int channel) = 0;

    /// Packets that are sent again leave as RTX; `rtx` -1: as they were.
    virtual int SetRtxSendPayloadType(int channel, int rtx, int repairs) = 0;

    /// What sound needs of the send rate.
    virtual int SetReservedTransmitBitrate(int channel, int bitsPerSecond) = 0;

    virtual int RegisterSendChannelRtcpStatisticsCallback(int channel,
                                                          RtcpStatisticsCallback& callback) = 0;
    virtual int DeregisterSendChannelRtcpStatisticsCallback(int channel) = 0;

    /// Keeps the way open while no picture leaves, every 1 to 60 seconds.
    virtual int SetRTPKeepAliveStatus(int channel, bool on, int unknownPayloadType,
                                      int seconds) = 0;
    virtual int GetRTPKeepAliveStatus(int channel, bool& on, int& unknownPayloadType,
                                      int& seconds) = 0;

    virtual int GetRTPStatistics(int channel, CallStatistics& statistics) = 0;
    /// What the peer has last reported; -1 before.
    virtual int GetSentRTCPStatistics(int channel, ReportBlock& block) = 0;
    virtual int GetSentRates(int channel, SentRates& rates) = 0;

    /// When the latest packet came, by the EngineClock; 0: none.
    virtual std::int64_t LastReceived(int channel) = 0;

protected:
    ~ViERTP_RTCP() = default;
};

}  // namespace engine
}  // namespace webrtc
