/*
 * Carries the application's calls over to the engine that serves the chat. A call that names a
 * chat is posted through withChat, which searches the engines for the handle and then runs the
 * work; withMessage adds a fresh message handle to that. Calls that name an account look up its
 * engine directly. What goes wrong in posted work is reported through the accounts' fireError, not
 * by the return value. The sync helpers at the end are different: they are not posted and return
 * their result directly.
 */
#include "XmppChatManagerInterface.h"

#include "RemoteSyncXmppHelperInterface.h"

namespace Orvane::XmppChat {
namespace {

// Makes an owning copy, since the engines work with std::string and must not depend on how long
// the SDK string lives.
std::string text(const orv::string& value) {
    return std::string(value.view());
}

}  // namespace

XmppChatManager* XmppChatManager::getInterface(Phone* phone) {
    return XmppChatManagerInterface::from(phone);
}

// The accounts pointer is dereferenced for mCommands, so it must not be null. The list of names
// includes the one that from() asks for; a change there has to be made in both places.
XmppChatManagerInterface::XmppChatManagerInterface(PhoneInterface* phone,
                                                   XmppAccount::XmppAccountInterface* accounts)
    : XmppFeatureModule(phone, accounts, {"XmppChatManager", "XmppChatManagerInterface", "chat"},
                        LogSubsystem::XMPP_CHAT),
      mCommands(*accounts, LogSubsystem::XMPP_CHAT) {}

// The counter is static and atomic, so any thread may draw a handle and no two accounts share one.
// The first call gives 1 and the second 2, so 0 is not given out before the counter wraps.
XmppChatHandle XmppChatManagerInterface::newChatHandle() {
    static std::atomic<XmppChatHandle> next{1};
    return next++;
}

// Counts apart from the chat handles: chat 1 and message 1 can both exist, so the two kinds must
// not be mixed up.
XmppChatMessageHandle XmppChatManagerInterface::newMessageHandle() {
    static std::atomic<XmppChatMessageHandle> next{1};
    return next++;
}

/// Posts `work(engine, chat)`.
template <typename Work>
int XmppChatManagerInterface::withChat(XmppChatHandle chat, const char* operation, Work work) {
    // Only the pointer `operation` is captured, so it must be a string literal or something else
    // that outlives the posted work. The lambda is not mutable, so `work` must be callable as
    // const.
    return post([=, this, work = std::move(work)] {
        // A chat handle does not say which account it belongs to, so each engine is asked in turn.
        // Handles are unique in the process, so the first match is the right one.
        for (const auto& [account, engine] : engines()) {
            XmppChatInfo* const info = engine->find(chat);
            if (!info) continue;
            // The work may lead to the engine being removed from the map. This copy of the shared
            // pointer keeps it alive until the work returns.
            const auto kept = engine;
            // Leaves the loop at once, as the map may have changed during the work. The work must
            // return void, because the path below returns nothing.
            return work(*kept, *info);
        }
        // Reached only when no engine knows the chat. For chat 99 and the operation "start" the
        // text is "XmppChatManager::start called with invalid handle: 99".
        accounts().fireError("XmppChatManager::" + std::string(operation) +
                             " called with invalid handle: " + std::to_string(chat));
    });
}

/// Posts `work(engine, chat, message)` for a new message.
template <typename Work>
XmppChatMessageHandle XmppChatManagerInterface::withMessage(XmppChatHandle chat,
                                                            const char* operation, Work work) {
    // Drawn before anything is posted, so the caller gets a handle even if the chat turns out not
    // to exist. Sending to an unknown chat 99 may thus return 5, and the failure comes as an error
    // event that names 99 and not 5.
    const XmppChatMessageHandle message = newMessageHandle();
    // Wraps the work to fit withChat, which knows only the engine and the chat, and adds the
    // message handle that the caller was given.
    withChat(chat, operation,
             [message, work = std::move(work)](XmppChatManagerImpl& engine, XmppChatInfo& info) {
                 work(engine, info, message);
             });
    return message;
}

// ---- Chats

XmppChatHandle XmppChatManagerInterface::createChat(XmppAccountHandle account) {
    // The application holds this handle before the chat exists. A start() straight after
    // createChat() therefore relies on posted work running in the order in which it was posted.
    const XmppChatHandle chat = newChatHandle();
    post([=, this] {
        const auto served = accounts().getImpl(account);
        const auto engine = engines().find(account);
        // Each failing branch below sets this and the good one returns, so it is not null when the
        // error text is built. A new branch must do one or the other.
        const char* problem = nullptr;
        // The order of the tests matters: the account must be known to exist before its stream is
        // asked for, and the first problem found is the one reported.
        if (!served) {
            problem = "with invalid account handle: ";
        } else if (!served->stream()) {
            // For account 3 this gives "Creating chat session before account is connected: 3".
            problem = "before account is connected: ";
        } else if (engine == engines().end()) {
            problem = "before setHandler() is called: ";
        } else {
            return engine->second->createChat(chat);
        }
        accounts().fireError("Creating chat session " + std::string(problem) +
                             std::to_string(account));
    });
    return chat;
}

int XmppChatManagerInterface::addParticipant(XmppChatHandle chat,
                                             const orv::string& participantAddress) {
    // Capturing by value copies the string object itself, although the parameter is a reference.
    // The caller's string may be gone when the work runs.
    return withChat(chat, "addParticipant", [=](XmppChatManagerImpl& engine, XmppChatInfo& info) {
        engine.addParticipant(info, text(participantAddress));
    });
}

int XmppChatManagerInterface::start(XmppChatHandle chat) {
    return withChat(chat, "start", [](auto& engine, XmppChatInfo& info) { engine.start(info); });
}

int XmppChatManagerInterface::end(XmppChatHandle chat) {
    // The chat is looked up first even though the engine takes the handle, so ending an unknown
    // chat gives the invalid-handle error. The reason marks the end as this side's own choice.
    return withChat(chat, "end", [=](XmppChatManagerImpl& engine, XmppChatInfo&) {
        engine.end(chat, ChatEndReason_UserTerminatedLocally);
    });
}

int XmppChatManagerInterface::accept(XmppChatHandle chat) {
    return withChat(chat, "accept", [](auto& engine, XmppChatInfo& info) { engine.accept(info); });
}

int XmppChatManagerInterface::reject(XmppChatHandle chat) {
    return withChat(chat, "reject", [](auto& engine, XmppChatInfo& info) { engine.reject(info); });
}

int XmppChatManagerInterface::validateChatHandle(XmppAccountHandle account, XmppChatHandle chat) {
    // Bypasses withChat on purpose of its result: an unknown chat is an answer for the engine to
    // give here, not a wrong call. Only an account without an engine is an error.
    return post([=, this] {
        const auto engine = engines().find(account);
        if (engine != engines().end()) return engine->second->validate(chat);
        accounts().fireError(
            "XmppChatManager::validateChatHandleImpl couldn't get impl from account handle");
    });
}

// ---- Messages

XmppChatMessageHandle XmppChatManagerInterface::sendMessage(XmppChatHandle chat,
                                                            const orv::string& messageContent,
                                                            const orv::string& htmlText,
                                                            const orv::string& subject) {
    // The braces fill XmppChatManagerImpl::Text by position. The last field, the id of a corrected
    // message, is left empty here and filled in replaceMessage.
    return withMessage(chat, "sendMessage", [=](auto& engine, auto& info, auto message) {
        engine.sendMessage(info, message,
                           {text(messageContent), text(htmlText), text(subject), {}});
    });
}

XmppChatMessageHandle XmppChatManagerInterface::replaceMessage(XmppChatHandle chat,
                                                               const orv::string& messageId,
                                                               const orv::string& messageContent,
                                                               const orv::string& htmlText,
                                                               const orv::string& subject) {
    // A correction takes the same path as a new message and gets a handle of its own. Mind the
    // order: messageId comes first among the parameters but last in the braces.
    return withMessage(chat, "replaceMessage", [=](auto& engine, auto& info, auto message) {
        engine.sendMessage(info, message,
                           {text(messageContent), text(htmlText), text(subject), text(messageId)});
    });
}

XmppChatMessageHandle XmppChatManagerInterface::sendReaction(
    XmppChatHandle chat, const orv::string& target, const orv::vector<orv::string>& reactions) {
    // Converted before posting, so the work carries its own strings and does not touch the
    // caller's vector. An empty list is passed on as an empty list.
    std::vector<std::string> texts;
    for (const orv::string& reaction : reactions) texts.push_back(text(reaction));
    return withMessage(chat, "sendReaction", [=](auto& engine, auto& info, auto message) {
        engine.sendReaction(info, message, text(target), texts);
    });
}

XmppChatMessageHandle XmppChatManagerInterface::sendMessageRetraction(XmppChatHandle chat,
                                                                      const orv::string& target) {
    // The retraction is a message in its own right with a new handle, while the message it
    // withdraws is named by its id string.
    return withMessage(chat, "sendMessageRetraction", [=](auto& engine, auto& info, auto message) {
        engine.sendRetraction(info, message, text(target));
    });
}

// ---- Commands

int XmppChatManagerInterface::setHandler(XmppAccountHandle account,
                                         XmppIMCommand::XmppChatIMCommandHandler* handler) {
    // The callback decides whether the account may have a command handler. It needs an engine,
    // which createChat's error text ties to the chat handler being set, so that handler has to
    // come first.
    return mCommands.set(account, handler, [=, this] {
        LOG_AT(Debug, LogSubsystem::XMPP_CHAT,
               "XmppChatManagerImpl::setHandler(): im command handler: " << handler);
        if (engines().contains(account)) return true;
        // Reports the refusal before returning false, as the callback's result alone would not
        // tell the application why.
        accounts().fireError("XmppChatManager::setHandler with invalid account handle: " +
                             std::to_string(account));
        return false;
    });
}

XmppChatMessageHandle XmppChatManagerInterface::sendIMCommand(XmppChatHandle chat, int type,
                                                              const orv::string& payload,
                                                              const orv::string& htmlText) {
    // Commands follow the same path as messages, so an unknown chat still yields a handle, and
    // then an error event.
    return withMessage(chat, "sendIMCommand", [=](auto& engine, auto& info, auto command) {
        engine.sendIMCommand(info, command, type, text(payload), text(htmlText));
    });
}

// ---- What the peer is told

int XmppChatManagerInterface::notifyMessageDelivered(XmppChatHandle chat,
                                                     XmppChatMessageHandle message) {
    return withChat(chat, "notifyMessageDelivered", [=](auto& engine, XmppChatInfo& info) {
        engine.notifyDelivered(info, message);
    });
}

XmppChatMessageHandle XmppChatManagerInterface::notifyMessageDelivered(
    XmppChatHandle chat, XmppChatMessageHandle message, MessageDeliveryStatus) {
    notifyMessageDelivered(chat, message);
    return newMessageHandle();
}

int XmppChatManagerInterface::notifyMessageDisplayed(XmppChatHandle chat,
                                                     XmppChatMessageHandle message) {
    return withChat(chat, "notifyMessageDisplayed", [=](auto& engine, XmppChatInfo& info) {
        engine.notifyDisplayed(info, message);
    });
}

XmppChatMessageHandle XmppChatManagerInterface::notifyMessageDisplayed(
    XmppChatHandle chat, XmppChatMessageHandle message, MessageDisplayStatus) {
    notifyMessageDisplayed(chat, message);
    return newMessageHandle();
}

int XmppChatManagerInterface::notifyMessageRead(XmppAccountHandle account,
                                                const orv::string& peerJid,
                                                const orv::string& threadId,
                                                const orv::string& messageId) {
    // Goes by account and peer instead of by chat, so it also serves when the application has no
    // chat handle for the message. A missing engine is the only error raised here.
    return post([=, this] {
        const auto engine = engines().find(account);
        if (engine != engines().end()) {
            return engine->second->notifyRead(text(peerJid), text(threadId), text(messageId));
        }
        accounts().fireError(
            "XmppChatManager::notifyMessageRead called with invalid account handle: " +
            std::to_string(account));
    });
}

int XmppChatManagerInterface::notifyMessageRead(XmppChatHandle chat, const orv::string& threadId,
                                                const orv::string& messageId) {
    // Here the chat gives the peer, so thread and id are enough to name the message.
    return withChat(chat, "notifyMessageRead", [=](auto& engine, XmppChatInfo& info) {
        engine.notifyRead(info, text(threadId), text(messageId));
    });
}

int XmppChatManagerInterface::notifyMessageRead(XmppChatHandle chat,
                                                XmppChatMessageHandle message) {
    return withChat(chat, "notifyMessageRead",
                    [=](auto& engine, XmppChatInfo& info) { engine.notifyRead(info, message); });
}

int XmppChatManagerInterface::setIsComposingMessage(XmppChatHandle chat, int refreshInterval,
                                                    int idleInterval) {
    return withChat(chat, "setIsComposingMessage", [=](auto& engine, XmppChatInfo& info) {
        engine.setComposing(info, refreshInterval, idleInterval);
    });
}

// ---- For items of a sync server

RemoteSync::RemoteSyncXmppHelper& XmppChatManagerInterface::sync() const {
    // Fetched at each call rather than kept, so this module can be built without touching the
    // helper. The result is dereferenced, so the phone must have one.
    return *RemoteSync::RemoteSyncXmppHelper::getInterface(phone());
}

// Not posted, unlike the calls above: the helper is asked on the caller's own thread, since the
// answer is the return value.
orv::string XmppChatManagerInterface::getRemoteSyncFromAddress(XmppChatHandle chat,
                                                               XmppChatMessageHandle message) {
    return sync().getRemoteSyncFromAddress(chat, message);
}

orv::string XmppChatManagerInterface::getRemoteSyncToAddress(XmppChatHandle chat,
                                                             XmppChatMessageHandle message) {
    return sync().getRemoteSyncToAddress(chat, message);
}

orv::string XmppChatManagerInterface::getRemoteSyncConversationId(XmppChatHandle chat) {
    return sync().getRemoteSyncConversationID(chat);
}

orv::string XmppChatManagerInterface::getRemoteSyncConversationIdWithPrefix(
    XmppChatHandle chat, const orv::string& prefix) {
    // The helper has two overloads of this name. A chat handle with a prefix picks this one, while
    // makeRemoteSyncConversationId passes two strings and picks the other.
    return sync().getRemoteSyncUniqueID(chat, prefix);
}

orv::string XmppChatManagerInterface::makeRemoteSyncConversationId(const orv::string& first,
                                                                   const orv::string& second) {
    return sync().getRemoteSyncUniqueID(first, second);
}

orv::string XmppChatManagerInterface::encodeRemoteSyncContent(const orv::string& messageContent,
                                                              const orv::string& htmlText) {
    return sync().getRemoteSyncEncodedContent(messageContent, htmlText);
}

int XmppChatManagerInterface::decodeRemoteSyncContent(const orv::string& content,
                                                      orv::string& messageContent,
                                                      orv::string& htmlText) {
    // The last two arguments are outputs, passed as references for the helper to fill; the int is
    // the helper's own result.
    return sync().getRemoteSyncDecodedContent(content, messageContent, htmlText);
}

}  // namespace Orvane::XmppChat
