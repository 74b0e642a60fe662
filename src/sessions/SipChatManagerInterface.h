#pragma once

#include <orvane/SipChatManager.h>

#include <atomic>
#include <map>
#include <mutex>
#include <optional>

#include "feature/FeatureModule.h"
#include "msrp/Stack.h"

namespace Orvane {
namespace SipChat {

class SipChatInfo;
class SipChatManagerImpl;

#define CHAT_EVENT_NAME(Event)                                         \
    inline std::ostream& operator<<(std::ostream& out, const Event&) { \
        return out << #Event;                                          \
    }
CHAT_EVENT_NAME(NewChatEvent)
CHAT_EVENT_NAME(IsComposingMessageEvent)
CHAT_EVENT_NAME(NewMessageEvent)
CHAT_EVENT_NAME(SendMessageSuccessEvent)
CHAT_EVENT_NAME(SendMessageFailureEvent)
CHAT_EVENT_NAME(MessageDeliveredEvent)
CHAT_EVENT_NAME(MessageDisplayedEvent)
CHAT_EVENT_NAME(NotifyMessageDeliveredSuccessEvent)
CHAT_EVENT_NAME(NotifyMessageDisplayedSuccessEvent)
CHAT_EVENT_NAME(SetIsComposingMessageSuccessEvent)
CHAT_EVENT_NAME(ChatEndedEvent)
CHAT_EVENT_NAME(ErrorEvent)
#undef CHAT_EVENT_NAME

/// The module behind SipChatManager. It has the connections of all accounts' chats.
class SipChatManagerInterface final
    : public FeatureModule<SipChatManagerInterface, SipChatHandler, SipChatManagerImpl>,
      public SipChatManager {
public:
    SipChatManagerInterface(PhoneInterface* phone, SipAccount::SipAccountInterface* accounts);

    /// Chats of all phones in this process have numbers of their own. Any thread.
    static SipChatHandle nextHandle() { return sNextHandle++; }

    // ---- For the engines, on the worker.

    Msrp::Stack& msrp() { return mMsrp; }
    /// There is this chat from now on.
    void know(SipChatHandle chat, SipAccountHandle account) { mKnown->add(chat, account); }
    /// Whoever has heard that it has ended can send nothing more.
    void closeWithNextEvent(SipChatHandle chat);
    /// Until the application has heard of the chat's end, it may do with it what it likes.
    void forgetOnceTold(SipChatHandle chat);

    // ---- SipChatManager

    int setHandler(SipAccountHandle account, SipChatHandler* handler) override {
        return setHandlerFor(account, handler);
    }
    SipChatHandle createChat(SipAccountHandle account) override;
    int addParticipant(SipChatHandle chat, const orv::string& address) override;
    int start(SipChatHandle chat) override;
    int end(SipChatHandle chat) override;
    orv::string sendMessage(
        SipChatHandle chat, const orv::string& content, CPM::MimeType mimeType, std::tm* datetime,
        const orv::vector<CPM::DispositionNotificationType>& dispositionNotifications) override;
    int accept(SipChatHandle chat) override;
    int reject(SipChatHandle chat, unsigned int statusCode) override;
    orv::string notifyMessageDelivered(SipChatHandle chat, orv::string messageId,
                                       CPM::MessageDeliveryStatus status) override;
    orv::string notifyMessageDisplayed(SipChatHandle chat, orv::string messageId,
                                       CPM::MessageDisplayStatus status) override;
    int setIsComposingMessage(SipChatHandle chat, CPM::MimeType mimeType, std::tm* lastActive,
                              int refreshInterval, int idleInterval) override;

private:
    /// Whoever writes to a chat learns at once whether there is one. Any thread.
    class KnownChats {
    public:
        void add(SipChatHandle chat, SipAccountHandle account);
        /// The application knows that it has ended: it cannot be written to.
        void close(SipChatHandle chat);
        void remove(SipChatHandle chat);
        bool contains(SipChatHandle chat);
        std::optional<SipAccountHandle> accountOfOpen(SipChatHandle chat);

    private:
        struct Chat {
            SipAccountHandle account;
            bool isOpen;
        };
        std::mutex mMutex;
        std::map<SipChatHandle, Chat> mChats;
    };

    ~SipChatManagerInterface() override = default;

    /// Does `work` with the chat and its engine. False when there is no such chat.
    template <typename Work>
    bool withChat(SipChatHandle chat, Work work);
    void refuse(SipChatHandle chat, const char* operation);
    template <typename Work>
    int postTo(SipChatHandle chat, const char* operation, Work work);
    /// The same, and gives back the id under which it happens: "" when there is no such chat.
    template <typename Work>
    orv::string send(SipChatHandle chat, const char* operation, Work work);

    static inline std::atomic<SipChatHandle> sNextHandle{1};

    Msrp::Stack mMsrp;
    const std::shared_ptr<KnownChats> mKnown = std::make_shared<KnownChats>();
};

}  // namespace SipChat
}  // namespace Orvane
