#pragma once

#include <orvane/String.h>

namespace Orvane {

/// What names a SIP dialog (RFC 3261 12), seen from this side.
struct DialogId {
    orv::string callId;
    orv::string localTag;
    orv::string remoteTag;  ///< "" until the other side has given one
};

}  // namespace Orvane
