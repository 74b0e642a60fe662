/*
 * Drives a RemoteSyncManager against scripted servers and compares, as JSON, what it sends and
 * what its handler hears. A Device holds one phone with one session and is itself the handler: a
 * callback is turned into JSON and queued under its own name, and next() runs the manager until
 * the wanted name turns up. A typical test gives the server its answers, configures the session,
 * connects, waits for the connection states and then exchanges messages. Waiting consumes the
 * queue, so events have to be asked for in the order in which they come.
 */
#include <gtest/gtest.h>
#include <orvane/Phone.h>
#include <orvane/RemoteSyncManager.h>

#include <deque>

#include "base/Utils.h"
#include "services/MockService.h"
#include "services/sync/RemoteSyncRecords.h"

namespace Orvane::RemoteSync {
namespace {

using Json = nlohmann::json;
using Item = RemoteSyncItem;
using Call = RemoteSyncCallHistory;

constexpr const char* kAccepted = R"({"cmd":"STATUS_RESPONSE","command":"LOGIN","errorCode":"OK"})";

/// One of a user's devices, with all that it hears.
class Device final : public RemoteSyncHandler {
public:
    // The phone already exists here, made by its initializer further down. It is initialized
    // before the manager is taken from it, and the session has to be created before a handler can
    // be set on it.
    Device() {
        phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        sync = RemoteSyncManager::getInterface(phone);
        session = sync->create();
        sync->setHandler(session, this);
    }
    // Releases the phone without destroying the session first. EndsAtAnyTime relies on this to end
    // a session that is still connecting or connected.
    ~Device() override { Phone::release(phone); }

    // May be called again on a session in use: the tests change the password or the server this
    // way, and the next dial goes by the new settings. The retry interval of 1 second keeps a
    // reconnect well within the 15 seconds that next() waits. With 55 seconds between pings none
    // falls into a short test, so a test that needs them passes a smaller number.
    void configure(const MockService& server, const char* password, int pingSeconds = 55) {
        RemoteSyncSettings settings;
        settings.wsSettings.webSocketURL = server.url().c_str();
        settings.wsSettings.sendImmediatePing = false;
        settings.wsSettings.pingIntervalSeconds = pingSeconds;
        settings.wsSettings.initialRetryIntervalSeconds = 1;
        settings.password = password;
        settings.accounts = {"sip:alice@example.org", "xmpp:alice@example.org"};
        settings.clientDeviceInfo = {"4711", "linux", ""};
        sync->configureSettings(session, settings);
    }
    /// The next event of this operation; the others before it are forgotten.
    Json next(const std::string& operation) {
        // The limit is for the whole wait; events that do not match do not renew it.
        const auto end = resip::Clock::monoMs() + 15'000;
        while (resip::Clock::monoMs() < end) {
            // What is already queued is looked at before the manager runs again, so several events
            // from one process() call are handed out one by one.
            while (!mHeard.empty()) {
                // The event is moved out before pop_front() destroys its place in the queue.
                const auto [name, event] = std::move(mHeard.front());
                mHeard.pop_front();
                if (name == operation) return event;
            }
            sync->process(10);
        }
        // A missing event fails the test without ending it, and the caller goes on with a null
        // value.
        ADD_FAILURE() << "has not heard " << operation;
        return {};
    }
    /// Waits for these states, one after the other.
    void passes(std::initializer_list<ConnectionState> states) {
        // Each must be the very next state heard. With Failed, Connecting, Connected in the queue,
        // asking for Failed and Connected fails, as the second comparison meets Connecting. Events
        // of other operations in between are dropped.
        for (const ConnectionState state : states) {
            EXPECT_EQ(next("onConnectionState")["currentState"], state);
        }
    }

