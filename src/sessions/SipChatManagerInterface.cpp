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
    : FeatureModule(phone, accounts, {"SipChatManager"}), mMsrp(*phone->getSdkReactor()) {}

template <typename Work>
bool SipChatManagerInterface::withChat(SipChatHandle chat, Work work) {
    for (const auto& [account, engine] : engines()) {
        if (SipChatInfo* const info = engine->find(chat)) {
            work(*engine, *info);
            return true;
        }
    }
    return false;
}

void SipChatManagerInterface::refuse(SipChatHandle chat, const char* operation) {
    fireError(std::string("SipChatManagerInterface::") + operation +
              " called with invalid chat handle: " + std::to_string(chat));
}

template <typename Work>
int SipChatManagerInterface::postTo(SipChatHandle chat, const char* operation, Work work) {
    return post([=, this] {
        if (!withChat(chat, work) && !mKnown->contains(chat)) refuse(chat, operation);
    });
}

template <typename Work>
orv::string SipChatManagerInterface::send(SipChatHandle chat, const char* operation, Work work) {
    const std::optional<SipAccountHandle> account = mKnown->accountOfOpen(chat);
    if (!account) {
        post([=, this] { refuse(chat, operation); });
        return {};
    }
    const std::string id = Msrp::makeMessageId();
    post([=, this] {
        const bool isThere = withChat(
            chat, [&](SipChatManagerImpl& engine, SipChatInfo& info) { work(engine, info, id); });
        if (isThere) return;
        // It has ended since the call.
        fireEvent({}, "SipChatHandler::onSendMessageFailure", &SipChatHandler::onSendMessageFailure,
                  *account, chat, SendMessageFailureEvent{id});
    });
    return id;
}

void SipChatManagerInterface::closeWithNextEvent(SipChatHandle chat) {
    callbackFifo()->post(
        resip::makeStaticReadCallback([chat, known = mKnown] { known->close(chat); }));
}

void SipChatManagerInterface::forgetOnceTold(SipChatHandle chat) {
    callbackFifo()->post(
        resip::makeStaticReadCallback([chat, known = mKnown, worker = sdkReactor()] {
            // Behind what the application has asked for before.
            worker->post(resip::makeStaticReadCallback([=] { known->remove(chat); }));
        }));
}

void SipChatManagerInterface::KnownChats::add(SipChatHandle chat, SipAccountHandle account) {
    const std::lock_guard lock(mMutex);
    mChats[chat] = {account, true};
}

void SipChatManagerInterface::KnownChats::close(SipChatHandle chat) {
    const std::lock_guard lock(mMutex);
    if (const auto entry = mChats.find(chat); entry != mChats.end()) entry->second.isOpen = false;
}

void SipChatManagerInterface::KnownChats::remove(SipChatHandle chat) {
    const std::lock_guard lock(mMutex);
    mChats.erase(chat);
}

bool SipChatManagerInterface::KnownChats::contains(SipChatHandle chat) {
    const std::lock_guard lock(mMutex);
    return mChats.contains(chat);
}

std::optional<SipAccountHandle> SipChatManagerInterface::KnownChats::accountOfOpen(
    SipChatHandle chat) {
    const std::lock_guard lock(mMutex);
    const auto entry = mChats.find(chat);
    return entry == mChats.end() || !entry->second.isOpen ? std::nullopt
                                                          : std::optional(entry->second.account);
}

SipChatHandle SipChatManagerInterface::createChat(SipAccountHandle account) {
    const SipChatHandle chat = nextHandle();
    mKnown->add(chat, account);
    post([=, this] {
        const std::string number = std::to_string(account);
        const auto* const served = accounts().getAccount(account);
        const auto engine = engines().find(account);
        if (served && served->isEnabled() && engine != engines().end() &&
            engine->second->create(chat)) {
            return;
        }
        mKnown->remove(chat);
        if (!served) {
            fireError("Creating chat session with invalid account handle: " + number);
        } else if (!served->isEnabled()) {
            fireError("Creating chat session before account enabled: " + number);
        } else {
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
    const std::tm time = datetime ? *datetime : CpmHelper::getLocalTime();
    return send(chat, "sendMessage",
                [=](SipChatManagerImpl& engine, SipChatInfo& info, const std::string& id) {
                    engine.sendMessage(
                        info, id, content, mimeType, time,
                        {dispositionNotifications.begin(), dispositionNotifications.end()});
                });
}

orv::string SipChatManagerInterface::notifyMessageDelivered(SipChatHandle chat,
                                                            orv::string messageId,
                                                            CPM::MessageDeliveryStatus status) {
    return send(chat, "notifyMessageDelivered",
                [=](SipChatManagerImpl& engine, SipChatInfo& info, const std::string& id) {
                    engine.notify(info, id, std::string(messageId), ImdnDocument::Kind::Delivery,
                                  status);
                });
}

orv::string SipChatManagerInterface::notifyMessageDisplayed(SipChatHandle chat,
                                                            orv::string messageId,
                                                            CPM::MessageDisplayStatus status) {
    return send(chat, "notifyMessageDisplayed",
                [=](SipChatManagerImpl& engine, SipChatInfo& info, const std::string& id) {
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
