#include "SipChatManagerInterface.h"

#include "SipChatManagerImpl.h"
#include "chat/CpmHelper.h"

namespace Orvane {
namespace SipChat {

using CPM::CpmHelper;
using CPM::ImdnDocument;

SipChatManager* SipChatManager::getInterface(Phone* phone) {
    return SipChatManagerInterface::get(phone, "SipChatManagerInterface");
}

SipChatManagerInterface::SipChatManagerInterface(PhoneInterface* phone,
                                                 SipAccount::SipAccountInterface* accounts)
    : FeatureModule(phone, accounts, "SipChatManager"), mMsrp(*phone->getSdkReactor()) {}

template <typename Work>
bool SipChatManagerInterface::withChat(SipChatHandle chat, const char* operation, Work work) {
    for (const auto& [account, engine] : engines()) {
        if (SipChatInfo* const info = engine->find(chat)) {
            work(*engine, *info);
            return true;
        }
    }
    fireError(std::string("SipChatManagerInterface::") + operation +
              " called with invalid chat handle: " + std::to_string(chat));
    return false;
}

template <typename Work>
int SipChatManagerInterface::postTo(SipChatHandle chat, const char* operation, Work work) {
    return post([=, this] { withChat(chat, operation, work); });
}

template <typename Work>
orv::string SipChatManagerInterface::send(SipChatHandle chat, const char* operation, Work work) {
    const std::string id = Msrp::makeMessageId();
    bool isKnown = false;
    sdkReactor()->execute(resip::makeStaticReadCallback([&] {
        isKnown = withChat(chat, operation, [&](SipChatManagerImpl& engine, SipChatInfo& info) {
            work(engine, info, id);
        });
    }));
    return isKnown ? orv::string(id) : orv::string();
}

SipChatHandle SipChatManagerInterface::createChat(SipAccountHandle account) {
    const SipChatHandle chat = nextHandle();
    post([=, this] {
        const std::string number = std::to_string(account);
        const auto* const served = accounts().getAccount(account);
        if (!served)
            return fireError("Creating chat session with invalid account handle: " + number);
        if (!served->isEnabled()) {
            return fireError("Creating chat session before account enabled: " + number);
        }
        const auto engine = engines().find(account);
        if (engine == engines().end() || !engine->second->create(chat)) {
            fireError("SipChatManagerInterface::createChat called but DUM is not available: " +
                      number + ", SipChatHandle invalid: " + std::to_string(chat));
        }
    });
    return chat;
}

int SipChatManagerInterface::addParticipant(SipChatHandle chat, const orv::string& address) {
    return postTo(chat, "addParticipant", [=](SipChatManagerImpl& engine, SipChatInfo& info) {
        engine.addParticipant(info, address);
    });
}

int SipChatManagerInterface::start(SipChatHandle chat) {
    return postTo(chat, "start",
                  [](SipChatManagerImpl& engine, SipChatInfo& info) { engine.start(info); });
}

int SipChatManagerInterface::end(SipChatHandle chat) {
    return postTo(chat, "end",
                  [](SipChatManagerImpl& engine, SipChatInfo& info) { engine.end(info); });
}

int SipChatManagerInterface::accept(SipChatHandle chat) {
    return postTo(chat, "accept", [](SipChatManagerImpl&, SipChatInfo& info) { info.accept(); });
}

int SipChatManagerInterface::reject(SipChatHandle chat, unsigned int statusCode) {
    return postTo(chat, "reject", [=](SipChatManagerImpl& engine, SipChatInfo& info) {
        engine.reject(info, statusCode);
    });
}

orv::string SipChatManagerInterface::sendMessage(
    SipChatHandle chat, const orv::string& content, CPM::MimeType mimeType, std::tm* datetime,
    const orv::vector<CPM::DispositionNotificationType>& dispositionNotifications) {
    return send(chat, "sendMessage",
                [&](SipChatManagerImpl& engine, SipChatInfo& info, const std::string& id) {
                    engine.sendMessage(
                        info, id, content, mimeType,
                        datetime ? *datetime : CpmHelper::getLocalTime(),
                        {dispositionNotifications.begin(), dispositionNotifications.end()});
                });
}

orv::string SipChatManagerInterface::notifyMessageDelivered(SipChatHandle chat,
                                                            orv::string messageId,
                                                            CPM::MessageDeliveryStatus status) {
    return send(chat, "notifyMessageDelivered",
                [&](SipChatManagerImpl& engine, SipChatInfo& info, const std::string& id) {
                    engine.notify(info, id, std::string(messageId), ImdnDocument::Kind::Delivery,
                                  status);
                });
}

orv::string SipChatManagerInterface::notifyMessageDisplayed(SipChatHandle chat,
                                                            orv::string messageId,
                                                            CPM::MessageDisplayStatus status) {
    return send(chat, "notifyMessageDisplayed",
                [&](SipChatManagerImpl& engine, SipChatInfo& info, const std::string& id) {
                    engine.notify(info, id, std::string(messageId), ImdnDocument::Kind::Display,
                                  status);
                });
}

int SipChatManagerInterface::setIsComposingMessage(SipChatHandle chat, CPM::MimeType mimeType,
                                                   std::tm* lastActive, int refreshInterval,
                                                   int idleInterval) {
    const std::tm time = lastActive ? *lastActive : CpmHelper::getLocalTime();
    return postTo(
        chat, "setIsComposingMessage", [=](SipChatManagerImpl& engine, SipChatInfo& info) {
            engine.setIsComposingMessage(info, mimeType, time, refreshInterval, idleInterval);
        });
}

}  // namespace SipChat
}  // namespace Orvane
