#pragma once

#include <iosfwd>
#include <vector>

#include "base/Data.h"

namespace resip {
struct SdpCodec;
}

namespace sdpcontainer {

/// One codec of a media line.
struct SdpCodec {
    unsigned payloadType = 0;
    resip::Data mimeType;         ///< "audio" or "video"
    resip::Data mimeSubtype;      ///< its name, as a=rtpmap has it
    unsigned rate = 0;            ///< clock rate, Hz
    unsigned packetTime = 20000;  ///< microseconds
    unsigned channels = 1;
    resip::Data formatParameters;  ///< as a=fmtp has them
};

/// A line of its own.
std::ostream& operator<<(std::ostream& out, const SdpCodec& codec);

}  // namespace sdpcontainer
