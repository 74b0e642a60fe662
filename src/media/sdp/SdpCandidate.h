#pragma once

#include <utility>
#include <vector>

#include "SdpKeywords.h"

namespace sdpcontainer {

/// One address at which a side may be reached: a=candidate.
struct SdpCandidate {
    resip::Data foundation;  ///< the same for candidates that share a way
    unsigned component = 0;  ///< 1: RTP, 2: RTCP
    CandidateTransport transport = CandidateTransport::None;
    std::uint64_t priority = 0;
    resip::Data address;
    unsigned port = 0;
    CandidateType type = CandidateType::None;
    resip::Data relatedAddress;  ///< "": none
    unsigned relatedPort = 0;
    std::vector<std::pair<resip::Data, resip::Data>> additionalAttributes;
    bool inUse = false;  ///< the line or its a=rtcp name this address, too
};

/// The best first. Neither the additional attributes nor `inUse` tell candidates apart.
bool operator<(const SdpCandidate& a, const SdpCandidate& b);

/// A way between two sides.
struct SdpCandidatePair {
    enum class CheckState : std::uint32_t { Frozen, Waiting, InProgress, Succeeded, Failed };
    enum class Offerer : std::uint32_t { Local, Remote };

    SdpCandidate local, remote;
    Offerer offerer = Offerer::Local;
    std::uint64_t priority = 0;
    CheckState state = CheckState::Frozen;
};

}  // namespace sdpcontainer
