#pragma once

#include <cstdint>
#include <deque>

#include "base/Data.h"

namespace recon {

struct PortRange {
    unsigned lowest = 0, highest = 0;  ///< 0, 0: 49152 to 65535
};

/// Hands out pairs of UDP ports for RTP and RTCP. Any thread; all allocators of the process know
/// of each other's ports.
class RTPPortAllocator {
public:
    /// An even port and the next one, both free on `localAddress`. Looks in the dynamic range when
    /// the given one is used up. False, and 0 twice, when there is none.
    bool allocateRTPPort(unsigned& rtp, unsigned& rtcp, PortRange range,
                         const resip::Data& localAddress);
    /// Gives back both ports of a pair and sets `rtp` to 0.
    static void freeRTPPortPair(unsigned& rtp);
    /// The socket that has kept this port of a pair since, bound to it, for the stream that uses it
    /// now. -1: there is none.
    static int takeSocket(unsigned port);

    /// Leaves a port out until `unreservePort`.
    static void reservePort(unsigned port);
    static void unreservePort(unsigned port);

private:
    unsigned allocateRTPPortFromRange(PortRange range, const resip::Data& localAddress);

    /// The RTP ports of the last pairs, oldest first: late packets of an ended stream shall not
    /// reach a new one.
    std::deque<unsigned> mRecent;
};

}  // namespace recon
