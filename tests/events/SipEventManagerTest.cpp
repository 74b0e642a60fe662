#include <gtest/gtest.h>
#include <orvane/SipEventManager.h>

#include "TestPhone.h"

namespace Orvane {
namespace SipEvent {
namespace {

SipEventState stateOf(const std::string& text, int expires = 0) {
    SipEventState state;
    state.mimeType = "text";
    state.mimeSubType = "plain";
    state.content = text;
    state.contentLength = 1'000'000;  // whatever there is
    state.expires = expires;
    return state;
}

/// Somebody who keeps a log of what he hears of the event "mood".
class Person final : public TestPhone, public SipEventSubscriptionHandler {
public:
    explicit Person(const char* name, int registrar = 0) : TestPhone(name, registrar) {
        events->setHandler(account, "mood", this);
        enable();
    }

    SipEventSubscriptionHandle watch(const std::string& whom, unsigned int seconds = 3600) {
        const auto subscription = events->createSubscription(account);
        SipEventSubscriptionSettings settings;
        settings.eventPackage = "mood";
        settings.eventParameters.push_back({"colour", "blue"});
        settings.expiresSeconds = seconds;
        settings.supportedMimeTypes.push_back({"text", "plain"});
        events->applySubscriptionSettings(subscription, settings);
        events->addParticipant(subscription, whom);
        events->start(subscription);
        return subscription;
    }
    /// Waits for these words, while `other` gets on with his work, and forgets what he heard.
    ::testing::AssertionResult hears(const std::string& words, Person& other, int ms = 5000) {
        const bool all =
            until([&] { return heard == words; }, ms, [&] { other.phone->process(1); });
        const std::string was = std::exchange(heard, "");
        return all ? ::testing::AssertionSuccess() : ::testing::AssertionFailure() << was;
    }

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

using SipEventManagerTest = OnNetwork;

constexpr const char* kAsked = "asked:mood;colour=blue:text/plain ";

TEST_F(SipEventManagerTest, PeersWatchEachOther) {
    Using<Person> alice("alice"), bob("bob");
    const auto subscription = alice->watch(bob->uri);
    ASSERT_TRUE(bob->hears(kAsked, *alice));

    // Bob thinks about it, and lets her in for less time than she wants.
    bob->events->provisionalAccept(bob->incoming, stateOf("secret", 600));
    EXPECT_TRUE(alice->hears("answered pending ", *bob));
    bob->events->accept(bob->incoming, stateOf("fine"));
    EXPECT_TRUE(alice->hears("active got:fine:600 ", *bob));
    bob->events->notify(bob->incoming, stateOf("tired"));
    EXPECT_TRUE(alice->hears("got:tired:600 ", *bob));
    alice->events->refresh(subscription);
    EXPECT_TRUE(alice->hears("got:tired:3600 ", *bob)) << "as the dialog layer grants it";
    EXPECT_TRUE(bob->hears("pending active ", *alice));

    alice->events->end(subscription);
    EXPECT_TRUE(alice->hears("ended1220:timeout ", *bob)) << "and it does not begin again";
    EXPECT_TRUE(bob->hears("ended1220 ", *alice));
}

TEST_F(SipEventManagerTest, PeersEndAndRefuse) {
    Using<Person> alice("alice"), bob("bob");
    const struct {
        SipSubscriptionTerminateReason reason;
        int retryAfter;
        const char* heard;
    } cases[] = {
        {SipSubscriptionTerminateReason_NoResource, -1, "ended1220:noresource "},
        {SipSubscriptionTerminateReason_Probation, 30, "ended1220:probation:30 "},
        {SipSubscriptionTerminateReason_Rejected, -1, "ended1220:rejected "},
        {SipSubscriptionTerminateReason_Giveup, 0, "ended1220:giveup "},
        {SipSubscriptionTerminateReason_NoReason, -1, "ended1220 "},
    };
    for (const auto& c : cases) {
        alice->watch(bob->uri);
        ASSERT_TRUE(bob->hears(kAsked, *alice));
        bob->events->accept(bob->incoming, stateOf("fine"));
        EXPECT_TRUE(alice->hears("answered active got:fine:3600 ", *bob));
        bob->events->end(bob->incoming, c.reason, c.retryAfter);
        EXPECT_TRUE(alice->hears(c.heard, *bob));
        EXPECT_TRUE(bob->hears("active ended1220 ", *alice));
    }

    // After this one she begins again at once, under the same number.
    const auto subscription = alice->watch(bob->uri);
    ASSERT_TRUE(bob->hears(kAsked, *alice));
    bob->events->accept(bob->incoming, stateOf("fine"));
    EXPECT_TRUE(alice->hears("answered active got:fine:3600 ", *bob));
    bob->events->end(bob->incoming, SipSubscriptionTerminateReason_Deactivated, -1);
    EXPECT_TRUE(alice->hears("ended1220:deactivated ", *bob));
    EXPECT_TRUE(bob->hears("active ended1220 " + std::string(kAsked), *alice));
    alice->events->end(subscription);  // before any answer
    bob->events->accept(bob->incoming, stateOf("fine"));
    EXPECT_TRUE(bob->hears("active ended1220 ", *alice));
    alice->heard.clear();

    alice->watch(bob->uri);
    ASSERT_TRUE(bob->hears(kAsked, *alice));
    bob->events->notify(bob->incoming, stateOf("too early"));
    EXPECT_TRUE(bob->hears("error:the subscription has not been accepted ", *alice));
    bob->events->reject(bob->incoming, 403);
    EXPECT_TRUE(alice->hears("ended1220:403 ", *bob));
    EXPECT_TRUE(bob->hears("terminated ended1220 ", *alice));

    // Who was let in provisionally can still be refused.
    alice->watch(bob->uri);
    ASSERT_TRUE(bob->hears(kAsked, *alice));
    bob->events->provisionalAccept(bob->incoming, {});
    bob->events->reject(bob->incoming, 403);
    EXPECT_TRUE(alice->hears("answered pending ended1220 ", *bob));
}

TEST_F(SipEventManagerTest, NothingOutlivesItsAccount) {
    Using<Person> alice("alice"), bob("bob");
    alice->watch(bob->uri);
    ASSERT_TRUE(bob->hears(kAsked, *alice));
    bob->events->accept(bob->incoming, stateOf("fine"));
    EXPECT_TRUE(alice->hears("answered active got:fine:3600 ", *bob));
    bob->accounts->disable(bob->account, false);
    EXPECT_TRUE(bob->hears("active ended1200 ", *alice));
    EXPECT_TRUE(alice->until([&] { return alice->heard.starts_with("ended1220:deactivated "); }));
    alice->accounts->destroy(alice->account);
    EXPECT_TRUE(alice->until([&] { return alice->heard.ends_with("ended1200 "); }));
    alice->watch(bob->uri);  // names nothing
}

}  // namespace
}  // namespace SipEvent
}  // namespace Orvane
