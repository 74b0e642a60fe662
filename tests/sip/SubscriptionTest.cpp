/*
 * Runs a subscriber, alice, and a notifier, bob, against each other and compares what both heard,
 * word for word. Watcher and Source log the callbacks; the fixture registers them for "presence",
 * subscribe() starts a subscription, and expect() drives both agents until the logs match and then
 * clears them. A test therefore reads as a chain of steps, each with only the words that are new
 * since the last.
 */
#include <gtest/gtest.h>

#include "UserAgent.h"
#include "base/Timer.h"
#include "sip/message/PlainContents.h"
#include "sip/message/SipFragContents.h"

namespace resip {
namespace {

/// Notes what a subscriber hears, one word each, and answers every NOTIFY.
class Watcher final : public ClientSubscriptionHandler {
public:
    void onNewSubscription(ClientSubscriptionHandle h, const SipMessage&) override {
        handle = h;
        heard += "new ";
    }
    void onUpdateActive(ClientSubscriptionHandle h, const SipMessage& m, bool) override {
        take("active", h, m);
    }
    void onUpdatePending(ClientSubscriptionHandle h, const SipMessage& m, bool) override {
        take("pending", h, m);
    }
    void onUpdateExtension(ClientSubscriptionHandle h, const SipMessage& m, bool) override {
        take("extension", h, m);
    }
    int onRequestRetry(ClientSubscriptionHandle, int, const SipMessage&) override {
        heard += "retry ";
        return retrySeconds;
    }
    void onNotifyNotReceived(ClientSubscriptionHandle) override { heard += "nothing "; }
    void onTerminated(ClientSubscriptionHandle, const SipMessage* message) override {
        heard += "terminated";
        // The message is null when nothing from the other side ended it. Otherwise a response
        // gives "terminated:489 " and a NOTIFY something like "terminated:noresource:6 ".
        if (message && message->isResponse()) {
            heard += ":" + std::to_string(message->header(h_StatusLine).statusCode());
        } else if (message) {
            heard += ":" + message->header(h_SubscriptionState).param("reason").toString();
            if (!message->rawBody().empty()) heard += ":" + std::string(message->rawBody());
        }
        heard += " ";
    }
    void take(const char* what, ClientSubscriptionHandle h, const SipMessage& notify) {
        heard += what;
        if (!notify.rawBody().empty()) heard += ":" + std::string(notify.rawBody());
        heard += " ";
        // Answered after it is noted, so a NOTIFY that is refused appears in the log as well.
        answer ? h->acceptUpdate() : h->rejectUpdate(answerCode);
    }

    ClientSubscriptionHandle handle;
    std::string heard;
    // Returned when a request failed: with -1 the subscription ends, with 1 it is tried again
    // after a second.
    int retrySeconds = -1;
    bool answer = true;
    // Sent when `answer` is false. 400 leaves the subscription alive, 481 ends it.
    int answerCode = 400;
};

// The notifier's side: it answers by `answer`, notes what it hears, and keeps the newest handle
// for tell().
class Source final : public ServerSubscriptionHandler {
public:
    void onNewSubscription(ServerSubscriptionHandle h, const SipMessage&) override {
        handle = h;
        heard += "new ";
        // 300 and above refuse, 0 gives no answer at all, 200 and 202 accept.
        if (answer >= 300) return h->send(h->reject(answer));
        if (!answer) return;
        h->send(h->accept(answer));
        // Comes before tell(), so that the first NOTIFY is a pending one.
        if (answer == 202) h->setSubscriptionState(SubscriptionState::Pending);
        if (notifies) tell("1");
    }
    void onNewSubscriptionFromRefer(ServerSubscriptionHandle h, const SipMessage& refer) override {
        handle = h;
        heard += "refer:" + refer.header(h_ReferTo).uri().user().toString() + " ";
        h->send(h->accept(202));
    }
    void onRefresh(ServerSubscriptionHandle h, const SipMessage& m) override {
        heard += "refresh ";
        // The base class handles the refresh; the subscriber then gets the last body again.
        ServerSubscriptionHandler::onRefresh(h, m);
    }
    void onNotifyRejected(ServerSubscriptionHandle, const SipMessage& response) override {
        heard += "rejected:" + std::to_string(response.header(h_StatusLine).statusCode()) + " ";
    }
    void onError(ServerSubscriptionHandle, const SipMessage& response) override {
        heard += "error:" + std::to_string(response.header(h_StatusLine).statusCode()) + " ";
    }
    void onExpired(ServerSubscriptionHandle, SipMessage&) override { heard += "expired "; }
    void onExpiredByClient(ServerSubscriptionHandle, const SipMessage&, SipMessage&) override {
        heard += "left ";
    }
    void onTerminated(ServerSubscriptionHandle) override { heard += "terminated "; }
    // Gives the least period and whether there is one; 0 stands for none.
    bool minExpires(std::uint32_t& seconds) const override { return seconds = least, least > 0; }

