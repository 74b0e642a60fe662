/*
 * Declares the one module that serves the chats of all accounts of a phone, with an engine for
 * each account that has one. It hands out the handles, offers the public calls and gives the
 * engines the handlers for commands. The public methods take handles rather than objects, so the
 * application never holds a pointer into an engine. Command calls come from XmppIMCommandManager,
 * which shares this module instead of keeping chats itself.
 */
#pragma once

#include <orvane/XmppChatManager.h>

#include "XmppChatManagerImpl.h"
#include "XmppIMCommandHandlers.h"

namespace Orvane {
namespace RemoteSync {
// A declaration is enough, as only a reference to it is returned here; the full type is needed
// just where its methods are called.
class RemoteSyncXmppHelper;
}

namespace XmppChat {

/// What XmppFeatureModule wants of a manager; chats have no hook of their own.
class XmppChatManagerBase : public XmppChatManager {
public:
    // Does nothing, but it must exist for the shared module template to accept this base. Removing
    // it would break the build, not the behaviour of chats.
    virtual void setCallbackHook(void (*)(void*), void*) {}
};

/// The module behind XmppChatManager.
class XmppChatManagerInterface final
    : public XmppAccount::XmppFeatureModule<XmppChatManagerInterface, XmppChatManagerImpl,
                                            XmppChatHandler, XmppChatManagerBase> {
public:
    using Commands = XmppIMCommand::XmppIMCommandHandlers<XmppIMCommand::XmppChatIMCommandHandler>;

    // Both pointers come from the caller; the accounts are used at once to build the command
    // handlers, so they must already exist.
    XmppChatManagerInterface(PhoneInterface* phone, XmppAccount::XmppAccountInterface* accounts);
    /// The module itself.
    static XmppChatManagerInterface* from(Phone* phone) {
        // The name must be one of those that the constructor registers. Unlike getInterface, this
        // returns the full type, with the calls that are not public API.
        return get(phone, "XmppChatManagerInterface");
    }

    // ---- For XmppIMCommandManager

    int setHandler(XmppAccountHandle account, XmppIMCommand::XmppChatIMCommandHandler* handler);
    // The handle is drawn before the command is sent, so it proves only that the call was taken,
    // not that the chat exists.
    XmppChatMessageHandle sendIMCommand(XmppChatHandle chat, int type, const orv::string& payload,
                                        const orv::string& htmlText);

    // ---- For the engines. Handles are unique in the process.

    Commands& commands() { return mCommands; }

    // Static, so a handle can be drawn without a module at hand, and engines and public calls
    // share one sequence.
    static XmppChatHandle newChatHandle();
    static XmppChatMessageHandle newMessageHandle();

    // ---- XmppChatManager

    using XmppFeatureModule::setHandler;
    // Returns a handle even if the account is unknown or offline. The failure follows as an error
    // event, and the handle then never names a chat.
    XmppChatHandle createChat(XmppAccountHandle account) override;
    int addParticipant(XmppChatHandle chat, const orv::string& participantAddress) override;
    int start(XmppChatHandle chat) override;
    int end(XmppChatHandle chat) override;
    // The handle returned is this side's name for the message. Corrections, reactions and
    // retractions take the message's id string instead, and the two are not interchangeable.
    XmppChatMessageHandle sendMessage(XmppChatHandle chat, const orv::string& messageContent,
                                      const orv::string& htmlText,
                                      const orv::string& subject) override;
    XmppChatMessageHandle sendReaction(XmppChatHandle chat, const orv::string& target,
                                       const orv::vector<orv::string>& reactions) override;
    XmppChatMessageHandle sendMessageRetraction(XmppChatHandle chat,
                                                const orv::string& target) override;
    int accept(XmppChatHandle chat) override;
    int reject(XmppChatHandle chat) override;
    int notifyMessageDelivered(XmppChatHandle chat, XmppChatMessageHandle message) override;
    XmppChatMessageHandle notifyMessageDelivered(XmppChatHandle chat, XmppChatMessageHandle message,
                                                 MessageDeliveryStatus) override;
    int notifyMessageDisplayed(XmppChatHandle chat, XmppChatMessageHandle message) override;
    XmppChatMessageHandle notifyMessageDisplayed(XmppChatHandle chat, XmppChatMessageHandle message,
                                                 MessageDisplayStatus) override;
    // The three forms differ in how they name the message: by account, peer, thread and id; by
    // chat, thread and id; or by chat and message handle.
    int notifyMessageRead(XmppAccountHandle account, const orv::string& peerJid,
                          const orv::string& threadId, const orv::string& messageId) override;
    int notifyMessageRead(XmppChatHandle chat, const orv::string& threadId,
                          const orv::string& messageId) override;
    int notifyMessageRead(XmppChatHandle chat, XmppChatMessageHandle message) override;
    int setIsComposingMessage(XmppChatHandle chat, int refreshInterval, int idleInterval) override;
    orv::string getRemoteSyncFromAddress(XmppChatHandle chat,
                                         XmppChatMessageHandle message) override;
    orv::string getRemoteSyncToAddress(XmppChatHandle chat, XmppChatMessageHandle message) override;
    orv::string getRemoteSyncConversationId(XmppChatHandle chat) override;
    orv::string getRemoteSyncConversationIdWithPrefix(XmppChatHandle chat,
                                                      const orv::string& prefix) override;
    orv::string makeRemoteSyncConversationId(const orv::string& first,
                                             const orv::string& second) override;
    orv::string encodeRemoteSyncContent(const orv::string& messageContent,
                                        const orv::string& htmlText) override;
    // Both strings after the content are outputs.
    int decodeRemoteSyncContent(const orv::string& content, orv::string& messageContent,
                                orv::string& htmlText) override;
    int validateChatHandle(XmppAccountHandle account, XmppChatHandle chat) override;
    XmppChatMessageHandle replaceMessage(XmppChatHandle chat, const orv::string& messageId,
                                         const orv::string& messageContent,
                                         const orv::string& htmlText,
                                         const orv::string& subject) override;

private:
    // Defined in the .cpp file, which works because the callers of both templates are there too. A
    // call from another file would fail to link.
    template <typename Work>
    int withChat(XmppChatHandle chat, const char* operation, Work work);
    template <typename Work>
    XmppChatMessageHandle withMessage(XmppChatHandle chat, const char* operation, Work work);
    RemoteSync::RemoteSyncXmppHelper& sync() const;

    // Holds the handlers for commands apart from the chat handlers, with an event queue of its
    // own, so an account can have one of each.
    Commands mCommands;
};

}  // namespace XmppChat
}  // namespace Orvane
