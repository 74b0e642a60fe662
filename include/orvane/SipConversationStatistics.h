#pragma once

#include <orvane/SipConversationSettings.h>

#include <cstdint>

namespace Orvane {
namespace SipConversation {

enum CallQuality : int {
    CallQuality_Unknown = 0,
    CallQuality_Good = 1,
    CallQuality_Fair = 2,
    CallQuality_Poor = 3,
};

struct StreamStatistics {
    unsigned short fractionLost = 0;  ///< of 256, since the last report
    unsigned int cumulativeLost = 0;
    unsigned int extendedMax = 0;    ///< the highest sequence number
    unsigned int jitterSamples = 0;  ///< in the clock of the codec
    std::int64_t rttMs = 0;
};

struct StreamDataCounters {
    unsigned int bytesSent = 0;
    unsigned int packetsSent = 0;
    unsigned int bytesReceived = 0;
    unsigned int packetsReceived = 0;
};

/// The VoIP metrics of RFC 3611 4.7, in its units.
struct XRVoipMetrics {
    unsigned short lossRate = 0;
    unsigned short discardRate = 0;
    unsigned short burstDensity = 0;
    unsigned short gapDensity = 0;
    unsigned short burstDuration = 0;
    unsigned short gapDuration = 0;
    unsigned short roundTripDelay = 0;
    unsigned short endSystemDelay = 0;
    unsigned short signalLevel = 0;
    unsigned short noiseLevel = 0;
    unsigned short RERL = 0;
    unsigned short Gmin = 0;
    unsigned short Rfactor = 0;
    unsigned short extRfactor = 0;
    unsigned short MOSLQ = 0;
    unsigned short MOSCQ = 0;
    unsigned short RXconfig = 0;
    unsigned short JBnominal = 0;
    unsigned short JBmax = 0;
    unsigned short JBabsMax = 0;
};

/// The statistics summary of RFC 3611 4.6.
struct XRStatisticsSummary {
    unsigned short begin_seq = 0;
    unsigned short end_seq = 0;
    unsigned int lost_packets = 0;
    unsigned int dup_packets = 0;
    unsigned int min_jitter = 0;
    unsigned int max_jitter = 0;
    unsigned int mean_jitter = 0;
    unsigned int dev_jitter = 0;
    unsigned short min_ttl_or_hl = 0;
    unsigned short max_ttl_or_hl = 0;
    unsigned short mean_ttl_or_hl = 0;
    unsigned short dev_ttl_or_hl = 0;
};

struct MediaEndpoint {
    orv::string ipAddress;
    int port = 0;
};

/// What this side sends and hears. Fields that were not asked for are 0.
struct AudioStatistics {
    AudioCodec encoder;
    AudioCodec decoder;
    StreamStatistics streamStatistics;
    StreamDataCounters streamDataCounters;
    unsigned int maxJitterMs = 0;
    unsigned int averageJitterMs = 0;
    unsigned int discardedPackets = 0;  ///< that came too late
    XRVoipMetrics XRvoipMetrics;
    XRStatisticsSummary XRstatisticsSummary;  ///< empty: only the peer makes one
    orv::string intervalCallQualityReport;
    std::uint64_t callStartTimeNTP = 0;  ///< milliseconds since 1900
    MediaEndpoint endpoint;
};

/// What the peer reports of the sound that we send.
struct RemoteAudioStatistics {
    unsigned int sender_SSRC = 0;
    unsigned int source_SSRC = 0;
    StreamStatistics streamStatistics;
    XRVoipMetrics XRvoipMetrics;
    XRStatisticsSummary XRstatisticsSummary;
    MediaEndpoint endpoint;
    // Milliseconds of the media's clock; 0: never
    std::uint64_t lastRtcpReceived = 0;
    std::uint64_t lastRtcpXrReceived = 0;
    std::uint64_t lastSenderReportReceived = 0;
};

struct VideoStatistics {
    VideoCodec encoder;
    VideoCodec decoder;
    StreamStatistics streamStatistics;
    StreamDataCounters streamDataCounters;
    unsigned int totalBitrateSent = 0;
    unsigned int videoBitrateSent = 0;
    unsigned int fecBitrateSent = 0;
    unsigned int nackBitrateSent = 0;
    unsigned int discardedPackets = 0;
    unsigned int currentTargetBitrate = 0;
    MediaEndpoint endpoint;
};

struct RemoteVideoStatistics {
    StreamStatistics streamStatistics;
    MediaEndpoint endpoint;
    std::uint64_t lastRtcpReceived = 0;
    std::uint64_t lastSenderReportReceived = 0;
};

/// A local and a remote record for each stream.
struct ConversationStatistics {
    orv::vector<AudioStatistics> audioChannels;
    orv::vector<RemoteAudioStatistics> remoteAudioChannels;
    orv::vector<VideoStatistics> videoChannels;
    orv::vector<RemoteVideoStatistics> remoteVideoChannels;
    CallQuality callQuality = CallQuality_Unknown;
    short networkMos = -1;  ///< not measured
};

/// Rates are in 1/16384.
struct AudioJitterBufferStatistics {
    unsigned short currentBufferSizeMs = 0;
    unsigned short preferredBufferSizeMs = 0;
    bool jitterBurstsFound = false;
    unsigned short currentEffectivePacketLossRate = 0;
    unsigned short currentDiscardRate = 0;
    unsigned short currentSynthesizedAudioInsertRate = 0;
    unsigned short currentSynthesizedAudioPreemptiveInsertRate = 0;
    unsigned short currentAccelerateRate = 0;
    int clockDriftPPM = 0;
    int meanWaitingTimeMs = 0;
    int medianWaitingTimeMs = 0;
    int minWaitingTimeMs = 0;
    int maxWaitingTimeMs = 0;
    int addedSamples = 0;
};

struct VideoJitterBufferStatistics {
    unsigned int numDecodedKeyFrames = 0;
    unsigned int numDecodedDeltaFrames = 0;
    int currentBufferSizeMs = 0;
    unsigned short currentDiscardRate = 0;
};

struct JitterBufferStatistics {
    orv::vector<AudioJitterBufferStatistics> audioChannels;
    orv::vector<VideoJitterBufferStatistics> videoChannels;
};

}  // namespace SipConversation
}  // namespace Orvane