    void tell(std::string_view text) {
        const PlainContents body{Data(text)};
        handle->send(handle->update(&body));
    }

    ServerSubscriptionHandle handle;
    std::string heard;
    int answer = 200;
    bool notifies = true;
    std::uint32_t least = 0;
};

class SubscriptionTest : public testing::Test {
protected:
    SubscriptionTest() {
        bob.profile->addSupportedMethod(SUBSCRIBE);
        bob.profile->addSupportedMethod(REFER);
        alice.dum->addClientSubscriptionHandler("presence", &watcher);
        // Bob knows just this event, so a request for another one is refused before Source hears
        // of it.
        bob.dum->addServerSubscriptionHandler("presence", &source);
    }
    void subscribe(std::uint32_t expires = 0) {
        alice.dum->send(alice.dum->makeSubscription(bob.address(), "presence", expires));
    }
    bool drive(const std::function<bool()>& done, int ms = 5000) {
        // The qualifier is needed: the member of the same name hides the free function.
        return resip::drive({&alice, &bob}, done, ms);
    }
    /// Until both sides have heard just this.
    void expect(const std::string& watched, const std::string& served) {
        // The result is not looked at, because the comparisons below show what differs. The logs
        // must be equal in full; a word that comes after the match is found by the next call.
        drive([&] { return watcher.heard == watched && source.heard == served; });
        EXPECT_EQ(watcher.heard, watched);
        EXPECT_EQ(source.heard, served);
        watcher.heard.clear();
        source.heard.clear();
    }