    Phone* const phone = Phone::create();
    RemoteSyncManager* sync;
    SessionHandle session;

private:
    // Writes the event with the library's own writer and parses that text again, so a test can
    // compare a whole event at once, whatever the order of its fields. The queue has no lock:
    // callbacks have to come on the test's own thread, while it is inside a call to the manager.
    template <typename Event>
    int hear(const char* operation, SessionHandle from, const Event& event) {
        EXPECT_EQ(from, session);
        std::string text;
        // The namespace has to be spelled out, as plain Json means nlohmann::json here.
        Orvane::Json::CommandWriter writer(text);
        Orvane::Json::Write(writer, event);
        mHeard.emplace_back(operation, Json::parse(text));
        return 0;
    }
// The name of the method doubles as the key that next() looks for: the line for onError queues its
// event as "onError". A misspelt name does not compile, because of the override.
#define HEARS(operation, Event)                                             \
    int operation(const SessionHandle& from, const Event& event) override { \
        return hear(#operation, from, event);                               \
    }
    HEARS(onSetAccounts, SetAccountsEvent)
    HEARS(onNotificationUpdate, NotificationUpdateEvent)
    HEARS(onMessageReactions, MessageReactionsEvent)
    HEARS(onFetchMessagesReactionsComplete, FetchMessagesReactionsCompleteEvent)
    HEARS(onSyncItemsComplete, SyncItemsCompleteEvent)
    HEARS(onUpdateItemComplete, UpdateItemCompleteEvent)
    HEARS(onFetchRangeComplete, FetchRangeCompleteEvent)
    HEARS(onFetchConversationsComplete, FetchConversationsCompleteEvent)
    HEARS(onConversationUpdated, ConversationUpdatedEvent)
    HEARS(onUpdateItemsComplete, UpdateItemsCompleteEvent)
    HEARS(onItemsUpdated, ItemsUpdatedEvent)
    HEARS(onMessageCount, MessageCountEvent)
    HEARS(onError, OnErrorEvent)
    HEARS(onConnectionState, OnConnectionStateEvent)
    HEARS(onTimestampDelta, OnTimestampDeltaEvent)
#undef HEARS

    std::deque<std::pair<std::string, Json>> mHeard;
};

// Follows one session through a refused login, a lost line, a change of server and a disconnect.
// The servers are declared before the device and therefore outlive it.
TEST(SyncManager, LogsInWhereItShould) {
    MockService first;
    MockService second;
    Device device;
    device.sync->connect(device.session);
    // The error belongs to no request, which is what -1 says.
    EXPECT_EQ(device.next("onError")["requestID"], -1);  // there are no settings yet

    first.answer("LOGIN", R"({"cmd":"STATUS_RESPONSE","command":"LOGIN","errorCode":"WRONG",
                              "errorMessage":"Who are you?"})");
    second.answer("LOGIN", kAccepted);
    device.configure(first, "wrong");
    device.sync->connect(device.session);
    // The request number is taken out so that the rest can be compared as a whole; a field too
    // many fails just like a missing one.
    Json login = first.next("LOGIN");
    login.erase("requestID");
    EXPECT_EQ(login, Json::parse(R"({"cmd":"LOGIN","password":"wrong","protoversion":1001,
        "accounts":["sip:alice@example.org","xmpp:alice@example.org"],
        "client_device_hash":"4711","client_device_platform":"linux"})"));
    // Waiting for the error drops the first Connecting from the queue. The error has to come
    // before Failed, or that state would be dropped as well and the check of the states below
    // would fail.
    const Json refusal = device.next("onError");
    EXPECT_EQ(refusal["errorCode"], "WRONG");
    EXPECT_EQ(refusal["errorMessage"], "Who are you?");
    device.passes({ConnectionState_Failed, ConnectionState_Connecting});

    // connect() is not called again: the retries go on by themselves and succeed once the server
    // accepts.
    first.answer("LOGIN", kAccepted);
    device.configure(first, "secret");
    device.passes({ConnectionState_Connected});
    first.cut();
    device.passes({ConnectionState_Failed, ConnectionState_Connecting, ConnectionState_Connected});

