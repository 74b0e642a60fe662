/*
 * Writes one line to the API trace for each event that a sync session fires. SyncManagerImpl::fire
 * calls logEvent just before it hands the event on, and the event's type picks the overload, so a
 * new event needs a logEvent of its own before it can be fired. The helpers at the top turn lists
 * of items, conversations and reactions into text. 64-bit numbers are printed with PRId64, because
 * the right length modifier differs between platforms.
 */
#include "SyncEventLog.h"

#include <cinttypes>

#include "base/APILogger.h"

namespace Orvane::RemoteSync {
namespace {

// Each uid is followed by a space, so the caller can close the list with a bracket at once. An
// item without a uid adds nothing, so the list may name fewer items than there are.
void addUid(const RemoteSyncItem& item, std::string& list) {
    if (!item.uid.empty()) list.append(item.uid.view()) += ' ';
}

// Names each conversation by the uid of its latest message, and leaves it out if that uid is
// empty.
std::string uidList(const orv::vector<RemoteSyncConversationThreadItem>& conversations) {
    std::string list = "( ";
    for (const auto& conversation : conversations) addUid(conversation.latestMessage, list);
    return list + ")";
}

std::string valueList(const orv::vector<RemoteSyncReaction>& reactions) {
    std::string list;
    for (const RemoteSyncReaction& reaction : reactions) {
        // Puts the comma before each further value: "a" and "b" give "( a, b )". The test looks at
        // the text so far and not at a count, so an empty first value gets no comma after it.
        if (!list.empty()) list += ", ";
        list += reaction.value.view();
    }
    return "( " + list + " )";
}

}  // namespace

std::string uidList(const orv::vector<RemoteSyncItem>& items) {
    // For the uids "a", "" and "b" the text grows from "( " to "( a " and "( a b ", and ends as "(
    // a b )". No items give "( )".
    std::string list = "( ";
    for (const RemoteSyncItem& item : items) addUid(item, list);
    return list + ")";
}

void logEvent(const SetAccountsEvent& event) {
    LOG_API_EVENT("RemoteSync::SetAccountsEvent", "requestID: %" PRId64, event.requestID);
}

void logEvent(const NotificationUpdateEvent& event) {
    // uidList returns a temporary, so its c_str() is good only until the end of the expression it
    // stands in and must not be kept.
    LOG_API_EVENT("RemoteSync::NotificationUpdateEvent", "revision: %" PRId64 ", clientIDs: %s",
                  event.rev, uidList(event.items).c_str());
}

void logEvent(const MessageReactionsEvent& event) {
    LOG_API_EVENT("RemoteSync::MessageReactionsEvent",
                  "requestID: %" PRId64 ", rev: %" PRId64 ", created_time: %" PRId64
                  ", server_id: %" PRId64 ", address: %s, value: %s",
                  event.requestID, event.rev, event.created_time, event.server_id,
                  event.address.c_str(), event.value.c_str());
}

void logEvent(const FetchMessagesReactionsCompleteEvent& event) {
    LOG_API_EVENT("RemoteSync::FetchMessagesReactionsCompleteEvent",
                  "requestID: %" PRId64 ", offset: %d, maxcount: %d, reactions: %s",
                  event.requestID, event.request_offset, event.request_maxcount,
                  valueList(event.reactions).c_str());
}

void logEvent(const SyncItemsCompleteEvent& event) {
    LOG_API_EVENT("RemoteSync::SyncItemsCompleteEvent",
                  "requestID: %" PRId64 ", revision: %" PRId64, event.requestID, event.rev);
}

void logEvent(const UpdateItemCompleteEvent& event) {
    LOG_API_EVENT("RemoteSync::UpdateItemCompleteEvent",
                  "requestID: %" PRId64 ", revision: %" PRId64, event.requestID, event.rev);
}

void logEvent(const FetchRangeCompleteEvent& event) {
    LOG_API_EVENT("RemoteSync::FetchRangeCompleteEvent",
                  "requestID: %" PRId64 ", offset: %d, count: %d, clientIDs: %s", event.requestID,
                  event.request_offset, event.request_count, uidList(event.items).c_str());
}

void logEvent(const FetchConversationsCompleteEvent& event) {
    // The items are conversations here, which picks the uidList of the unnamed namespace.
    LOG_API_EVENT("RemoteSync::FetchConversationsCompleteEvent",
                  "requestID: %" PRId64 ", offset: %d, count: %d, clientIDs: %s", event.requestID,
                  event.request_offset, event.request_count, uidList(event.items).c_str());
}

void logEvent(const ConversationUpdatedEvent& event) {
    LOG_API_EVENT(
        "RemoteSync::ConversationUpdatedEvent",
        "requestID: %" PRId64 ", convID: %s, rev: %" PRId64 ", highestClientCreatedTime: %" PRId64
        ", setItemsDeleted: %d, setItemsRead: %d, setItemsUserDeleted: %d",
        event.requestID, event.conversationID.c_str(), event.rev, event.highestClientCreatedTime,
        event.setItemsDeleted, event.setItemsRead, event.setItemsUserDeleted);
}

void logEvent(const UpdateItemsCompleteEvent& event) {
    LOG_API_EVENT("RemoteSync::UpdateItemsCompleteEvent", "requestID: %" PRId64, event.requestID);
}

void logEvent(const ItemsUpdatedEvent& event) {
    // The event has no requestID, so the 0 is fixed text. Lists are shown by size alone, and the
    // flags reach %d as int, since C++ promotes bool in variable arguments.
    LOG_API_EVENT("RemoteSync::ItemsUpdatedEvent",
                  "requestID: 0, isRead: %d, isDeleted: %d, isEdited: %d, isUserDeleted: %d, "
                  "accounts: %zu itemTypes: %zu conversationIDs: %zu serverIDs: %zu",
                  event.isRead, event.isDeleted, event.isEdited, event.isUserDeleted,
                  event.accounts.size(), event.itemTypes.size(), event.conversationIDs.size(),
                  event.serverIDs.size());
}

void logEvent(const MessageCountEvent& event) {
    LOG_API_EVENT("RemoteSync::MessageCountEvent",
                  "requestID: %" PRId64 ", unread: %d, total: %d, unreadConv: %d, totalConv: %d",
                  event.requestID, event.unread, event.total, event.unreadConversations,
                  event.totalConversations);
}

void logEvent(const OnErrorEvent& event) {
    LOG_API_EVENT("RemoteSync::OnErrorEvent",
                  "requestID: %" PRId64 ", errorCode: %s, errorMessage: %s", event.requestID,
                  event.errorCode.c_str(), event.errorMessage.c_str());
}

void logEvent(const OnConnectionStateEvent& event) {
    LOG_API_EVENT("RemoteSync::OnConnectionStateEvent", "prevState: %d, curState: %d",
                  event.previousState, event.currentState);
}

void logEvent(const OnTimestampDeltaEvent& event) {
    LOG_API_EVENT("RemoteSync::OnTimestampDeltaEvent", "timestampDelta: %" PRId64,
                  event.timestampDelta);
}

}  // namespace Orvane::RemoteSync
