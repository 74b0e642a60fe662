#include "HandleSeries.h"
#include "XmppAccountJsonProxyInterface.h"
#include "XmppMultiUserChatJsonRecords.h"

namespace Orvane::XmppMultiUserChat {
namespace {

using Muc = XmppMultiUserChatHandle;
using Message = XmppMultiUserChatMessageHandle;

/// XmppMultiUserChatManager on another phone. Handlers belong to accounts.
class XmppMultiUserChatJsonProxyInterface final
    : public JsonApi::JsonProxy<XmppMultiUserChatManagerJsonProxy, XmppMultiUserChatHandler> {
public:
    XmppMultiUserChatJsonProxyInterface(PhoneInterface* phone,
                                        XmppAccount::XmppAccountJsonProxyInterface* accounts)
        : JsonProxy(phone, "XmppMultiUserChatJsonApi", {.handle = "handle", .record = "args"},
                    accounts->callbackFifo()) {
        accountEvent("onServiceAvailability", &HandlerType::onServiceAvailability);
        accountEvent("onRoomListRetrieved", &HandlerType::onRoomListRetrieved);
        accountEvent("onRoomBookmarksReceived", &HandlerType::onRoomBookmarksReceived);
        EVENT(onParticipantAdded);
        EVENT(onParticipantRemoved);
        EVENT(onParticipantUpdated);
        EVENT(onParticipantSelfUpdated);
        EVENT(onMultiUserChatReady);
        EVENT(onMultiUserChatSubjectChanged);
        EVENT(onMultiUserChatNewMessage);
        EVENT(onMultiUserChatNewReaction);
        EVENT(onSendMessageSuccess);
        EVENT(onSendMessageFailure);
        EVENT(onParticipantChatStateReceived);
        EVENT(onMultiUserChatInvitationReceived);
        EVENT(onMultiUserChatInvitationDeclined);
        EVENT(onMultiUserChatError);
        EVENT(onLocalUserLeft);
        EVENT(onMultiUserChatConfigurationRequested);
        EVENT(onMultiUserChatRoomStateChanged);
        EVENT(onMultiUserChatListRequested);
        EVENT(onNewRoomHandle);
        on("onCreateMultiUserChatResult", [this](const rapidjson::Value& function) {
            mAccounts[handleOf(function)] =
                recordOf<XmppMultiUserChatCreatedResultEvent>(function, "args").account;
        });
        on("onMultiUserChatState", [this](const rapidjson::Value& function) {
            const auto event = recordOf<JsonProxyMultiUserChatStateEvent>(function, "args");
            for (const auto& [muc, state] : event.states) mAccounts[muc] = state.account;
            deliver(mStateHandler, &XmppMultiUserChatJsonProxyStateHandler::onMultiUserChatState,
                    event);
        });
    }

    int setHandler(XmppAccountHandle account, XmppMultiUserChatHandler* handler) override {
        JsonProxy::setHandler(account, handler);
        const bool release = !handler;
        return REQUEST(account, release);
    }

    // ---- What there is

    int getRoomList(XmppAccountHandle account) override { return REQUEST(account); }
    int setRoomBookmarks(XmppAccountHandle account,
                         const orv::vector<RoomBookmark>& bookmarks) override {
        return REQUEST(account, bookmarks);
    }
    int getRoomBookmarks(XmppAccountHandle account) override { return REQUEST(account); }
    int getRoomInfo(Muc handle) override { return REQUEST(handle); }
    int getRoomsInfo(const orv::vector<Muc>& handles) override { return REQUEST(handles); }

    // ---- In and out

    Muc create(XmppAccountHandle, bool) override {
        LOG_AT(Info, LogSubsystem::XMPP_GROUPCHAT,
               "XmppMultiUserChatJsonProxyInterface::create(): *** deprecated");
        return 0;
    }
    Muc create(XmppAccountHandle account, const orv::string& room) override {
        LOG_AT(Info, LogSubsystem::XMPP_GROUPCHAT,
               "XmppMultiUserChatJsonProxyInterface::create(): account: " << account
                                                                          << " room: " << room);
        const Muc muc = newHandle();
        post([=, this] { mAccounts[muc] = account; });
        return REQUEST_AS(create2, muc, account, room) == 0 ? muc : 0;
    }
    int destroyRoom(Muc handle, const orv::string& reason, const orv::string& alternate,
                    const orv::string& password) override {
        return REQUEST(handle, reason, alternate, password);
    }
    int accept(Muc handle, const orv::string& nickname, const orv::string& historyRequester,
               const orv::vector<XmppMultiUserChatHistoryItem>& historyToAdd) override {
        return REQUEST(handle, nickname, historyRequester, historyToAdd);
    }
    int decline(Muc handle, const orv::string& reason) override { return REQUEST(handle, reason); }
    int join(Muc handle, const orv::string& room, const orv::string& nickname,
             const orv::string& password, const orv::string& historyRequester,
             const orv::vector<XmppMultiUserChatHistoryItem>& historyToAdd) override {
        return REQUEST(handle, room, nickname, password, historyRequester, historyToAdd);
    }
    int join(Muc handle, RoomConfig config, const orv::string& nickname,
             const orv::string& password, const orv::string& historyRequester,
             const orv::vector<XmppMultiUserChatHistoryItem>& historyToAdd) override {
        return REQUEST_AS(join2, handle, config, nickname, password, historyRequester,
                          historyToAdd);
    }
    int leave(Muc handle, const orv::string& reason) override { return REQUEST(handle, reason); }

    // ---- Talk

    Message sendMessage(Muc handle, const orv::string& plain, const orv::string& html) override {
        const Message message = mMessages.next();
        return REQUEST(message, handle, plain, html) == 0 ? message : 0;
    }
    Message replaceMessage(Muc handle, const orv::string& replaces, const orv::string& plain,
                           const orv::string& html) override {
        const Message message = mMessages.next();
        return REQUEST(message, handle, replaces, plain, html) == 0 ? message : 0;
    }
    Message sendReaction(Muc handle, const orv::string& target,
                         const orv::vector<orv::string>& reactions) override {
        const Message message = mMessages.next();
        return REQUEST(message, handle, target, reactions) == 0 ? message : 0;
    }
    Message sendMessageRetraction(Muc handle, const orv::string& target) override {
        const Message message = mMessages.next();
        return REQUEST(message, handle, target) == 0 ? message : 0;
    }
    int notifyMessageRead(Muc, const orv::string&) override { return NOT_OFFERED(); }
    int setIsComposingMessage(Muc handle, int refreshInterval, int idleInterval) override {
        return REQUEST(handle, refreshInterval, idleInterval);
    }
    int publishPresence(Muc handle, XmppRoster::PresenceType presence,
                        const orv::string& note) override {
        return REQUEST(handle, presence, note);
    }
    int changeNickname(Muc handle, const orv::string& nickname) override {
        return REQUEST(handle, nickname);
    }
    int changeSubject(Muc handle, const orv::string& subject) override {
        return REQUEST(handle, subject);
    }
    int invite(Muc handle, const orv::string& jid, const orv::string& reason) override {
        return REQUEST(handle, jid, reason);
    }

    // ---- Order

    int kick(Muc handle, const orv::string& nickname, const orv::string& reason) override {
        return REQUEST(handle, nickname, reason);
    }
    int ban(Muc handle, const orv::string& nickname, const orv::string& reason) override {
        return REQUEST(handle, nickname, reason);
    }
    int changeAffiliation(Muc handle, const orv::string& nickname,
                          const XmppMultiUserChatAffiliation& affiliation,
                          const orv::string& reason) override {
        return REQUEST(handle, nickname, affiliation, reason);
    }
    int changeJidAffiliation(Muc handle, const orv::string& jid,
                             const XmppMultiUserChatAffiliation& affiliation,
                             const orv::string& reason) override {
        return REQUEST(handle, jid, affiliation, reason);
    }
    int changeRole(Muc handle, const orv::string& nickname, const XmppMultiUserChatRole& role,
                   const orv::string& reason) override {
        return REQUEST(handle, nickname, role, reason);
    }
    int requestConfigurations(Muc handle) override { return REQUEST(handle); }
    int setConfigurations(Muc handle,
                          const XmppMultiUserChatConfigurations& configurations) override {
        return REQUEST_AS(setConfigurationsDeprecated, handle, configurations);
    }
    int setConfigurations(Muc handle, const XmppAccount::XmppDataForm& dataform) override {
        return REQUEST(handle, dataform);
    }
    int requestList(Muc handle, XmppMultiUserChatListType type) override {
        return REQUEST(handle, type);
    }
    int setList(Muc handle, XmppMultiUserChatListType type,
                const orv::vector<XmppMultiUserChatConfigurationsListItem>& items) override {
        return REQUEST(handle, type, items);
    }

    // ---- States

    int setStateHandler(XmppMultiUserChatJsonProxyStateHandler* handler) override {
        return replace(mStateHandler, handler);
    }
    int requestMultiUserChatState(Muc muc) override { return REQUEST(muc); }
    int requestMultiUserChatStateForAccount(XmppAccountHandle account) override {
        return REQUEST(account);
    }
    int requestAllMultiUserChatState() override { return REQUEST(); }

private:
    const LogSubsystem& logSubsystem() const override { return LogSubsystem::XMPP_GROUPCHAT; }
    std::optional<unsigned> keyOf(Muc muc) override {
        const auto account = mAccounts.find(muc);
        return account == mAccounts.end() ? std::nullopt : std::optional(account->second);
    }
    /// An event that is about no room.
    template <typename Event>
    void accountEvent(const char* name,
                      void (XmppMultiUserChatHandler::*member)(XmppAccountHandle, const Event&)) {
        on(name, [=, this](const rapidjson::Value& function) {
            XmppAccountHandle account = 0xFFFFFFFF;
            Json::ReadMember(function, "account", account);
            fireEvent(name, member, account, account, recordOf<Event>(function, "args"));
        });
    }

    JsonApi::HandleSeries mMessages;
    XmppMultiUserChatJsonProxyStateHandler* mStateHandler = nullptr;
    std::map<Muc, XmppAccountHandle> mAccounts;  ///< of the rooms; of the worker
};

}  // namespace

XmppMultiUserChatManagerJsonProxy* XmppMultiUserChatManagerJsonProxy::getInterface(Phone* phone) {
    auto* const accounts = XmppAccount::XmppAccountJsonProxyInterface::of(phone);
    if (!accounts) return nullptr;
    return PhoneInterface::getOrCreateModule<XmppMultiUserChatJsonProxyInterface>(
        phone, "XmppMultiUserChatManagerJsonProxy", accounts);
}

}  // namespace Orvane::XmppMultiUserChat
