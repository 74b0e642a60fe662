#pragma once

#include <orvane/XmppChatHandler.h>

namespace Orvane {

class Phone;

namespace XmppChat {

/// Chats with one person each.
///
///     chats->setHandler(account, &handler);
///     // once the account is connected
///     const auto chat = chats->createChat(account);
///     chats->addParticipant(chat, "bob@example.org");
///     chats->start(chat);
///     chats->sendMessage(chat, "Hello Bob!", "", "");
///
/// Any thread may call. Calls return at once and are carried out in their order on the phone's own
/// thread; one with a handle that does not exist is reported to the phone's error handler. The
/// handlers are run by XmppAccountManager::process and Phone::process.
class ORVANE_API XmppChatManager {
public:
    /// Null for a null phone and for one that ends.
    static XmppChatManager* getInterface(Phone* phone);

    /// Replaces the handler. Null removes it: the events so far are delivered, and the handler is
    /// out of use when this returns.
    virtual int setHandler(XmppAccountHandle account, XmppChatHandler* handler) = 0;

    /// Without a connection there will be no chat, and nothing can ever be done with the handle.
    virtual XmppChatHandle createChat(XmppAccountHandle account) = 0;
    /// The first one is whom the chat is with.
    virtual int addParticipant(XmppChatHandle chat, const orv::string& participantAddress) = 0;
    virtual int start(XmppChatHandle chat) = 0;
    virtual int end(XmppChatHandle chat) = 0;

    // ---- These return the message's handle, under which events speak of it.

    /// `htmlText` may be "", and `subject`, too.
    virtual XmppChatMessageHandle sendMessage(XmppChatHandle chat,
                                              const orv::string& messageContent,
                                              const orv::string& htmlText,
                                              const orv::string& subject) = 0;
    /// All reactions of ours to the message with the id `target`; none takes them back.
    virtual XmppChatMessageHandle sendReaction(XmppChatHandle chat, const orv::string& target,
                                               const orv::vector<orv::string>& reactions) = 0;
    /// Withdraws a message.
    virtual XmppChatMessageHandle sendMessageRetraction(XmppChatHandle chat,
                                                        const orv::string& target) = 0;

    // ---- Chats that a peer has begun

    virtual int accept(XmppChatHandle chat) = 0;
    virtual int reject(XmppChatHandle chat) = 0;

    // ---- What the peer is told of his messages. A message's handle does for
    // `legacyChatXepSupport` alone: name to clients of today the `messageId` of what was read. What
    // was delivered they hear by themselves.

    virtual int notifyMessageDelivered(XmppChatHandle chat, XmppChatMessageHandle message) = 0;
    virtual XmppChatMessageHandle notifyMessageDelivered(
        XmppChatHandle chat, XmppChatMessageHandle message,
        MessageDeliveryStatus messageDeliveryStatus) = 0;
    virtual int notifyMessageDisplayed(XmppChatHandle chat, XmppChatMessageHandle message) = 0;
    virtual XmppChatMessageHandle notifyMessageDisplayed(
        XmppChatHandle chat, XmppChatMessageHandle message,
        MessageDisplayStatus messageDisplayStatus) = 0;
    virtual int notifyMessageRead(XmppAccountHandle /*account*/, const orv::string& /*peerJid*/,
                                  const orv::string& /*threadId*/,
                                  const orv::string& /*messageId*/) {
        return 0;
    }
    virtual int notifyMessageRead(XmppChatHandle /*chat*/, const orv::string& /*threadId*/,
                                  const orv::string& /*messageId*/) {
        return 0;
    }
    virtual int notifyMessageRead(XmppChatHandle /*chat*/, XmppChatMessageHandle /*message*/) {
        return 0;
    }
    /// Call it at every key stroke. Seconds: how often the peer is told, and after how long without
    /// a call typing has ended.
    virtual int setIsComposingMessage(XmppChatHandle chat, int refreshInterval,
                                      int idleInterval) = 0;

    // ---- For items of a sync server: see RemoteSyncXmppHelper. Ask for its interface before the
    // first chat, or these know nothing of it. At once, on the caller's thread.

    virtual orv::string getRemoteSyncFromAddress(XmppChatHandle chat,
                                                 XmppChatMessageHandle message) = 0;
    virtual orv::string getRemoteSyncToAddress(XmppChatHandle chat,
                                               XmppChatMessageHandle message) = 0;
    virtual orv::string getRemoteSyncConversationId(XmppChatHandle chat) = 0;
    virtual orv::string getRemoteSyncConversationIdWithPrefix(XmppChatHandle chat,
                                                              const orv::string& prefix) = 0;
    virtual orv::string makeRemoteSyncConversationId(const orv::string& first,
                                                     const orv::string& second) = 0;
    virtual orv::string encodeRemoteSyncContent(const orv::string& messageContent,
                                                const orv::string& htmlText) = 0;
    virtual int decodeRemoteSyncContent(const orv::string& content, orv::string& messageContent,
                                        orv::string& htmlText) = 0;

    /// `onValidateChatHandleResult` tells whether the account has this chat.
    virtual int validateChatHandle(XmppAccountHandle account, XmppChatHandle chat) = 0;

    /// Corrects the message with the id `messageId`.
    virtual XmppChatMessageHandle replaceMessage(XmppChatHandle chat, const orv::string& messageId,
                                                 const orv::string& messageContent,
                                                 const orv::string& htmlText,
                                                 const orv::string& subject) = 0;

protected:
    virtual ~XmppChatManager() = default;
};

}  // namespace XmppChat
}  // namespace Orvane
