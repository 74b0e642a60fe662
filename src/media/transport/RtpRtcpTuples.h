#pragma once

#include "StunTuple.h"

namespace flowmanager {

/// The addresses of a media stream. Those of RTCP are empty when it has no path of its own.
struct RtpRtcpTuples {
    reTurn::StunTuple sessionRtp, sessionRtcp;  ///< where the peer shall send
    reTurn::StunTuple localRtp, localRtcp;
    reTurn::StunTuple reflexiveRtp, reflexiveRtcp;  ///< as the STUN server sees us
    reTurn::StunTuple relayRtp, relayRtcp;          ///< at the TURN server
};

}  // namespace flowmanager
