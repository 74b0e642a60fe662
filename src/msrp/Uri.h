#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace Orvane::Msrp {

/// `msrp://host:port/session;tcp` (RFC 4975 6), kept as it was written: peers compare texts.
struct Uri {
    bool isSecure = false;  ///< msrps
    std::string userInfo;
    std::string host;  ///< without the brackets of an IPv6 address
    int port = 0;      ///< 0: none is named
    std::string sessionId;
    std::string parameters;  ///< "tcp" and what follows it, without the first ";"

    /// An empty host when the text is no MSRP URI.
    static Uri parse(std::string_view text);
    /// For a new session of ours, with an id that nobody can guess.
    static Uri ours(std::string_view host, int port);
    std::string text() const;
    bool isValid() const { return !host.empty(); }
    friend bool operator==(const Uri&, const Uri&) = default;
};

/// The URIs of a path, separated by blanks; what is none is left out.
std::vector<Uri> parsePath(std::string_view text);
std::string pathText(const std::vector<Uri>& path);

/// Names for sessions and messages that nobody can guess.
std::string makeSessionId();
std::string makeMessageId();

}  // namespace Orvane::Msrp
