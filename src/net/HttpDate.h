#pragma once

#include <cstdint>
#include <string>

namespace qesh {

/// "Sun, 06 Nov 1994 08:49:37 GMT" for seconds since 1970 UTC; "" outside the calendar.
std::string formatHttpDate(std::int64_t time);

/// Reads that form and "Sunday, 06-Nov-94 08:49:37 GMT", whose years are 19xx. 0 for all else.
std::int64_t parseHttpDate(const std::string& text);

}  // namespace qesh
