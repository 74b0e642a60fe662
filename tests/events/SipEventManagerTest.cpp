#include <gtest/gtest.h>

#include "Watcher.h"
#include "account/ScriptedRegistrar.h"
#include "sip/Peer.h"

namespace Orvane {
namespace SipEvent {
namespace {

using SipEventManagerTest = OnNetwork;

constexpr const char* kAsked = "asked:mood ";

TEST_F(SipEventManagerTest, PeersWatchEachOther) {
    Using<Watcher> alice("alice"), bob("bob");
    alice->settings.eventParameters.push_back({"colour", "blue"});
    alice->settings.supportedMimeTypes.push_back({"text", "plain"});
    const auto subscription = alice->watch(bob->uri);
    ASSERT_TRUE(bob->hears("asked:mood;colour=blue:text/plain ", *alice));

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
    Using<Watcher> alice("alice"), bob("bob");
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
    // Not so when he goes on like that.
    bob->events->accept(bob->incoming, {});
    EXPECT_TRUE(alice->hears("answered active got::3600 ", *bob));
    bob->events->end(bob->incoming, SipSubscriptionTerminateReason_Deactivated, -1);
    EXPECT_TRUE(alice->hears("ended1220:deactivated ", *bob));
    EXPECT_TRUE(bob->hears("active ended1220 ", *alice));
    EXPECT_FALSE(bob->hears(kAsked, *alice, 500));
    alice->events->refresh(subscription);
    EXPECT_TRUE(bob->hears(kAsked, *alice));
    bob->events->reject(bob->incoming, 403);
    EXPECT_TRUE(alice->hears("ended1220:403 ", *bob));
    EXPECT_TRUE(bob->hears("terminated ended1220 ", *alice));

    const auto unanswered = alice->watch(bob->uri);
    ASSERT_TRUE(bob->hears(kAsked, *alice));
    alice->events->end(unanswered);
    bob->events->accept(bob->incoming, stateOf("fine"));
    EXPECT_TRUE(bob->hears("active ended1220 ", *alice));
    EXPECT_TRUE(alice->until([&] { return alice->heard.find("ended1220") != std::string::npos; }));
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

TEST_F(SipEventManagerTest, NobodyWatchesWithoutEnd) {
    Using<Watcher> alice("alice"), bob("bob");
    std::string all;
    for (int i = 0; i < 50; ++i) {
        all += kAsked;
        alice->watch(bob->uri);
    }
    EXPECT_TRUE(bob->hears(all, *alice, 20'000));
    alice->watch(bob->uri);
    EXPECT_TRUE(alice->hears("ended1220:480 ", *bob));
    bob->events->reject(bob->incoming, 403);
    EXPECT_TRUE(alice->hears("ended1220:403 ", *bob));
    EXPECT_TRUE(bob->hears("terminated ended1220 ", *alice));
    alice->watch(bob->uri);
    EXPECT_TRUE(bob->hears(kAsked, *alice)) << "there is room again";
}

/// Whoever reaches the phone without its server gives himself a new name each time.
TEST_F(SipEventManagerTest, NobodyWatchesWithoutEndUnderManyNames) {
    Using<Watcher> bob("bob");
    resip::TransportOptions elsewhere;
    elsewhere.interfaceText = "127.0.0.2";
    resip::Peer stranger({}, resip::TransportType::UDP, elsewhere);
    int refusals = 0;
    const auto listen = [&] {
        resip::FdSet fds;
        stranger.stack.buildFdSet(fds);
        fds.wait(0);
        stranger.stack.process(fds);
        while (const auto answer = stranger.next()) refusals += resip::status(answer) == 480;
    };
    for (int i = 0; i < 2010; ++i) {
        const std::string name = "sip:" + std::to_string(i) + "@example.com";
        auto subscribe = stranger.request(
            resip::SUBSCRIBE, resip::Tuple("127.0.0.1", bob->port, resip::TransportType::UDP));
        subscribe->header(resip::h_From).setUri(resip::Uri(name));
        subscribe->header(resip::h_CallID).setValue(name);
        subscribe->header(resip::h_Event).setValue("mood");
        subscribe->header(resip::h_Expires).setNumber(3600);
        subscribe->header(resip::h_Contacts).push_back(resip::NameAddr("<sip:w@127.0.0.1>"));
        stranger.stack.send(std::move(subscribe), &stranger);
        if (i % 50 == 0) bob->until([] { return false; }, 5, listen);
    }
    EXPECT_TRUE(bob->until([&] { return refusals >= 10; }, 10'000, listen)) << refusals;
    EXPECT_EQ(refusals, 10);
}

TEST_F(SipEventManagerTest, WithoutAHandlerThePhoneHearsWhyNothingBegins) {
    struct : PhoneErrorHandler {
        int onError(const orv::string&, const PhoneErrorEvent& event) override {
            heard += event.errorText.c_str();
            return 0;
        }
        std::string heard;
    } errors;
    Using<Watcher> alice("alice");
    alice->phone->setErrorHandler(&errors);
    alice->settings.eventPackage = "weather";
    const auto subscription = std::to_string(alice->watch(alice->uri));
    EXPECT_TRUE(alice->until([&] { return !errors.heard.empty(); }));
    EXPECT_EQ(errors.heard,
              "Cannot start subscription. No handler is set for event 'weather': " + subscription);
    errors.heard.clear();
    alice->events->setHandler(alice->account, "rain\nsnow", alice.operator->());
    EXPECT_TRUE(alice->until([&] { return !errors.heard.empty(); }));
    EXPECT_EQ(errors.heard,
              "SipEventManager::addEventType was called for what is no event package");
    errors.heard.clear();
    const auto forgotten = alice->events->createSubscription(alice->account);
    alice->events->addParticipant(forgotten, alice->uri.c_str());
    alice->events->start(forgotten);
    EXPECT_TRUE(alice->until([&] { return !errors.heard.empty(); }));
    EXPECT_EQ(errors.heard,
              "Cannot start subscription. It has no settings: " + std::to_string(forgotten));
}

TEST_F(SipEventManagerTest, WatchersHearWhereItHasMoved) {
    SipAccount::ScriptedRegistrar registrar;
    resip::Peer watcher;
    Using<Watcher> bob("bob", "mood", registrar.port);
    int port = 0;  // where the watcher would refresh his subscription
    const auto listen = [&] {
        resip::FdSet fds;
        watcher.stack.buildFdSet(fds);
        fds.wait(0);
        watcher.stack.process(fds);
        while (const auto notify = watcher.next()) {
            if (!notify->isRequest()) continue;
            port = notify->header(resip::h_Contacts).front().uri().port();
            watcher.stack.send(resip::makeResponse(*notify, 200), &watcher);
        }
    };
    auto subscribe = watcher.request(
        resip::SUBSCRIBE, resip::Tuple("127.0.0.1", bob->port, resip::TransportType::UDP));
    subscribe->header(resip::h_Event).setValue("mood");
    subscribe->header(resip::h_Expires).setNumber(600);
    subscribe->header(resip::h_Contacts)
        .push_back(resip::NameAddr(std::string_view(
            "<sip:w@127.0.0.1:" + std::to_string(watcher.transport->port()) + ">")));
    watcher.stack.send(std::move(subscribe), &watcher);
    ASSERT_TRUE(bob->until([&] { return bob->incoming != 0; }, 5000, listen));
    bob->events->accept(bob->incoming, stateOf("fine"));
    EXPECT_TRUE(bob->until([&] { return port == bob->port; }, 5000, listen)) << port;

    registrar.seePort(40'001);
    bob->accounts->requestRegistrationRefresh(bob->account, 0);
    EXPECT_TRUE(bob->until([&] { return port == 40'001; }, 5000, listen)) << port;
    bob->accounts->disable(bob->account, false);
    bob->until([] { return false; }, 300, listen);
}

TEST_F(SipEventManagerTest, NothingOutlivesItsAccount) {
    Using<Watcher> alice("alice"), bob("bob");
    alice->watch(bob->uri);
    ASSERT_TRUE(bob->hears(kAsked, *alice));
    bob->events->accept(bob->incoming, stateOf("fine"));
    EXPECT_TRUE(alice->hears("answered active got:fine:3600 ", *bob));
    alice->accounts->destroy(alice->account);
    EXPECT_TRUE(alice->hears("ended1200 ", *bob));
    bob->accounts->disable(bob->account, false);
    EXPECT_TRUE(bob->hears("active ended1200 ", *alice));
    alice->watch(bob->uri);  // names nothing
}

}  // namespace
}  // namespace SipEvent
}  // namespace Orvane
