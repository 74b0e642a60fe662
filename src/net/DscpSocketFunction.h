#pragma once

#include <functional>

#include "base/TransportType.h"

namespace Orvane::Utils {

/// What marks each new socket of a SIP stack with a DSCP value of 0 to 56 (RFC 2474), for
/// `resip::SocketHooks::onCreated`. A socket that cannot be marked is used all the same. Null for
/// other values.
std::function<bool(int fd, resip::TransportType type)> getDscpSocketFunction(int dscp);

}  // namespace Orvane::Utils
