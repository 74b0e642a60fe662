#pragma once

#include <memory>
#include <string_view>

#include "SipMessage.h"

namespace resip {

/// The phrase that RFC 3261 21, or a later one, has for a status code.
std::string_view reasonPhrase(int statusCode) noexcept;

/// A response to `request` with what belongs into every response: its Vias, From, To with a tag,
/// Call-ID, CSeq, and Record-Route where a dialog may begin. Broken headers are left out.
std::unique_ptr<SipMessage> makeResponse(const SipMessage& request, int statusCode,
                                         std::string_view reason = {});

}  // namespace resip
