/*
 * Ties the structs of the public sync API to their JSON members, so that generic JSON code can
 * read and write them. A record uses FIELDS where the JSON name equals the C++ name, and visit
 * where a JSON name is spelled out beside its member. Sync sessions read server messages into the
 * events through these lists, then fill by hand what the server names otherwise. Sync items have
 * their own Read and Write, declared at the end.
 */
#pragma once

#include <orvane/RemoteSyncManager.h>

#include "base/json/ReadMember.h"
#include "base/json/WriteMember.h"
#include "services/websocket/WebSocketRecords.h"

// The records of synchronisation in JSON, as sync servers and JSON API servers have them.

namespace Orvane::RemoteSync {

/// One count for all who send requests, of all phones.
RequestHandle nextRequestHandle();

/// "im", "callhistory"…; "" for what has no name.
std::string_view nameOf(RemoteSyncItem::ItemType type);
std::string_view nameOf(RemoteSyncItem::Source source);
/// An unknown name is ItemType_Im, Source_Unknown.
RemoteSyncItem::ItemType itemTypeOf(std::string_view name);
RemoteSyncItem::Source sourceOf(std::string_view name);

RECORD(ClientDeviceInfo) {
    FIELDS(clientDeviceHash, clientDevicePlatform, clientDeviceName);
}
RECORD(RemoteSyncSettings) {
    FIELD(wsSettings);
    FIELD(password, kSecret);
    FIELDS(accounts, clientDeviceInfo);
}

// The server's names have underscores and the struct's do not, so each pair is spelled out.
// SendReactionCmd carries the same five values in another order, with rev before created_time.
RECORD(RemoteSyncReaction) {
    visit("created_time", &Record::createdTime);
    visit("rev", &Record::rev);
    visit("address", &Record::address);
    visit("server_id", &Record::serverID);
    visit("value", &Record::value);
}
// Has no object of its own inside a sync item: RemoteSyncItem visits it under an empty name. These
// names must therefore not clash with the item's.
RECORD(RemoteSyncCallHistory) {
    visit("item_remote_name", &Record::remoteName, kOptional);
    visit("item_associated_uri", &Record::associatedUri, kOptional);
    visit("item_associated_number", &Record::associatedNumber, kOptional);
    visit("item_call_duration", &Record::callDuration, kOptional);
    visit("primary_device_hash", &Record::primaryDeviceHash, kOptional);
    visit("primary_device_platform", &Record::primaryDevicePlatform, kOptional);
    visit("primary_device_name", &Record::primaryDeviceName, kOptional);
}
RECORD(RemoteSyncItem) {
    visit("item_type", &Record::itemType);
    visit("item_read", &Record::itemRead);
    visit("item_deleted", &Record::itemDeleted);
    visit("item_edited", &Record::itemEdited);
    visit("item_userdeleted", &Record::itemUserDeleted);
    visit("reactions", &Record::reactions);
    visit("original_id", &Record::originalID);
    visit("stable_id", &Record::stableID);
    visit("item_state", &Record::state);
    visit("server_id", &Record::serverID, kOptional);
    visit("item_created_time", &Record::createdTime, kOptional);
    visit("account", &Record::account, kOptional);
    visit("item_from", &Record::from, kOptional);
    visit("item_to", &Record::to, kOptional);
    visit("thread_id", &Record::threadID, kOptional);
    visit("uid", &Record::uid, kOptional);
    visit("item_source", &Record::source, kOptional);
    visit("client_id", &Record::clientID, kOptional);
    visit("content_type", &Record::contentType, kOptional);
    visit("content", &Record::content, kOptional);
    visit("item_delivered_time", &Record::deliveredTime, kOptional);
    visit("item_read_time", &Record::readTime, kOptional);
    visit("", &Record::callHistory);  // its members stand among the item's own
}
RECORD(RemoteSyncItemUpdate) {
    visit("server_id", &Record::serverID);
    visit("item_read", &Record::itemRead);
    visit("item_deleted", &Record::itemDeleted);
    visit("item_edited", &Record::itemEdited);
    visit("item_userdeleted", &Record::itemUserDeleted);
    visit("original_id", &Record::originalID);
    visit("stable_id", &Record::stableID);
    visit("item_state", &Record::state);
    visit("client_id", &Record::clientID);
    visit("item_created_time", &Record::createdTime);
    visit("preexists", &Record::preexists);
    visit("item_call_duration", &Record::callDuration);
    visit("status_code", &Record::statusCode);
    visit("primary_device_hash", &Record::primaryDeviceHash);
    visit("item_delivered_time", &Record::deliveredTime);
    visit("item_read_time", &Record::readTime);
}
// In a sync session, onConversations sets hasLatestMessage and hasLatestChatInfo itself, from
// whether the two objects are there in the message.
RECORD(RemoteSyncConversationThreadItem) {
    FIELDS(latestChatInfo, latestMessage, unreadMessages, totalMessages, hasLatestMessage,
           hasLatestChatInfo);
}

RECORD(SetAccountsEvent) {
    FIELDS(requestID);
}
RECORD(NotificationUpdateEvent) {
    FIELDS(rev, items);
}
RECORD(MessageReactionsEvent) {
    FIELDS(requestID, rev, created_time, server_id, address, value);
}
RECORD(FetchMessagesReactionsCompleteEvent) {
    FIELDS(requestID, reactions, request_offset, request_maxcount);
}
RECORD(SyncItemsCompleteEvent) {
    FIELDS(requestID, rev, items);
}
RECORD(UpdateItemCompleteEvent) {
    FIELDS(requestID, rev, delta);
}
// A sync server sends the count as request_maxcount, so onRange reads request_count under that
// name once this list has been applied. onConversations does the same for its event.
RECORD(FetchRangeCompleteEvent) {
    FIELDS(requestID, items, request_offset, request_count);
}
RECORD(FetchConversationsCompleteEvent) {
    FIELDS(requestID, items, request_offset, request_count);
}
// highestClientCreatedTime comes from a sync server as "highest", and onConversationUpdated reads
// it separately.
RECORD(ConversationUpdatedEvent) {
    FIELDS(requestID, rev, conversationID, highestClientCreatedTime, setItemsRead, setItemsDeleted,
           setItemsUserDeleted);
}
// Has the members of UpdateItemsCompleteEvent save requestID. onItemsUpdated reads into that event
// first and copies the shared fields over, so a field meant for both has to stand in both.
RECORD(ItemsUpdatedEvent) {
    FIELDS(isRead, isDeleted, isEdited, isUserDeleted, accounts, itemTypes, conversationIDs,
           serverIDs, readTimestamp);
}
// itemTypes, conversationIDs, serverIDs and readTimestamp have other names at a sync server, such
// as item_types, so onItemsUpdated reads these four separately.
RECORD(UpdateItemsCompleteEvent) {
    FIELDS(requestID, isRead, isDeleted, isEdited, isUserDeleted, accounts, itemTypes,
           conversationIDs, serverIDs, readTimestamp);
}
RECORD(MessageCountEvent) {
    FIELDS(requestID, unread, total, unreadConversations, totalConversations);
}
RECORD(OnErrorEvent) {
    FIELDS(requestID, errorCode, errorMessage);
}
// In a sync session this is built by onStateTransition from two states of the line, not read from
// a message.
RECORD(OnConnectionStateEvent) {
    FIELDS(previousState, currentState);
}
RECORD(OnTimestampDeltaEvent) {
    FIELDS(timestampDelta);
}

}  // namespace Orvane::RemoteSync

namespace Orvane::Json {

// Type and source stand there by name, and only calls have a call's members.
template <>
void Read(const rapidjson::Value& value, RemoteSync::RemoteSyncItem& item);
// C++ wants a specialisation declared before the first use that would instantiate the general
// template. Standing here beside the item's RECORD, it is seen by whoever includes the record.
template <>
void Write(CommandWriter& writer, const RemoteSync::RemoteSyncItem& item);

}  // namespace Orvane::Json
