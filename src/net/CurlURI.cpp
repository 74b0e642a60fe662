/*
 * Splits a URL into scheme, host, port and path. The constructor first separates the authority
 * from the rest, then cuts pieces off its front, so each cut relies on the ones before it. A
 * missing scheme becomes http, and a missing port follows from the scheme. For a.b:81/c?d the host
 * is a.b, the port 81 and the path c?d.
 */
#include "CurlURI.h"

#include <algorithm>

namespace qesh {
namespace {

constexpr auto kNone = std::string::npos;

/// Cuts the text before `separator` off `text`, and the separator with it.
std::string takeUntil(char separator, std::string& text) {
    const std::size_t end = text.find(separator);
    std::string head = text.substr(0, end);
    // Without the separator the whole text is the head, and `text` ends up empty.
    text.erase(0, end == kNone ? end : end + 1);
    return head;
}

/// A text before the first ":" is a scheme, unless a dot shows that it is a host.
bool hasScheme(const std::string& text) {
    const std::size_t colon = text.find(':');
    // In a.b:81 the dot comes before the colon, so a.b is taken for a host. With no dot at all,
    // find gives npos, which is never below the colon.
    return colon != kNone && text.find('.') >= colon;
}

std::size_t endOfAuthority(const std::string& url) {
    std::size_t begin = 0;
    const std::size_t slash = url.find('/');
    if (hasScheme(url) && url.find(':') + 1 == slash) begin = url.find_first_not_of('/', slash);
    return url.find_first_of("/?#", begin);
}

std::string portOf(const std::string& scheme) {
    if (scheme == "http" || scheme == "HTTP") return "80";
    if (scheme == "https" || scheme == "HTTPS") return "443";
    return {};
}

}  // namespace

CurlURI::CurlURI(const std::string& url) : rawUrl(url) {
    std::string authority = withoutPath(url);
    // withoutPath swaps characters one for one, so the length of its result fits the unchanged URL
    // too.
    path = url.substr(authority.size());
    std::replace(path.begin(), path.end(), '\\', '/');
    if (!path.empty() && path[0] == '/') path.erase(0, 1);

    if (authority.find('@') != kNone) userInfo = takeUntil('@', authority);
    if (hasScheme(authority)) {
        scheme = takeUntil(':', authority);
        authority.erase(0, authority.find_first_not_of('/'));
    }
    host = takeUntil(':', authority);
    port = authority;

    if (scheme.empty()) scheme = "http";
    if (port.empty()) port = portOf(scheme);
    // portOf has no port for ftp, say, so a URL with such a scheme must name its port to be valid.
    valid = !host.empty() && !port.empty();
}

std::string CurlURI::withoutPath(std::string url) {
    std::replace(url.begin(), url.end(), '\\', '/');
    return url.substr(0, endOfAuthority(url));
}

}  // namespace qesh
