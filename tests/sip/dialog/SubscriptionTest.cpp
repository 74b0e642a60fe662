/*
 * Runs SIP event subscriptions between two user agents in one process and compares what their
 * handlers noted down. A handler adds words to its `heard` string as events come in, so one
 * comparison covers which events came and in what order. Messages move while drive() runs, so a
 * test first sends or tells something and then waits in expect(). Later tests replace one side by
 * a peer whose messages are written by hand, to force unusual orders and losses.
 */
#include <gtest/gtest.h>

#include "base/Timer.h"
#include "sip/Peer.h"
#include "sip/SubscriptionLog.h"
#include "sip/UserAgent.h"
#include "sip/dialog/Usage.h"
#include "sip/message/PlainContents.h"
#include "sip/message/Responses.h"

namespace resip {
namespace {

class SubscriptionTest : public testing::Test {
protected:
    SubscriptionTest() {
        bob.profile->addSupportedMethod(SUBSCRIBE);
        bob.profile->addSupportedMethod(REFER);
        alice.dum->addClientSubscriptionHandler("presence", &watcher);
        bob.dum->addServerSubscriptionHandler("presence", &source);
    }
    void subscribe(std::uint32_t expires = 0) {
        alice.dum->send(alice.dum->makeSubscription(bob.address(), "presence", expires));
    }
    bool drive(const std::function<bool()>& done, int ms = 5000) {
        return resip::drive({&alice, &bob}, done, ms);
    }
    /// Until both sides have heard just this.
    void expect(const std::string& watched, const std::string& served) {
        // The result can be ignored, since the comparisons below show what differs after a
        // timeout. Waiting stops at the first match, so a surplus event that comes later turns up
        // in the next call, and two empty strings match without any waiting.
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
    expect("active:2 ", "refresh ");
    watcher.handle->end();
    EXPECT_TRUE(watcher.handle->isEnding());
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
    alice.dum->addClientSubscriptionHandler("dialog", &watcher);
    alice.dum->addClientSubscriptionHandler("refer", &watcher);
    bob.dum->addServerSubscriptionHandler("refer", &source);
    // 403 ends the subscription and 202 leaves it pending. Bob has no handler for dialog, so 489
    // comes back despite the 200, and a bare SUBSCRIBE to refer gets 403 although a handler is
    // registered.
    for (const auto& c : std::initializer_list<Case>{
             {"presence", 403, "terminated:403 ", "new terminated "},
             {"presence", 202, "new pending:1 ", "new "},
             {"dialog", 200, "terminated:489 ", ""},
             {"refer", 200, "terminated:403 ", ""},
         }) {
        source.answer = c.answer;
        alice.dum->send(alice.dum->makeSubscription(bob.address(), c.event));
        expect(c.watched, c.served);
    }
}

TEST_F(SubscriptionTest, AsksForALongerPeriodWhenItsOwnIsTooBrief) {
    // Ten seconds are below the least the server takes, so a second request follows the refused
    // one without either handler hearing of it.
    source.least = 60;
    subscribe(10);
    expect("new active:1 ", "new ");
}

TEST_F(SubscriptionTest, EndsWhenNobodyNotifies) {
    // The event standard lets a subscriber wait 64 times T1 for the first NOTIFY: 320 ms at 5, but
    // 32 s at 500, far beyond the 5 s that expect() allows. The value is static, so it has to be
    // put back for later tests.
    Timer::T1 = 5;
    source.notifies = false;
    subscribe();
    expect("nothing terminated ", "new ");
    Timer::T1 = 500;
}

TEST_F(SubscriptionTest, AsksWhetherToTryAgainWhenNobodyAnswers) {
    Timer::TF = 200;
    const NameAddr nobody("<sip:127.0.0.1:1>");
    alice.dum->send(alice.dum->makeSubscription(nobody, "presence"));
    // With retrySeconds at its default the subscription ends, with a 408 that no server sent. With
    // 1 it is tried again, hence the second retry below.
    expect("retry terminated:408 ", "");
    watcher.retrySeconds = 1;
    alice.dum->send(alice.dum->makeSubscription(nobody, "presence"));
    expect("retry retry ", "");
    Timer::TF = 32'000;
}

/// As when a network change ends the connections of a machine that has slept.
TEST(SubscriptionOverTcp, TriesAgainWhenItsConnectionEnds) {
    UserAgent alice(TransportType::TCP), bob(TransportType::TCP);
    Watcher watcher;
    Source source;
    watcher.retrySeconds = 1;
    // With 0 the server leaves the SUBSCRIBE unanswered, so the request is still open when the
    // connection closes.
    source.answer = 0;
    alice.dum->addClientSubscriptionHandler("presence", &watcher);
    bob.profile->addSupportedMethod(SUBSCRIBE);
    bob.dum->addServerSubscriptionHandler("presence", &source);
    const NameAddr target("<sip:127.0.0.1:" + std::to_string(bob.transport->port()) +
                          ";transport=tcp>");
    alice.dum->send(alice.dum->makeSubscription(target, "presence"));
    EXPECT_TRUE(drive({&alice, &bob}, [&] { return source.heard == "new "; }));
    source.answer = 200;
    alice.stack->closeConnections(alice.transport);
    EXPECT_TRUE(drive({&alice, &bob}, [&] { return watcher.heard == "retry new active:1 "; }))
        << watcher.heard;
}

TEST_F(SubscriptionTest, BeginsAnewWhenTheServerHasForgottenIt) {
    subscribe();
    expect("new active:1 ", "new ");
    bob.restart();
    // The restart drops the handlers too, so register again before the refresh arrives. The source
    // then counts the subscription as new, while the watcher keeps its handle and hears neither
    // new nor terminated.
    bob.dum->addServerSubscriptionHandler("presence", &source);
    watcher.handle->requestRefresh();
    expect("active:1 ", "new ");
    watcher.handle->end();
    expect("terminated:timeout:1 ", "left terminated ");
}

TEST_F(SubscriptionTest, ARefusedNotifyEndsOnlyWhatItsCodeEnds) {
    subscribe();
    expect("new active:1 ", "new ");
    // Turns down the NOTIFY with 400, which leaves the subscription standing; the 481 below ends
    // it on both sides. The watcher still hears the state it refuses.
    watcher.answer = false;
    source.tell("2");
    expect("active:2 ", "rejected:400 ");
    watcher.answerCode = 481;
    source.tell("3");
    expect("active:3 terminated ", "error:481 terminated ");
}

TEST_F(SubscriptionTest, OneNotifyAtATimeAndTheNewestNext) {
    subscribe();
    expect("new active:1 ", "new ");
    drive([] { return false; }, 50);  // the answer to that one may still be on its way
    // The 2 goes out at once and stays open until answered. Meanwhile 4 replaces 3, so the watcher
    // never hears 3.
    for (const char* text : {"2", "3", "4"}) source.tell(text);
    expect("active:2 active:4 ", "");
    drive([] { return false; }, 50);
    source.tell("5");
    source.tell("6");
    // The 5 is still unanswered, so 6 waits and travels in the NOTIFY that ends the subscription.
    source.handle->end(SubscriptionEnd::NoResource);  // with what was not told yet
    expect("active:5 terminated:noresource:6 ", "terminated ");
}

TEST_F(SubscriptionTest, ExpiresWithoutARefresh) {
    subscribe(1);
    ASSERT_TRUE(drive([&] { return watcher.heard == "new active:1 "; }));
    // Ends the watcher's side at once without unsubscribing, so the server notices when the one
    // second runs out. The wait above cleared nothing, hence the repeated beginning.
    watcher.handle->end(true);
    expect("new active:1 terminated ", "new expired terminated ");
}

TEST(Usage, ManyThatBeganAtOnceAreNotRenewedAtOnce) {
    struct Renewal : Usage {
        using Usage::refreshAfterMs;
    };
    // Whole seconds out of 300 draws for an hour. The largest, last in the ordered set, has to
    // stay within 3240, nine tenths of 3600.
    std::set<std::uint64_t> seconds;
    for (int i = 0; i < 300; ++i) seconds.insert(Renewal::refreshAfterMs(3600) / 1000);
    EXPECT_GT(seconds.size(), 100u);
    EXPECT_LE(*seconds.rbegin(), 3240u);
}

TEST_F(SubscriptionTest, AReferIsReportedToItsSender) {
    alice.dum->addClientSubscriptionHandler("refer", &watcher);
    bob.dum->addServerSubscriptionHandler("refer", &source);
    const auto refer = [&](const char* reports) {
        auto request = alice.dum->makeOutOfDialogRequest(bob.address(), REFER);
        request->header(h_ReferTo) = NameAddr("<sip:carol@example.com>");
        if (*reports) request->header(h_ReferSub).setValue(reports);
        alice.dum->send(request);
    };
    refer("");
    expect("new active:SIP/2.0 100 Trying\r\n ", "refer:carol ");
    watcher.handle->requestRefresh();
    expect("active:SIP/2.0 100 Trying\r\n ", "refresh ");
    source.handle->end();
    expect("terminated:noresource:SIP/2.0 603 Decline\r\n ", "terminated ");
    refer("false");
    // Silence is expected, and expect() would be content at once, so give a stray NOTIFY time to
    // arrive.
    drive([] { return false; }, 50);
    expect("", "");
}

TEST_F(SubscriptionTest, ShutsDownOnBothSides) {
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

/// The other side is played by hand.
class SubscriptionByHandTest : public SubscriptionTest {
protected:
    std::unique_ptr<SipMessage> hear() {
        std::unique_ptr<SipMessage> heard;
        // drive() knows alice and bob but not the peer, so the peer's stack is worked from inside
        // the condition. Waiting 0 keeps that from blocking the other two.
        drive([&] {
            FdSet fds;
            peer.stack.buildFdSet(fds);
            fds.wait(0);
            peer.stack.process(fds);
            heard = peer.next();
            return heard != nullptr;
        });
        // An empty message instead of null lets callers look at it after a timeout and fail on its
        // contents.
        return heard ? std::move(heard) : std::make_unique<SipMessage>();
    }
    NameAddr address() const {
        return NameAddr("<sip:127.0.0.1:" + std::to_string(peer.transport->port()) + ">");
    }
    void answer(const SipMessage& request, int code, const char* tag = "x") {
        auto response = makeResponse(request, code);
        response->header(h_To).setParam("tag", tag);
        response->header(h_Contacts).push_back(address());
        peer.stack.send(std::move(response), &peer);
    }
    /// Sends a request and gives back the status of its answer.
    int ask(std::unique_ptr<SipMessage> request) {
        request->header(h_Contacts).push_back(address());
        peer.stack.send(std::move(request), &peer);
        // Takes whatever message comes next, so nothing else may be on its way to the peer; a
        // request in its place gives 0.
        const auto response = hear();
        return response->isResponse() ? response->header(h_StatusLine).statusCode() : 0;
    }
    /// A NOTIFY for a SUBSCRIBE, from the fork with that tag.
    std::unique_ptr<SipMessage> notify(const SipMessage& subscribe, const char* tag,
                                       const char* event, const char* state) {
        auto notify = peer.request(NOTIFY, alice.transport->tuple());
        notify->header(h_To) = subscribe.header(h_From);
        notify->header(h_From) = subscribe.header(h_To);
        notify->header(h_From).setParam("tag", tag);
        notify->header(h_CallID) = subscribe.header(h_CallID);
        // Counts on over the whole test, since a number that does not rise would make the NOTIFY
        // look out of order.
        notify->header(h_CSeq) = CSeq(++sequence, NOTIFY);
        notify->header(h_Event) = TokenValue(event);
        if (*state) notify->header(h_SubscriptionState) = TokenValue(state);
        return notify;
    }

    Peer peer;
    std::uint32_t sequence = 0;
};

TEST_F(SubscriptionByHandTest, BelongsToTheFirstWhoNotifiesEvenBeforeTheAnswer) {
    alice.dum->send(alice.dum->makeSubscription(address(), "presence"));
    const auto subscribe = hear();
    ASSERT_EQ(subscribe->method(), SUBSCRIBE);
    auto first = notify(*subscribe, "x", "presence", "active;expires=600");
    first->header(h_RecordRoutes).push_back(address());
    first->header(h_RecordRoutes).front().setParam("n", "1");
    EXPECT_EQ(ask(std::move(first)), 200);
    EXPECT_EQ(watcher.heard, "new active ");

    const struct {
        const char* tag;
        const char* event;
        const char* state;
        int answer;
    } cases[] = {
        {"x", "presence", "odd", 200},         {"x", "presence", "", 400},
        {"x", "presence;id=7", "active", 481}, {"x", "dialog", "active", 481},
        {"y", "presence", "active", 481},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ask(notify(*subscribe, c.tag, c.event, c.state)), c.answer)
            << c.tag << " " << c.event << " " << c.state;
    }
    EXPECT_EQ(watcher.heard, "new active extension ");

    answer(*subscribe, 200);
    // Alice has to take in the 200 first, or the refresh would find the first request still open.
    drive([] { return false; }, 50);
    watcher.handle->requestRefresh();
    const auto refresh = hear();
    ASSERT_EQ(refresh->method(), SUBSCRIBE);
    EXPECT_EQ(refresh->header(h_To).param("tag"), "x");
    EXPECT_EQ(refresh->header(h_CSeq).sequence(), subscribe->header(h_CSeq).sequence() + 1);
    EXPECT_EQ(refresh->header(h_Routes).size(), 1u);
    EXPECT_EQ(refresh->header(h_Contacts).front().uri(),
              subscribe->header(h_Contacts).front().uri());

    // Ended while that one is open: unsubscribes after it.
    watcher.handle->end();
    answer(*refresh, 200);
    const auto last = hear();
    ASSERT_EQ(last->method(), SUBSCRIBE);
    EXPECT_EQ(last->header(h_Expires).number(), 0u);
    answer(*last, 200);
    EXPECT_EQ(ask(notify(*subscribe, "x", "presence", "terminated;reason=timeout")), 200);
    EXPECT_EQ(watcher.heard, "new active extension terminated:timeout ");
}

TEST_F(SubscriptionByHandTest, TellsTheSenderOfAReferHowItEnds) {
    bob.dum->addServerSubscriptionHandler("refer", &source);
    auto refer = peer.request(REFER, bob.transport->tuple());
    refer->header(h_ReferTo) = NameAddr("<sip:carol@example.com>");
    const SipMessage second = *refer;
    EXPECT_EQ(ask(std::move(refer)), 202);

    const auto trying = hear();
    ASSERT_EQ(trying->method(), NOTIFY);
    // The id is the CSeq number of the REFER, which tells apart the two subscriptions that share
    // this dialog: 1 here, 2 below.
    EXPECT_EQ(trying->header(h_Event).text(), "refer;id=1");
    EXPECT_EQ(trying->header(h_SubscriptionState).value(), "active");
    EXPECT_EQ(trying->rawBody(), "SIP/2.0 100 Trying\r\n");
    answer(*trying, 200);

    // Another one in the same dialog.
    auto inside = std::make_unique<SipMessage>(second);
    // With the old branch it would pass for a repetition of the first request. The To tag taken
    // from the NOTIFY puts it into the dialog.
    inside->header(h_Vias).front().setBranch("z9hG4bKinside");
    inside->header(h_To) = trying->header(h_From);
    inside->header(h_CSeq) = CSeq(2, REFER);
    const auto outer = source.handle;
    EXPECT_EQ(ask(std::move(inside)), 202);
    EXPECT_EQ(source.heard, "refer:carol refer:carol ");
    const auto again = hear();
    EXPECT_EQ(again->header(h_Event).text(), "refer;id=2");
    answer(*again, 200);
    EXPECT_EQ(source.handle->getAppDialog(), outer->getAppDialog());

    outer->end();
    const auto declined = hear();
    EXPECT_EQ(declined->header(h_SubscriptionState).text(), "terminated;reason=noresource");
    EXPECT_EQ(declined->rawBody(), "SIP/2.0 603 Decline\r\n");

    // It got lost, and what followed it came first.
    source.handle->end();
    const auto later = hear();
    answer(*later, 200);
    // A 500 is what a NOTIFY gets that arrives after one with a higher CSeq. It is sent again with
    // the same id and body, but numbered above the later one.
    answer(*declined, 500);
    const auto repeated = hear();
    EXPECT_EQ(repeated->header(h_Event).text(), "refer;id=1");
    EXPECT_GT(repeated->header(h_CSeq).sequence(), later->header(h_CSeq).sequence());
    EXPECT_EQ(repeated->rawBody(), declined->rawBody());
}

}  // namespace
}  // namespace resip
