/*
 * Rewrites libcurl's remarks and URLs for the log, with credentials masked. withoutSecrets goes
 * line by line: it cuts a line off behind a known mark, then sends what is left through
 * withoutUser or withoutTickets. withoutUser ends in withoutTickets as well, so the query of a URL
 * is looked at on either path.
 */
#include "CurlTrace.h"

#include <algorithm>
#include <cctype>
#include <cstring>

namespace qesh {
namespace {

/// What stands before a secret, in lower case. The headers' names match those of proxies and
/// Set-Cookie too; the others are remarks of libcurl.
constexpr std::string_view kMarks[] = {"authorization:",   "cookie:", "added cookie ",
                                       "replaced cookie ", "token:",  "api-key:"};

/// The ends of names in the query of a URL.
constexpr std::string_view kTickets[] = {"token=", "key=", "password=", "secret="};

/// Where the text behind `mark` begins, at `from` or later.
std::size_t findEnd(std::string_view text, std::string_view mark, std::size_t from = 0) {
    // Only the text is lowered here, so `mark` must be in lower case already.
    const auto found = std::search(
        text.begin() + static_cast<std::ptrdiff_t>(from), text.end(), mark.begin(), mark.end(),
        [](char a, char b) { return std::tolower(static_cast<unsigned char>(a)) == b; });
    return found == text.end() ? text.npos : found - text.begin() + mark.size();
}

std::size_t endOfMark(std::string_view line) {
    for (const std::string_view mark : kMarks) {
        const std::size_t end = findEnd(line, mark);
        if (end != line.npos) return end;
    }
    return line.npos;
}

std::string withoutTickets(std::string text) {
    const std::size_t query = std::min(text.find('?'), text.size());
    for (const std::string_view name : kTickets) {
        // Each search goes on from the value just replaced, so the loop comes to an end.
        // /a?token=abc&x=1 becomes /a?token=***&x=1. Without a "?" the search starts at the end of
        // the text and finds nothing.
        for (std::size_t at = query; (at = findEnd(text, name, at)) != text.npos;) {
            text.replace(at, std::min(text.find_first_of("&# '\r", at), text.size()) - at, "***");
        }
    }
    return text;
}

}  // namespace

std::string CurlTrace::withoutSecrets(std::string_view lines) {
    std::string text;
    text.reserve(lines.size());
    while (!lines.empty()) {
        const std::string_view line = lines.substr(0, lines.find('\n'));
        const std::size_t secret = endOfMark(line);
        const std::string_view open = line.substr(0, secret);
        // In a line without "//", withoutUser would take the start of the line for the authority
        // and mask plain text in front of an "@".
        text +=
            open.find("//") == open.npos ? withoutTickets(std::string(open)) : withoutUser(open);
        if (secret != std::string_view::npos) text += " ***";
        if (line.size() < lines.size()) text += '\n';
        // The last line may have no line break behind it, and remove_prefix must not go past the
        // end.
        lines.remove_prefix(std::min(line.size() + 1, lines.size()));
    }
    return text;
}

std::string CurlTrace::withoutUser(std::string_view url) {
    std::size_t begin = url.find("//");
    begin = begin == std::string_view::npos ? 0 : begin + 2;
    const std::string_view authority = url.substr(begin, url.find_first_of("/?#", begin) - begin);
    const std::size_t at = authority.rfind('@');
    if (at == std::string_view::npos) return withoutTickets(std::string(url));
    return withoutTickets(std::string(url.substr(0, begin)) + "***" +
                          std::string(url.substr(begin + at)));
}

}  // namespace qesh
