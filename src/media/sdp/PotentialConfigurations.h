#pragma once

#include <vector>

#include "sip/message/SdpMedium.h"

namespace sdpcontainer {

/// What a medium could be instead, when the peer agrees to a=pcfg: RFC 5939. At most the first 64.
/// Throws a ParseException when its capabilities are malformed.
std::vector<resip::SdpMedium> readPotentialConfigurations(const resip::SdpMedium& medium);

}  // namespace sdpcontainer
