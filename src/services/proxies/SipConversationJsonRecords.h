#pragma once

#include <orvane/SipConversationManagerJsonProxy.h>

#include "call/CallDetailRecords.h"

namespace Orvane::SipConversation {

RECORD(JsonProxyConversationStateEvent) {
    FIELDS(conversationStateArray);
}

}  // namespace Orvane::SipConversation
