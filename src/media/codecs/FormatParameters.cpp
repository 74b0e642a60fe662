/*
 * Reads single parameters from the text of an a=fmtp line by walking over its words, without
 * copying. The views returned point into the caller's text, which must outlive them.
 */
#include "FormatParameters.h"

#include <charconv>

#include "base/Data.h"

namespace webrtc_recon {

std::optional<std::string_view> formatParameter(std::string_view format, std::string_view name) {
    constexpr std::string_view between = "; \t";
    while (true) {
        format.remove_prefix(std::min(format.find_first_not_of(between), format.size()));
        if (format.empty()) return std::nullopt;
        const std::string_view word = format.substr(0, format.find_first_of(between));
        format.remove_prefix(word.size());

        const auto equals = word.find('=');
        // Without an equals sign the whole word is the name, and the value found is empty rather
        // than missing.
        if (!resip::equalsNoCase(word.substr(0, equals), name)) continue;
        std::string_view value = equals == word.npos ? "" : word.substr(equals + 1);
        if (value.size() >= 2 && value.front() == '"' && value.back() == '"') {
            value = value.substr(1, value.size() - 2);
        }
        return value;
    }
}

std::optional<int> formatNumber(std::string_view format, std::string_view name, int lowest,
                                int highest) {
    const auto text = formatParameter(format, name);
    if (!text) return std::nullopt;
    int number = 0;
    const char* const end = text->data() + text->size();
    const auto [stop, error] = std::from_chars(text->data(), end, number);
    // The whole text must be a number: "16k" stops early and is refused, as are an empty value and
    // one too large for int.
    if (error != std::errc() || stop != end || number < lowest || number > highest) {
        return std::nullopt;
    }
    return number;
}

}  // namespace webrtc_recon
