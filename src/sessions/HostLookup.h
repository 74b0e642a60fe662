#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/GenericIPAddress.h"
#include "phone/PhoneInterface.h"

namespace Orvane::Sessions {

/// Finds the address of a host and calls `found` with it on the phone's worker, at once for what is
/// an address already. Nothing when there is none.
void lookUpHost(PhoneInterface& phone, const std::string& host, int port,
                std::function<void(std::optional<resip::GenericIPAddress>)> found);

}  // namespace Orvane::Sessions
