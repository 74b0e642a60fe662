#pragma once

#include <orvane/String.h>

namespace Orvane {

/// This host's address on the way to the Internet, or its first one where no way leads there. "":
/// it has none, or the system cannot tell.
orv::string addressTowardsInternet();

/// Systems take another IPv6 address in their network every day, and keep the old one for what uses
/// it already.
bool isSuccessor(const orv::string& address, const orv::string& former);

}  // namespace Orvane
