/*
 * Formats a double with `to_chars`, which ignores the locale, so the decimal point stays a point.
 */
#include "StringConversion.h"

#include <charconv>

namespace orv {

string to_string(double value) {
    // Six digits with sign, point and exponent, as in "-1.23457e-308", fit easily.
    char text[32];
    const auto [end, error] =
        std::to_chars(text, text + sizeof text, value, std::chars_format::general, 6);
    return std::string_view(text, end - text);
}

}  // namespace orv
