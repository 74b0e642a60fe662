#include "SipChatManagerImpl.h"

#include "chat/CpmHelper.h"

namespace Orvane {
namespace SipChat {
namespace {

using CPM::CpimMessage;
using CPM::CpmHelper;
using CPM::ImdnDocument;

constexpr std::size_t kLongestRecord = 1000;  ///< of a message that can be reported on
const resip::Mime kImdn("message", "imdn+xml");
const resip::Mime kIsComposing("application", "im-iscomposing+xml");

std::string textOf(const resip::NameAddr& address) {
    std::ostringstream text;
    text << resip::NameAddr(address.uri());
    return text.str();
}

}  // namespace

SipChatManagerImpl::SipChatManagerImpl(SipChatManagerInterface* module,
                                       SipAccount::Account& account)
    : SessionEngine(module, account), IsComposingManager(account.phone()) {}

void SipChatManagerImpl::fireError(const SipChatInfo& chat, const std::string& text) {
    tell(chat, "SipChatHandler::onError", &SipChatHandler::onError, ErrorEvent{text});
}

void SipChatManagerImpl::start(SipChatInfo& chat) {
    if (chat.state() != State::Created) return fireError(chat, "The chat has been started already");
    if (chat.peer.uri().host().empty()) {
        return fireError(chat, "Cannot start chat session. No participants have been added");
    }
    if (chat.peer.uri() == mDum->getMasterProfile()->getDefaultFrom().uri()) {
        return fireError(chat, "Cannot start chat session. Creator and participant are the same");
    }
    letGo(chat);
    chat.start();
}

void SipChatManagerImpl::end(SipChatInfo& chat) {
    if (!chat.endOnceSent()) SessionEngine::end(chat);
}

void SipChatManagerImpl::onNewChat(SipChatInfo& chat, ChatType type) {
    if (mModule) mModule->know(chat.handle, mAccount.handle());
    resetIsComposingInfo(&chat);
    tell(chat, "SipChatHandler::onNewChat", &SipChatHandler::onNewChat, NewChatEvent{type});
}

void SipChatManagerImpl::onEnded(SipChatInfo& chat, ChatEndReason reason) {
    if (mModule) mModule->closeWithNextEvent(chat.handle);
    tell(chat, "SipChatHandler::onChatEnded", &SipChatHandler::onChatEnded,
         ChatEndedEvent{chat.handle, reason});
    if (mModule) mModule->forgetOnceTold(chat.handle);
}

// ---- Messages

CpimMessage SipChatManagerImpl::envelope(const SipChatInfo& chat, const std::string& id) const {
    return {{{"From", textOf(mDum->getMasterProfile()->getDefaultFrom())},
             {"To", textOf(chat.peer)},
             {"NS", "imdn <urn:ietf:params:imdn>"},
             {"imdn.Message-ID", id}},
            {},
            {}};
}

void SipChatManagerImpl::sendMessage(
    SipChatInfo& chat, const std::string& id, const orv::string& content, CPM::MimeType type,
    const std::tm& dateTime, const std::vector<CPM::DispositionNotificationType>& notifications) {
    CpimMessage message = envelope(chat, id);
    message.headers.emplace_back("DateTime", CpmHelper::formatDateTime(dateTime));
    message.headers.emplace_back("imdn.Disposition-Notification",
                                 CPM::dispositionText(notifications));
    message.contentHeaders.emplace_back("Content-Type", CpmHelper::mimeToString(CPM::mimeOf(type)));
    message.body = content.view();
    SipChatInfo::Sent sent{SipChatInfo::Sent::Kind::Text, id, {}};
    if (content.empty() || !chat.send(sent, message.encode())) return onSent(chat, sent, false);
    onMessageSent(&chat);  // what the user types while it is on its way is the next one
}

void SipChatManagerImpl::notify(SipChatInfo& chat, const std::string& id,
                                const std::string& messageId, ImdnDocument::Kind kind, int status) {
    const std::string* const time = chat.receivedTimes.find(messageId);
    if (!time) {
        return fireError(chat, "There is no message to notify about: " + messageId);
    }
    CpimMessage message = envelope(chat, id);
    message.contentHeaders = {{"Content-Type", "message/imdn+xml"},
                              {"Content-Disposition", "notification"}};
    const ImdnDocument document{messageId, *time, message.header("From"), kind, status};
    message.body = document.encode();
    using Kind = SipChatInfo::Sent::Kind;
    SipChatInfo::Sent sent{kind == ImdnDocument::Kind::Delivery ? Kind::Delivery : Kind::Display,
                           id, messageId};
    if (!chat.send(sent, message.encode())) onSent(chat, sent, false);
}

void SipChatManagerImpl::onSent(SipChatInfo& chat, const SipChatInfo::Sent& sent,
                                bool isDelivered) {
    using Kind = SipChatInfo::Sent::Kind;
    if (sent.kind == Kind::Text) {
        if (!isDelivered) {
            return tell(chat, "SipChatHandler::onSendMessageFailure",
                        &SipChatHandler::onSendMessageFailure, SendMessageFailureEvent{sent.id});
        }
        return tell(chat, "SipChatHandler::onSendMessageSuccess",
                    &SipChatHandler::onSendMessageSuccess, SendMessageSuccessEvent{sent.id});
    }
    if (!isDelivered) {
        if (sent.kind == Kind::IsComposing) return;
        return fireError(chat, "A notification could not be sent: " + sent.id);
    }
    switch (sent.kind) {
        case Kind::Delivery:
            return tell(chat, "SipChatHandler::onNotifyMessageDeliveredSuccess",
                        &SipChatHandler::onNotifyMessageDeliveredSuccess,
                        NotifyMessageDeliveredSuccessEvent{sent.id, sent.reportedId});
        case Kind::Display:
            return tell(chat, "SipChatHandler::onNotifyMessageDisplayedSuccess",
                        &SipChatHandler::onNotifyMessageDisplayedSuccess,
                        NotifyMessageDisplayedSuccessEvent{sent.id, sent.reportedId});
        default:
            return tell(chat, "SipChatHandler::onSetIsComposingMessageSuccess",
                        &SipChatHandler::onSetIsComposingMessageSuccess,
                        SetIsComposingMessageSuccessEvent{static_cast<unsigned>(sent.state)});
    }
}

void SipChatManagerImpl::onReceived(SipChatInfo& chat, const std::string& text) {
    if (text.empty()) {
        LOG_AT(Warning, LogSubsystem::SIP_CHAT,
               "Incoming MSRP message does not contain any bytes in its content section. Won't "
               "attempt to parse content.");
        return;
    }
    const CpimMessage message = CpimMessage::parse(text);
    const std::string id = message.header("imdn.Message-ID");
    const resip::Mime type = message.contentType();
    if (type == kImdn) {
        const ImdnDocument report = ImdnDocument::parse(message.body);
        const std::tm time = CpmHelper::parseDateTime(report.dateTime);
        if (report.kind == ImdnDocument::Kind::Delivery) {
            tell(chat, "SipChatHandler::onMessageDelivered", &SipChatHandler::onMessageDelivered,
                 MessageDeliveredEvent{id, report.messageId,
                                       static_cast<CPM::MessageDeliveryStatus>(report.status),
                                       time});
        } else if (report.kind == ImdnDocument::Kind::Display) {
            tell(
                chat, "SipChatHandler::onMessageDisplayed", &SipChatHandler::onMessageDisplayed,
                MessageDisplayedEvent{id, report.messageId,
                                      static_cast<CPM::MessageDisplayStatus>(report.status), time});
        }
        return;
    }
    if (type == kIsComposing) {
        const auto document =
            IsComposing::parseIsComposingDocument(orv::string(std::string_view(message.body)));
        if (document) processIsComposingDocument(&chat, *document);
        return;
    }
    NewMessageEvent event;
    event.messageId = id;
    event.from = chat.senderOf(message.header("From"));
    event.to = message.header("To");
    const std::string time = message.header("DateTime");
    event.datetime = CpmHelper::parseDateTime(time);
    event.mimeType = CPM::mimeTypeOf(type);
    event.content = std::string_view(message.body);
    for (const auto wanted :
         CPM::parseDisposition(message.header("imdn.Disposition-Notification"))) {
        event.dispositionNotifications.push_back(wanted);
    }
    if (id.size() + time.size() <= kLongestRecord) chat.receivedTimes.set(id, time);
    onMessageReceived(&chat);
    tell(chat, "SipChatHandler::onNewMessage", &SipChatHandler::onNewMessage, event);
}

// ---- Who is typing

void SipChatManagerImpl::setIsComposingMessage(SipChatInfo& chat, CPM::MimeType type,
                                               const std::tm& lastActive, int refreshInterval,
                                               int idleInterval) {
    setIsComposing(&chat, CPM::mimeOf(type), lastActive, refreshInterval, idleInterval);
}

void SipChatManagerImpl::sendIsComposingMessage(IsComposing::IsComposingInfo* info, int state,
                                                const resip::Mime& contentType, int refreshInterval,
                                                const std::tm& lastActive) {
    if (!mDum) return;
    auto& chat = *static_cast<SipChatInfo*>(info);
    const std::string id = Msrp::makeMessageId();
    CpimMessage message = envelope(chat, id);
    message.contentHeaders = {{"Content-Type", "application/im-iscomposing+xml"},
                              {"Content-Disposition", "notification"}};
    message.body = IsComposing::IsComposingDocument(state, contentType, refreshInterval, lastActive)
                       .encode()
                       .view();
    chat.send({SipChatInfo::Sent::Kind::IsComposing, id, {}, state}, message.encode());
}

void SipChatManagerImpl::onIsComposingStateChanged(IsComposing::IsComposingInfo* info, int state,
                                                   const resip::Mime& contentType,
                                                   const std::tm& lastActive) {
    tell(*static_cast<SipChatInfo*>(info), "SipChatHandler::onIsComposingMessage",
         &SipChatHandler::onIsComposingMessage,
         IsComposingMessageEvent{static_cast<unsigned>(state), CPM::mimeTypeOf(contentType),
                                 lastActive});
}

}  // namespace SipChat
}  // namespace Orvane
