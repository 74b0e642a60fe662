#include "CurlTrace.h"

#include <algorithm>
#include <cctype>
#include <cstring>

namespace qesh {
namespace {

/// What stands before a secret, in lower case. The headers' names match those of proxies and
/// Set-Cookie too; the others are remarks of libcurl.
constexpr std::string_view kMarks[] = {"authorization:", "cookie:", "added cookie ",
                                       "replaced cookie "};

std::size_t endOfMark(std::string_view line) {
    for (const std::string_view mark : kMarks) {
        const auto found = std::search(
            line.begin(), line.end(), mark.begin(), mark.end(),
            [](char a, char b) { return std::tolower(static_cast<unsigned char>(a)) == b; });
        if (found != line.end()) return found - line.begin() + mark.size();
    }
    return std::string_view::npos;
}

}  // namespace

std::string CurlTrace::withoutSecrets(std::string_view lines) {
    std::string text;
    text.reserve(lines.size());
    while (!lines.empty()) {
        const std::string_view line = lines.substr(0, lines.find('\n'));
        const std::size_t secret = endOfMark(line);
        const std::string_view open = line.substr(0, secret);
        text += open.find("//") == std::string_view::npos ? std::string(open) : withoutUser(open);
        if (secret != std::string_view::npos) text += " ***";
        if (line.size() < lines.size()) text += '\n';
        lines.remove_prefix(std::min(line.size() + 1, lines.size()));
    }
    return text;
}

std::string CurlTrace::withoutUser(std::string_view url) {
    std::size_t begin = url.find("//");
    begin = begin == std::string_view::npos ? 0 : begin + 2;
    const std::string_view authority = url.substr(begin, url.find_first_of("/?#", begin) - begin);
    const std::size_t at = authority.rfind('@');
    if (at == std::string_view::npos) return std::string(url);
    return std::string(url.substr(0, begin)) + "***" + std::string(url.substr(begin + at));
}

}  // namespace qesh
