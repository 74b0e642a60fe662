#pragma once

#include <optional>
#include <string>

#include "base/Data.h"

namespace Orvane::DOVRIN {

/// What a link to a conference says: https://example.org/join/FIRST/SECOND
struct JoinUrl {
    resip::Data server;  ///< an IPv6 address with its brackets
    int port = 443;
    resip::Data firstSegment;
    resip::Data secondSegment;

    /// Nothing for what is no such link. Besides "https" and "http" it may begin with `scheme`.
    static std::optional<JoinUrl> parse(std::string_view link, std::string_view scheme);
    std::string webSocketUrl(bool secure) const;
};

}  // namespace Orvane::DOVRIN
