/*
 * Declares the module that listens to chats and answers remote sync's questions from what it has
 * heard. It is at once a module of the phone, the interface that is queried and a handler of chat
 * events. The event handlers are private, as they are reached through their base class.
 */
#pragma once

#include <orvane/RemoteSyncXmppHelper.h>

#include <deque>
#include <map>
#include <mutex>
#include <string>

#include "xmpp/account/XmppAccountInterface.h"

namespace Orvane::RemoteSync {

/// Follows all chats, to know who wrote what. Any thread may ask.
class RemoteSyncXmppHelperInterface final : public PhoneModule,
                                            public RemoteSyncXmppHelper,
                                            public XmppChat::XmppChatHandler,
                                            public EventSyncHandlerBase {
public:
    explicit RemoteSyncXmppHelperInterface(PhoneInterface* phone);

    orv::string getRemoteSyncFromAddress(XmppChatHandle chat,
                                         XmppChatMessageHandle message) override;
    orv::string getRemoteSyncToAddress(XmppChatHandle chat, XmppChatMessageHandle message) override;
    orv::string getRemoteSyncConversationID(XmppChatHandle chat) override;
    orv::string getRemoteSyncUniqueID(XmppChatHandle chat, const orv::string& messageId) override;
    // Needs no chat: for callers who know the thread themselves.
    orv::string getRemoteSyncUniqueID(const orv::string& messageId,
                                      const orv::string& threadId) override;
    orv::string getRemoteSyncAccountID(XmppAccountHandle account) override;
    XmppAccountHandle getAccountHandleFromRemoteSyncID(const orv::string& accountID) override;
    orv::string getRemoteSyncEncodedContent(const orv::string& plainText,
                                            const orv::string& htmlText) override;
    int getRemoteSyncDecodedContent(const orv::string& content, orv::string& plainText,
                                    orv::string& htmlText) override;

    void PreRelease() override {}
    // There is nothing to wait for, so the release can go on at once.
    bool PreReleaseCompleted() override { return true; }
    void Release() override;

private:
    // Begun by onNewChat() and kept up by note(). It outlives the chat itself for a while, until
    // mEnded lets go of it.
    struct Chat {
        XmppAccountHandle account = 0;
        orv::string remote;
        orv::string thread;
        // True for what we sent. A missing handle was never noted, which is not the same as false.
        std::map<XmppChatMessageHandle, bool> isOutbound;
    };

    int onNewChat(XmppChatHandle chat, const XmppChat::NewChatEvent& event) override;
    int onNewMessage(XmppChatHandle chat, const XmppChat::NewMessageEvent& event) override;
    int onNewReaction(XmppChatHandle chat, const XmppChat::NewReactionEvent& event) override;
    int onNewMessageRetraction(XmppChatHandle chat,
                               const XmppChat::NewMessageRetractionEvent& event) override;
    int onNewOutboundMessage(XmppChatHandle chat, const XmppChat::NewMessageEvent& event) override;
    int onSendMessageSuccess(XmppChatHandle chat,
                             const XmppChat::SendMessageSuccessEvent& event) override;
    int onChatEnded(XmppChatHandle chat, const XmppChat::ChatEndedEvent& event) override;

    // The common end of the message events. It returns 0 so that they can pass it straight on.
    int note(XmppChatHandle chat, XmppChatMessageHandle message, const orv::string& thread,
             bool isOutbound);
    /// Of the side that wrote the message, or the other one.
    orv::string addressOf(XmppChatHandle chat, XmppChatMessageHandle message, bool isWriter);

    // Not owned, and must outlive this module.
    XmppAccount::XmppAccountInterface& mAccounts;
    // Guards mChats and mEnded, which events change while other threads ask. note() and
    // addressOf() take it themselves, so they must not be called with it held.
    std::mutex mMutex;
    std::map<XmppChatHandle, Chat> mChats;
    std::deque<XmppChatHandle>
        mEnded;  ///< the latest: their last messages may still be asked about
};

}  // namespace Orvane::RemoteSync
