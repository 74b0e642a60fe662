#include "SipEventManagerInterface.h"

#include "SipEventManagerImpl.h"
#include "feature/CallLog.h"

namespace Orvane {
namespace SipEvent {
namespace {

resip::SubscriptionEnd stackReason(SipSubscriptionTerminateReason reason) {
    switch (reason) {
        case SipSubscriptionTerminateReason_NoResource:
            return resip::SubscriptionEnd::NoResource;
        case SipSubscriptionTerminateReason_Deactivated:
            return resip::SubscriptionEnd::Deactivated;
        case SipSubscriptionTerminateReason_Probation:
            return resip::SubscriptionEnd::Probation;
        case SipSubscriptionTerminateReason_Rejected:
            return resip::SubscriptionEnd::Rejected;
        case SipSubscriptionTerminateReason_Timeout:
            return resip::SubscriptionEnd::Timeout;
        case SipSubscriptionTerminateReason_Giveup:
            return resip::SubscriptionEnd::Giveup;
        case SipSubscriptionTerminateReason_NoReason:
            break;
    }
    return resip::SubscriptionEnd::NoReason;
}

}  // namespace

using Engine = SipEventManagerImpl;
using Subscription = SipEventSubscriptionCreationInfo;

SipEventManager* SipEventManager::getInterface(Phone* phone) {
    return SipEventManagerInterface::get(phone, SipEventManagerInterface::kName);
}

SipEventManagerInterface::SipEventManagerInterface(PhoneInterface* phone,
                                                   SipAccount::SipAccountInterface* accounts)
    : EventModule(phone, accounts, "SipEventManager", "SipEventManager::addEventType") {}

// ---- For other modules

void SipEventManagerInterface::setHandlerInternal(SipEventSubscriptionHandler* observer,
                                                  SipAccountHandle account,
                                                  const std::string& package) {
    observe(observer, account, package);
}

SipAccountHandle SipEventManagerInterface::accountOf(unsigned int subscription) const {
    return ownerOf(subscription);
}

bool SipEventManagerInterface::recreateSubscription(SipAccountHandle account,
                                                    SipEventSubscriptionHandle subscription) {
    LOG_AT(Debug, LogSubsystem::SIP_PRESENCE,
           "SipEventManagerInterface::recreateSubscription(): recreate subscription, account: "
               << account << ", subscription: " << subscription);
    const auto engine = engines().find(account);
    if (engine == engines().end() || engine->second->whyNotReady()) {
        LOG_AT(Debug, LogSubsystem::SIP_PRESENCE,
               "SipEventManagerInterface::recreateSubscription(): error recreating subscription, "
               "account: "
                   << account << ", subscription: " << subscription);
        return false;
    }
    if (Subscription* const former = engine->second->find(subscription)) {
        engine->second->reset(*former);
    } else {
        engine->second->create(subscription);
    }
    return true;
}

orv::vector<SipEventSubscriptionHandle> SipEventManagerInterface::getSubscriptionHandles(
    SipAccountHandle account) const {
    orv::vector<SipEventSubscriptionHandle> handles;
    const auto engine = engines().find(account);
    if (engine == engines().end()) return handles;
    for (const auto handle : engine->second->handles()) handles.push_back(handle);
    return handles;
}

void SipEventManagerInterface::applySubscriptionSettingsImpl(
    SipEventSubscriptionHandle subscription, const SipEventSubscriptionSettings& settings) {
    doFor(subscription, [&](Engine&, Subscription& record) {
        record.settings = settings;
        record.package = std::string(settings.eventPackage);
    });
}

void SipEventManagerInterface::addParticipantImpl(SipEventSubscriptionHandle subscription,
                                                  const orv::string& address, bool isEventServer) {
    doFor(subscription, [&](Engine& engine, Subscription& record) {
        engine.addParticipant(record, address, isEventServer);
    });
}

void SipEventManagerInterface::acceptImpl(SipEventSubscriptionHandle subscription,
                                          const SipEventState& state, bool suppressNotify) {
    doFor(subscription, [&](Engine& engine, Subscription& record) {
        engine.accept(record, state, suppressNotify);
    });
}

void SipEventManagerInterface::notifyImpl(SipEventSubscriptionHandle subscription,
                                          const SipEventState& state, const std::string* body) {
    doFor(subscription, [&](Engine&, Subscription& record) {
        Engine::notify(record, state, body ? std::string_view(*body) : state.content.view());
    });
}

SipEventSubscriptionHandle SipEventManagerInterface::createSubscription(
    SipAccountHandle account, SipEventSubscriptionHandle subscription) {
    LOG_CALL(SIP_EVENT, account << ", " << subscription);
    post([=, this] {
        if (auto* const engine = engineToCreate(
                account, "SipEventManagerInterface::createSubscription",
                ", SipEventSubscriptionHandle invalid: " + std::to_string(subscription))) {
            engine->create(subscription);
        }
    });
    return subscription;
}

// ---- SipEventManager

int SipEventManagerInterface::setHandler(SipAccountHandle account, const orv::string& eventPackage,
                                         SipEventSubscriptionHandler* handler) {
    return setHandlerFor(account, eventPackage, handler);
}

int SipEventManagerInterface::applySubscriptionSettings(
    SipEventSubscriptionHandle subscription, const SipEventSubscriptionSettings& settings) {
    LOG_CALL(SIP_EVENT, subscription);
    return post([=, this] { applySubscriptionSettingsImpl(subscription, settings); });
}

int SipEventManagerInterface::addParticipant(SipEventSubscriptionHandle subscription,
                                             const orv::string& targetAddress) {
    LOG_CALL(SIP_EVENT, subscription << ", " << targetAddress);
    return post([=, this] { addParticipantImpl(subscription, targetAddress, false); });
}

int SipEventManagerInterface::setEventServer(SipEventSubscriptionHandle subscription,
                                             const orv::string& eventServerAddress) {
    LOG_CALL(SIP_EVENT, subscription << ", " << eventServerAddress);
    return post([=, this] { addParticipantImpl(subscription, eventServerAddress, true); });
}

int SipEventManagerInterface::start(SipEventSubscriptionHandle subscription) {
    LOG_CALL(SIP_EVENT, subscription);
    return postFor(subscription,
                   [](Engine& engine, Subscription& record) { engine.start(record); });
}

int SipEventManagerInterface::refresh(SipEventSubscriptionHandle subscription) {
    LOG_CALL(SIP_EVENT, subscription);
    return postFor(subscription,
                   [](Engine& engine, Subscription& record) { engine.refresh(record); });
}

int SipEventManagerInterface::reject(SipEventSubscriptionHandle subscription,
                                     unsigned int statusCode) {
    LOG_CALL(SIP_EVENT, subscription << ", " << statusCode);
    return postFor(subscription, [=](Engine& engine, Subscription& record) {
        engine.reject(record, static_cast<int>(statusCode));
    });
}

int SipEventManagerInterface::provisionalAccept(SipEventSubscriptionHandle subscription,
                                                const SipEventState& state) {
    LOG_CALL(SIP_EVENT, subscription << ", " << state);
    return postFor(subscription, [=](Engine& engine, Subscription& record) {
        engine.provisionalAccept(record, state);
    });
}

int SipEventManagerInterface::notify(SipEventSubscriptionHandle subscription,
                                     const SipEventState& state) {
    LOG_CALL(SIP_EVENT, subscription << ", " << state);
    return post([=, this] { notifyImpl(subscription, state, nullptr); });
}

int SipEventManagerInterface::end(SipEventSubscriptionHandle subscription,
                                  SipSubscriptionTerminateReason reason, int retryAfter) {
    LOG_CALL(SIP_EVENT, subscription << ", " << reason << ", " << retryAfter);
    return postFor(subscription, [=](Engine& engine, Subscription& record) {
        engine.end(record, stackReason(reason), retryAfter);
    });
}

// ---- SipEventManagerInternal, GenbandWatcherinfoExt

int SipEventManagerInterface::accept(SipEventSubscriptionHandle subscription,
                                     const SipEventState& state, bool suppressNotify) {
    LOG_CALL(SIP_EVENT, subscription << ", " << state << ", " << suppressNotify);
    return post([=, this] { acceptImpl(subscription, state, suppressNotify); });
}

int SipEventManagerInterface::addSupportedEowHeader(SipEventSubscriptionHandle subscription) {
    LOG_CALL(SIP_EVENT, subscription);
    return postFor(subscription, [](Engine&, Subscription& record) {
        if (auto* const own = record.own()) own->offersEow = true;
    });
}

}  // namespace SipEvent
}  // namespace Orvane
