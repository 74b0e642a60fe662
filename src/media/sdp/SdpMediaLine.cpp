/*
 * Collects the ICE candidates of a line and notes whether its RTP and RTCP addresses are among
 * them.
 */
#include "SdpMediaLine.h"

#include <algorithm>

namespace sdpcontainer {

void SdpMediaLine::addCandidate(SdpCandidate candidate) {
    const auto isAmong = [&](const std::vector<SdpConnection>& connections) {
        return std::any_of(connections.begin(), connections.end(), [&](const auto& connection) {
            return connection.port == candidate.port && connection.address == candidate.address;
        });
    };
    const bool isRtp = isAmong(connections);
    const bool isRtcp = isAmong(rtcpConnections);
    mHasRtpCandidate |= isRtp;
    mHasRtcpCandidate |= isRtcp;
    // Must be set before the insert, as elements of a set are const. A duplicate leaves the stored
    // one unchanged.
    candidate.inUse |= isRtp || isRtcp;
    mCandidates.insert(std::move(candidate));
}

}  // namespace sdpcontainer
