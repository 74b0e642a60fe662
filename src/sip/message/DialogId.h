#pragma once

#include <compare>
#include <iosfwd>

#include "base/Data.h"

namespace resip {

class SipMessage;

/// Names everything that one request begins: its Call-ID and our tag.
struct DialogSetId {
    DialogSetId() = default;
    DialogSetId(Data callId, Data localTag)
        : callId(std::move(callId)), localTag(std::move(localTag)) {}
    /// Local is our side: the From of requests that we send, the To of those that we receive. A
    /// request without a To tag has an empty one. Throws a ParseException when the message lacks
    /// what every message has.
    explicit DialogSetId(const SipMessage& message);

    Data callId;
    Data localTag;
    auto operator<=>(const DialogSetId&) const = default;
};

/// Names one dialog; without a remote tag yet, one that is being made.
struct DialogId {
    DialogId() = default;
    DialogId(Data callId, Data localTag, Data remoteTag)
        : set(std::move(callId), std::move(localTag)), remoteTag(std::move(remoteTag)) {}
    explicit DialogId(const SipMessage& message);

    DialogSetId set;
    Data remoteTag;
    auto operator<=>(const DialogId&) const = default;
};

std::ostream& operator<<(std::ostream& out, const DialogSetId& id);
std::ostream& operator<<(std::ostream& out, const DialogId& id);

}  // namespace resip
