#include "SipChatManagerImpl.h"

#include <orvane/IpHelpers.h>

#include <algorithm>

#include "HostLookup.h"
#include "account/AppDialogSetFactory.h"
#include "chat/CpmHelper.h"
#include "msrp/Stack.h"

namespace Orvane {
namespace SipChat {
namespace {

using CPM::CpimMessage;
using CPM::CpmHelper;
using CPM::ImdnDocument;
using State = SipChatInfo::State;

constexpr int kUsage = 4;  ///< of AddressTransformContext
constexpr int kByeMs = 2000;

constexpr const char* kServiceTag = "+g.3gpp.icsi-ref";
constexpr const char* kChatService = "urn%3Aurn-7%3A3gpp-service.ims.icsi.oma.cpm.session";
constexpr const char* kWrappedTypes =
    "text/plain text/html text/xml image/jpeg image/png message/imdn+xml "
    "application/im-iscomposing+xml ";

const resip::Mime kCpim("message", "cpim");
const resip::Mime kImdn("message", "imdn+xml");
const resip::Mime kIsComposing("application", "im-iscomposing+xml");

bool acceptsCpim(const resip::SdpMedium& line) {
    const std::string types =
        " " + resip::Data(line.getFirstValue("accept-types")).toLower().toString() + " ";
    return types.find(" message/cpim ") != types.npos || types.find(" * ") != types.npos;
}

/// The line of a description that is a chat; a file is none.
std::size_t chatLine(const resip::SdpContents& description) {
    const auto media = description.session().media();
    const auto line = std::find_if(media.begin(), media.end(), [](const resip::SdpMedium& one) {
        return one.name == "message" && !one.exists("file-selector") &&
               !one.exists("file-transfer-id") && acceptsCpim(one);
    });
    return static_cast<std::size_t>(line - media.begin());
}

/// Whether an INVITE begins a chat: it says so, or it says nothing and offers one.
bool isChat(const resip::SipMessage& invite) {
    const resip::SdpContents* const offer = resip::SdpContents::find(invite.getContents());
    if (offer) {
        for (const resip::SdpMedium& line : offer->session().media()) {
            if (line.exists("file-selector")) return false;
        }
    }
    if (invite.isWellFormed(resip::h_AcceptContacts) &&
        !invite.header(resip::h_AcceptContacts).empty()) {
        const resip::NameAddr& wanted = invite.header(resip::h_AcceptContacts).front();
        if (wanted.param(kServiceTag) == kChatService) return true;
        if (!wanted.unknownParams().empty()) return false;
    }
    return offer && chatLine(*offer) < offer->session().media().size();
}

std::string textOf(const resip::NameAddr& address) {
    std::ostringstream text;
    text << resip::NameAddr(address.uri());
    return text.str();
}

}  // namespace

class SipChatManagerImpl::DialogFactory final : public SipAccount::AppDialogFactoryDelegate {
public:
    explicit DialogFactory(SipChatManagerImpl& engine) : mEngine(engine) {}
    bool isMyMessage(const resip::SipMessage& request) override {
        return request.method() == resip::INVITE && isChat(request);
    }
    std::unique_ptr<resip::AppDialogSet> createAppDialogSet(resip::DialogUsageManager& dum,
                                                            const resip::SipMessage&) override {
        return std::make_unique<SipChatInfo>(mEngine, dum, SipChatManagerInterface::nextHandle());
    }

private:
    SipChatManagerImpl& mEngine;
};

SipChatManagerImpl::SipChatManagerImpl(SipChatManagerInterface* module,
                                       SipAccount::Account& account)
    : FeatureEngine(module, account), IsComposingManager(account.phone()) {}

void SipChatManagerImpl::disown() {
    for (const auto& [handle, chat] : mChats) chat->close();  // the module has their connections
    FeatureEngine::disown();
}

SipChatInfo* SipChatManagerImpl::find(SipChatHandle chat) const {
    const auto entry = mChats.find(chat);
    return entry == mChats.end() || entry->second->state == State::Ended ? nullptr : entry->second;
}

SipChatInfo* SipChatManagerImpl::chatOf(resip::InviteSessionHandle session) const {
    return dynamic_cast<SipChatInfo*>(session->getAppDialogSet().get());
}

void SipChatManagerImpl::fireError(const SipChatInfo& chat, const std::string& text) {
    tell(chat, "SipChatHandler::onError", &SipChatHandler::onError, ErrorEvent{text});
}

// ---- With the account

void SipChatManagerImpl::adornMasterProfile(resip::MasterProfile& profile) {
    for (const auto method : {resip::INVITE, resip::ACK, resip::CANCEL, resip::BYE}) {
        profile.addSupportedMethod(method);
    }
}

void SipChatManagerImpl::registerSdkDialogSetFactory(SipAccount::AppDialogSetFactory& factory) {
    factory.addDelegate(std::make_shared<DialogFactory>(*this), false);
}

void SipChatManagerImpl::onDumBeingDestroyed() {
    // The dialog layer says goodbye to the peers by itself.
    for (const auto& [handle, chat] : std::map(mChats)) {
        finish(*chat, ChatEndReason_EndedLocally);
    }
    mNotStarted.clear();
    FeatureEngine::onDumBeingDestroyed();
}

// ---- The life of a chat

bool SipChatManagerImpl::create(SipChatHandle chat) {
    if (!mDum) return false;
    mNotStarted[chat] = std::make_unique<SipChatInfo>(*this, *mDum, chat);
    return true;
}

void SipChatManagerImpl::addParticipant(SipChatInfo& chat, const orv::string& address) {
    resip::NameAddr peer;
    if (!mAccount.readTarget(address, kUsage, peer)) {
        return fireError(chat, "Failed to parse participant URI '" + std::string(address) + "'");
    }
    chat.peer = peer;
}

std::string SipChatManagerImpl::localAddress() const {
    const resip::Tuple& server = mAccount.server();
    const orv::string address =
        server.isAnyAddress() ? IpHelpers::getPreferredLocalIpAddress()
                              : IpHelpers::getPreferredLocalIpAddress(server.addressText().c_str());
    return std::string(address);
}

void SipChatManagerImpl::start(SipChatInfo& chat) {
    if (chat.state != State::Created) return fireError(chat, "The chat has been started already");
    if (chat.peer.uri().host().empty()) {
        return fireError(chat, "Cannot start chat session. No participants have been added");
    }
    if (chat.peer.uri() == mDum->getMasterProfile()->getDefaultFrom().uri()) {
        return fireError(chat, "Cannot start chat session. Creator and participant are the same");
    }
    chat.open(mModule->msrp(), localAddress());
    const resip::SdpContents offer = describe(chat, nullptr);
    chat.state = State::Calling;
    // The dialog layer owns it from here on, also when it throws.
    SipChatInfo* const info = mNotStarted.extract(chat.handle).mapped().release();
    const auto invite = mDum->makeInviteSession(info->peer, &offer, info);
    resip::NameAddr service("*");
    service.setParam(kServiceTag, kChatService);
    invite->header(resip::h_AcceptContacts).push_back(service);
    mDum->send(invite);
}

void SipChatManagerImpl::onNewSession(resip::ServerInviteSessionHandle session, OfferAnswerType,
                                      const resip::SipMessage& invite) {
    session->provisional(180, false);
    if (SipChatInfo* const chat = chatOf(session)) {
        chat->invitation = chat->toAnswer = session;
        chat->peer = resip::NameAddr(invite.header(resip::h_From).uri());
        chat->isActive = false;
    }
}

bool SipChatManagerImpl::follow(SipChatInfo& chat, const resip::SdpContents& description) {
    const auto media = description.session().media();
    const std::size_t line = chatLine(description);
    const auto medium =
        line < media.size() ? Sessions::MsrpMedium::read(media[line]) : std::nullopt;
    if (!medium) return false;
    chat.remotePath = medium->path;
    if (media[line].exists("setup")) chat.isActive = !medium->isPeerActive;
    return true;
}

/// Our side; to an offer, with a line for each of its lines.
resip::SdpContents SipChatManagerImpl::describe(const SipChatInfo& chat,
                                                const resip::SdpContents* offer) const {
    const Msrp::Uri& local = chat.session->localUri();
    resip::SdpContents sdp = Sessions::makeDescription(local);
    const auto ours = Sessions::makeMsrpLine(local, chat.isActive, "message/cpim", kWrappedTypes);
    if (!offer) {
        sdp.session().addMedium(ours);
        return sdp;
    }
    const auto media = offer->session().media();
    const std::size_t chosen = chatLine(*offer);
    for (std::size_t i = 0; i < media.size(); ++i) {
        sdp.session().addMedium(i == chosen ? ours : Sessions::refusedLine(media[i]));
    }
    return sdp;
}

void SipChatManagerImpl::onOffer(resip::InviteSessionHandle session, const resip::SipMessage&,
                                 const resip::SdpContents& offer) {
    SipChatInfo* const chat = chatOf(session);
    if (!chat || !follow(*chat, offer)) return session->reject(488);
    resetIsComposingInfo(chat);
    if (chat->state == State::Accepted || chat->state == State::Connected) {
        session->provideAnswer(describe(*chat, &offer));  // nothing new for the user
    } else {
        chat->state = State::Offered;
        chat->offer = offer;
    }
    tell(*chat, "SipChatHandler::onNewChat", &SipChatHandler::onNewChat,
         NewChatEvent{ChatType_Incoming});
}

void SipChatManagerImpl::onOfferRequired(resip::InviteSessionHandle session,
                                         const resip::SipMessage&) {
    session->reject(488);
}

void SipChatManagerImpl::accept(SipChatInfo& chat) {
    if (chat.state != State::Offered) return;
    const auto session = chat.toAnswer;
    if (!session.isValid()) return;
    chat.open(mModule->msrp(), localAddress());
    session->provideAnswer(describe(chat, &chat.offer));
    chat.state = State::Accepted;
    if (!chat.isActive) connect(chat);  // he may be faster than his ACK
    session->accept(200);
}

void SipChatManagerImpl::onConnected(resip::InviteSessionHandle session, const resip::SipMessage&) {
    SipChatInfo* const chat = chatOf(session);
    if (!chat || chat->state != State::Accepted) return;
    chat->state = State::Connected;
    if (chat->isActive) connect(*chat);  // only now he knows of our session
}

void SipChatManagerImpl::onAnswer(resip::InviteSessionHandle session, const resip::SipMessage&,
                                  const resip::SdpContents& answer) {
    SipChatInfo* const chat = chatOf(session);
    if (!chat) return;
    if (chat->invitation.isValid() && chat->invitation != session) return session->end();
    chat->invitation = session;
    const bool isNew = chat->state == State::Calling;
    if (!follow(*chat, answer)) return session->end();
    if (isNew) {
        chat->state = State::Connected;
        resetIsComposingInfo(chat);
        connect(*chat);
    }
    tell(*chat, "SipChatHandler::onNewChat", &SipChatHandler::onNewChat,
         NewChatEvent{ChatType_Outgoing});
}

void SipChatManagerImpl::connect(SipChatInfo& chat) {
    Msrp::Stack& stack = mModule->msrp();
    if (!chat.isActive) return stack.start(*chat.session, chat.remotePath, std::nullopt);
    const Msrp::Uri& next = chat.remotePath.front();
    // Whoever answers may find the chat, the engine and the module gone.
    Sessions::lookUpHost(*mAccount.phone(), next.host, next.port,
                         [module = mModule->weak(), handle = chat.handle](const auto& address) {
                             const auto self = module.lock();
                             SipChatInfo* const info = self ? (*self)->findChat(handle) : nullptr;
                             if (info && info->session)
                                 (*self)->msrp().start(*info->session, info->remotePath, address);
                         });
}

void SipChatManagerImpl::reject(SipChatInfo& chat, unsigned int statusCode) {
    if (chat.state != State::Offered) return;
    if (statusCode < 300 || statusCode > 699) {
        return fireError(chat, "Invalid statusCode for reject: " + std::to_string(statusCode));
    }
    chat.invitation->reject(static_cast<int>(statusCode));
}

void SipChatManagerImpl::end(SipChatInfo& chat) {
    if (chat.state != State::Created) return chat.end();
    finish(chat, ChatEndReason_EndedLocally);
    mNotStarted.erase(chat.handle);
}

/// A peer who hangs up closes the connection too, and his BYE may come a little later.
void SipChatManagerImpl::onLost(SipChatInfo& chat) {
    mAccount.phone()->getSdkReactor()->postMS(
        resip::makeStaticReadCallback([module = mModule->weak(), handle = chat.handle] {
            const auto self = module.lock();
            SipChatInfo* const info = self ? (*self)->findChat(handle) : nullptr;
            if (!info) return;
            info->isLost = true;
            info->end();
        }),
        kByeMs);
}

void SipChatManagerImpl::finish(SipChatInfo& chat, ChatEndReason reason) {
    if (chat.state == State::Ended) return;
    chat.fail();
    chat.state = State::Ended;
    tell(chat, "SipChatHandler::onChatEnded", &SipChatHandler::onChatEnded,
         ChatEndedEvent{chat.handle, reason});
}

void SipChatManagerImpl::onTerminated(resip::InviteSessionHandle session, TerminatedReason reason,
                                      const resip::SipMessage*) {
    SipChatInfo* const chat = chatOf(session);
    // Another place that answered as well ends without a word.
    if (!chat || (chat->invitation.isValid() && chat->invitation != session)) return;
    ChatEndReason told = ChatEndReason_Other;
    const bool isOurs = reason == LocalBye || reason == LocalCancel;
    if ((chat->isLost && isOurs) || reason == Error || reason == Rejected)
        told = ChatEndReason_Failed;
    else if (isOurs)
        told = ChatEndReason_EndedLocally;
    else if (reason == RemoteBye || reason == RemoteCancel)
        told = ChatEndReason_EndedRemotely;
    finish(*chat, told);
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
    if (content.empty() || !chat.send(sent, message.encode())) onSent(chat, sent, false);
}

void SipChatManagerImpl::notify(SipChatInfo& chat, const std::string& id,
                                const std::string& messageId, ImdnDocument::Kind kind, int status) {
    const auto time = chat.receivedTimes.find(messageId);
    if (time == chat.receivedTimes.end()) {
        return fireError(chat, "There is no message to notify about: " + messageId);
    }
    CpimMessage message = envelope(chat, id);
    message.contentHeaders = {{"Content-Type", "message/imdn+xml"},
                              {"Content-Disposition", "notification"}};
    const ImdnDocument document{messageId, time->second, message.header("From"), kind, status};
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
        onMessageSent(&chat);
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
    chat.receivedTimes[id] = time;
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