    UserAgent alice, bob;
    Watcher watcher;
    Source source;
};

TEST_F(SubscriptionTest, LivesFromTheFirstNotifyToTheLast) {
    subscribe();
    expect("new active:1 ", "new ");
    source.tell("2");
    expect("active:2 ", "");
    watcher.handle->requestRefresh();
    // A refresh brings the current body again, although nothing has changed.
    expect("active:2 ", "refresh ");
    watcher.handle->end();
    EXPECT_TRUE(watcher.handle->isEnding());
    // The subscriber's end is a last exchange: bob hears it leave, and his final NOTIFY still
    // carries the body "2". After that both handles are invalid.
    expect("terminated:timeout:2 ", "left terminated ");
    EXPECT_FALSE(watcher.handle.isValid());
    EXPECT_FALSE(source.handle.isValid());
}

TEST_F(SubscriptionTest, RefusalsReachTheSubscriber) {
    struct Case {
        const char* event;
        int answer;
        const char* watched;
        const char* served;
    };
    // Alice needs a handler to ask for "dialog", while bob has none, so he answers 489 and Source
    // hears nothing.
    alice.dum->addClientSubscriptionHandler("dialog", &watcher);
    for (const auto& c : std::initializer_list<Case>{
             {"presence", 403, "terminated:403 ", "new terminated "},
             {"presence", 202, "new pending:1 ", "new "},
             {"dialog", 200, "terminated:489 ", ""},
         }) {
        source.answer = c.answer;
        alice.dum->send(alice.dum->makeSubscription(bob.address(), c.event));
        expect(c.watched, c.served);
    }
}

TEST_F(SubscriptionTest, AsksForALongerPeriodWhenItsOwnIsTooBrief) {
    // The 10 seconds asked for are below 60, so the first request is refused. The second one, with
    // a longer period, leaves no trace in the logs: each side hears "new" once.
    source.least = 60;
    subscribe(10);
    expect("new active:1 ", "new ");
}

TEST_F(SubscriptionTest, EndsWhenNobodyNotifies) {
    // The wait for the first NOTIFY is 64 * T1 in the standard: 320 ms with 5, but 32 s with 500,
    // far more than the 5 s that drive() allows.
    Timer::T1 = 5;
    source.notifies = false;
    subscribe();
    expect("nothing terminated ", "new ");
    // The timer is static and so shared with later tests. expect() does not leave the test when it
    // fails, so this line is reached anyway.
    Timer::T1 = 500;
}

TEST_F(SubscriptionTest, AsksWhetherToTryAgainWhenNobodyAnswers) {
    // Without an answer the transaction ends after 200 ms, and the stack reports that as a 408 of
    // its own.
    Timer::TF = 200;
    const NameAddr nobody("<sip:127.0.0.1:1>");
    alice.dum->send(alice.dum->makeSubscription(nobody, "presence"));
    expect("retry terminated:408 ", "");
    watcher.retrySeconds = 1;
    alice.dum->send(alice.dum->makeSubscription(nobody, "presence"));
    // The second try comes a second after the first has failed, so about 1.4 s in all, and no end
    // is heard in between.
    expect("retry retry ", "");
    Timer::TF = 32'000;
}

TEST_F(SubscriptionTest, BeginsAnewWhenTheServerHasForgottenIt) {
    subscribe();
    expect("new active:1 ", "new ");
    bob.restart();
    // The restarted agent has lost its handlers along with its subscriptions, so Source is
    // registered again.
    bob.dum->addServerSubscriptionHandler("presence", &source);
    watcher.handle->requestRefresh();
    // For bob it is a new subscription, while the watcher hears no "new": its handle stays the
    // same and can still end it below.
    expect("active:1 ", "new ");
    watcher.handle->end();
    expect("terminated:timeout:1 ", "left terminated ");
}

TEST_F(SubscriptionTest, ARefusedNotifyEndsOnlyWhatItsCodeEnds) {
    subscribe();
    expect("new active:1 ", "new ");
    watcher.answer = false;
    source.tell("2");
    // After a 400 the subscription lives on, as the next NOTIFY shows. Only the 481 ends it, on
    // both sides.
    expect("active:2 ", "rejected:400 ");
    watcher.answerCode = 481;
    source.tell("3");
    expect("active:3 terminated ", "error:481 terminated ");
}

TEST_F(SubscriptionTest, OneNotifyAtATimeAndTheNewestNext) {
    subscribe();
    expect("new active:1 ", "new ");
    drive([] { return false; }, 50);  // the answer to that one may still be on its way
    // "2" goes out at once. "3" and "4" must wait for its answer, and "4" takes the place of "3",
    // which is not sent.
    for (const char* text : {"2", "3", "4"}) source.tell(text);
    expect("active:2 active:4 ", "");
    drive([] { return false; }, 50);
    source.tell("5");
    source.tell("6");
    // "5" is still unanswered here, so "6" waits and then travels in the final NOTIFY.
    source.handle->end(SubscriptionEnd::NoResource);  // with what was not told yet
    expect("active:5 terminated:noresource:6 ", "terminated ");
}

TEST_F(SubscriptionTest, ExpiresWithoutARefresh) {
    subscribe(1);
    // Not expect(), which would clear the logs; the whole course is compared at the end.
    ASSERT_TRUE(drive([&] { return watcher.heard == "new active:1 "; }));
    // With true the subscriber just forgets it and tells nobody. So bob hears "expired" when the
    // second is over, not "left", and the watcher's end has no reason.
    watcher.handle->end(true);
    expect("new active:1 terminated ", "new expired terminated ");
}

TEST_F(SubscriptionTest, ShutsDownOnBothSides) {
    // One handler serves both sides, so the count is 2 when each has reported that it is finished,
    // though a subscription was still alive when they began.
    struct Done : DumShutdownHandler {
        void onDumCanBeDeleted() override { ++count; }
        int count = 0;
    } done;
    subscribe();
    expect("new active:1 ", "new ");
    alice.dum->shutdown(&done);
    bob.dum->shutdown(&done);
    EXPECT_TRUE(drive([&] { return done.count == 2; }));
}

}  // namespace
}  // namespace resip
