#pragma once

#include <orvane/XmppMultiUserChatManagerJsonProxy.h>

#include "xmpp/account/XmppRecords.h"
#include "xmpp/talk/XmppMultiUserChatRecords.h"

// What rooms say to and hear from another phone.
namespace Orvane::XmppMultiUserChat {

RECORD(RoomBookmark) {
    FIELDS(name, jid, nickname, password, autojoin);
}
RECORD(RoomConfig) {
    FIELDS(isInstant, createIfNotExisting);
}
RECORD(XmppMultiUserChatHistoryItem) {
    FIELDS(from, plain, html, timestamp, millisecond);
}
RECORD(XmppMultiUserChatConfigurationsListItem) {
    FIELDS(jid, nick, affiliation, role, reason);
}
RECORD(XmppMultiUserChatConfigurations) {
    FIELDS(type, instructions, title, items);
}
RECORD(RoomListItem) {
    FIELDS(jid, name, node);
}

RECORD(ServiceAvailabilityEvent) {
    FIELDS(available, service);
}
RECORD(RoomListRetrievedEvent) {
    FIELDS(rooms);
}
RECORD(ParticipantAddedEvent) {
    FIELDS(nickname, state);
}
RECORD(ParticipantRemovedEvent) {
    FIELDS(nickname, jid, reason);
}
RECORD(ParticipantUpdatedEvent) {
    FIELDS(nickname, reason, state);
}
RECORD(ParticipantSelfUpdatedEvent) {
    FIELDS(jid, reason, state);
}
RECORD(MultiUserChatReadyEvent) {
    FIELDS(features, room, roomjid, isNewRoom);
}
RECORD(MultiUserChatSubjectChangedEvent) {
    FIELDS(nickname, subject);
}
RECORD(MultiUserChatNewMessageEvent) {
    FIELDS(message, messageId, stanzaId, originId, nickname, jid, plain, html, timestamp,
           millisecond, isPrivate, isDelayedDelivery, replaces);
}
RECORD(MultiUserChatNewReactionEvent) {
    FIELDS(message, messageId, nickname, jid, target, reactions, timestamp, millisecond, isPrivate,
           isDelayedDelivery);
}
RECORD(SendMessageSuccessEvent) {
    FIELDS(message, messageId, replaces);
}
RECORD(SendMessageFailureEvent) {
    FIELDS(message);
}
RECORD(ParticipantChatStateEvent) {
    FIELDS(nickname, jid, state);
}
RECORD(MultiUserChatInvitationReceivedEvent) {
    FIELDS(room, roomjid, jid, reason, password, timestamp, millisecond, isDelayedDelivery);
}
RECORD(MultiUserChatInvitationDeclinedEvent) {
    FIELDS(jid, reason);
}
RECORD(MultiUserChatErrorEvent) {
    FIELDS(type, error);
}
RECORD(LocalUserLeftEvent) {
    FIELDS(reason);
}
RECORD(MultiUserChatConfigurationRequestedEvent) {
    FIELDS(dataform, configurations);
}
RECORD(MultiUserChatRoomStateChangedEvent) {
    FIELDS(state);
}
RECORD(MultiUserChatListRequestedEvent) {
    FIELDS(type, items);
}
RECORD(RoomBookmarksReceivedEvent) {
    FIELDS(bookmarks);
}
RECORD(NewRoomEvent) {
    FIELDS(hAccount, roomjid);
}
RECORD(XmppMultiUserChatCreatedResultEvent) {
    FIELDS(muc, account, room);
}

RECORD(XmppMultiUserChatState) {
    FIELDS(account, services, room, participants, self, dataform, configurations);
}
RECORD(XmppMultiUserChatStateInfo) {
    FIELDS(muc, state);
}
RECORD(JsonProxyMultiUserChatStateEvent) {
    FIELDS(states);
}

}  // namespace Orvane::XmppMultiUserChat
