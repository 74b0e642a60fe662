#pragma once

#include <optional>

#include "SdpMediaLine.h"

namespace sdpcontainer {

// The values of attributes that have a grammar of their own. These throw a ParseException when a
// value breaks it, and give nothing when it names what is unknown here.

/// RFC 4568 9
std::optional<SdpCrypto> readCrypto(std::string_view value);
/// RFC 8839 5.1
std::optional<SdpCandidate> readCandidate(std::string_view value);
/// RFC 8839 5.2: one for each component
std::vector<SdpRemoteCandidate> readRemoteCandidates(std::string_view value);
/// RFC 3605. `rtp`: what holds as far as the value says nothing.
SdpConnection readRtcp(std::string_view value, const SdpConnection& rtp);
/// RFC 5576
SdpSsrcAttribute readSsrc(std::string_view value);
/// RFC 4585
SdpRtcpFeedback readRtcpFeedback(std::string_view value);
SdpHeaderExtension readHeaderExtension(std::string_view value);
/// RFC 3312 4
std::optional<SdpPrecondition> readPrecondition(std::string_view value);
std::optional<SdpDesiredPrecondition> readDesiredPrecondition(std::string_view value);

}  // namespace sdpcontainer
