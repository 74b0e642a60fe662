#pragma once

#include <string_view>

namespace resip {

enum MethodTypes : unsigned char {
    UNKNOWN = 0,  ///< a method of no standard, or, where methods are listed, every one
    ACK,
    BYE,
    CANCEL,
    INVITE = 4,
    INFO,
    MESSAGE,
    NOTIFY,
    OPTIONS,
    PRACK,
    PUBLISH,
    REFER,
    REGISTER,
    SUBSCRIBE,
    UPDATE,
};

/// Methods are compared as they are written: "invite" is no INVITE.
MethodTypes methodType(std::string_view name) noexcept;
std::string_view methodName(MethodTypes method) noexcept;

}  // namespace resip
