#pragma once

#include <optional>

#include "base/Data.h"
#include "media/transport/IceCandidate.h"
#include "media/transport/RtpRtcpTuples.h"

namespace resip {
class SdpMedium;
}

namespace recon {

/// The pair of addresses that ICE has chosen for each component. Those of RTCP are empty when it
/// goes by the path of RTP.
struct IcePath {
    reTurn::IceCandidate localRtp, localRtcp, remoteRtp, remoteRtcp;
};

/// Where the peer can reach one medium of ours.
struct MediaAddresses {
    flowmanager::RtpRtcpTuples tuples;
    std::optional<IcePath> path;

    /// Where its media shall go.
    const reTurn::StunTuple& rtp() const {
        return path ? path->localRtp.address : tuples.sessionRtp;
    }
    const reTurn::StunTuple& rtcp() const;

    void forgetPath();

    /// a=candidate for all that we know, or for the chosen path alone, with a=remote-candidates.
    void writeCandidates(resip::SdpMedium& line) const;
};

}  // namespace recon
