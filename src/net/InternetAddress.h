#pragma once

#include <orvane/String.h>

namespace Orvane {

/// This host's address on the way to the Internet, or its first one where no way leads there. "":
/// it has none, or the system cannot tell.
orv::string addressTowardsInternet();

}  // namespace Orvane
