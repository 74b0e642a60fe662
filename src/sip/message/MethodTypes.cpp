/*
 * Converts between method names and MethodTypes by position in one array.
 */
#include "MethodTypes.h"

#include <algorithm>
#include <array>

namespace resip {
namespace {

// The order must be that of the enum, because the index is the value: INVITE is at 4.
constexpr std::array<std::string_view, UPDATE + 1> kNames = {
    "UNKNOWN", "ACK",   "BYE",     "CANCEL", "INVITE",   "INFO",      "MESSAGE", "NOTIFY",
    "OPTIONS", "PRACK", "PUBLISH", "REFER",  "REGISTER", "SUBSCRIBE", "UPDATE"};

}  // namespace

MethodTypes methodType(std::string_view name) noexcept {
    const auto found = std::find(kNames.begin() + 1, kNames.end(), name);
    return found == kNames.end() ? UNKNOWN : static_cast<MethodTypes>(found - kNames.begin());
}

// The index is not checked, so the value must be one of the enumerators.
std::string_view methodName(MethodTypes method) noexcept {
    return kNames[method];
}

}  // namespace resip