    // The password of another server is for nobody else.
    first.forget();
    // The cut below makes the session dial again, and by then the new settings must be in place.
    // What the first server got earlier is forgotten, so that isSilent() can tell whether another
    // login came.
    device.configure(second, "other");
    first.cut();
    device.passes({ConnectionState_Failed, ConnectionState_Connecting, ConnectionState_Connected});
    EXPECT_EQ(second.next("LOGIN")["password"], "other");
    EXPECT_TRUE(first.isSilent("LOGIN", 100));

    // The refusal is set before the close, so that the retry already meets it: Failed for the
    // close, Connecting, and Failed again for the 503.
    second.refuse(503);
    second.close(4100);
    device.passes({ConnectionState_Failed, ConnectionState_Connecting, ConnectionState_Failed});
    // Disconnecting after a failed attempt has to stop the retries: the next state heard must be
    // Disconnected, not another Connecting.
    device.sync->disconnect(device.session);
    device.passes({ConnectionState_Disconnected});
    // A request without a connection still gets a handle. Its failure is told through onError,
    // under the same number.
    const RequestHandle request = device.sync->setAccounts(device.session, {});
    const Json error = device.next("onError");
    EXPECT_EQ(error["requestID"], request);
    EXPECT_EQ(error["errorMessage"], "Invalid State");
}

// With a ping each second the silence is noticed while passes() still waits; with the default of
// 55 seconds the first ping would come too late. The reconnect has to succeed without a call that
// undoes mute(), so the silence belongs to the line that was open.
TEST(SyncManager, LeavesAServerThatIsSilent) {
    MockService server;
    server.answer("LOGIN", kAccepted);
    Device device;
    device.configure(server, "secret", 1);
    device.sync->connect(device.session);
    device.passes({ConnectionState_Connecting, ConnectionState_Connected});
    server.mute();
    device.passes({ConnectionState_Failed, ConnectionState_Connecting, ConnectionState_Connected});
}

// Compares the JSON that each call in the list puts on the line. Neighbouring numbers differ, such
// as count 2 and offset 3, so that swapped arguments show.
TEST(SyncManager, SaysWhatTheServerExpects) {
    MockService server;
    server.answer("LOGIN", kAccepted);
    Device device;
    device.configure(server, "secret");
    device.sync->connect(device.session);
    device.passes({ConnectionState_Connecting, ConnectionState_Connected});

    // The value 9 has no name on the line. It keeps its place in a list and goes out as an empty
    // string, so these three become "sms", "callhistory" and "".
    const orv::vector<Item::ItemType> types{Item::ItemType_Sms, Item::ItemType_CallHistory,
                                            static_cast<Item::ItemType>(9)};
    // None of the arguments is 7, so the item_state of 7 expected below is worked out from the
    // others. The quotation marks in the content have to arrive escaped.
    Item message(5, "c", "acc", Item::Source_Copy, "f", "t", "text/plain", "\"hi\"", "th", "u", "o",
                 "s", false, true, false, true, true, false, {{1, 2, "a", 3, "+1"}}, 10, 20, 30);
    // Neither -1 appears in the expected command, nor do the two zeros at the end. Empty strings
    // are left out too, except original_id and stable_id. The state 0x61 goes out as 97.
    const Item call(-1, "acc", Item::Source_Original, Item::ItemType_CallHistory, "f", "t", "", "",
                    "", "", false, false, false, false, {}, 0x61, -1, "Bob", "sip:bob@b", "42", 7,
                    "h", "p", "n", 0, 0);
    // Call details are written for call items alone: this name must not show up in the JSON of the
    // "im" item.
    message.callHistory.remoteName = "not for messages";

    struct Case {
        // Returns the handle of the request, which the loop puts into the expected JSON.
        std::function<RequestHandle(RemoteSyncManager&, SessionHandle)> call;
        // The expected command without its requestID, which is not known before the call.
        const char* command;
    };
    // The lambdas that use message, call or types hold references to them, so they must not
    // outlive this test. The item made from {} shows what is written even when nothing is set: the
    // type, the four flags, the reactions, original_id, stable_id and the state.
    for (const Case& c : std::initializer_list<Case>{
             {[](auto&sync, auto s) {
                  return sync.setAccounts(s, {"a", "b"});
              },
              R"({"cmd":"SET_ACCOUNTS","accounts":["a","b"]})"},
             {[&](auto&sync, auto s) {
                  return sync.syncItems(s, {message, call});
              },
              R"({"cmd":"SYNC","items":[
                  {"item_type":"im","item_read":true,"item_deleted":false,"item_edited":true,
                   "item_userdeleted":false,"reactions":[{"created_time":1,"rev":2,"address":"a",
                   "server_id":3,"value":"+1"}],"original_id":"o","stable_id":"s","item_state":7,
                   "server_id":5,"item_created_time":10,"account":"acc","item_from":"f",
                   "item_to":"t","thread_id":"th","uid":"u","item_source":"copy","client_id":"c",
                   "content_type":"text/plain","content":"\"hi\"","item_delivered_time":20,
                   "item_read_time":30},
                  {"item_type":"callhistory","item_read":false,"item_deleted":false,
                   "item_edited":false,"item_userdeleted":false,"reactions":[],"original_id":"",
                   "stable_id":"","item_state":97,"account":"acc","item_from":"f","item_to":"t",
                   "item_source":"original","item_remote_name":"Bob",
                   "item_associated_uri":"sip:bob@b","item_associated_number":"42",
                   "item_call_duration":7,"primary_device_hash":"h","primary_device_platform":"p",
                   "primary_device_name":"n"}]})"},
             {[](auto&sync, auto s) { return sync.syncItem(s, {}); },
              R"({"cmd":"SYNC","items":[{"item_type":"","item_read":false,"item_deleted":false,
                  "item_edited":false,"item_userdeleted":false,"reactions":[],"original_id":"",
                  "stable_id":"","item_state":0}]})"},
             {[&](auto&sync, auto s) {
                  // The upper bound is 2 to the power of 40, which is 1099511627776 and would not
                  // survive a pass through 32 bits. The field byrev sets this request apart from
                  // the one by creation time, which uses the same command.
                  return sync.fetchRangeRevision(s, 1, 1LL << 40, types, "th", "acc", true, 2, 3,
                                                 true);
              },
              R"({"cmd":"FETCH_RANGE","ascending":true,"count":2,"offset":3,"include_deleted":true,
                  "byrev":true,"lowest":1,"highest":1099511627776,
                  "itemTypes":["sms","callhistory",""],"threadID":"th","account":"acc"})"},
             {[](auto&sync, auto s) {
                  // Zero bounds, empty lists and names and a false include_deleted are left out,
                  // while ascending is written even when it is false.
                  return sync.fetchRangeCreatedTime(s, 0, 0, {}, "", "", false, 2, 3, false);
              },
              R"({"cmd":"FETCH_RANGE","ascending":false,"count":2,"offset":3})"},
             {[](auto&sync, auto s) { return sync.fetchConversations(s, {"x"}); },
              R"({"cmd":"FETCH_CONVERSATIONS","count":0,"offset":0,"conversations":["x"]})"},
             {[](auto&sync, auto s) { return sync.fetchConversations(s, 1, 2, 3, 4); },
              R"({"cmd":"FETCH_CONVERSATIONS","lowest":1,"highest":2,"count":3,"offset":4})"},
             {[](auto&sync, auto s) {
                  // Here the three flags are written even when false, unlike those of UPDATE_ITEMS
                  // below.
                  return sync.updateConversation(s, "acc", "x", 9, true, false, true);
              },
              R"({"cmd":"UPDATE_CONVERSATION","accountID":"acc","conversationID":"x","highest":9,
                  "setItemsDeleted":false,"setItemsRead":true,"setItemsUserDeleted":true,"rev":0})"},
             {[](auto&sync, auto s) { return sync.getMessageCount(s, "", {}); },
              R"({"cmd":"GET_MESSAGE_COUNT","types":[]})"},
             {[](auto&sync, auto s) {
                  // The -1 leaves no trace in the command, while the 9 beside it becomes
                  // item_read_time. The empty original_id is written all the same.
                  return sync.updateItem(s, 5, "c", "", "s", true, false, true, false, 7, 8, -1, 9);
              },
              R"({"cmd":"UPDATE_ITEM","serverId":5,"client_id":"c","original_id":"",
                  "stable_id":"s","isRead":true,"isDeleted":false,"isEdited":true,
                  "isUserDeleted":false,"itemState":7,"callDuration":8,"item_read_time":9})"},
             {[](auto&sync, auto s) {
                  // The members are, in this order, created_time, rev, address, server_id and
                  // value.
                  return sync.sendReaction(s, {1, 2, "a", 3, "+1"});
              },
              R"({"cmd":"MESSAGES_REACTIONS","rev":2,"created_time":1,"server_id":3,"address":"a",
                  "value":"+1"})"},
             {[](auto&sync, auto s) { return sync.fetchMessagesReactions(s, true, 1, 2); },
              R"({"cmd":"FETCH_MESSAGES_REACTIONS","ascending":true,"offset":1,"count":2})"},
             {[&](auto&sync, auto s) {
                  // Of the four flags just the true ones are written: isRead and isUserDeleted
                  // appear, the two false ones between them do not.
                  return sync.updateItems(s, {"acc"}, types, {"x"}, {1, 2}, true, false, false,
                                          true, 3);
              },
              R"({"cmd":"UPDATE_ITEMS","isRead":true,"isUserDeleted":true,"accounts":["acc"],
                  "item_types":["sms","callhistory",""],"conversation_ids":["x"],
                  "server_ids":[1,2],"item_read_time":3})"},
         }) {
        Json expected = Json::parse(c.command);
        // The command must carry the very number that the caller got, since that is how a caller
        // tells which answer is its own.
        expected["requestID"] = c.call(*device.sync, device.session);
        EXPECT_EQ(server.next(expected["cmd"]), expected);
    }
}

