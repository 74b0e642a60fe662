#include "SipInstantMessageImpl.h"

#include <algorithm>

#include "account/AppDialogSetFactory.h"
#include "base/Log.h"
#include "chat/CpmHelper.h"
#include "sip/message/GenericContents.h"

namespace Orvane {
namespace SipInstantMessage {
namespace {

using CPM::CpmHelper;

const resip::Mime kIsComposingType("application", "im-iscomposing+xml");
constexpr unsigned int kUnknownMessage = 0xFFFFFFFF;
constexpr int kUsage = 4;  ///< of AddressTransformContext

// Anybody can invent senders.
constexpr std::size_t kMostStrangersTyping = 1000;
constexpr std::size_t kLongestSender = 1000;  ///< that is remembered

bool isToRemember(const resip::SipMessage& message) {
    return message.getRawHeader(resip::HeaderType::From).size() <= kLongestSender;
}

class MessageDialogs final : public SipAccount::AppDialogFactoryDelegate {
public:
    bool isMyMessage(const resip::SipMessage& request) override {
        return request.method() == resip::MESSAGE;
    }
    std::unique_ptr<resip::AppDialogSet> createAppDialogSet(resip::DialogUsageManager& dum,
                                                            const resip::SipMessage&) override {
        return std::make_unique<resip::AppDialogSet>(dum);
    }
};

/// Whoever is told the whole URI, and whoever knows the peer by its address alone.
NameAddress wholeAddress(const resip::NameAddr& address) {
    return {address.displayName().c_str(), address.uri().text()};
}
NameAddress shortAddress(const resip::NameAddr& address) {
    const auto [name, aor] = CpmHelper::getAddressParts(address);
    return {name, aor};
}

std::string wrongTarget(const orv::string& typed) {
    return "Invalid targetAddress for outgoing message '" + std::string(typed) + "'";
}

/// Type and subtype, without case and parameters.
std::string essence(const orv::string& mimeType) {
    return resip::Data(mimeType.view().substr(0, mimeType.view().find(';'))).toLower().toString();
}

}  // namespace

SipInstantMessageImpl::SipInstantMessageImpl(SipInstantMessageInterface* module,
                                             SipAccount::Account& account)
    : FeatureEngine(module, account),
      IsComposingManager(account.phone()),
      mOutbox(account.phone()->getSdkReactor()) {}

void SipInstantMessageImpl::fireError(const std::string& text) {
    fire("SipInstantMessageHandler::onError", &SipInstantMessageHandler::onError, ErrorEvent{text});
}

void SipInstantMessageImpl::fail(unsigned int message, const std::string& text) {
    fireError(text);
    SipOutgoingInstantMessageEvent event;
    event.messageHandle = message;
    event.signalingResponseText = text;
    fire("SipInstantMessageHandler::onOutgoingInstantMessageFailure",
         &SipInstantMessageHandler::onOutgoingInstantMessageFailure, event);
}

// ---- With the account

void SipInstantMessageImpl::adornMasterProfile(resip::MasterProfile& profile) {
    profile.addSupportedMethod(resip::MESSAGE);
    for (const resip::Mime& type :
         {resip::Mime("text", "plain"), resip::Mime("text", "html"), kIsComposingType}) {
        profile.addSupportedMimeType(resip::MESSAGE, type);
    }
}

void SipInstantMessageImpl::registerSdkPagerMessageHandler(
    SipAccount::ZMPagerMessageHandler& handler) {
    handler.addDelegate(this, false);
}

void SipInstantMessageImpl::registerSdkDialogSetFactory(SipAccount::AppDialogSetFactory& factory) {
    factory.addDelegate(std::make_shared<MessageDialogs>(), false);
}

void SipInstantMessageImpl::onDumBeingDestroyed() {
    FeatureEngine::onDumBeingDestroyed();
    mIncoming.clear();
    // The end waits for messages, but not for these.
    for (auto& [pager, state] : std::exchange(mIsComposingRequests, {})) {
        if (resip::ClientPagerMessageHandle typing = pager; typing.isValid()) typing->end();
    }
}

void SipInstantMessageImpl::onAccountShutdown() {
    mOutbox.clear();
    for (const auto& [pager, message] : std::exchange(mOutgoing, {})) {
        SipOutgoingInstantMessageEvent event;
        event.messageHandle = message;
        event.signalingStatusCode = 503;
        event.signalingResponseText = "Account disabled";
        fire("SipInstantMessageHandler::onOutgoingInstantMessageFailure",
             &SipInstantMessageHandler::onOutgoingInstantMessageFailure, event);
    }
}

// ---- Outgoing messages

void SipInstantMessageImpl::sendMessage(unsigned int message, const orv::string& target,
                                        const resip::Data& content, const orv::string& mimeType,
                                        const orv::string& messageType) {
    if (!mDum) return fail(message, "Cannot send IM. Account is disabled.");
    resip::NameAddr address;
    if (!mAccount.readTarget(target, kUsage, address)) return fail(message, wrongTarget(target));
    resip::ClientPagerMessageHandle pager;
    try {
        if (!messageType.empty()) address.setParam("messagetype", messageType.view());
        pager = mDum->makePagerMessage(address);
        mOutbox.send(pager, std::make_unique<resip::GenericContents>(
                                content, CpmHelper::mimeFromString(mimeType)));
    } catch (const resip::ParseException& error) {
        if (pager.isValid()) pager->end();
        return fail(message, "Invalid type of outgoing message: " + error.message().toString());
    }
    mOutgoing[pager] = message;
    mWrittenTo.set(address.uri().text(), {});
    if (auto* const typing = peer(address, false)) onMessageSent(typing);
}

bool SipInstantMessageImpl::isMyResponse(resip::ClientPagerMessageHandle pager,
                                         const resip::SipMessage&) {
    return mOutgoing.contains(pager) || mIsComposingRequests.contains(pager);
}

void SipInstantMessageImpl::onSuccess(resip::ClientPagerMessageHandle pager,
                                      const resip::SipMessage& response) {
    onOutcome(pager, response);
}

void SipInstantMessageImpl::onFailure(resip::ClientPagerMessageHandle pager,
                                      const resip::SipMessage& response,
                                      std::unique_ptr<resip::Contents>) {
    onOutcome(pager, response);
}

void SipInstantMessageImpl::onOutcome(resip::ClientPagerMessageHandle pager,
                                      const resip::SipMessage& response) {
    const resip::StatusLine& status = response.header(resip::h_StatusLine);
    const bool success = status.statusCode() < 300;
    pager->end();
    if (const auto typing = mIsComposingRequests.find(pager);
        typing != mIsComposingRequests.end()) {
        const SetIsComposingMessageSuccessEvent told{typing->second};
        mIsComposingRequests.erase(typing);
        if (success) {
            return fire("SipInstantMessageHandler::onSetIsComposingMessageSuccess",
                        &SipInstantMessageHandler::onSetIsComposingMessageSuccess, told);
        }
        fire("SipInstantMessageHandler::onSetIsComposingMessageFailure",
             &SipInstantMessageHandler::onSetIsComposingMessageFailure,
             SetIsComposingMessageFailureEvent());
        // No more of our typing; the peer may type on.
        if (auto* const info = peer(response.header(resip::h_To), false)) onMessageSent(info);
        return;
    }
    SipOutgoingInstantMessageEvent event;
    const auto sent = mOutgoing.find(pager);
    event.messageHandle = sent == mOutgoing.end() ? kUnknownMessage : sent->second;
    if (sent != mOutgoing.end()) mOutgoing.erase(sent);
    mOutbox.onOutcome();
    event.signalingStatusCode = static_cast<unsigned int>(status.statusCode());
    event.signalingResponseText = status.reason().c_str();
    if (success) {
        return fire("SipInstantMessageHandler::onOutgoingInstantMessageSuccess",
                    &SipInstantMessageHandler::onOutgoingInstantMessageSuccess, event);
    }
    if (response.isWellFormed(resip::h_Accepts)) {
        for (const resip::Mime& type : response.header(resip::h_Accepts)) {
            event.acceptedMimeTypes.push_back(CpmHelper::mimeToString(type));
        }
    }
    fire("SipInstantMessageHandler::onOutgoingInstantMessageFailure",
         &SipInstantMessageHandler::onOutgoingInstantMessageFailure, event);
}

// ---- Incoming messages

/// The server speaks for the people of its domain. Who writes past it in the name of one does not
/// know the contact that we have registered, if the server keeps that whole, and is in no call with
/// us.
bool SipInstantMessageImpl::isForged(const resip::SipMessage& message) const {
    constexpr const char* kInstance = "rinstance";
    const resip::Data ours = mAccount.contact().uri().param(kInstance);
    return !ours.empty() && message.header(resip::h_RequestLine).uri().param(kInstance) != ours &&
           !message.header(resip::h_To).hasParam("tag") &&
           mAccount.isServerHost(message.header(resip::h_From).uri().host()) &&
           !mAccount.isServerHost(message.getSource().addressText());
}

void SipInstantMessageImpl::onMessageArrived(resip::ServerPagerMessageHandle pager,
                                             const resip::SipMessage& message) {
    if (isForged(message)) {
        LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT,
               "Somebody writes past the server in the name of its user: " << message);
        return pager->send(pager->reject(403));
    }
    const bool hasType = message.isWellFormed(resip::h_ContentType);
    if (hasType && message.header(resip::h_ContentType) == kIsComposingType) {
        return onIsComposingDocument(pager, message);
    }
    if (!mModule || !mModule->hasHandler(mAccount.handle())) {
        LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT, "No handler set");
        return pager->send(pager->reject(488));
    }
    // Those that nobody answered end in their order.
    while (!mIncoming.empty() && !mIncoming.begin()->second.isValid()) {
        mIncoming.erase(mIncoming.begin());
    }

