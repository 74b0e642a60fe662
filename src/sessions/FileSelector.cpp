#include "FileSelector.h"

#include <charconv>

#include "base/Data.h"

namespace Orvane::Sessions {
namespace {

/// The next selector; blanks inside quotes belong to it.
std::string_view takeSelector(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    bool isQuoted = false;
    std::size_t end = 0;
    for (; end < text.size() && (isQuoted || text[end] != ' '); ++end) {
        if (text[end] == '"') isQuoted = !isQuoted;
    }
    const std::string_view selector = text.substr(0, end);
    text.remove_prefix(end);
    return selector;
}

}  // namespace

std::optional<FileSelector> FileSelector::parse(std::string_view text) {
    FileSelector file;
    for (std::string_view selector; !(selector = takeSelector(text)).empty();) {
        if (selector.starts_with("name:")) {
            selector.remove_prefix(5);
            if (selector.starts_with('"')) selector.remove_prefix(1);
            selector = selector.substr(0, selector.find('"'));
            file.name = resip::Data(selector).percentDecoded().toString();
        } else if (selector.starts_with("size:")) {
            selector.remove_prefix(5);
            std::uint64_t size = 0;
            const auto read = std::from_chars(selector.begin(), selector.end(), size);
            if (read.ec != std::errc()) return std::nullopt;
            file.size = size;
        }
    }
    return file;
}

std::string FileSelector::text() const {
    std::string text = "name:\"";
    for (const char c : name) {
        const bool isSafe = static_cast<unsigned char>(c) >= 32 && c != '"' && c != '%' && c != 127;
        text += isSafe ? std::string(1, c)
                       : "%" + resip::Data(std::string_view(&c, 1)).hex().toString();
    }
    text += "\" type:application/octet-stream";
    if (size) text += " size:" + std::to_string(*size);
    return text;
}

}  // namespace Orvane::Sessions
