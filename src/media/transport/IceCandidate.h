#pragma once

#include <cstdint>

#include "StunTuple.h"

namespace reTurn {

/// An address at which one component of a medium may be reached (RFC 8445).
struct IceCandidate {
    enum CandidateType { Host, Srflx, Prflx, Relay, Unknown };

    StunTuple address;
    CandidateType type = Host;
    std::uint32_t priority = 0;
    resip::Data foundation;
    std::uint32_t component = 0;  ///< 1 RTP, 2 RTCP
    StunTuple related;            ///< the base of a reflexive or relayed candidate; else empty
};

std::ostream& operator<<(std::ostream& out, const IceCandidate& candidate);

/// RFC 8445 5.1.2.1.
std::uint32_t computeCandidatePriority(unsigned typePreference, unsigned localPreference,
                                       unsigned component);

}  // namespace reTurn
