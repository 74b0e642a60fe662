/*
 * Runs one sync session: it turns the application's wishes into commands on a WebSocket line and
 * the server's messages into events. The line calls back for state changes, login, pings and
 * messages; onMessage picks a reader by command name, and the readers end in fire, which logs the
 * event and passes it to the module. Nothing can be sent before configureSettings has made the
 * line. Two sets of settings are kept: mSettings is the newest, while mLogin belongs to the server
 * being dialled and is what onLogin sends.
 */
#include "SyncManagerImpl.h"

#include <unordered_map>

#include "SyncCommands.h"
#include "SyncEventLog.h"
#include "SyncManagerInterface.h"
#include "base/Utils.h"

namespace Orvane::RemoteSync {
namespace {

using WebSocket::RecordCommand;

// Declared for decltype alone and never called, so it needs no body. From a pointer to a handler's
// method it yields the event's type: &RemoteSyncHandler::onMessageCount gives MessageCountEvent.
template <typename Event>
Event eventOf(int (RemoteSyncHandler::*)(const SessionHandle&, const Event&));

/// The difference of two numbers that a server may have chosen.
std::int64_t minus(std::int64_t a, std::int64_t b) {
    // Overflow of signed numbers is undefined in C++, whereas unsigned ones wrap around. The
    // lowest int64 minus 1 thus gives the highest int64 and not undefined behaviour.
    return static_cast<std::int64_t>(static_cast<std::uint64_t>(a) - static_cast<std::uint64_t>(b));
}

bool hasNumber(const rapidjson::Value& message, const char* key) {
    const rapidjson::Value* const member = Json::findMember(message, key);
    // A missing member, a text such as "7" or a fraction such as 1.5 does not count, nor does an
    // integer too big for a signed 64-bit number.
    return member && member->IsInt64();
}

/// What answers a request names it.
bool isAnswer(const rapidjson::Value& message) {
    return hasNumber(message, "requestID");
}

bool hasObject(const rapidjson::Value& object, const char* key) {
    const rapidjson::Value* const member = Json::findMember(object, key);
    // A member that is there but null counts as absent.
    return member && member->IsObject();
}

orv::vector<RemoteSyncItem::ItemType> readItemTypes(const rapidjson::Value& message) {
    // Types come as names, so they are read as strings first. There is one type for each name, in
    // the same order, whether or not the name is known.
    orv::vector<orv::string> names;
    Json::ReadMember(message, "item_types", names);
    orv::vector<RemoteSyncItem::ItemType> types;
    for (const orv::string& name : names) types.push_back(itemTypeOf(name.view()));
    return types;
}

}  // namespace

// ---- The application's wishes

void SyncManagerImpl::configureSettings(const RemoteSyncSettings& settings) {
    const orv::string& url = settings.wsSettings.webSocketURL;
    // Has to be worked out before mSettings is overwritten below, as must the line's settings. An
    // empty URL means that the line stays as it was and only the rest, such as password and
    // accounts, is new.
    const bool isSameServer = url.empty() || url == mSettings.wsSettings.webSocketURL;
    const WebSocketSettings line =
        url.empty() ? mSettings.wsSettings
                    : WebSocket::withPhoneTls(settings.wsSettings, mModule.sslCipherOptions());
    mSettings = settings;
    mSettings.wsSettings = line;
    // With the same server, a login still to be sent takes the new password and accounts. With
    // another one, mLogin keeps the old server's until the next Connecting, so that a login on the
    // old line does not carry the new server's password.
    if (isSameServer) mLogin = mSettings;
    if (mLine) {
        mLine->configure(line);
    } else {
        mLine = std::make_unique<WebSocket::WebSocketStateMachine>(
            LogSubsystem::REMOTE_SYNC, mModule.ioContext(), line,
            "Remote Sync " + std::to_string(mHandle));
        mLine->addListener(this);
    }
}

bool SyncManagerImpl::hasLine() {
    if (mLine) return true;
    // No request is to blame, hence -1.
    fireError(-1, "",
              "Sync state machine is null; aborting request. Was configureSettings not called "
              "yet?");
    return false;
}

void SyncManagerImpl::connect() {
    // Does nothing in any state but Disconnected, so a second connect does not disturb a line that
    // is already being dialled or is up.
    if (hasLine() && mLine->getCurrentStateId() == State::Disconnected) {
        mLine->setCurrentState(State::Connecting);
    }
}

void SyncManagerImpl::disconnect() {
    if (hasLine()) mLine->setCurrentState(State::Disconnected);
}

void SyncManagerImpl::send(RequestHandle request, WebSocket::WebSocketCommand& command) {
    std::string error;
    // Without a line, hasLine has already reported the error, under -1. Only a failure of
    // sendCommand is reported under the request's own number.
    if (hasLine() && !mLine->sendCommand(request, command, error)) fireError(request, "", error);
}

void SyncManagerImpl::onNetworkChange() {
    // Asks mLine itself and not hasLine, since a change of network is no request and must not
    // raise an error in a session without settings.
    if (!mLine || mLine->getCurrentStateId() == State::Disconnected) return;
    LOG_AT(Debug, LogSubsystem::REMOTE_SYNC,
           "Network change detected; re-connecting websocket for SyncManagerImpl");
    mLine->redial();
}

// ---- The line

void SyncManagerImpl::onStateTransition(State previous, State next, int) {
    // Stands before the return below, so that dialling again out of Suspended also picks up the
    // newest settings.
    if (next == State::Connecting) mLogin = mSettings;
    // Steps into and out of Suspended are kept from the application. For the others the state's
    // number is cast as it is, so both enums have to agree on it.
    if (previous == State::Suspended || next == State::Suspended) return;
    fire(&RemoteSyncHandler::onConnectionState,
         {static_cast<ConnectionState>(previous), static_cast<ConnectionState>(next)});
}

void SyncManagerImpl::onLogin() {
    // Without a password no login is sent at all.
    if (mLogin.password.empty()) return;
    LOG_AT(Debug, LogSubsystem::REMOTE_SYNC,
           "SyncStateConnecting: Initiating Login to Remote Sync server");
    const ClientDeviceInfo& device = mLogin.clientDeviceInfo;
    RecordCommand login("LOGIN", LoginCmd{.password = mLogin.password,
                                          .accounts = mLogin.accounts,
                                          .client_device_hash = device.clientDeviceHash,
                                          .client_device_name = device.clientDeviceName,
                                          .client_device_platform = device.clientDevicePlatform});
    std::string error;
    // The application never learns this request's number, so a failure is reported under -1.
    if (!mLine->sendCommand(nextRequestHandle(), login, error, true)) fireError(-1, "", error);
}

void SyncManagerImpl::onLoginResponse(const WebSocket::WebSocketMessage& message) {
    mLine->decideLogin(message, [this](const WebSocket::StatusResponse& refusal) {
        // find is used because the refusal is const, and [] on a map may insert. A refusal without
        // a text gives an empty one.
        const auto text = refusal.stringMembers.find("errorMessage");
        fireError(refusal.requestID, refusal.errorCode,
                  text == refusal.stringMembers.end() ? "" : text->second);
    });
}

void SyncManagerImpl::onPing() {
    // Two pings go out: this command, whose answer lets onPingAnswer compare the clocks, and then
    // the line's own. A failure to send the command is dropped, as no request of the application
    // depends on it.
    RecordCommand ping("PING_CMD", PingCmd{.clientTime = Utils::currentTimeMillis()});
    std::string ignored;
    mLine->sendCommand(nextRequestHandle(), ping, ignored);
    mLine->sendPing();  // whose answer is waited for
}

bool SyncManagerImpl::isRetryAllowed(std::uint16_t closeCode) {
    // These six codes end the attempts to reconnect; any other code allows another try.
    switch (closeCode) {
        case 1003:
        case 4015:
        case 4100:
        case 4101:
        case 4102:
        case 4103:
            LOG_AT(Warning, LogSubsystem::REMOTE_SYNC,
                   "Connection Close/Failure with error code " << closeCode << " Retry disabled");
            return false;
        default:
            return true;
    }
}

void SyncManagerImpl::onError(const std::string& text) {
    fireError(-1, "", text);
}

// ---- Events

template <typename Event>
void SyncManagerImpl::fire(int (RemoteSyncHandler::*member)(const SessionHandle&, const Event&),
                           const Event& event) {
    // Logged first, so the trace shows the event ahead of whatever the application does in its
    // handler. When a caller passes a braced list, Event is deduced from the method pointer alone.
    logEvent(event);
    mModule.fireEvent(*this, member, event);
}

void SyncManagerImpl::fireError(RequestHandle request, const std::string& code,
                                const std::string& text) {
    fire(&RemoteSyncHandler::onError, {request, code, text});
}

void SyncManagerImpl::onMessage(const WebSocket::WebSocketMessage& message) {
    using Reader = void (SyncManagerImpl::*)(const Message&);
    using Self = SyncManagerImpl;
    using Handler = RemoteSyncHandler;
    // Built once, on the first message. The keys are views of string literals, which live as long
    // as the program. Answers go through onAnswer, which wants a requestID, and news through
    // onNotification, which does not; the rest have readers of their own.
    static const std::unordered_map<std::string_view, Reader> readers{
        {"STATUS_RESPONSE", &Self::onStatus},
        {"UPDATE_ITEMS", &Self::onItemsUpdated},
        {"SYNC_RESPONSE", &Self::onAnswer<&Handler::onSyncItemsComplete>},
        {"UPDATE_ITEM_RESPONSE", &Self::onAnswer<&Handler::onUpdateItemComplete>},
        {"FETCH_RESPONSE", &Self::onRange},
        {"FETCH_CON_TOPS_RESPONSE", &Self::onConversations},
        {"MESSAGES_REACTIONS_RESPONSE",
         &Self::onAnswer<&Handler::onFetchMessagesReactionsComplete>},
        {"GET_MESSAGE_COUNT_RESPONSE", &Self::onAnswer<&Handler::onMessageCount>},
        {"PING_CMD", &Self::onPingAnswer},
        {"UPDATE_NOTIFICATION", &Self::onNotification<&Handler::onNotificationUpdate>},
        {"MESSAGES_REACTIONS", &Self::onNotification<&Handler::onMessageReactions>},
        {"UPDATE_CONVERSATION", &Self::onConversationUpdated},
    };
    const auto reader = readers.find(WebSocket::commandOf(*message));
    if (reader == readers.end()) {
        LOG_AT(Warning, LogSubsystem::REMOTE_SYNC, "Unhandled protocol message");
    } else {
        (this->*reader->second)(*message);
    }
}

/// The members of the message are named as those of the event.
template <auto member>
void SyncManagerImpl::onNotification(const Message& message) {
    decltype(eventOf(member)) event;
    Json::Read(message, event);
    fire(member, event);
}

template <auto member>
void SyncManagerImpl::onAnswer(const Message& message) {
    // An answer without a whole-number requestID is dropped without an event or a log line.
    if (isAnswer(message)) onNotification<member>(message);
}

void SyncManagerImpl::onStatus(const Message& message) {
    WebSocket::StatusResponse status;
    if (!status.parse(message)) return;
    // A refusal of any command becomes an error under its request's number, but of the good ones
    // only SET_ACCOUNTS has an event here.
    if (!status.isGood()) {
        fireError(status.requestID, status.errorCode, status.stringMembers["errorMessage"]);
    } else if (status.command == "SET_ACCOUNTS") {
        fire(&RemoteSyncHandler::onSetAccounts, {status.requestID});
    } else {
        LOG_AT(Warning, LogSubsystem::REMOTE_SYNC,
               "Unrecognized original command in status response: " << status.command);
    }
}

void SyncManagerImpl::onRange(const Message& message) {
    if (!isAnswer(message)) return;
    FetchRangeCompleteEvent event;
    Json::Read(message, event);
    // Follows the general Read, which looks for the count under the member's own name.
    Json::ReadMember(message, "request_maxcount", event.request_count);
    fire(&RemoteSyncHandler::onFetchRangeComplete, event);
}

void SyncManagerImpl::onConversations(const Message& message) {
    if (!isAnswer(message)) return;
    FetchConversationsCompleteEvent event;
    Json::Read(message, event);
    Json::ReadMember(message, "request_maxcount", event.request_count);
    for (std::size_t i = 0; i < event.items.size(); ++i) {
        // The body runs only if Read found items, so the array is there. It counts on Read having
        // made one entry for each element, in order.
        const Message& item = *(Json::findMember(message, "items")->Begin() + i);
        // latestMessage exists in the struct either way, so this flag is what tells a missing
        // message from an empty one.
        event.items[i].hasLatestMessage = hasObject(item, "latestMessage");
        event.items[i].hasLatestChatInfo = hasObject(item, "latestChatInfo");
    }
    fire(&RemoteSyncHandler::onFetchConversationsComplete, event);
}

void SyncManagerImpl::onItemsUpdated(const Message& message) {
    UpdateItemsCompleteEvent event;
    Json::Read(message, event);
    event.itemTypes = readItemTypes(message);
    Json::ReadMember(message, "conversation_ids", event.conversationIDs);
    Json::ReadMember(message, "server_ids", event.serverIDs);
    Json::ReadMember(message, "item_read_time", event.readTimestamp);
    // The same command serves as answer and as news. A requestID of 17 makes it the answer to
    // request 17, while 0 or -1 stands for no request and makes it news. A real request must
    // therefore never bear one of those two numbers.
    if (event.requestID != 0 && event.requestID != -1) {
        fire(&RemoteSyncHandler::onUpdateItemsComplete, event);
        return;
    }
    ItemsUpdatedEvent news;
    copyFields(event, news);
    fire(&RemoteSyncHandler::onItemsUpdated, news);
}

void SyncManagerImpl::onConversationUpdated(const Message& message) {
    // Even news has to bear a requestID here, or it is dropped.
    if (!isAnswer(message)) return;
    ConversationUpdatedEvent event;
    Json::Read(message, event);
    Json::ReadMember(message, "highest", event.highestClientCreatedTime);
    fire(&RemoteSyncHandler::onConversationUpdated, event);
}

void SyncManagerImpl::onPingAnswer(const Message& message) {
    if (!isAnswer(message) || !hasNumber(message, "clientTime") ||
        !hasNumber(message, "serverTime")) {
        return;
    }
    PingCmd ping;
    Json::Read(message, ping);
    // As if the way there took as long as the way back.
    const std::int64_t oneWay = minus(Utils::currentTimeMillis(), ping.clientTime) / 2;
    // Sent at 1000 and answered with serverTime 5050 at 1100, the way back took (1100 - 1000) / 2
    // = 50. The result is (5050 - 1000) - 50 = 4000: the server's clock is 4000 ms ahead. A
    // negative result means it is behind.
    fire(&RemoteSyncHandler::onTimestampDelta,
         {minus(minus(ping.serverTime, ping.clientTime), oneWay)});
}

}  // namespace Orvane::RemoteSync
