// Calls of ours that reach several places, or a peer that answers at a bad moment.

#include <gtest/gtest.h>

#include <set>

#include "base/Timer.h"
#include "sip/CallLog.h"
#include "sip/Peer.h"
#include "sip/UserAgent.h"
#include "sip/message/Responses.h"

namespace resip {
namespace {

// A real user agent against a bare stack on which the test plays the far side by hand. The
// constructor has already made a call, so each test starts with an INVITE in `invite` that nobody
// has answered.
class ForkTest : public testing::Test {
protected:
    explicit ForkTest(TransportType type = TransportType::UDP) : alice(type), proxy({}, type) {
        // Shortened before the first call starts any timer: 64 * T1 becomes 1280 ms instead of 32
        // s, and a request other than INVITE is given up after 400 ms.
        Timer::T1 = 20;
        Timer::TF = 400;
        alice.dum->setInviteSessionHandler(&log);
        call();
    }
    ~ForkTest() override {
        // The timers are shared by the whole process, so tests that run later need the usual
        // values back.
        Timer::T1 = 500;
        Timer::TF = 32'000;
    }

    NameAddr address() const {
        return NameAddr(
            "<sip:bob@127.0.0.1:" + std::to_string(proxy.transport->port()) +
            ";transport=" + std::string(transportParameter(proxy.transport->transport())) + ">");
    }
    // Takes the next message at the proxy for the INVITE, so whatever came before has to be
    // fetched first.
    void call() {
        const SdpContents offer = sdp(4000);
        alice.dum->send(alice.dum->makeInviteSession(address(), &offer));
        invite = next();
    }

    bool until(const std::function<bool()>& done, int ms = 3000) {
        // The proxy is no UserAgent, so drive() cannot pump it; the condition does so on each
        // round. It waits 0 ms there because drive() has already waited.
        return drive(
            {&alice},
            [&] {
                FdSet fds;
                proxy.stack.buildFdSet(fds);
                fds.wait(0);
                proxy.stack.process(fds);
                return done();
            },
            ms);
    }
    // Null when nothing comes in time, so a short `ms` also serves to show that silence follows.
    // Messages come in the order of arrival and none is skipped.
    std::unique_ptr<SipMessage> next(int ms = 3000) {
        std::unique_ptr<SipMessage> message;
        until([&] { return (message = proxy.next()) != nullptr; }, ms);
        return message;
    }
    // The place becomes the To tag. Each new tag makes another dialog out of the same INVITE, as
    // if a proxy had forked it; an empty one leaves the tag as makeResponse() set it.
    void answer(const SipMessage& request, int code, const char* place = "", bool withSdp = false) {
        auto response = makeResponse(request, code);
        if (*place) response->header(h_To).setParam("tag", place);
        if (withSdp) {
            const SdpContents body = sdp(5000);
            response->setContents(&body);
        }
        NameAddr contact("<sip:127.0.0.1>");
        Uri uri = contact.uri();
        // The Contact leads back to the proxy's port, so the ACK, the BYE and later requests
        // arrive where next() finds them.
        uri.setPort(proxy.transport->port());
        contact.setUri(uri);
        response->header(h_Contacts).push_back(contact);
        proxy.stack.send(std::move(response), &proxy);
    }

    /// RFC 3261 13.2.2.4, for a place that answers too late: without a word to the application.
    void expectHungUp(const char* place) {
        log.heard.clear();
        // As a proxy passes it on, whatever else it has answered.
        const auto late = makeResponse(*invite, 200);
        late->header(h_To).setParam("tag", place);
        late->header(h_Contacts)
            .push_back(NameAddr("<sip:127.0.0.1:" + std::to_string(proxy.transport->port()) + ">"));
        // Sent past the transactions, since that of the INVITE may have ended with another final
        // answer.
        proxy.stack.sendRaw(invite->getSource(), late->toWire());
        const auto ack = next();
        ASSERT_EQ(ack ? ack->method() : UNKNOWN, ACK) << place;
        EXPECT_EQ(ack->header(h_To).param("tag"), place);
        // The ACK of a 200 is a request of its own, but has the number of the INVITE that it
        // confirms.
        EXPECT_EQ(ack->header(h_CSeq).sequence(), invite->header(h_CSeq).sequence());
        const auto bye = next();
        ASSERT_EQ(bye ? bye->method() : UNKNOWN, BYE) << place;
        EXPECT_EQ(bye->header(h_To).param("tag"), place);
        proxy.stack.sendRaw(invite->getSource(), late->toWire());  // the ACK was lost
        const auto ackAgain = next();
        EXPECT_EQ(ackAgain ? ackAgain->method() : UNKNOWN, ACK) << place;
        // Answered only now, so the repeated 200 came while the BYE was still open. It earned
        // another ACK and no second BYE.
        answer(*bye, 200);
        EXPECT_FALSE(next(50));
        EXPECT_EQ(log.heard, "");
    }

