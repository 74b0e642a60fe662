/*
 * Gives the records and events of group chats what storing and logging them needs. Participants
 * and room state get their field lists through the record macros, and a small event carries the
 * outcome of creating a room from its creation to whoever keeps room state. A single stream
 * operator serves the listed event types, picking at compile time the members that each one has.
 */
#pragma once

#include <orvane/XmppMultiUserChatHandler.h>

#include <ostream>

#include "XmppChatRecords.h"
#include "base/Record.h"

namespace Orvane::XmppMultiUserChat {

RECORD(XmppMultiUserChatParticipant) {
    FIELDS(nickname, jid, presence, message, affiliation, role, isBanned, isKicked, isRemoved,
           isRoomDestroyed);
}

RECORD(XmppMultiUserChatRoomState) {
    FIELDS(isCreatedBySelf, isReady, subject, name, description, creation, isPublic,
           isPasswordProtected, isOpen, isModerated, isPersistent, isRecorded, anonymousMode,
           numOfParticipants, owners, maxHistoryFetch);
}

// The later room events reach the state store with the muc handle alone, so this event is where it
// learns which account a room belongs to.
struct XmppMultiUserChatCreatedResultEvent {
    XmppMultiUserChatHandle muc = 0;
    XmppAccountHandle account = 0;
    orv::string room;  ///< as the application named it
};

/// How the log names events: by who and which. What people write is their own affair.
template <XmppChat::OneOf<
    ServiceAvailabilityEvent, RoomListRetrievedEvent, ParticipantAddedEvent,
    ParticipantRemovedEvent, ParticipantUpdatedEvent, ParticipantSelfUpdatedEvent,
    MultiUserChatReadyEvent, MultiUserChatSubjectChangedEvent, MultiUserChatNewMessageEvent,
    MultiUserChatNewReactionEvent, MultiUserChatNewMessageRetractionEvent, SendMessageSuccessEvent,
    SendMessageFailureEvent, ParticipantChatStateEvent, MultiUserChatInvitationReceivedEvent,
    MultiUserChatInvitationDeclinedEvent, MultiUserChatErrorEvent, LocalUserLeftEvent,
    MultiUserChatConfigurationRequestedEvent, MultiUserChatRoomStateChangedEvent,
    MultiUserChatListRequestedEvent, RoomBookmarksReceivedEvent, NewRoomEvent,
    MessageDeliveredEvent, MessageReadEvent, XmppMultiUserChatCreatedResultEvent>
              Event>
std::ostream& operator<<(std::ostream& out, const Event& event) {
    // Each test asks whether the type has the member, and a branch that fails is not compiled, so
    // one body fits events of different shapes. An event with a nickname and a messageId but no
    // other tested member prints "nickname: ann id: 7 ".
    if constexpr (requires { event.service; }) out << "service: " << event.service << ' ';
    if constexpr (requires { event.roomjid; }) out << "room: " << event.roomjid << ' ';
    if constexpr (requires { event.nickname; }) out << "nickname: " << event.nickname << ' ';
    if constexpr (requires { event.messageId; }) out << "id: " << event.messageId << ' ';
    if constexpr (requires { event.error; }) out << event.error;
    return out;
}

}  // namespace Orvane::XmppMultiUserChat
