#pragma once

#include <orvane/SipMessageWaitingIndicationHandler.h>

#include <string_view>

namespace Orvane {
namespace SipMessageWaitingIndication {

/// Reads the body application/simple-message-summary (RFC 3842). Throws a ParseException.
IncomingMWIStatusEvent parseMessageSummary(std::string_view text);

}  // namespace SipMessageWaitingIndication
}  // namespace Orvane
