#pragma once

#include <optional>
#include <string>

namespace Orvane {

/// The hardware address of the router on the default route; "" where there is none, as in a VPN,
/// and nothing as long as nobody has spoken with it.
std::optional<std::string> findRouter();

}  // namespace Orvane
