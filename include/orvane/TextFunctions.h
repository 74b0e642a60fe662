#pragma once

#include <orvane/Export.h>

extern "C" {

/// The decimal number at the start of `text`, after white space and a sign; what follows the digits
/// does not count. Throws std::invalid_argument without a digit, std::out_of_range for a number
/// that is no int.
ORVANE_API int orv_stoi(const char* text);

/// As strncpy: always fills `count` bytes, and a `source` that is not shorter leaves no terminator.
ORVANE_API char* orv_strncpy(char* destination, const char* source, unsigned int count);
}
