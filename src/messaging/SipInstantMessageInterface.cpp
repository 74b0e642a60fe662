/*
 * Turns calls from the application into work for the engine of the right account. Arguments are
 * copied on the calling thread, the work is posted, and the engine is looked up when that work
 * runs. Answers to incoming messages find their engine by message number, while sending and typing
 * notices find it by account through engineToSend. An integer result therefore tells about the
 * posting and not about what the engine did; later trouble is reported by error or event.
 */
#include "SipInstantMessageInterface.h"

#include "SipInstantMessageImpl.h"
#include "chat/CpmHelper.h"

namespace Orvane {
namespace SipInstantMessage {
namespace {

// Values other than the two named ones, including any added to the enum later, become the general
// binary type.
orv::string mimeText(SipInstantMessageManager::MimeType mimeType) {
    switch (mimeType) {
        case SipInstantMessageManager::MimeType_TextPlain:
            return "text/plain;charset=UTF-8";
        case SipInstantMessageManager::MimeType_TextHtml:
            return "text/html";
        default:
            return "application/octet-stream";
    }
}

}  // namespace

SipInstantMessageManager* SipInstantMessageManager::getInterface(Phone* phone) {
    return SipInstantMessageInterface::get(phone, "SipInstantMessageInterface");
}

// The operations name is the same prefix that the error texts below put before a method's name.
SipInstantMessageInterface::SipInstantMessageInterface(PhoneInterface* phone,
                                                       SipAccount::SipAccountInterface* accounts)
    : FeatureModule(phone, accounts,
                    {.feature = "SipInstantMessage", .operations = "SipInstantMessageInterface"}) {}

// ---- Incoming messages

int SipInstantMessageInterface::acceptMimeTypeEnum(SipAccountHandle account, MimeType mimeType) {
    return postTo(account, "acceptMimeTypeEnum", [=](SipInstantMessageImpl& engine) {
        engine.acceptMimeType(mimeText(mimeType));
    });
}

int SipInstantMessageInterface::acceptMimeType(SipAccountHandle account,
                                               const orv::string& mimeType) {
    // mimeType is a reference, but capturing by value copies the string itself, so the caller's
    // may be gone when the work runs.
    return postTo(account, "acceptMimeType",
                  [=](SipInstantMessageImpl& engine) { engine.acceptMimeType(mimeType); });
}

// Defined here and not in the header, which is enough because the methods that use it follow in
// the same place.
template <typename Work>
int SipInstantMessageInterface::postAnswer(unsigned int message, const char* operation, Work work) {
    // Only the pointer to the operation's name is copied, so callers have to pass a string literal
    // or something that lives as long.
    return post([=, this] {
        for (const auto& [account, engine] : engines()) {
            // Incoming numbers come from one counter shared by the engines, so the first match is
            // the one wanted and the search can stop.
            if (engine->hasIncomingMessage(message)) return work(*engine);
        }
        // Reached when no engine knows the number. For acceptIncoming with 7 the text ends in
        // "acceptIncoming called with invalid im handle: 7".
        fireError(std::string("SipInstantMessageInterface::") + operation +
                  " called with invalid im handle: " + std::to_string(message));
    });
}

// The second argument is reserved and ignored.
int SipInstantMessageInterface::acceptIncoming(unsigned int message, unsigned int) {
    return postAnswer(message, "acceptIncoming",
                      [=](SipInstantMessageImpl& engine) { engine.acceptIncoming(message); });
}

int SipInstantMessageInterface::rejectIncoming(unsigned int message, unsigned int statusCode,
                                               const orv::string& reason) {
    return postAnswer(message, "rejectIncoming", [=](SipInstantMessageImpl& engine) {
        engine.rejectIncoming(message, statusCode, reason);
    });
}

int SipInstantMessageInterface::rejectIncomingMimeType(
    unsigned int message, const orv::vector<orv::string>& acceptedMimeTypes) {
    return postAnswer(message, "rejectIncomingMimeType", [=](SipInstantMessageImpl& engine) {
        engine.rejectIncomingMimeType(message, acceptedMimeTypes);
    });
}

// ---- Outgoing messages

SipInstantMessageImpl* SipInstantMessageInterface::engineToSend(SipAccountHandle account,
                                                                const char* operation) {
    // The checks go from the account to its state to its engine, and the first that fails fires
    // its own error. Callers get null and need not report the same thing again.
    const std::string name = std::string("SipInstantMessageInterface::") + operation;
    const auto* const impl = accounts().getAccount(account);
    if (!impl) {
        fireError("Invalid account handle for " + name);
        return nullptr;
    }
    // A known network obstacle explains more than the bare state, so it goes first. Without one,
    // account 3 yields "SipInstantMessageInterface::sendMessage was called before account enabled:
    // 3".
    if (!impl->isEnabled()) {
        const char* const obstacle = impl->networkObstacle();
        fireError(obstacle
                      ? name + ": " + obstacle
                      : name + " was called before account enabled: " + std::to_string(account));
        return nullptr;
    }
    // Being enabled does not prove that there is an engine, hence the lookup; find also adds no
    // empty entry for an unknown account.
    const auto engine = engines().find(account);
    if (engine != engines().end()) return engine->second;
    fireError(name + " failed to find account in mInstantMessageMap");
    return nullptr;
}

unsigned int SipInstantMessageInterface::sendMessage(SipAccountHandle account,
                                                     const orv::string& target, const char* content,
                                                     unsigned int length,
                                                     const orv::string& mimeType,
                                                     const orv::string& messageType) {
    // Taken before posting, so the caller can match later events to the number. The first call
    // returns 1 and the next 2, even if sending then fails.
    const unsigned int message = mNextOutgoing++;
    sendMessage(account, message, target, content, length, mimeType, messageType);
    return message;
}

unsigned int SipInstantMessageInterface::sendMessage(SipAccountHandle account,
                                                     const orv::string& target, const char* content,
                                                     unsigned int length, MimeType mimeType,
                                                     const orv::string& messageType) {
    return sendMessage(account, target, content, length, mimeText(mimeType), messageType);
}

// The caller brings the number here, and mNextOutgoing stays as it is.
void SipInstantMessageInterface::sendMessage(SipAccountHandle account, unsigned int message,
                                             const orv::string& target, const char* content,
                                             unsigned int length, MimeType mimeType,
                                             const orv::string& messageType) {
    sendMessage(account, message, target, content, length, mimeText(mimeType), messageType);
}

void SipInstantMessageInterface::sendMessage(SipAccountHandle account, unsigned int message,
                                             const orv::string& target, const char* content,
                                             unsigned int length, const orv::string& mimeType,
                                             const orv::string& messageType) {
    // The bytes are copied before posting because the caller's buffer need not outlive this call.
    // The length is explicit, so zero bytes inside the content survive; null content gives an
    // empty body whatever the length says.
    const resip::Data bytes = content ? resip::Data(content, length) : resip::Data();
    post([=, this] {
        if (auto* const engine = engineToSend(account, "sendMessage")) {
            return engine->sendMessage(message, target, bytes, mimeType, messageType);
        }
        // engineToSend has already fired a general error, but that names no message. This event
        // carries the number, so whoever waits for this message learns that it failed.
        SipOutgoingInstantMessageEvent event;
        event.messageHandle = message;
        // Looked up again because a null engine does not tell why. An unknown account has no
        // obstacle to ask for and gets the general text.
        const auto* const sender = accounts().getAccount(account);
        const char* const obstacle = sender ? sender->networkObstacle() : nullptr;
        event.signalingResponseText = obstacle ? obstacle : "The account is not enabled";
        fireEvent({}, "SipInstantMessageHandler::onOutgoingInstantMessageFailure",
                  &SipInstantMessageHandler::onOutgoingInstantMessageFailure, account, account,
                  event);
    });
}

int SipInstantMessageInterface::setIsComposingMessage(SipAccountHandle account,
                                                      const orv::string& target,
                                                      const orv::string& mimeType,
                                                      std::tm* lastActive, int refreshInterval,
                                                      int idleInterval) {
    // Read now, since the pointer belongs to the caller. For null, the time is that of the call
    // and not of the later work.
    const std::tm time = lastActive ? *lastActive : CPM::CpmHelper::getLocalTime();
    return post([=, this] {
        // Without an engine the notice is dropped; the error from engineToSend is the only report,
        // as there is no message number to fail.
        if (auto* const engine = engineToSend(account, "setIsComposingMessage")) {
            engine->setIsComposingMessage(target, mimeType, time, refreshInterval, idleInterval);
        }
    });
}

int SipInstantMessageInterface::setIsComposingMessage(SipAccountHandle account,
                                                      const orv::string& target, MimeType mimeType,
                                                      std::tm* lastActive, int refreshInterval,
                                                      int idleInterval) {
    return setIsComposingMessage(account, target, mimeText(mimeType), lastActive, refreshInterval,
                                 idleInterval);
}

}  // namespace SipInstantMessage
}  // namespace Orvane