    SipIncomingInstantMessageEvent event;
    event.account = mAccount.handle();
    event.messageHandle = mModule->nextIncomingHandle();
    event.content = message.rawBody();
    if (hasType) event.mimeType = CpmHelper::mimeToString(message.header(resip::h_ContentType));
    event.to = wholeAddress(message.header(resip::h_To));
    event.from = wholeAddress(mAccount.senderOf(message));
    event.messageType = message.header(resip::h_To).param("messagetype").c_str();
    for (const auto& header : message.unknownHeaders()) {
        event.headers.push_back({header.name.c_str(), header.values.front().c_str()});
    }
    mIncoming[event.messageHandle] = pager;
    if (!accepts(event.mimeType)) {
        return rejectIncomingMimeType(event.messageHandle, mAcceptedMimeTypes);
    }
    if (isToRemember(message)) mHeardFrom.set(message.header(resip::h_From).uri().text(), {});
    if (auto* const typing = peer(message.header(resip::h_From), false)) onMessageReceived(typing);
    fire("SipInstantMessageHandler::onIncomingInstantMessage",
         &SipInstantMessageHandler::onIncomingInstantMessage, event);
}

void SipInstantMessageImpl::acceptMimeType(const orv::string& mimeType) {
    try {
        CpmHelper::mimeFromString(mimeType);
    } catch (const resip::ParseException&) {
        return fireError("Invalid mimeType for acceptMimeType: " + std::string(mimeType));
    }
    mAcceptedMimeTypes.push_back(mimeType);
}

