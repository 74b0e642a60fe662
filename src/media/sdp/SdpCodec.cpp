/*
 * Prints a codec as one line of text, newline included, with the packet time in microseconds, just
 * as it is stored.
 */
#include "SdpCodec.h"

#include <ostream>

namespace sdpcontainer {

std::ostream& operator<<(std::ostream& out, const SdpCodec& codec) {
    return out << "SdpCodec: payloadId=" << codec.payloadType << ", mime=" << codec.mimeType << '/'
               << codec.mimeSubtype << ", rate=" << codec.rate
               << ", packetTime=" << codec.packetTime << ", numCh=" << codec.channels
               << ", fmtParam=" << codec.formatParameters << '\n';
}

}  // namespace sdpcontainer
