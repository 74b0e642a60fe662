#pragma once

#include <string>
#include <string_view>

namespace resip {

/// "xn--bcher-kva.example" for "bücher.example": how name servers, certificates and SIP write it.
/// What can be no name stays as it is.
std::string asciiHost(std::string_view name);

}  // namespace resip
