#pragma once

#include <orvane/CpmTypes.h>
#include <orvane/Export.h>
#include <orvane/IsComposing.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

#include <ctime>

namespace Orvane {
namespace SipChat {

using SipChatHandle = unsigned int;

enum ChatType : unsigned int {
    ChatType_Incoming = 1000,  ///< the peer offers it: accept or reject
    ChatType_Outgoing = 1010,  ///< the peer has accepted
};

enum ChatEndReason : unsigned int {
    ChatEndReason_Other = 1100,
    ChatEndReason_EndedLocally = 1110,
    ChatEndReason_EndedRemotely = 1120,
    ChatEndReason_Failed = 1130,  ///< refused, or the connection was lost
};

/// Comes again when the peer changes something of a chat that goes on; there is nothing to answer
/// then.
struct NewChatEvent {
    ChatType chatType = ChatType_Incoming;
};

struct IsComposingMessageEvent {
    unsigned int state = IsComposing::IsComposingState_Idle;
    CPM::MimeType contentType = CPM::MimeType_TextPlain;
    std::tm lastActive{};  ///< local time
};

struct NewMessageEvent {
    orv::string messageId;  ///< for notifyMessageDelivered and notifyMessageDisplayed
    orv::string from;
    orv::string to;
    std::tm datetime{};  ///< local time
    CPM::MimeType mimeType = CPM::MimeType_TextPlain;
    orv::string content;  ///< any bytes
    orv::vector<CPM::DispositionNotificationType> dispositionNotifications;
};

/// The peer has it.
struct SendMessageSuccessEvent {
    orv::string messageId;
};

struct SendMessageFailureEvent {
    orv::string messageId;
};

/// The peer tells of one of our messages.
struct MessageDeliveredEvent {
    orv::string notificationMessageId;
    orv::string messageId;
    CPM::MessageDeliveryStatus status = CPM::MessageDeliveryStatus_Error;
    std::tm datetime{};  ///< of the message, in local time
};

struct MessageDisplayedEvent {
    orv::string notificationMessageId;
    orv::string messageId;
    CPM::MessageDisplayStatus status = CPM::MessageDisplayStatus_Error;
    std::tm datetime{};
};

struct NotifyMessageDeliveredSuccessEvent {
    orv::string notificationMessageId;
    orv::string messageId;
};

struct NotifyMessageDisplayedSuccessEvent {
    orv::string notificationMessageId;
    orv::string messageId;
};

struct SetIsComposingMessageSuccessEvent {
    unsigned int state = IsComposing::IsComposingState_Idle;
};

struct ChatEndedEvent {
    SipChatHandle chat = 0;
    ChatEndReason endReason = ChatEndReason_Other;
};

struct ErrorEvent {
    orv::string errorText;
};

/// Hears of the chats of one account. Called from `process`.
class ORVANE_API SipChatHandler {
public:
    virtual int onNewChat(SipChatHandle, const NewChatEvent&) { return 0; }
    virtual int onIsComposingMessage(SipChatHandle, const IsComposingMessageEvent&) { return 0; }
    virtual int onNewMessage(SipChatHandle, const NewMessageEvent&) { return 0; }
    virtual int onSendMessageSuccess(SipChatHandle, const SendMessageSuccessEvent&) { return 0; }
    virtual int onSendMessageFailure(SipChatHandle, const SendMessageFailureEvent&) { return 0; }
    virtual int onMessageDelivered(SipChatHandle, const MessageDeliveredEvent&) { return 0; }
    virtual int onMessageDisplayed(SipChatHandle, const MessageDisplayedEvent&) { return 0; }
    virtual int onNotifyMessageDeliveredSuccess(SipChatHandle,
                                                const NotifyMessageDeliveredSuccessEvent&) {
        return 0;
    }
    virtual int onNotifyMessageDisplayedSuccess(SipChatHandle,
                                                const NotifyMessageDisplayedSuccessEvent&) {
        return 0;
    }
    virtual int onSetIsComposingMessageSuccess(SipChatHandle,
                                               const SetIsComposingMessageSuccessEvent&) {
        return 0;
    }
    /// The last word on a chat, once.
    virtual int onChatEnded(SipChatHandle, const ChatEndedEvent&) { return 0; }
    virtual int onError(SipChatHandle, const ErrorEvent&) { return 0; }
    virtual ~SipChatHandler() = default;
};

}  // namespace SipChat
}  // namespace Orvane
