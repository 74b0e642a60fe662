/*
 * Holds the bodies of the commands that SyncManagerInterface builds from API calls, and of the
 * login and ping that SyncManagerImpl sends by itself. Each command is a plain aggregate with
 * defaults, and the RECORD after it lists its members for JSON. Many are filled by position, so
 * reordering a struct's members can silently shift values of like types. Item types are turned
 * into names when the command is built, before it is queued for the module's thread.
 */
#pragma once

#include "RemoteSyncRecords.h"

// What a session asks of its server. The members' names and order are the server's.

namespace Orvane::RemoteSync {

/// Item types by name, as commands have them.
struct ItemTypeNames {
    ItemTypeNames() = default;
    // Keeps the order of the types and any duplicates. Only views are stored, so the text behind
    // nameOf has to outlive the command, which waits in a queue before it is sent.
    explicit ItemTypeNames(const orv::vector<RemoteSyncItem::ItemType>& types) {
        for (const RemoteSyncItem::ItemType type : types) names.push_back(nameOf(type));
    }
    // begin, end and empty let generic code treat the struct as a list of names.
    auto begin() const { return names.begin(); }
    auto end() const { return names.end(); }
    bool empty() const { return names.empty(); }

    std::vector<std::string_view> names;
};

// onLogin sets members by name, which C++ allows only in the order of their declaration, and
// leaves protoversion at 1001.
struct LoginCmd {
    orv::string password;
    int protoversion = 1001;
    orv::vector<orv::string> accounts;
    orv::string client_device_hash;
    orv::string client_device_name;
    orv::string client_device_platform;
};
RECORD(LoginCmd) {
    FIELD(password, kSecret);
    FIELDS(protoversion, accounts);
    FIELD(client_device_hash, kOptional);
    FIELD(client_device_name, kOptional);
    FIELD(client_device_platform, kOptional);
}

struct SetAccountsCmd {
    orv::vector<orv::string> accounts;
};
RECORD(SetAccountsCmd) {
    FIELDS(accounts);
}

struct SyncCmd {
    orv::vector<RemoteSyncItem> items;
};
RECORD(SyncCmd) {
    FIELDS(items);
}

// lowest and highest are revisions if byrev is true and created times if it is false.
// fetchRangeRevision and fetchRangeCreatedTime send the same command and differ in that flag.
struct FetchRangeCmd {
    bool ascending = false;
    int count = 0;
    int offset = 0;
    bool include_deleted = false;
    bool byrev = false;
    std::int64_t lowest = 0;
    std::int64_t highest = 0;
    ItemTypeNames itemTypes;
    orv::string threadID;
    orv::string account;
};
RECORD(FetchRangeCmd) {
    FIELDS(ascending, count, offset);
    FIELD(include_deleted, kOptional);
    FIELD(byrev, kOptional);
    FIELD(lowest, kOptional);
    FIELD(highest, kOptional);
    FIELD(itemTypes, kOptional);
    FIELD(threadID, kOptional);
    FIELD(account, kOptional);
}

// Asks either by range or by a list of conversations. The API has one call for each, which leaves
// the other's members at zero or empty.
struct FetchConversationsCmd {
    std::int64_t lowest = 0;
    std::int64_t highest = 0;
    int count = 0;
    int offset = 0;
    orv::vector<orv::string> conversations;
};
RECORD(FetchConversationsCmd) {
    FIELD(lowest, kOptional);
    FIELD(highest, kOptional);
    FIELDS(count, offset);
    FIELD(conversations, kOptional);
}

struct FetchMessagesReactionsCmd {
    bool ascending = false;
    int offset = 0;
    int count = 0;
};
RECORD(FetchMessagesReactionsCmd) {
    FIELDS(ascending, offset, count);
}

struct GetMessageCountCmd {
    orv::string accountID;
    ItemTypeNames types;
};
RECORD(GetMessageCountCmd) {
    FIELD(accountID, kOptional);
    FIELDS(types);
}

// updateItem turns times below 0 into 0 before they get here.
struct UpdateItemCmd {
    std::int64_t serverId = 0;
    orv::string client_id;
    orv::string original_id;
    orv::string stable_id;
    bool isRead = false;
    bool isDeleted = false;
    bool isEdited = false;
    bool isUserDeleted = false;
    int itemState = 0;
    int callDuration = 0;
    std::int64_t item_delivered_time = 0;
    std::int64_t item_read_time = 0;
};
RECORD(UpdateItemCmd) {
    FIELDS(serverId, client_id, original_id, stable_id, isRead, isDeleted, isEdited, isUserDeleted,
           itemState, callDuration);
    FIELD(item_delivered_time, kOptional);
    FIELD(item_read_time, kOptional);
}

struct UpdateItemsCmd {
    bool isRead = false;
    bool isDeleted = false;
    bool isEdited = false;
    bool isUserDeleted = false;
    orv::vector<orv::string> accounts;
    ItemTypeNames item_types;
    orv::vector<orv::string> conversation_ids;
    orv::vector<std::int64_t> server_ids;
    std::int64_t item_read_time = 0;
};
RECORD(UpdateItemsCmd) {
    FIELD(isRead, kOptional);
    FIELD(isDeleted, kOptional);
    FIELD(isEdited, kOptional);
    FIELD(isUserDeleted, kOptional);
    FIELD(accounts, kOptional);
    FIELD(item_types, kOptional);
    FIELD(conversation_ids, kOptional);
    FIELD(server_ids, kOptional);
    FIELD(item_read_time, kOptional);
}

// setItemsDeleted stands before setItemsRead, while the API call takes them the other way round.
// updateConversation leaves rev at 0.
struct UpdateConversationCmd {
    orv::string accountID;
    orv::string conversationID;
    std::int64_t highest = 0;
    bool setItemsDeleted = false;
    bool setItemsRead = false;
    bool setItemsUserDeleted = false;
    std::int64_t rev = 0;
};
RECORD(UpdateConversationCmd) {
    FIELD(accountID, kOptional);
    FIELD(conversationID, kOptional);
    FIELD(highest, kOptional);
    FIELDS(setItemsDeleted, setItemsRead);
    FIELD(setItemsUserDeleted, kOptional);
    FIELDS(rev);
}

struct SendReactionCmd {
    std::int64_t rev = 0;
    std::int64_t created_time = 0;
    std::int64_t server_id = 0;
    orv::string address;
    orv::string value;
};
RECORD(SendReactionCmd) {
    FIELDS(rev, created_time, server_id, address, value);
}

/// The server sends it back with its own time.
struct PingCmd {
    // Set by onPing from the local clock. It is needed back unchanged, as onPingAnswer measures
    // the round trip from it.
    std::int64_t clientTime = 0;
    std::int64_t serverTime = 0;
};
RECORD(PingCmd) {
    FIELDS(clientTime, serverTime);
}

}  // namespace Orvane::RemoteSync