// Sends messages as a server would and compares the events that come out of them: first the
// regular ones, then a clock reading, then nonsense that has to be passed over.
TEST(SyncManager, UnderstandsTheServer) {
    MockService server;
    server.answer("LOGIN", kAccepted);
    Device device;
    device.configure(server, "secret");
    device.sync->connect(device.session);
    device.passes({ConnectionState_Connecting, ConnectionState_Connected});

    // As the server sends it, with gaps and with an item_source that the library does not know.
    const std::string item =
        R"({"server_id":5,"item_type":"callhistory","item_source":"new","item_state":97,"uid":"u",
            "item_remote_name":"Bob","item_call_duration":7,"reactions":[{"rev":2,"value":"+1"}]})";
    // The same item as a handler hears it. The source "new" has become "unknown", the missing
    // flags are false, original_id and stable_id are empty, and the reaction has gained 0 or an
    // empty string for what it lacked. Other missing fields, such as the account, do not appear.
    const std::string itemHeard =
        R"({"server_id":5,"item_type":"callhistory","item_source":"unknown","item_state":97,
            "uid":"u","item_remote_name":"Bob","item_call_duration":7,"item_read":false,
            "item_deleted":false,"item_edited":false,"item_userdeleted":false,"original_id":"",
            "stable_id":"","reactions":[{"created_time":0,"rev":2,"address":"","server_id":0,
            "value":"+1"}]})";
    // What is heard in place of an item that is absent or is no object, such as the 4 in the
    // FETCH_RESPONSE below.
    const std::string nothing =
        R"({"item_type":"","item_read":false,"item_deleted":false,"item_edited":false,
            "item_userdeleted":false,"reactions":[],"original_id":"","stable_id":"",
            "item_state":0})";
    // Stands both in the message and in the event, so each of its fields has to come through
    // unchanged.
    const std::string update =
        R"({"server_id":5,"item_read":true,"item_deleted":true,"item_edited":true,
            "item_userdeleted":true,"original_id":"o","stable_id":"s","item_state":7,
            "client_id":"c","item_created_time":1,"preexists":true,"item_call_duration":2,
            "status_code":3,"primary_device_hash":"h","item_delivered_time":4,
            "item_read_time":5})";
    struct Case {
        std::string message;
        const char* operation;
        // The whole event, including the defaults for what the message lacked.
        std::string event;
    };
    // A value of the wrong type counts as absent: the number 1 and the text "true" are no booleans
    // and give false. The unknown item type "?" gives 0, beside 2 for "sms". An UPDATE_ITEMS with
    // requestID 0 is news and goes to onItemsUpdated, while one with 8 answers a request and goes
    // to onUpdateItemsComplete. A conversation without counts is heard with -1 for both, which
    // differs from 0 messages, and its two flags tell that the empty items beside them were not
    // sent.
    for (const Case& c : std::initializer_list<Case>{
             {R"({"cmd":"STATUS_RESPONSE","requestID":1,"command":"SYNC","errorCode":"FULL",
                  "errorMessage":"No room"})",
              "onError", R"({"requestID":1,"errorCode":"FULL","errorMessage":"No room"})"},
             {R"({"cmd":"STATUS_RESPONSE","requestID":1,"command":"SET_ACCOUNTS",
                  "errorCode":"OK"})",
              "onSetAccounts", R"({"requestID":1})"},
             {R"({"cmd":"UPDATE_ITEMS","requestID":0,"isRead":true,"isDeleted":1,
                  "item_types":["sms","?"],"conversation_ids":["x"],"server_ids":[7],
                  "accounts":["acc"],"item_read_time":3})",
              "onItemsUpdated",
              R"({"isRead":true,"isDeleted":false,"isEdited":false,"isUserDeleted":false,
                  "accounts":["acc"],"itemTypes":[2,0],"conversationIDs":["x"],"serverIDs":[7],
                  "readTimestamp":3})"},
             {R"({"cmd":"UPDATE_ITEMS","requestID":8,"isEdited":true,"isUserDeleted":true})",
              "onUpdateItemsComplete",
              R"({"requestID":8,"isRead":false,"isDeleted":false,"isEdited":true,
                  "isUserDeleted":true,"accounts":[],"itemTypes":[],"conversationIDs":[],
                  "serverIDs":[],"readTimestamp":0})"},
             {R"({"cmd":"SYNC_RESPONSE","requestID":1,"rev":2,"items":[)" + update + "]}",
              "onSyncItemsComplete", R"({"requestID":1,"rev":2,"items":[)" + update + "]}"},
             {R"({"cmd":"UPDATE_ITEM_RESPONSE","requestID":1,"rev":2,"delta":)" + update + "}",
              "onUpdateItemComplete", R"({"requestID":1,"rev":2,"delta":)" + update + "}"},
             {R"({"cmd":"FETCH_RESPONSE","requestID":1,"request_maxcount":2,"request_offset":3,
                  "items":[)" +
                  item + ",4]}",
              "onFetchRangeComplete",
              R"({"requestID":1,"request_count":2,"request_offset":3,"items":[)" + itemHeard + "," +
                  nothing + "]}"},
             {R"({"cmd":"FETCH_CON_TOPS_RESPONSE","requestID":1,"request_maxcount":2,
                  "request_offset":3,"items":[{"latestMessage":)" +
                  item + R"(,"unreadMessages":4,"totalMessages":5},{}]})",
              "onFetchConversationsComplete",
              R"({"requestID":1,"request_count":2,"request_offset":3,"items":[
                  {"latestMessage":)" +
                  itemHeard + R"(,"latestChatInfo":)" + nothing +
                  R"(,"unreadMessages":4,"totalMessages":5,"hasLatestMessage":true,
                      "hasLatestChatInfo":false},
                  {"latestMessage":)" +
                  nothing + R"(,"latestChatInfo":)" + nothing +
                  R"(,"unreadMessages":-1,"totalMessages":-1,"hasLatestMessage":false,
                      "hasLatestChatInfo":false}]})"},
             {R"({"cmd":"MESSAGES_REACTIONS_RESPONSE","requestID":1,"request_maxcount":2,
                  "request_offset":3,"reactions":[{"created_time":1,"rev":2,"address":"a",
                  "server_id":3,"value":"+1"}]})",
              "onFetchMessagesReactionsComplete",
              R"({"requestID":1,"request_maxcount":2,"request_offset":3,"reactions":[
                  {"created_time":1,"rev":2,"address":"a","server_id":3,"value":"+1"}]})"},
             {R"({"cmd":"GET_MESSAGE_COUNT_RESPONSE","requestID":1,"unread":2,"total":3,
                  "unreadConversations":4,"totalConversations":5})",
              "onMessageCount",
              R"({"requestID":1,"unread":2,"total":3,"unreadConversations":4,
                  "totalConversations":5})"},
             {R"({"cmd":"UPDATE_NOTIFICATION","rev":2,"items":[)" + item + "]}",
              "onNotificationUpdate", R"({"rev":2,"items":[)" + itemHeard + "]}"},
             {R"({"cmd":"MESSAGES_REACTIONS","rev":2,"created_time":1,"server_id":3,"address":"a",
                  "value":"+1"})",
              "onMessageReactions",
              R"({"requestID":0,"rev":2,"created_time":1,"server_id":3,"address":"a",
                  "value":"+1"})"},
             {R"({"cmd":"UPDATE_CONVERSATION","requestID":1,"accountID":"acc","conversationID":"x",
                  "highest":9,"setItemsRead":true,"setItemsDeleted":"true","rev":2})",
              "onConversationUpdated",
              R"({"requestID":1,"rev":2,"conversationID":"x","highestClientCreatedTime":9,
                  "setItemsRead":true,"setItemsDeleted":false,"setItemsUserDeleted":false})"},
         }) {
        // One at a time, since next() drops what comes before the wanted event.
        server.send(c.message.c_str());
        EXPECT_EQ(device.next(c.operation), Json::parse(c.event));
    }

    // An hour ahead, and an answer that took no time.
    const std::int64_t now = Utils::currentTimeMillis();
    // The client's own time comes back beside the server's, so the delta is now + 3600000 minus
    // now.
    server.send({{"cmd", "PING_CMD"},
                 {"requestID", 1},
                 {"clientTime", now},
                 {"serverTime", now + 3'600'000}});
    // The tolerance of one second covers the time between taking now and the arrival of the
    // message.
    EXPECT_NEAR(device.next("onTimestampDelta")["timestampDelta"].get<double>(), 3'600'000, 1000);

    // What answers nothing, or makes no sense, is nothing.
    for (const char* nonsense :
         {R"({"cmd":"SYNC_RESPONSE","items":{}})", R"({"cmd":7})", "[]", "7", R"({"cmd":"?"})",
          R"({"cmd":"PING_CMD","requestID":1,"clientTime":"x"})",
          R"({"cmd":"STATUS_RESPONSE","errorCode":"FULL"})"}) {
        // None of these may end the line, on which the message below still has to arrive.
        server.send(nonsense);
    }
    // An answer is passed on even if nobody made request 77, and the missing counts do not hold it
    // back.
    server.send(R"({"cmd":"GET_MESSAGE_COUNT_RESPONSE","requestID":77})");
    device.sync->process(1000);
    EXPECT_EQ(device.next("onMessageCount")["requestID"], 77);
}

