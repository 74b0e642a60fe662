#pragma once

#include <cstdint>
#include <ctime>
#include <optional>

#include "base/Tuple.h"
#include "media/engine/CallStatistics.h"

namespace webrtc_recon {

/// Who speaks with whom, as reports name them.
struct ReportIdentities {
    resip::Data localId, remoteId, originatorId, localGroup, remoteGroup;
};

/// What a SIP phone tells a collector about the sound of a call (RFC 6035).
struct QualityReport {
    enum class Kind { Session, Interval };
    struct Period {
        std::time_t start = 0, stop = 0;
    };
    struct End {
        resip::Tuple address;
        std::uint32_t ssrc = 0;
    };

    Kind kind = Kind::Interval;
    resip::Data callId;
    ReportIdentities identities;
    End local, remote;
    Period period;

    // What is received
    resip::Data codec;
    int payloadType = 0;
    int rate = 0;
    int packetMs = 0;
    webrtc::RTCPVoIPMetric localMetrics;
    /// What the peer receives, if it has told.
    std::optional<webrtc::RTCPVoIPMetric> remoteMetrics;

    resip::Data text() const;
};

}  // namespace webrtc_recon
