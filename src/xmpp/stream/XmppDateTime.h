#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace Orvane::Xmpp {

/// A moment as it stands in stanzas, since 1970 in UTC.
struct XmppDateTime {
    std::int64_t seconds = 0;
    std::uint16_t milliseconds = 0;
};

/// Reads "2024-01-02T03:04:05.5+02:00" (XEP-0082) and "20240102T03:04:05", the form of old.
/// None before 1970: programs take the seconds without a sign.
std::optional<XmppDateTime> parseXmppDateTime(std::string_view text);

/// "2024-01-02T03:04:05Z"
std::string toXmppDateTime(std::int64_t seconds);

}  // namespace Orvane::Xmpp
