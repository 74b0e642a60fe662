/*
 * Prints chat events to a stream for the log, choosing the fields at compile time by what each
 * event type has.
 */
#pragma once

#include <orvane/XmppChatHandler.h>

#include <concepts>
#include <ostream>

namespace Orvane::XmppChat {

// Matches exact types only, and is false for an empty list. It keeps the operator below from
// applying to every type that gets streamed.
template <typename T, typename... Types>
concept OneOf = (std::same_as<T, Types> || ...);

/// How the log names events: by their ids. What people write is their own affair.
template <
    OneOf<NewChatEvent, IsComposingMessageEvent, NewMessageEvent, NewReactionEvent,
          NewMessageRetractionEvent, SendMessageSuccessEvent, SendMessageFailureEvent,
          MessageDeliveredEvent, MessageReadEvent, MessageDeliveryErrorEvent, MessageDisplayedEvent,
          ChatEndedEvent, ChatDiscoEvent, ChatDiscoErrorEvent, ValidateChatHandleEvent, ErrorEvent>
        Event>
std::ostream& operator<<(std::ostream& out, const Event& event) {
    // The tests are independent, so an event with message 7 and messageId ab prints "message: 7
    // id: ab ". A missing field is skipped without an error.
    if constexpr (requires { event.message; }) out << "message: " << event.message << ' ';
    if constexpr (requires { event.messageId; }) out << "id: " << event.messageId << ' ';
    if constexpr (requires { event.remote; }) out << "remote: " << event.remote << ' ';
    if constexpr (requires { event.errorText; }) out << event.errorText;
    return out;
}

}  // namespace Orvane::XmppChat
