#pragma once

#include <orvane/SipEventManager.h>

#include "TestPhone.h"

namespace Orvane {
namespace SipEvent {

inline SipEventState stateOf(const std::string& text, int expires = 0) {
    SipEventState state;
    state.mimeType = "text";
    state.mimeSubType = "plain";
    state.content = text;
    state.contentLength = 1'000'000;  // whatever there is
    state.expires = expires;
    return state;
}

/// Somebody who keeps a log of what he hears of one event.
class Watcher final : public TestPhone, public SipEventSubscriptionHandler {
public:
    explicit Watcher(const char* name, const char* package = "mood", int registrar = 0)
        : TestPhone(name, registrar) {
        settings.eventPackage = package;
        events->setHandler(account, package, this);
        enable();
    }

    SipEventSubscriptionHandle watch(const std::string& whom) {
        const auto subscription = events->createSubscription(account);
        events->applySubscriptionSettings(subscription, settings);
        events->addParticipant(subscription, whom);
        events->start(subscription);
        return subscription;
    }
    SipEventSubscriptionHandle watchList(const std::string& server) {
        const auto subscription = events->createSubscription(account);
        events->applySubscriptionSettings(subscription, settings);
        events->setEventServer(subscription, server);
        events->start(subscription);
        return subscription;
    }
    /// Waits for these words, while `other` gets on with his work, and forgets what he heard.
    ::testing::AssertionResult hears(const std::string& words, TestPhone& other, int ms = 5000) {
        const bool all =
            until([&] { return heard == words; }, ms, [&] { other.phone->process(1); });
        const std::string was = std::exchange(heard, "");
        return all ? ::testing::AssertionSuccess() : ::testing::AssertionFailure() << was;
    }

    SipEventSubscriptionSettings settings;  ///< for `watch`
    SipEventManager* const events = SipEventManager::getInterface(phone);
    std::string heard;
    SipEventSubscriptionHandle incoming = 0;

private:
    int note(const std::string& what) {
        heard += what + " ";
        return 0;
    }
    int onNewSubscription(SipEventSubscriptionHandle handle,
                          const NewSubscriptionEvent& event) override {
        if (event.subscriptionType == SipSubscriptionType_Outgoing) return note("answered");
        incoming = handle;
        std::string what = "asked:" + std::string(event.eventPackage);
        for (const auto& [name, value] : event.eventParameters) {
            what += ";" + std::string(name) + "=" + std::string(value);
        }
        for (const auto& [type, subtype] : event.acceptedContentTypes) {
            what += ":" + std::string(type) + "/" + std::string(subtype);
        }
        return note(what);
    }
    int onSubscriptionEnded(SipEventSubscriptionHandle,
                            const SubscriptionEndedEvent& event) override {
        return note("ended" + std::to_string(event.endReason) +
                    (event.statusCode ? ":" + std::to_string(event.statusCode) : "") +
                    (event.reason.empty() ? "" : ":" + std::string(event.reason)) +
                    (event.retryTime ? ":" + std::to_string(event.retryTime) : ""));
    }
    int onIncomingEventState(SipEventSubscriptionHandle,
                             const IncomingEventStateEvent& event) override {
        const SipEventState& state = event.eventState;
        return note("got:" + std::string(state.content) + ":" + std::to_string(state.expires));
    }
    int onIncomingResourceList(SipEventSubscriptionHandle,
                               const IncomingResourceListEvent& event) override {
        std::string what = "list:";
        for (const ResourceListItem& resource : event.resources) {
            what += " " + std::string(resource.uri) + "=";
            for (const auto& instance : resource.instances) what += std::string(instance.content);
        }
        return note(what);
    }
    int onSubscriptionStateChanged(SipEventSubscriptionHandle,
                                   const SubscriptionStateChangedEvent& event) override {
        return note(event.subscriptionState == SipSubscriptionState_Active       ? "active"
                    : event.subscriptionState == SipSubscriptionState_Pending    ? "pending"
                    : event.subscriptionState == SipSubscriptionState_Terminated ? "terminated"
                                                                                 : "?");
    }
    int onNotifyFailure(SipEventSubscriptionHandle, const NotifyFailureEvent& event) override {
        return note("unheard:" + std::to_string(event.statusCode));
    }
    int onError(SipEventSubscriptionHandle, const ErrorEvent& event) override {
        return note("error:" + std::string(event.errorText));
    }
};

}  // namespace SipEvent
}  // namespace Orvane
