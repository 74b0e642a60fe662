#pragma once

#include <orvane/String.h>

namespace Orvane {

/// One station on a request's way to its target (RFC 7044).
struct HistoryInfo {
    orv::string remoteAddress;
    orv::string remoteDisplayName;
    orv::string reason;  ///< why it went on from there: `SIP;cause=302;text="Moved"`, or ""
};

}  // namespace Orvane
