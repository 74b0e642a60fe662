#pragma once

#include <orvane/XmppChatManagerJsonProxy.h>

#include "base/Record.h"

// What chats hear from another phone.
namespace Orvane::XmppChat {

RECORD(NewChatEvent) {
    FIELDS(account, chatType, remote);
}
RECORD(IsComposingMessageEvent) {
    FIELDS(state);
}
RECORD(NewMessageEvent) {
    FIELDS(account, message, messageId, originId, threadId, from, to, messageContent, htmlText,
           subject, timestamp, millisecond, isDelayedDelivery, isOutbound, replaces);
}
RECORD(NewReactionEvent) {
    FIELDS(account, message, messageId, threadId, from, target, reactions, timestamp, millisecond,
           isDelayedDelivery, isOutbound);
}
RECORD(SendMessageSuccessEvent) {
    FIELDS(message, messageId, threadId, replaces);
}
RECORD(SendMessageFailureEvent) {
    FIELDS(message);
}
RECORD(MessageDeliveredEvent) {
    FIELDS(message, messageDeliveryStatus, messageId, threadId, from, timestamp, millisecond,
           isDelayedDelivery);
}
RECORD(MessageDeliveryErrorEvent) {
    FIELDS(message, messageDeliveryStatus, from);
}
RECORD(MessageDisplayedEvent) {
    FIELDS(message, messageDisplayStatus, from);
}
RECORD(ChatEndedEvent) {
    FIELDS(account, chat, endReason);
}
RECORD(ValidateChatHandleEvent) {
    FIELDS(account, chatHandleValid);
}

}  // namespace Orvane::XmppChat
