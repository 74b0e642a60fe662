#pragma once

#include <orvane/IsComposing.h>
#include <orvane/XmppAccountHandler.h>

namespace Orvane {
namespace XmppChat {

using XmppAccount::XmppAccountHandle;
using XmppChatHandle = unsigned int;
using XmppChatMessageHandle = unsigned int;

enum ChatType : int {
    ChatType_Incoming = 1000,  ///< the peer began it
    ChatType_Outgoing = 1010,
};

enum ChatEndReason : int {
    ChatEndReason_UserTerminatedLocally = 1110,  ///< also when the account disconnects
    ChatEndReason_UserTerminatedRemotely = 1120,
};

enum MessageDeliveryStatus : int {
    MessageDeliveryStatus_Delivered = 1,
    MessageDeliveryStatus_Error = 2,
};

enum MessageDisplayStatus : int { MessageDisplayStatus_Displayed = 1 };

enum ChatDiscoErrorReason : int {
    ChatDiscoErrorReason_Timeout = 1200,
    ChatDiscoErrorReason_NotFullJid = 1210,  ///< it is not known yet which device answers
};

struct NewChatEvent {
    XmppAccountHandle account = 0;
    ChatType chatType = ChatType_Incoming;
    orv::string remote;  ///< "bob@example.org"
};

struct IsComposingMessageEvent {
    IsComposing::IsComposingState state = IsComposing::IsComposingState_Idle;
};

// In the events below `timestamp` counts seconds since 1970, UTC. With `isDelayedDelivery` it says
// when the message was sent, else when it came. In a chat the sender alone answers for that date.

struct NewMessageEvent {
    XmppAccountHandle account = 0xFFFFFFFF;
    XmppChatMessageHandle message = 0;
    orv::string messageId;
    orv::string originId;
    orv::string threadId;
    orv::string from;
    orv::string to;
    orv::string messageContent;
    /// As the peer wrote it: take out what can do harm before you show it.
    orv::string htmlText;
    orv::string subject;
    std::uint64_t timestamp = 0;
    unsigned short millisecond = 0;
    bool isDelayedDelivery = false;
    bool isOutbound = false;
    orv::string replaces;  ///< corrects the message of this id, if it has the same `from`
};

struct NewReactionEvent {
    XmppAccountHandle account = 0xFFFFFFFF;
    XmppChatMessageHandle message = 0;
    orv::string messageId;
    orv::string threadId;
    orv::string from;
    orv::string target;                  ///< the id of the message that they are about
    orv::vector<orv::string> reactions;  ///< all of this person's; none takes them back
    std::uint64_t timestamp = 0;
    unsigned short millisecond = 0;
    bool isDelayedDelivery = false;
    bool isOutbound = false;
};

struct NewMessageRetractionEvent {
    XmppAccountHandle account = 0xFFFFFFFF;
    XmppChatMessageHandle message = 0;
    orv::string messageId;
    orv::string threadId;
    orv::string from;
    orv::string target;  ///< withdraws the message of this id, if it has the same `from`
    std::uint64_t timestamp = 0;
    unsigned short millisecond = 0;
    bool isDelayedDelivery = false;
    bool isOutbound = false;
};

/// The server has the message. One that does not acknowledge stanzas is trusted to have it.
struct SendMessageSuccessEvent {
    XmppChatMessageHandle message = 0;  ///< as the call returned it that sent the message
    orv::string messageId;
    orv::string threadId;
    orv::string replaces;
};

struct SendMessageFailureEvent {
    XmppChatMessageHandle message = 0;
};

/// The peer has the message.
struct MessageDeliveredEvent {
    XmppChatMessageHandle message = 0;
    MessageDeliveryStatus messageDeliveryStatus = MessageDeliveryStatus_Delivered;
    orv::string messageId;
    orv::string threadId;
    orv::string from;
    std::uint64_t timestamp = 0;
    unsigned short millisecond = 0;
    bool isDelayedDelivery = false;
};

/// The peer has read everything up to this message.
struct MessageReadEvent {
    orv::string messageId;
    orv::string threadId;
    orv::string from;
    std::uint64_t timestamp = 0;
    unsigned short millisecond = 0;
    bool isDelayedDelivery = false;
};

/// The peer does not get the message. This may be told minutes after onSendMessageSuccess, and
/// after the chat has ended.
struct MessageDeliveryErrorEvent {
    XmppChatMessageHandle message = 0;
    MessageDeliveryStatus messageDeliveryStatus = MessageDeliveryStatus_Error;
    orv::string from;
};

struct MessageDisplayedEvent {
    XmppChatMessageHandle message = 0;
    MessageDisplayStatus messageDisplayStatus = MessageDisplayStatus_Displayed;
    orv::string from;
};

struct ChatEndedEvent {
    XmppAccountHandle account = 0;
    XmppChatHandle chat = 0;
    ChatEndReason endReason = ChatEndReason_UserTerminatedLocally;
};

/// What the peer's device can do.
struct ChatDiscoEvent {
    orv::string jid;
    bool supportsCorrection = false;
    bool reservedFlag1 = false;
    bool reservedFlag2 = false;
};

struct ChatDiscoErrorEvent {
    orv::string jid;
    ChatDiscoErrorReason reason = ChatDiscoErrorReason_Timeout;
};

struct ValidateChatHandleEvent {
    XmppAccountHandle account = 0;
    bool chatHandleValid = false;
};

struct ErrorEvent {
    orv::string errorText;
};

/// Hears of the chats of one account. What its operations return is ignored.
class ORVANE_API XmppChatHandler {
public:
    virtual int onNewChat(XmppChatHandle /*chat*/, const NewChatEvent&) { return 0; }
    virtual int onIsComposingMessage(XmppChatHandle /*chat*/, const IsComposingMessageEvent&) {
        return 0;
    }
    virtual int onNewMessage(XmppChatHandle /*chat*/, const NewMessageEvent&) { return 0; }
    virtual int onNewReaction(XmppChatHandle /*chat*/, const NewReactionEvent&) { return 0; }
    virtual int onNewMessageRetraction(XmppChatHandle /*chat*/, const NewMessageRetractionEvent&) {
        return 0;
    }
    /// Of ours. It comes for reactions and retractions as well, with an empty text.
    virtual int onNewOutboundMessage(XmppChatHandle /*chat*/, const NewMessageEvent&) { return 0; }
    /// Each message that was sent into a chat ends with this or with the next one.
    virtual int onSendMessageSuccess(XmppChatHandle /*chat*/, const SendMessageSuccessEvent&) {
        return 0;
    }
    virtual int onSendMessageFailure(XmppChatHandle /*chat*/, const SendMessageFailureEvent&) {
        return 0;
    }
    virtual int onMessageDelivered(XmppChatHandle /*chat*/, const MessageDeliveredEvent&) {
        return 0;
    }
    virtual int onMessageRead(XmppChatHandle /*chat*/, const MessageReadEvent&) { return 0; }
    virtual int onMessageDeliveryError(XmppChatHandle /*chat*/, const MessageDeliveryErrorEvent&) {
        return 0;
    }
    virtual int onMessageDisplayed(XmppChatHandle /*chat*/, const MessageDisplayedEvent&) {
        return 0;
    }
    virtual int onChatEnded(XmppChatHandle /*chat*/, const ChatEndedEvent&) { return 0; }
    virtual int onChatDiscoCompleted(XmppChatHandle /*chat*/, const ChatDiscoEvent&) { return 0; }
    virtual int onChatDiscoError(XmppChatHandle /*chat*/, const ChatDiscoErrorEvent&) { return 0; }
    virtual int onValidateChatHandleResult(XmppChatHandle /*chat*/,
                                           const ValidateChatHandleEvent&) {
        return 0;
    }
    virtual int onError(XmppChatHandle /*chat*/, const ErrorEvent&) { return 0; }
    virtual ~XmppChatHandler() = default;
};

}  // namespace XmppChat
}  // namespace Orvane
