#pragma once

#include <optional>
#include <string_view>

namespace webrtc_recon {

/// The value of one parameter of an a=fmtp line ("maxplaybackrate=16000; usedtx=1"), without
/// quotation marks; none when it is not there. Names are compared whole and without their case.
std::optional<std::string_view> formatParameter(std::string_view format, std::string_view name);

/// The same as a number; none for what is no number within these limits.
std::optional<int> formatNumber(std::string_view format, std::string_view name, int lowest,
                                int highest);

}  // namespace webrtc_recon