bool SipInstantMessageImpl::accepts(const orv::string& mimeType) const {
    return mAcceptedMimeTypes.empty() ||
           std::any_of(mAcceptedMimeTypes.begin(), mAcceptedMimeTypes.end(),
                       [&](const orv::string& one) { return essence(one) == essence(mimeType); });
}

bool SipInstantMessageImpl::hasIncomingMessage(unsigned int message) const {
    const auto entry = mIncoming.find(message);
    return entry != mIncoming.end() && entry->second.isValid();
}

template <typename Answer>
void SipInstantMessageImpl::answer(unsigned int message, Answer makeResponse) {
    if (!hasIncomingMessage(message)) return;
    const auto pager = mIncoming.at(message);
    try {
        const auto response = makeResponse(*pager);
        mIncoming.erase(message);
        pager->send(response);
    } catch (const resip::ParseException& error) {  // it can still be answered
        fireError("Invalid answer to an incoming message: " + error.message().toString());
    }
}

void SipInstantMessageImpl::acceptIncoming(unsigned int message) {
    answer(message, [](resip::ServerPagerMessage& pager) { return pager.accept(200); });
}

void SipInstantMessageImpl::rejectIncoming(unsigned int message, unsigned int statusCode,
                                           const orv::string& reason) {
    if (statusCode < 400 || statusCode > 699) {
        return fireError("Invalid statusCode for rejectIncoming: " + std::to_string(statusCode));
    }
    answer(message, [&](resip::ServerPagerMessage& pager) {
        auto response = pager.reject(static_cast<int>(statusCode));
        const std::string_view line = reason.view().substr(0, reason.view().find_first_of("\r\n"));
        if (!line.empty()) response->header(resip::h_StatusLine).setReason(line);
        return response;
    });
}

