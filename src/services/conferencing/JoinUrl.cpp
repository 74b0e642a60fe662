#include "JoinUrl.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <vector>

namespace Orvane::DOVRIN {
namespace {

constexpr auto npos = std::string_view::npos;

/// The text up to the first of `ends`, which are taken off `rest` together with what is before.
std::string_view cut(std::string_view& rest, std::string_view ends) {
    const auto end = std::min(rest.find_first_of(ends), rest.size());
    const std::string_view text = rest.substr(0, end);
    rest.remove_prefix(std::min(end + 1, rest.size()));
    return text;
}

/// Whether a host means the same host inside a URL: whoever writes the link must not lead the
/// user's password elsewhere by a host that holds "%2F" or "%40".
bool isPlainHost(std::string_view host) {
    if (host.starts_with('[')) {
        return host.size() > 2 && host.ends_with(']') &&
               host.find_first_not_of("0123456789abcdefABCDEF:.", 1) == host.size() - 1;
    }
    return !host.empty() && std::none_of(host.begin(), host.end(), [](char c) {
        return static_cast<unsigned char>(c) <= ' ' || c == 127 ||
               std::string_view("/\\?#@:").find(c) != npos;
    });
}

}  // namespace

std::optional<JoinUrl> JoinUrl::parse(std::string_view link, std::string_view scheme) {
    const auto schemeEnd = link.find("://");
    if (schemeEnd == npos) return std::nullopt;
    const std::string_view itsScheme = link.substr(0, schemeEnd);
    if (!resip::equalsNoCase(itsScheme, "https") && !resip::equalsNoCase(itsScheme, "http") &&
        !resip::equalsNoCase(itsScheme, scheme)) {
        return std::nullopt;
    }
    std::string_view path = link.substr(schemeEnd + 3);
    if (path.find('/') == npos) return std::nullopt;
    std::string_view authority = cut(path, "/");
    if (authority.find('@') != npos) cut(authority, "@");
    path = path.substr(0, path.find_first_of("?#"));

    JoinUrl url;
    const auto hostEnd =
        std::min(authority.find(':', authority.starts_with('[') ? authority.find(']') : 0),
                 authority.size());
    url.server = resip::Data(authority.substr(0, hostEnd)).percentDecoded();
    if (hostEnd < authority.size()) {
        unsigned port = 0;  // which a text without digits leaves
        std::from_chars(authority.data() + hostEnd + 1, authority.data() + authority.size(), port);
        url.port = static_cast<int>(std::min(port, static_cast<unsigned>(INT_MAX)));
    }
    std::vector<std::string_view> segments;
    while (!path.empty() && segments.size() < 3) {
        if (const auto segment = cut(path, "/"); !segment.empty()) segments.push_back(segment);
    }
    if (!isPlainHost(url.server) || segments.size() < 3 || !segments[0].starts_with("join")) {
        return std::nullopt;
    }
    url.firstSegment = resip::Data(segments[1]).percentDecoded();
    url.secondSegment = resip::Data(segments[2]).percentDecoded();
    return url;
}

std::string JoinUrl::webSocketUrl(bool secure) const {
    return (secure ? "wss://" : "ws://") + server.toString() + ":" + std::to_string(port) + "/join";
}

}  // namespace Orvane::DOVRIN