// Delivery status, call type and call features share one integer, and each setter must leave the
// bits of the others alone. The setters work on the same state in a row, so each check includes
// what was set before.
TEST(SyncManager, StateOfAnItem) {
    int state = 0;
    Item::setStateDeliveryBits(Item::DeliveryStatus_Delivered, state);
    Item::setStateDeliveryBits(Item::DeliveryStatus_Read, state);
    // Unknown changes nothing: the bits 0xa of Read are still there afterwards.
    Item::setStateDeliveryBits(Item::DeliveryStatus_Unknown, state);
    EXPECT_EQ(state, 0xa);  // a status replaces the former one
    Call::setCallHistoryTypeBits(Call::CallHistoryType_Missed, state);
    Call::setCallHistoryTypeBits(Call::CallHistoryType_Conference, state);
    // This is the 0xa from before plus 0x141 for the conference; the missed call has been
    // replaced.
    EXPECT_EQ(state, 0x14b);
    Call::setCallFeatureUtilizationBits(Call::CallFeatureUtilization_ScreenshareViewer, state);
    Call::setCallFeatureUtilizationBits(static_cast<Call::CallFeatureUtilization>(3), state);
    // The value 3 is ignored: 0x214b differs from 0x14b by the single bit 0x2000, that of the
    // screenshare viewer.
    EXPECT_EQ(state, 0x214b);
    EXPECT_EQ(Item::getStateDeliveryStatus(state), Item::DeliveryStatus_Read);
    EXPECT_EQ(Call::getCallHistoryType(state), Call::CallHistoryType_Conference);
    EXPECT_TRUE(
        Call::hasCallFeatureUtilization(Call::CallFeatureUtilization_ScreenshareViewer, state));
    EXPECT_FALSE(Call::hasCallFeatureUtilization(Call::CallFeatureUtilization_Video, state));
    // Bits that are set but match no known value are read as Unknown, here for the status and
    // below for the call type.
    EXPECT_EQ(Item::getStateDeliveryStatus(0x1e), Item::DeliveryStatus_Unknown);
    EXPECT_EQ(Call::getCallHistoryType(0x180), Call::CallHistoryType_Unknown);
}

