#pragma once

#include <orvane/RemoteSyncHandler.h>

namespace Orvane::RemoteSync {

// A line in the trace of the public API for each event.

void logEvent(const SetAccountsEvent& event);
void logEvent(const NotificationUpdateEvent& event);
void logEvent(const MessageReactionsEvent& event);
void logEvent(const FetchMessagesReactionsCompleteEvent& event);
void logEvent(const SyncItemsCompleteEvent& event);
void logEvent(const UpdateItemCompleteEvent& event);
void logEvent(const FetchRangeCompleteEvent& event);
void logEvent(const FetchConversationsCompleteEvent& event);
void logEvent(const ConversationUpdatedEvent& event);
void logEvent(const UpdateItemsCompleteEvent& event);
void logEvent(const ItemsUpdatedEvent& event);
void logEvent(const MessageCountEvent& event);
void logEvent(const OnErrorEvent& event);
void logEvent(const OnConnectionStateEvent& event);
void logEvent(const OnTimestampDeltaEvent& event);

/// "( one two )": those that are not empty.
std::string uidList(const orv::vector<RemoteSyncItem>& items);

}  // namespace Orvane::RemoteSync