void SipInstantMessageImpl::rejectIncomingMimeType(unsigned int message,
                                                   const orv::vector<orv::string>& accepted) {
    answer(message, [&](resip::ServerPagerMessage& pager) {
        auto response = pager.reject(415);
        for (const orv::string& type : accepted) {
            response->header(resip::h_Accepts).push_back(CpmHelper::mimeFromString(type));
        }
        return response;
    });
}

// ---- Who is typing

SipInstantMessageImpl::InstantMessageIsComposingInfo* SipInstantMessageImpl::peer(
    const resip::NameAddr& address, bool create) {
    const resip::Data key = address.uri().text();
    if (const auto entry = mPeers.find(key); entry != mPeers.end()) return entry->second.get();
    if (!create) return nullptr;
    auto& info = mPeers[key] = std::make_unique<InstantMessageIsComposingInfo>();
    info->mAddress = address;
    info->mAddress.removeParam("tag");
    return info.get();
}

void SipInstantMessageImpl::discardIfIdle(IsComposing::IsComposingInfo* info) {
    if (!info->isComposerIdle() || !info->isReceiverIdle()) return;
    std::erase_if(mPeers, [&](const auto& entry) { return entry.second.get() == info; });
}

bool SipInstantMessageImpl::hasRoomFor(const resip::NameAddr& address) const {
    const resip::Data uri = address.uri().text();
    return mPeers.size() < kMostStrangersTyping || mWrittenTo.find(uri) || mHeardFrom.find(uri);
}

void SipInstantMessageImpl::setIsComposingMessage(const orv::string& target,
                                                  const orv::string& mimeType,
                                                  const std::tm& lastActive, int refreshInterval,
                                                  int idleInterval) {
    resip::NameAddr address;
    if (!mAccount.readTarget(target, kUsage, address)) return fireError(wrongTarget(target));
    try {
        const resip::Mime type = CpmHelper::mimeFromString(mimeType);
        if (auto* const typing = peer(address, idleInterval != 0)) {
            setIsComposing(typing, type, lastActive, refreshInterval, idleInterval);
        }
    } catch (const resip::ParseException&) {
        fireError("Invalid mimeType for setIsComposingMessage: " + std::string(mimeType));
    }
}

void SipInstantMessageImpl::sendIsComposingMessage(IsComposing::IsComposingInfo* info, int state,
                                                   const resip::Mime& contentType,
                                                   int refreshInterval, const std::tm& lastActive) {
    if (!mDum) return;
    const IsComposing::IsComposingDocument document(state, contentType, refreshInterval,
                                                    lastActive);
    const auto pager =
        mDum->makePagerMessage(static_cast<InstantMessageIsComposingInfo*>(info)->mAddress);
    mIsComposingRequests[pager] = static_cast<IsComposingState>(state);
    pager->page(std::make_unique<resip::GenericContents>(resip::Data(document.encode().view()),
                                                         kIsComposingType));
}

void SipInstantMessageImpl::onIsComposingDocument(resip::ServerPagerMessageHandle pager,
                                                  const resip::SipMessage& message) {
    const auto document = IsComposing::parseIsComposingDocument(orv::string(message.rawBody()));
    if (!document) return pager->send(pager->reject(400));
    // "Idle" from somebody unknown says nothing worth a record.
    const bool isActive = document->state == IsComposingState_Active;
    const resip::NameAddr& from = message.header(resip::h_From);
    if (auto* const typing = peer(from, isActive && isToRemember(message) && hasRoomFor(from))) {
        processIsComposingDocument(typing, *document);
    }
    pager->send(pager->accept(200));
}

void SipInstantMessageImpl::onIsComposingStateChanged(IsComposing::IsComposingInfo* info, int state,
                                                      const resip::Mime& contentType,
                                                      const std::tm& lastActive) {
    IsComposingMessageEvent event;
    event.state = static_cast<IsComposingState>(state);
    if (mDum) event.to = shortAddress(mDum->getMasterProfile()->getDefaultFrom());
    event.from = shortAddress(static_cast<InstantMessageIsComposingInfo*>(info)->mAddress);
    event.mimeType = CpmHelper::mimeToString(contentType);
    event.lastActive = lastActive;
    fire("SipInstantMessageHandler::onIsComposingMessage",
         &SipInstantMessageHandler::onIsComposingMessage, event);
}

}  // namespace SipInstantMessage
}  // namespace Orvane
