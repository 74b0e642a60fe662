#pragma once

#include <orvane/String.h>

#include <concepts>
#include <cstdlib>
#include <string>

#include "Data.h"

namespace orv {

/// The way back needs no function: a Data is taken wherever an orv::string is.
inline resip::Data toData(const string& text) {
    return text.view();
}

template <std::integral T>
string to_string(T value) {
    return std::to_string(value);
}

/// Six significant digits, as a stream writes them: "0.5", "100", "1e+06".
string to_string(double value);

/// White space, a sign, digits; 0 without a digit, and the nearest limit out of range.
inline long to_long(const string& text) {
    return std::strtol(text.c_str(), nullptr, 10);
}

}  // namespace orv
