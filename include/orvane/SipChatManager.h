#pragma once

#include <orvane/SipAccountHandler.h>
#include <orvane/SipChatHandler.h>

namespace Orvane {

class Phone;

namespace SipChat {

using SipAccount::SipAccountHandle;

/// Chats between two people over SIP accounts, with a connection of their own. Messages can be as
/// long as 10 MB, and short ones overtake those on their way; each side sees what was delivered,
/// what was read and who is typing.
///
///     chats->setHandler(account, &handler);  // before the account is enabled
///     const SipChatHandle chat = chats->createChat(account);
///     chats->addParticipant(chat, "sip:bob@example.org");
///     chats->start(chat);
///     // after onNewChat, when Bob has accepted
///     chats->sendMessage(chat, "Hello Bob!", CPM::MimeType_TextPlain, nullptr,
///                        {CPM::DispositionNotificationType_Display});
///
/// Every call returns at once; what goes wrong comes as an event. Any thread.
class ORVANE_API SipChatManager {
public:
    /// Null for a null phone and for one that ends.
    static SipChatManager* getInterface(Phone* phone);

    /// Null removes the handler, which is out of use when this returns.
    virtual int setHandler(SipAccountHandle account, SipChatHandler* handler) = 0;

    virtual SipChatHandle createChat(SipAccountHandle account) = 0;
    /// A SIP URI, or what the phone's AddressTransformer makes one of: "bob". A second call takes
    /// the place of the first.
    virtual int addParticipant(SipChatHandle chat, const orv::string& address) = 0;
    virtual int start(SipChatHandle chat) = 0;
    /// Also for a chat that was never started, or not accepted.
    virtual int end(SipChatHandle chat) = 0;

    /// The id of the message, under which its outcome is reported; "" for an unknown chat.
    /// `datetime` null: now.
    virtual orv::string sendMessage(
        SipChatHandle chat, const orv::string& content, CPM::MimeType mimeType, std::tm* datetime,
        const orv::vector<CPM::DispositionNotificationType>& dispositionNotifications) = 0;

    // ---- Answers to an incoming chat

    virtual int accept(SipChatHandle chat) = 0;
    /// With a SIP status from 300 to 699.
    virtual int reject(SipChatHandle chat, unsigned int statusCode) = 0;

    // ---- Answers to a message that asks for them. They return the id of the notification.

    virtual orv::string notifyMessageDelivered(SipChatHandle chat, orv::string messageId,
                                               CPM::MessageDeliveryStatus status) = 0;
    virtual orv::string notifyMessageDisplayed(SipChatHandle chat, orv::string messageId,
                                               CPM::MessageDisplayStatus status) = 0;

    /// Tells the peer that the user is typing. Call it at every key: the peer hears of it once, and
    /// then every `refreshInterval` seconds. It ends with a message, after `idleInterval` seconds
    /// without a call, or with 0 for that. `lastActive` null: now.
    virtual int setIsComposingMessage(SipChatHandle chat, CPM::MimeType mimeType,
                                      std::tm* lastActive, int refreshInterval,
                                      int idleInterval) = 0;

protected:
    virtual ~SipChatManager() = default;
};

}  // namespace SipChat
}  // namespace Orvane