/// Destroyed, or its phone released, while the line is in each of its states.
TEST(SyncManager, EndsAtAnyTime) {
    MockService silent;  // does not answer the login
    MockService server;
    server.answer("LOGIN", kAccepted);
    // If true, the device's destructor releases the phone while the session still exists. If
    // false, the session is destroyed first and the phone released afterwards.
    for (const bool isReleased : {true, false}) {
        // The silent server holds the session in Connecting, the other one lets it reach
        // Connected, which makes four ways to end.
        for (const MockService* where : {&silent, &server}) {
            Device device;
            // Destroying a second session must not touch the first, which is used from here on.
            if (!isReleased) device.sync->destroy(device.sync->create());
            device.configure(*where, "secret");
            device.sync->connect(device.session);
            device.passes({ConnectionState_Connecting});
            if (where == &server) device.passes({ConnectionState_Connected});
            // The device goes out of scope here with its session still in use.
            if (isReleased) continue;
            device.sync->destroy(device.session);
            // The handler is still told of the end after destroy(). Once that is done the handle
            // is no longer known, so setHandler() fails.
            device.passes({ConnectionState_Disconnected});
            EXPECT_EQ(device.sync->setHandler(device.session, nullptr), kFailed);
        }
    }
    // Ending a session has to reach the other side too, so the test waits for the server to report
    // a closed connection.
    server.await("closed");
}

}  // namespace
}  // namespace Orvane::RemoteSync
