#pragma once

#include "DtlsAssociations.h"

namespace flowmanager {

/// What a stream and its peer encrypt by, counters included, for the stream that takes its place.
struct MediaKeys {
    std::shared_ptr<SrtpSession> outbound, inbound;  ///< with the keys of descriptions
    DtlsAssociations::Keys rtp, rtcp;
};

}  // namespace flowmanager
