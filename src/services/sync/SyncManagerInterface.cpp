/*
 * Implements the public sync API of a phone: it gives out session and request numbers and moves
 * the work to the module's thread. Requests build a command, post it to the session and return
 * their number at once; the outcome comes later as an event bearing that number. Each session is a
 * SyncManagerImpl in mSessions, made and erased in posted work and looked up by number when the
 * work runs. A session has to be created and given settings before connect or a request can
 * succeed.
 */
#include "SyncManagerInterface.h"

#include <cinttypes>

#include "SyncCommands.h"
#include "SyncEventLog.h"
#include "base/APILogger.h"
#include "orvane/Result.h"

namespace Orvane::RemoteSync {
namespace {

using Types = orv::vector<RemoteSyncItem::ItemType>;

/// Only a time after 1970 is one.
std::int64_t timeOrNone(std::int64_t time) {
    // For example, -1 becomes 0, and 1500 stays 1500.
    return std::max<std::int64_t>(time, 0);
}

/// " [one] [two]"
std::string accountList(const orv::vector<orv::string>& accounts) {
    std::string list;
    // append returns the list itself, so the closing bracket can be added in the same expression.
    for (const orv::string& account : accounts) (list += " [").append(account.view()) += ']';
    return list;
}

}  // namespace

RemoteSyncManager* RemoteSyncManager::getInterface(Phone* phone) {
    return RemoteSyncManagerInternal::getInternalInterface(phone);
}

RemoteSyncManagerInternal* RemoteSyncManagerInternal::getInternalInterface(Phone* phone) {
    LOG_API_CALL("orvPhone: %p", static_cast<void*>(phone));
    return PhoneInterface::getOrCreateModule<SyncManagerInterface>(phone, "RemoteSyncManager");
}

SyncManagerInterface::SyncManagerInterface(PhoneInterface* phone) : AsioModule(phone) {
    // Every session of the phone hears of the change; those without a line or disconnected ignore
    // it.
    onNetworkChange([this] {
        for (const auto& [handle, session] : mSessions) session->onNetworkChange();
    });
}

// ---- Sessions

SessionHandle SyncManagerInterface::create() {
    // One count for the sessions of all phones, and atomic because several threads may call create
    // at once. The first session is number 0, so 0 is a valid handle and no sign of failure.
    static std::atomic<SessionHandle> next{0};
    const SessionHandle session = next++;
    LOG_API_CALL("returning hSession: %d", session);
    // The number is returned before the session exists. Later calls find it because their work is
    // posted after this, which relies on post keeping the order.
    post([=, this] { mSessions[session] = std::make_unique<SyncManagerImpl>(*this, session); });
    return session;
}

int SyncManagerInterface::configureSettings(const SessionHandle& session,
                                            const RemoteSyncSettings& settings) {
    LOG_API_CALL("hSession: %d", session);
    LOG_AT(Debug, LogSubsystem::REMOTE_SYNC,
           "Settings configured to:  password: \""
               << (settings.password.empty() ? "is not populated" : "is populated")
               << "\" WebSocketSettings: " << settings.wsSettings
               << " account count: " << settings.accounts.size() << accountList(settings.accounts));
    // The lambda holds a copy of the settings, as the caller's may be gone by the time it runs.
    return postTo(session, [=](SyncManagerImpl& impl) { impl.configureSettings(settings); });
}

int SyncManagerInterface::setHandler(const SessionHandle& session, RemoteSyncHandler* handler) {
    LOG_API_CALL("hSession: %d", session);
    int result = 0;
    // The callback puts the new handler in and returns the one it displaced, or null if there is
    // no such session. It writes to result by reference, so it has to have run before
    // replaceHandler returns. Unlike the calls built on postTo, this one can tell the caller that
    // the session is unknown.
    replaceHandler(handler, [&](RemoteSyncHandler* next) -> RemoteSyncHandler* {
        if (SyncManagerImpl* const impl = find(session)) return std::exchange(impl->handler, next);
        result = kFailed;
        return nullptr;
    });
    return result;
}

int SyncManagerInterface::connect(const SessionHandle& session) {
    LOG_API_CALL("hSession: %d", session);
    return postTo(session, [](SyncManagerImpl& impl) { impl.connect(); });
}

int SyncManagerInterface::disconnect(const SessionHandle& session) {
    LOG_API_CALL("hSession: %d", session);
    return postTo(session, [](SyncManagerImpl& impl) { impl.disconnect(); });
}

int SyncManagerInterface::destroy(const SessionHandle& session) {
    LOG_API_CALL("hSession: %d", session);
    // session is a reference in the signature, but the capture copies the number it refers to.
    // That matters, since the caller's variable may be gone when the work runs.
    return postTo(session, [=, this](SyncManagerImpl& impl) {
        impl.disconnect();
        // Destroys the object that impl refers to, so nothing may use impl after this.
        mSessions.erase(session);
    });
}

void SyncManagerInterface::endObjects() {
    // Disconnects every session while all of them still exist, and only then drops them.
    for (const auto& [handle, session] : mSessions) session->disconnect();
    mSessions.clear();
}

// Gives a pointer that mSessions owns: it is good only until the session is erased and is not to
// be kept beyond the work at hand.
SyncManagerImpl* SyncManagerInterface::find(SessionHandle session) {
    const auto entry = mSessions.find(session);
    if (entry != mSessions.end()) return entry->second.get();
    LOG_AT(Debug, LogSubsystem::REMOTE_SYNC, "could not locate sync session " << session);
    return nullptr;
}

int SyncManagerInterface::postTo(SessionHandle session,
                                 std::function<void(SyncManagerImpl&)> work) {
    // The session is looked up when the work runs, not when it is posted. If it has been destroyed
    // in between, the work is dropped with a debug line in the log.
    post([=, this, work = std::move(work)] {
        if (SyncManagerImpl* const impl = find(session)) work(*impl);
    });
    // Means that the work was queued, not that the session exists or that the work succeeded.
    return 0;
}

// ---- Observers

void SyncManagerInterface::addSdkObserver(RemoteSyncHandler* observer) {
    post([=, this] {
        // An observer added twice is kept once, so that a single removal is enough.
        if (!isObserving(observer)) mObservers.push_back(observer);
    });
}

void SyncManagerInterface::removeSdkObserver(RemoteSyncHandler* observer) {
    // The lambda refers to this function's own parameter, so removeObserver has to run it before
    // it returns.
    removeObserver(observer, [&] { std::erase(mObservers, observer); });
}

// ---- Requests

template <typename Fields>
RequestHandle SyncManagerInterface::send(SessionHandle session, RequestHandle request,
                                         const char* name, const Fields& fields) {
    // std::function needs work that can be copied, and the session's send wants a command it may
    // change. A shared pointer gives both: copies of the lambda share one command, which stays
    // changeable even though the lambda's captures are const.
    const auto command = std::make_shared<WebSocket::RecordCommand<Fields>>(name, fields);
    postTo(session, [=](SyncManagerImpl& impl) { impl.send(request, *command); });
    // Known to the caller before the command is sent. If sending fails, the OnErrorEvent bears
    // this same number.
    return request;
}

/// A request that shows in the log by nothing but its number.
#define BEGIN_REQUEST                                  \
    const RequestHandle request = nextRequestHandle(); \
    LOG_API_CALL("hRequest: %" PRId64 ", hSession: %d", request, session)

RequestHandle SyncManagerInterface::setAccounts(const SessionHandle& session,
                                                const orv::vector<orv::string>& accounts) {
    // Declares request, which the next line uses, and expects a parameter called session.
    BEGIN_REQUEST;
    return send(session, request, "SET_ACCOUNTS", SetAccountsCmd{accounts});
}

RequestHandle SyncManagerInterface::syncItem(const SessionHandle& session,
                                             const RemoteSyncItem& item) {
    const RequestHandle request = nextRequestHandle();
    LOG_API_CALL("hRequest: %" PRId64 ", hSession: %d, uniqueID: %s", request, session,
                 item.uid.c_str());
    // The inner braces make a list of one, so a single item goes out as the same SYNC command as
    // many and is answered by the same event.
    return send(session, request, "SYNC", SyncCmd{{item}});
}

RequestHandle SyncManagerInterface::syncItems(const SessionHandle& session,
                                              const orv::vector<RemoteSyncItem>& items) {
    const RequestHandle request = nextRequestHandle();
    LOG_API_CALL("hRequest: %" PRId64 ", hSession: %d, clientIDs: %s", request, session,
                 uidList(items).c_str());
    return send(session, request, "SYNC", SyncCmd{items});
}

// Revisions serve as bounds: the true among the values is byrev. The values are given by position
// and must follow the order of FetchRangeCmd, where count comes before offset.
RequestHandle SyncManagerInterface::fetchRangeRevision(
    const SessionHandle& session, std::int64_t lowestRevision, std::int64_t highestRevision,
    const Types& itemTypes, const orv::string& conversationID, const orv::string& account,
    bool includeDeleted, int count, int offset, bool ascending) {
    BEGIN_REQUEST;
    return send(session, request, "FETCH_RANGE",
                FetchRangeCmd{ascending, count, offset, includeDeleted, true, lowestRevision,
                              highestRevision, ItemTypeNames(itemTypes), conversationID, account});
}

// The same command with byrev false, so the bounds are read as created times. Both kinds are
// answered by onFetchRangeComplete, and the request number tells them apart.
RequestHandle SyncManagerInterface::fetchRangeCreatedTime(
    const SessionHandle& session, std::int64_t lowestCreatedTime, std::int64_t highestCreatedTime,
    const Types& itemTypes, const orv::string& conversationID, const orv::string& account,
    bool includeDeleted, int count, int offset, bool ascending) {
    BEGIN_REQUEST;
    return send(
        session, request, "FETCH_RANGE",
        FetchRangeCmd{ascending, count, offset, includeDeleted, false, lowestCreatedTime,
                      highestCreatedTime, ItemTypeNames(itemTypes), conversationID, account});
}

RequestHandle SyncManagerInterface::fetchConversations(
    const SessionHandle& session, const orv::vector<orv::string>& conversationIDs) {
    BEGIN_REQUEST;
    // Only the list is set; the bounds, count and offset stay 0.
    return send(session, request, "FETCH_CONVERSATIONS",
                FetchConversationsCmd{.conversations = conversationIDs});
}

RequestHandle SyncManagerInterface::fetchConversations(const SessionHandle& session,
                                                       std::int64_t lowestClientCreatedTime,
                                                       std::int64_t highestClientCreatedTime,
                                                       int count, int offset) {
    BEGIN_REQUEST;
    return send(session, request, "FETCH_CONVERSATIONS",
                FetchConversationsCmd{
                    lowestClientCreatedTime, highestClientCreatedTime, count, offset, {}});
}

RequestHandle SyncManagerInterface::updateConversation(const SessionHandle& session,
                                                       const orv::string& accountID,
                                                       const orv::string& conversationID,
                                                       std::int64_t highestClientCreatedTime,
                                                       bool setItemsRead, bool setItemsDeleted,
                                                       bool setItemsUserDeleted) {
    BEGIN_REQUEST;
    return send(session, request, "UPDATE_CONVERSATION",
                UpdateConversationCmd{accountID, conversationID, highestClientCreatedTime,
                                      setItemsDeleted, setItemsRead, setItemsUserDeleted});
}

RequestHandle SyncManagerInterface::getMessageCount(const SessionHandle& session,
                                                    const orv::string& accountID,
                                                    const Types& itemTypes) {
    BEGIN_REQUEST;
    // The types are passed on even if the list is empty, and answered through onMessageCount.
    return send(session, request, "GET_MESSAGE_COUNT",
                GetMessageCountCmd{accountID, ItemTypeNames(itemTypes)});
}

RequestHandle SyncManagerInterface::updateItem(
    const SessionHandle& session, const std::int64_t& serverID, const orv::string& clientID,
    const orv::string& originalID, const orv::string& stableID, bool itemRead, bool itemDeleted,
    bool itemEdited, bool itemUserDeleted, int itemState, int callDuration,
    std::int64_t deliveryTimestamp, std::int64_t readTimestamp) {
    BEGIN_REQUEST;
    return send(session, request, "UPDATE_ITEM",
                UpdateItemCmd{serverID, clientID, originalID, stableID, itemRead, itemDeleted,
                              itemEdited, itemUserDeleted, itemState, callDuration,
                              timeOrNone(deliveryTimestamp), timeOrNone(readTimestamp)});
}

RequestHandle SyncManagerInterface::sendReaction(const SessionHandle& session,
                                                 const RemoteSyncReaction& reaction) {
    BEGIN_REQUEST;
    // Goes out under the name that the server also uses for news of reactions. What comes in under
    // it is read by onNotification and fires onMessageReactions.
    return send(session, request, "MESSAGES_REACTIONS",
                SendReactionCmd{reaction.rev, reaction.createdTime, reaction.serverID,
                                reaction.address, reaction.value});
}

RequestHandle SyncManagerInterface::fetchMessagesReactions(const SessionHandle& session,
                                                           bool ascending, int offset, int count) {
    BEGIN_REQUEST;
    // offset comes before count here, unlike in FetchRangeCmd; both are int, so a swap would
    // compile.
    return send(session, request, "FETCH_MESSAGES_REACTIONS",
                FetchMessagesReactionsCmd{ascending, offset, count});
}

RequestHandle SyncManagerInterface::updateItems(
    const SessionHandle& session, const orv::vector<orv::string>& accounts, const Types& itemTypes,
    const orv::vector<orv::string>& conversationIDs, const orv::vector<std::int64_t>& serverIDs,
    bool isRead, bool isDeleted, bool isEdited, bool isUserDeleted, std::int64_t readTimestamp) {
    BEGIN_REQUEST;
    return send(session, request, "UPDATE_ITEMS",
                UpdateItemsCmd{isRead, isDeleted, isEdited, isUserDeleted, accounts,
                               ItemTypeNames(itemTypes), conversationIDs, serverIDs,
                               timeOrNone(readTimestamp)});
}

}  // namespace Orvane::RemoteSync
