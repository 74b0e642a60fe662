#include <orvane/RemoteSyncXmppHelper.h>

#include "XmppAccountJsonProxyInterface.h"
#include "XmppChatJsonRecords.h"
#include "base/RecentMap.h"

namespace Orvane::XmppChat {
namespace {

/// XmppChatManager on another phone. Handlers belong to accounts.
class XmppChatJsonProxyInterface final
    : public JsonApi::JsonProxy<XmppChatManagerJsonProxy, XmppChatHandler> {
public:
    XmppChatJsonProxyInterface(PhoneInterface* phone,
                               XmppAccount::XmppAccountJsonProxyInterface* accounts)
        : JsonProxy(phone, "XmppChatJsonApi", {.handle = "chat", .record = "args"},
                    accounts->callbackFifo()),
          mSync(*RemoteSync::RemoteSyncXmppHelper::getInterface(phone)) {
        EVENT(onNewChat,
              [this](XmppChatHandle chat, auto& event) { mAccounts[chat] = event.account; });
        EVENT(onNewMessage,
              [this](XmppChatHandle chat, auto& event) { note("handleNewMessage", chat, event); });
        EVENT(onNewOutboundMessage, [this](XmppChatHandle chat, auto& event) {
            note("handleNewOutboundMessage", chat, event);
        });
        EVENT(onNewReaction);
        EVENT(onIsComposingMessage);
        outcome("onSendMessageSuccess", &HandlerType::onSendMessageSuccess);
        outcome("onSendMessageFailure", &HandlerType::onSendMessageFailure);
        EVENT(onMessageDelivered);
        outcome("onMessageDeliveryError", &HandlerType::onMessageDeliveryError);
        EVENT(onMessageDisplayed);
        on("onChatEnded", [this](const rapidjson::Value& function) { onEnded(function); });
        on("onValidateChatHandleResult", [this](const rapidjson::Value& function) {
            const auto event = recordOf<ValidateChatHandleEvent>(function, "args");
            fireEvent("onValidateChatHandleResult", &XmppChatHandler::onValidateChatHandleResult,
                      event.account, handleOf(function), event);
        });
        // It knows the chats of this phone, too, and is made before this and so outlives it.
        addObserver(dynamic_cast<XmppChatHandler*>(&mSync));
    }

    int setHandler(XmppAccountHandle account, XmppChatHandler* handler) override {
        JsonProxy::setHandler(account, handler);
        const bool release = !handler;
        return REQUEST(account, release);
    }

    // ---- Chats

    XmppChatHandle createChat(XmppAccountHandle account) override {
        const XmppChatHandle chat = newHandle();
        post([=, this] { mAccounts[chat] = account; });
        return REQUEST(chat, account) == 0 ? chat : 0;
    }
    int addParticipant(XmppChatHandle chat, const orv::string& participantAddress) override {
        return REQUEST(chat, participantAddress);
    }
    int start(XmppChatHandle chat) override { return REQUEST(chat); }
    int end(XmppChatHandle chat) override { return REQUEST(chat); }
    int accept(XmppChatHandle chat) override { return REQUEST(chat); }
    int reject(XmppChatHandle chat) override { return REQUEST(chat); }
    int validateChatHandle(XmppAccountHandle account, XmppChatHandle chat) override {
        return REQUEST(account, chat);
    }

    // ---- Messages

    XmppChatMessageHandle sendMessage(XmppChatHandle chat, const orv::string& messageContent,
                                      const orv::string& htmlText,
                                      const orv::string& subject) override {
        const XmppChatMessageHandle message = createMessage(chat);
        return REQUEST(message, chat, messageContent, htmlText, subject) == 0 ? message : 0;
    }
    XmppChatMessageHandle replaceMessage(XmppChatHandle chat, const orv::string& messageId,
                                         const orv::string& messageContent,
                                         const orv::string& htmlText,
                                         const orv::string& subject) override {
        const XmppChatMessageHandle message = createMessage(chat);
        return REQUEST(message, chat, messageId, messageContent, htmlText, subject) == 0 ? message
                                                                                         : 0;
    }
    XmppChatMessageHandle sendReaction(XmppChatHandle chat, const orv::string& target,
                                       const orv::vector<orv::string>& reactions) override {
        const XmppChatMessageHandle message = createMessage(chat);
        return REQUEST(message, chat, target, reactions) == 0 ? message : 0;
    }
    XmppChatMessageHandle sendMessageRetraction(XmppChatHandle chat,
                                                const orv::string& target) override {
        const XmppChatMessageHandle message = createMessage(chat);
        return REQUEST(message, chat, target) == 0 ? message : 0;
    }

    // ---- What the peer is told

    int notifyMessageDelivered(XmppChatHandle chat, XmppChatMessageHandle message) override {
        return REQUEST(chat, message);
    }
    XmppChatMessageHandle notifyMessageDelivered(
        XmppChatHandle chat, XmppChatMessageHandle message,
        MessageDeliveryStatus messageDeliveryStatus) override {
        const XmppChatMessageHandle chatMessage = newHandle();
        return REQUEST(chatMessage, chat, message, messageDeliveryStatus) == 0 ? chatMessage : 0;
    }
    int notifyMessageDisplayed(XmppChatHandle chat, XmppChatMessageHandle message) override {
        return REQUEST(chat, message);
    }
    XmppChatMessageHandle notifyMessageDisplayed(
        XmppChatHandle chat, XmppChatMessageHandle message,
        MessageDisplayStatus messageDisplayStatus) override {
        const XmppChatMessageHandle chatMessage = newHandle();
        return REQUEST(chatMessage, chat, message, messageDisplayStatus) == 0 ? chatMessage : 0;
    }
    int notifyMessageRead(XmppAccountHandle, const orv::string&, const orv::string&,
                          const orv::string&) override {
        return NOT_OFFERED();
    }
    int notifyMessageRead(XmppChatHandle, const orv::string&, const orv::string&) override {
        return NOT_OFFERED();
    }
    int notifyMessageRead(XmppChatHandle, XmppChatMessageHandle) override { return NOT_OFFERED(); }
    int setIsComposingMessage(XmppChatHandle chat, int refreshInterval, int idleInterval) override {
        return REQUEST(chat, refreshInterval, idleInterval);
    }

    // ---- For items of a sync server, without the other phone

    orv::string getRemoteSyncFromAddress(XmppChatHandle chat,
                                         XmppChatMessageHandle message) override {
        return mSync.getRemoteSyncFromAddress(chat, message);
    }
    orv::string getRemoteSyncToAddress(XmppChatHandle chat,
                                       XmppChatMessageHandle message) override {
        return mSync.getRemoteSyncToAddress(chat, message);
    }
    orv::string getRemoteSyncConversationId(XmppChatHandle chat) override {
        return mSync.getRemoteSyncConversationID(chat);
    }
    orv::string getRemoteSyncConversationIdWithPrefix(XmppChatHandle chat,
                                                      const orv::string& prefix) override {
        return mSync.getRemoteSyncUniqueID(chat, prefix);
    }
    orv::string makeRemoteSyncConversationId(const orv::string& first,
                                             const orv::string& second) override {
        return mSync.getRemoteSyncUniqueID(first, second);
    }
    orv::string encodeRemoteSyncContent(const orv::string& messageContent,
                                        const orv::string& htmlText) override {
        return mSync.getRemoteSyncEncodedContent(messageContent, htmlText);
    }
    int decodeRemoteSyncContent(const orv::string& content, orv::string& messageContent,
                                orv::string& htmlText) override {
        return mSync.getRemoteSyncDecodedContent(content, messageContent, htmlText);
    }

private:
    const LogSubsystem& logSubsystem() const override { return LogSubsystem::XMPP_CHAT; }

    /// The server wants to know of a message before it is sent.
    XmppChatMessageHandle createMessage(XmppChatHandle chat) {
        const XmppChatMessageHandle chatMessage = newHandle();
        REQUEST(chatMessage, chat);
        return chatMessage;
    }
    std::optional<unsigned> keyOf(XmppChatHandle chat) override {
        const auto account = mAccounts.find(chat);
        return account == mAccounts.end() ? std::nullopt : std::optional(account->second);
    }
    /// What has become of a message. When the account disconnects, its chats end first.
    template <typename Event>
    void outcome(const char* name, int (XmppChatHandler::*member)(XmppChatHandle, const Event&)) {
        on(name, [=, this](const rapidjson::Value& function) {
            logCallback(name);
            const XmppChatHandle chat = handleOf(function);
            auto account = keyOf(chat);
            if (const auto* const former = mEnded.find(chat); !account && former) account = *former;
            if (account) {
                fireEvent(name, member, *account, chat, recordOf<Event>(function, "args"));
            }
        });
    }
    void note(const char* decoder, XmppChatHandle chat, const NewMessageEvent& event) {
        LOG_AT(Debug, LogSubsystem::XMPP_CHAT,
               "XmppChatJsonProxyInterface::" << decoder
                                              << " firing onNewMessage callback for message id: "
                                              << event.messageId);
        mAccounts.try_emplace(chat, event.account);
    }
    void onEnded(const rapidjson::Value& function) {
        const XmppChatHandle chat = handleOf(function);
        if (const auto account = keyOf(chat)) {
            fireEvent("onChatEnded", &XmppChatHandler::onChatEnded, *account, chat,
                      recordOf<ChatEndedEvent>(function, "args"));
            mEnded.set(chat, *account);
        }
        mAccounts.erase(chat);
    }

    RemoteSync::RemoteSyncXmppHelper& mSync;
    std::map<XmppChatHandle, XmppAccountHandle> mAccounts;      ///< of the chats; of the worker
    RecentMap<XmppChatHandle, XmppAccountHandle> mEnded{1000};  ///< the same of those that ended
};

}  // namespace

XmppChatManagerJsonProxy* XmppChatManagerJsonProxy::getInterface(Phone* phone) {
    auto* const accounts = XmppAccount::XmppAccountJsonProxyInterface::of(phone);
    if (!accounts || !RemoteSync::RemoteSyncXmppHelper::getInterface(phone)) return nullptr;
    return PhoneInterface::getOrCreateModule<XmppChatJsonProxyInterface>(
        phone, "XmppChatManagerJsonProxy", accounts);
}

}  // namespace Orvane::XmppChat
