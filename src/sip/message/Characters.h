#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "base/BaseException.h"
#include "base/CharSet.h"

namespace resip {

// RFC 3261 25.1
inline constexpr CharSet kAlphanumeric =
    "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789";
inline constexpr CharSet kToken = kAlphanumeric | "-.!%*_+`'~";
inline constexpr CharSet kUnreserved = kAlphanumeric | "-_.!~*'()";

inline constexpr CharSet kControls =
    "\0\1\2\3\4\5\6\7\10\11\12\13\14\15\16\17\20\21\22\23\24\25\26\27\30\31\32\33\34\35\36\37\177";

/// What would break a message apart, or end its text early.
inline constexpr CharSet kLineBreaks = "\r\n\0";

inline bool consistsOf(const CharSet& set, std::string_view text) {
    return !text.empty() &&
           std::all_of(text.begin(), text.end(), [&](char c) { return set.contains(c); });
}

/// Throws a ParseException when one of `forbidden` is in the text.
inline void refuse(const CharSet& forbidden, std::string_view text, CodePlace caller = {}) {
    for (const char c : text) {
        if (forbidden.contains(c))
            throw ParseException("a character that must not be here", caller);
    }
}

/// Writes whatever is not `allowed` as %XX. Throws a ParseException for control characters.
template <typename Characters>
std::string percentEscaped(std::string_view text, const Characters& allowed) {
    refuse(kControls, text);
    std::string result;
    result.reserve(text.size());
    for (const unsigned char c : text) {
        if (allowed.contains(static_cast<char>(c))) {
            result += static_cast<char>(c);
        } else {
            constexpr const char* digits = "0123456789ABCDEF";
            result.append({'%', digits[c >> 4], digits[c & 15]});
        }
    }
    return result;
}

}  // namespace resip