    UserAgent alice;
    Peer proxy;
    CallLog log;
    std::unique_ptr<SipMessage> invite;
};

TEST_F(ForkTest, TwoPlacesAnswerAndAThirdRings) {
    for (const char* place : {"a", "b", "c"}) answer(*invite, 180, place);
    answer(*invite, 200, "a", true);
    answer(*invite, 200, "b", true);
    ASSERT_TRUE(until([&] { return log.count("connected200") == 2; }));
    EXPECT_EQ(log.heard,
              "new180 provisional180 new180 provisional180 new180 provisional180 "
              "answer200 connected200 answer200 connected200");
    // Each of the two dialogs confirms its own 200.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(next()->method(), ACK);

    log.heard.clear();
    EXPECT_TRUE(until([&] { return log.has("lost"); }));  // 64 * T1 after the first answer
    // Only the third place is given up. The two connected calls go on and hear nothing.
    EXPECT_EQ(log.heard, "lost");
}

/// Whoever is called can name as many as he likes, and each costs all calls of the phone.
TEST_F(ForkTest, HearsOfSoManyPlacesAtMost) {
    const auto answerFrom = [&](int first, int code) {
        for (int i = first; i < first + 150; ++i) {
            answer(*invite, code, ("p" + std::to_string(i)).c_str(), code == 200);
        }
        // Places beyond the limit cause no event to wait for, so a fixed time is given to take
        // them all in.
        until([] { return false; }, 100);
    };
    answerFrom(0, 180);
    // 150 places ring, but only the first hundred become calls for the application.
    EXPECT_EQ(log.count("new180"), 100);
    answerFrom(1000, 200);  // the first of them counts, wherever it comes from
    // These tags are new and the limit is already used up, yet the first 200 must connect. The
    // other 149 are not reported as connected.
    EXPECT_EQ(log.count("connected200"), 1);
}

TEST_F(ForkTest, FollowsTheRouteOfTheAnswer) {
    for (const char* routing : {";lr", ""}) {
        SCOPED_TRACE(routing);
        Peer router;
        const std::string address = "sip:127.0.0.1:" + std::to_string(router.transport->port());
        // Like next(), but for the router: the inner condition pumps it while until() pumps Alice
        // and the proxy.
        const auto routed = [&] {
            std::unique_ptr<SipMessage> message;
            until([&] {
                FdSet fds;
                router.stack.buildFdSet(fds);
                fds.wait(0);
                router.stack.process(fds);
                return (message = router.next()) != nullptr;
            });
            return message;
        };
        answer(*invite, 180, "a");  // names no proxy
        auto response = makeResponse(*invite, 200);
        response->header(h_To).setParam("tag", "a");
        response->header(h_Contacts).push_back(this->address());
        // The early dialog had no route. The 200 brings one, and the ACK must already follow it.
        response->header(h_RecordRoutes).push_back(NameAddr("<" + address + routing + ">"));
        const SdpContents body = sdp(5000);
        response->setContents(&body);
        proxy.stack.send(std::move(response), &proxy);
        const auto ack = routed();
        ASSERT_EQ(ack ? ack->method() : UNKNOWN, ACK);
        const bool isLoose = *routing;
        // A loose router is named in a Route header and the request still addresses the Contact. A
        // strict one, without ";lr", takes the place of the request URI itself.
        EXPECT_EQ(ack->header(h_RequestLine).uri(), isLoose ? this->address().uri() : Uri(address));

        // RFC 3261 12.2.2: only lower numbers are out of order.
        for (const MethodTypes method : {INFO, BYE}) {
            auto request = router.request(method, alice.transport->tuple());
            // Requests from the far side see the dialog turned round: the To of our ACK, with its
            // tag, is their From.
            request->header(h_From) = ack->header(h_To);
            request->header(h_To) = ack->header(h_From);
            request->header(h_CallID) = ack->header(h_CallID);
            router.stack.send(std::move(request), &router);
            const char* const heard = method == INFO ? "info" : "terminated:RemoteBye";
            EXPECT_TRUE(until([&] { return log.has(heard); }));
        }
        log.heard.clear();
        // The call has ended with the BYE, so the other kind of routing needs a new INVITE.
        call();
    }
}

TEST_F(ForkTest, StaysWithTheOutboundProxyInsideTheCall) {
    alice.profile->setOutboundProxy(address().uri());
    alice.profile->setForceOutboundProxyOnAllRequestsEnabled(true);
    const SdpContents offer = sdp(4000);
    alice.dum->send(alice.dum->makeInviteSession(
        NameAddr("<sip:bob@example.com>"), std::make_shared<UserProfile>(alice.profile), &offer));
    // Replaces the INVITE of the fixture, which left before the outbound proxy was set.
    invite = next();
    auto response = makeResponse(*invite, 200);
    response->header(h_To).setParam("tag", "a");
    // A host that can never be resolved, and no Record-Route either. The ACK arrives only if it
    // goes through the outbound proxy.
    response->header(h_Contacts).push_back(NameAddr("<sip:bob@nowhere.invalid>"));
    const SdpContents body = sdp(5000);
    response->setContents(&body);
    proxy.stack.send(std::move(response), &proxy);
    const auto ack = next();
    EXPECT_EQ(ack ? ack->method() : UNKNOWN, ACK);
}

TEST_F(ForkTest, ShutsDownWhileAnotherPlaceStillRings) {
    struct Done : DumShutdownHandler {
        void onDumCanBeDeleted() override { isDone = true; }
        bool isDone = false;
    } done;
    answer(*invite, 180, "a");
    answer(*invite, 180, "b");
    answer(*invite, 200, "a", true);
    ASSERT_TRUE(until([&] { return log.has("connected200"); }));
    EXPECT_EQ(next()->method(), ACK);
    log.heard.clear();
    // One call is connected and one still rings. The first has to be ended by a BYE, the second
    // has nothing to send and must not hold up the end.
    alice.dum->shutdown(&done);
    const auto bye = next();
    ASSERT_TRUE(bye);
    answer(*bye, 200);
    // Waiting for the fork would take 64 * 20 = 1280 ms from the first answer, so the limit of
    // 1000 ms would notice it.
    EXPECT_TRUE(until([&] { return done.isDone; }, 1000));  // before the fork would be given up
    EXPECT_EQ(log.count("terminated:LocalBye"), 1u);
    // Each dialog hears its end once, the ringing one as lost and the connected one as hung up.
    EXPECT_EQ(log.count("lost"), 1u);
}

TEST_F(ForkTest, TheCancelCrossesTheAnswer) {
    answer(*invite, 180, "a");
    ASSERT_TRUE(until([&] { return log.has("provisional"); }));
    log.call->end();
    const auto cancel = next();
    ASSERT_TRUE(cancel);
    EXPECT_EQ(cancel->method(), CANCEL);
    // The 200 to the CANCEL says only that it was received. The INVITE is answered with its own
    // 200 next, so the call stands and has to be confirmed and then hung up.
    answer(*cancel, 200);
    answer(*invite, 200, "a", true);
    EXPECT_EQ(next()->method(), ACK);
    const auto bye = next();
    ASSERT_TRUE(bye);
    EXPECT_EQ(bye->method(), BYE);
    // The call is over for the application, also when nobody answers the BYE.
    ASSERT_TRUE(until([&] { return log.has("terminated"); }));
    // The reason is what the application asked for, although a BYE ended the call on the wire.
    EXPECT_TRUE(log.has("terminated:LocalCancel"));
    // The BYE stays unanswered, so the session goes when that request times out, after 400 ms
    // here.
    EXPECT_TRUE(until([&] { return !log.call.isValid(); }));
}

TEST_F(ForkTest, HangsUpWhoeverAnswersAfterTheCall) {
    for (const char* place : {"b", "a"}) answer(*invite, 180, place);
    // A 199 says that this one early dialog is over, while the INVITE goes on for the others. A
    // 200 from there must still be hung up although its dialog is gone.
    answer(*invite, 199, "b");
    answer(*invite, 200, "a", true);
    ASSERT_TRUE(until([&] { return log.has("connected200"); }));
    EXPECT_EQ(next()->method(), ACK);
    expectHungUp("b");  // it had said that it refuses

    log.call->end();
    const auto bye = next();
    ASSERT_TRUE(bye);
    answer(*bye, 200);
    ASSERT_TRUE(until([&] { return log.has("terminated:LocalBye"); }));
    expectHungUp("c");  // it never rang
}

TEST_F(ForkTest, HangsUpWhoeverAnswersAfterTheCancel) {
    answer(*invite, 180, "a");
    ASSERT_TRUE(until([&] { return log.has("provisional"); }));
    log.call->end();
    const auto cancel = next();
    ASSERT_TRUE(cancel);
    answer(*cancel, 200);
    // The 487 closes the INVITE and with it the call; the place below answers when nothing of it
    // is left for the application.
    answer(*invite, 487, "a");
    ASSERT_TRUE(until([&] { return log.has("terminated:LocalCancel") && !log.call.isValid(); }));
    expectHungUp("b");

    // Whoever is called can go on like this for ever, and leave each BYE without an answer.
    std::set<std::string> hungUp;
    // Notes who was sent an ACK or a BYE. Being a set, it counts a place once, however many
    // requests or repeats it gets.
    const auto listen = [&](int ms) {
        const auto request = next(ms);
        if (request) hungUp.insert(std::string(request->header(h_To).param("tag")));
        return request != nullptr;
    };
    for (std::size_t i = 0; i < 150; ++i) {
        const auto late = makeResponse(*invite, 200);
        late->header(h_To).setParam("tag", "p" + std::to_string(i));
        late->header(h_Contacts).push_back(address());
        proxy.stack.sendRaw(invite->getSource(), late->toWire());
        // Takes one late answer at a time: the next is sent when this one has brought a request,
        // which keeps the socket from overflowing. Once a hundred have been heard, the remaining
        // fifty are sent without waiting.
        while (hungUp.size() <= i && hungUp.size() < 100 && listen(3000)) {
        }
    }
    // Collects what is still on its way until 50 ms pass in silence, so a place beyond the hundred
    // would be seen.
    while (listen(50)) {
    }
    EXPECT_EQ(hungUp.size(), 100u);
}

TEST_F(ForkTest, ACancelWaitsForAnyResponse) {
    // No response has come, so there is no session to end. The dialog set is found by the Call-ID
    // and our own tag, which the INVITE alone determines.
    const DialogSetId ours(invite->header(h_CallID).value(), invite->header(h_From).param("tag"));
    alice.dum->findAppDialogSet(ours)->end("changed my mind");
    EXPECT_FALSE(next(100));  // RFC 3261 9.1
    // A 100 makes no dialog, yet it shows that the INVITE has arrived, and that is all the CANCEL
    // was waiting for.
    answer(*invite, 100);
    const auto cancel = next();
    ASSERT_TRUE(cancel);
    EXPECT_EQ(cancel->method(), CANCEL);
    EXPECT_EQ(cancel->header(h_Reasons).front().param("text"), "changed my mind");
    answer(*cancel, 200);
    answer(*invite, 487);
    ASSERT_TRUE(until([&] { return log.has("terminated"); }));
    // No dialog ever existed, hence no "new". The end is reported all the same, and once.
    EXPECT_EQ(log.heard, "terminated:LocalCancel");
}

TEST_F(ForkTest, ThePeerCancelsItsNewOffer) {
    answer(*invite, 200, "a", true);
    ASSERT_TRUE(until([&] { return log.has("connected200"); }));
    EXPECT_EQ(next()->method(), ACK);

    auto offer = proxy.request(INVITE, alice.transport->tuple());
    // The far side speaks now, so From and To of the first INVITE change places, and the tag it
    // had answered with is put in.
    offer->header(h_From) = invite->header(h_To);
    offer->header(h_From).setParam("tag", "a");
    offer->header(h_To) = invite->header(h_From);
    offer->header(h_CallID) = invite->header(h_CallID);
    const SdpContents body = sdp(5002, 2);
    offer->setContents(&body);
    // Copied before the offer is moved away, since a CANCEL finds its INVITE by the same Via,
    // Call-ID and number.
    auto cancel = std::make_unique<SipMessage>(*offer);
    proxy.stack.send(std::move(offer), &proxy);
    ASSERT_TRUE(until([&] { return log.has("offer"); }));
    cancel->header(h_RequestLine).setMethod(CANCEL);
    cancel->header(h_CSeq) = CSeq(1, CANCEL);
    cancel->setContents(nullptr);
    proxy.stack.send(std::move(cancel), &proxy);
    // The two final answers may come in either order. A 100 is passed over, and a repeated 487
    // counts once.
    std::set<std::pair<MethodTypes, int>> answers;
    while (answers.size() < 2) {
        const auto response = next();
        ASSERT_TRUE(response);
        if (status(response) > 100) answers.insert({response->method(), status(response)});
    }
    EXPECT_TRUE(answers.contains({CANCEL, 200}) && answers.contains({INVITE, 487}));
    EXPECT_TRUE(log.call->isConnected());
    // The offer went with the CANCEL, so there is nothing left to answer, and the way is free for
    // one of our own.
    EXPECT_THROW(log.call->provideAnswer(sdp(4002, 2)), DialogUsage::Exception);
    log.call->provideOffer(sdp(4004, 2));
    EXPECT_EQ(next()->method(), INVITE);
}

TEST_F(ForkTest, GivesUpANewOfferThatNobodyAnswers) {
    alice.profile->setDefaultStaleReInviteTime(1);
    answer(*invite, 200, "a", true);
    ASSERT_TRUE(until([&] { return log.has("connected200"); }));
    EXPECT_EQ(next()->method(), ACK);
    log.call->provideOffer(sdp(4002, 2));
    const auto offer = next();
    ASSERT_TRUE(offer);
    // The 100 stops the repeats of the INVITE but settles nothing, so only the stale time set
    // above can bring the CANCEL.
    answer(*offer, 100);
    const auto cancel = next();
    ASSERT_TRUE(cancel);
    EXPECT_EQ(cancel->method(), CANCEL);
    answer(*cancel, 200);
    answer(*offer, 487);
    // Giving up is told as a refused offer; the call itself goes on with what was agreed before.
    EXPECT_TRUE(until([&] { return log.has("rejected487"); }));
    EXPECT_TRUE(log.call->isConnected());
}

TEST_F(ForkTest, HearsAnAnswerWhateverIsBrokenInIt) {
    // The broken header costs no more than itself: a 407 that cannot be used is still a refusal,
    // and a 200 whose route is unreadable still connects.
    const struct {
        int code;
        const char* header;
        const char* heard;
    } cases[] = {
        {407, "Proxy-Authenticate: Digest realm=\"a\tb\", nonce=\"1\"",
         "failure407 terminated:Rejected"},
        {200, "Record-Route: <sip:>", "new200 answer200 connected200"},
    };
    alice.profile->setDigestCredential("r", "alice", "secret");
    for (const auto& test : cases) {
        // The log is empty only before the first case, which uses the INVITE of the fixture. The
        // second needs its own.
        if (!log.heard.empty()) call();
        log.heard.clear();
        const auto response = makeResponse(*invite, test.code);
        const SdpContents body = sdp(5000);
        response->setContents(&body);
        response->header(h_Contacts).push_back(address());
        std::string text = response->toWire();
        // Put into the finished text at the start of the Call-ID line, so it becomes a header line
        // of its own and arrives exactly as written.
        text.insert(text.find("Call-ID"), std::string(test.header) + "\r\n");
        proxy.stack.sendRaw(invite->getSource(), text);
        EXPECT_TRUE(until([&] { return log.heard == test.heard; })) << log.heard;
    }
}

TEST_F(ForkTest, ACancelledCallIsNotMadeAgain) {
    alice.profile->setDigestCredential("r", "alice", "secret");
    const DialogSetId ours(invite->header(h_CallID).value(), invite->header(h_From).param("tag"));
    alice.dum->findAppDialogSet(ours)->end();
    auto challenge = makeResponse(*invite, 407);
    // The realm matches the credential above, so without the end() this challenge would be
    // answered by a second INVITE.
    challenge->header(h_ProxyAuthenticates)
        .push_back(Auth(Received{"Digest realm=\"r\", nonce=\"1\""}));
    proxy.stack.send(std::move(challenge), &proxy);
    ASSERT_TRUE(until([&] { return log.has("terminated"); }));
    EXPECT_EQ(log.heard, "terminated:LocalCancel");
    EXPECT_FALSE(next(50));
}

// Agrees to every target, so what the tests see is the dialog layer's own choice of when to try
// another.
struct Follower : RedirectHandler {
    void onRedirectReceived(AppDialogSetHandle, const SipMessage&) override {}
    bool onTryingNextTarget(AppDialogSetHandle, SipMessage&, const NameAddr&) override {
        return true;
    }
};

TEST_F(ForkTest, TriesOtherTargetsOnlyWhileACallIsWanted) {
    Follower follower;
    alice.dum->setRedirectHandler(&follower);
    // The first target either takes the call or only rings. In both rounds a failure follows that
    // must not be mistaken for a reason to try the second.
    for (const bool isAnswered : {true, false}) {
        SCOPED_TRACE(isAnswered);
        if (!isAnswered) call();
        log.heard.clear();
        auto moved = makeResponse(*invite, 302);
        for (const char* user : {"one", "two"}) {
            NameAddr target = address();
            Uri uri = target.uri();
            uri.setUser(user);
            target.setUri(uri);
            moved->header(h_Contacts).push_back(target);
        }
        proxy.stack.send(std::move(moved), &proxy);
        const auto second = next();
        ASSERT_TRUE(second);
        EXPECT_EQ(second->header(h_RequestLine).uri().user(), "one");
        answer(*second, isAnswered ? 200 : 180, "a", isAnswered);
        ASSERT_TRUE(until([&] { return log.has(isAnswered ? "connected" : "provisional"); }));
        if (isAnswered) {
            EXPECT_EQ(next()->method(), ACK);
            log.call->provideOffer(sdp(4002, 2));
            // This refuses a new offer inside the call, not the call, so "two" stays untried.
            answer(*next(), 488);
            EXPECT_TRUE(until([&] { return log.has("rejected488"); }));
        } else {
            log.call->end();
            answer(*next(), 200);  // the CANCEL
            // The 487 is the result of our own CANCEL; trying "two" now would call somebody after
            // the user gave up.
            answer(*second, 487, "a");
            EXPECT_TRUE(until([&] { return log.has("terminated:LocalCancel"); }));
        }
        // An INVITE to the second target would turn up here, as both targets lead to this proxy.
        EXPECT_FALSE(next(50));
    }
}

TEST_F(ForkTest, FollowsARedirection) {
    Follower follower;
    alice.dum->setRedirectHandler(&follower);
    answer(*invite, 180, "a");
    answer(*invite, 302, "a");
    const auto second = next();
    ASSERT_TRUE(second);
    EXPECT_EQ(second->method(), INVITE);
    EXPECT_EQ(second->header(h_RequestLine).uri().port(), proxy.transport->port());
    answer(*second, 486, "b");
    EXPECT_TRUE(until([&] { return log.has("terminated"); }));
    // The dialog that rang belonged to the first INVITE and is lost with it, before the second
    // target fails. Only that last failure ends the call.
    EXPECT_EQ(log.heard, "new180 provisional180 redirected302 lost failure486 terminated:Rejected");
}

TEST_F(ForkTest, FollowsARedirectionThroughTheOutboundProxy) {
    Follower follower;
    alice.dum->setRedirectHandler(&follower);
    alice.profile->setOutboundProxy(address().uri());
    auto moved = makeResponse(*invite, 302);
    // The host cannot be resolved, so the new INVITE arrives here only by way of the outbound
    // proxy, while its request URI still names the target.
    moved->header(h_Contacts).push_back(NameAddr("<sip:carol@nowhere.invalid>"));
    proxy.stack.send(std::move(moved), &proxy);
    const auto second = next();
    ASSERT_TRUE(second);
    EXPECT_EQ(second->header(h_RequestLine).uri().host(), "nowhere.invalid");
}

struct TcpForkTest : ForkTest {
    TcpForkTest() : ForkTest(TransportType::TCP) {}
};

/// RFC 3261 18.2.2: a server opens another connection for its answer, if it can.
TEST_F(TcpForkTest, ALostConnectionEndsTheCallWhenTheAnswerHasNoOtherWay) {
    for (const char* seenAt : {"127.0.0.1", "192.0.2.1"}) {
        SCOPED_TRACE(seenAt);
        log.heard.clear();
        const auto ringing = makeResponse(*invite, 180);
        ringing->header(h_To).setParam("tag", "a");
        ringing->header(h_Contacts).push_back(address());
        ringing->header(h_Vias).front().setParam("received", seenAt);
        proxy.stack.sendRaw(invite->getSource(), ringing->toWire());
        ASSERT_TRUE(until([&] { return log.has("provisional180"); }));
        proxy.stack.closeConnections(proxy.transport);
        // Silence for 200 ms means that the call goes on waiting. A CANCEL comes over a new
        // connection, since the old one has just been closed.
        const auto cancel = next(200);
        // Compared as a string_view, because two char pointers would be compared by address and
        // not by text.
        const bool isLost = seenAt != std::string_view("127.0.0.1");
        EXPECT_EQ(cancel ? cancel->method() : UNKNOWN, isLost ? CANCEL : UNKNOWN);
        EXPECT_EQ(log.has("failure503 terminated:Error"), isLost) << log.heard;
        call();
    }
}

}  // namespace
}  // namespace resip
