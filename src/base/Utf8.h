#pragma once

#include <unicode/utf8.h>

#include <string>
#include <string_view>

namespace Orvane {

/// The text in UTF-8, whatever it was: U+FFFD stands for bytes that are none, and for characters
/// that are not `allowed`. Peers end a connection that brings them anything else.
template <typename Allowed>
std::string inUtf8(std::string_view text, Allowed allowed) {
    std::string result;
    result.reserve(text.size());
    std::size_t copied = 0;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t start = at;
        UChar32 character = 0;
        U8_NEXT(text, at, text.size(), character);
        if (character >= 0 && allowed(static_cast<char32_t>(character))) continue;
        result.append(text, copied, start - copied).append("\uFFFD");
        copied = at;
    }
    return result.append(text, copied);
}

inline std::string inUtf8(std::string_view text) {
    return inUtf8(text, [](char32_t) { return true; });
}

}  // namespace Orvane
