#pragma once

#include <optional>

#include "sip/message/SdpMedium.h"

namespace sdpcontainer {

/// The medium with each attribute that it could have instead, when the peer agrees to a=pcfg (RFC
/// 5939): one look at it finds what is malformed. To build every variant would cost as much memory
/// as a stranger likes. None without a=pcfg, or when its transports are not there. Throws a
/// ParseException when the capabilities themselves are malformed.
std::optional<resip::SdpMedium> withNamedCapabilities(const resip::SdpMedium& medium);

}  // namespace sdpcontainer
