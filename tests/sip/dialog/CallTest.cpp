// Calls between two user agents of our own.

#include <gtest/gtest.h>

#include "OwnNetwork.h"
#include "base/Timer.h"
#include "sip/CallLog.h"
#include "sip/SubscriptionLog.h"
#include "sip/UserAgent.h"

namespace resip {
namespace {

// Alice calls and Bob is called, each with a log that records its callbacks as words and can run
// an action on one of them. Tests replace entries of `on` to change how a side behaves.
class CallTest : public testing::Test {
protected:
    CallTest() {
        alice.dum->setInviteSessionHandler(&caller);
        bob.dum->setInviteSessionHandler(&callee);
        // Serves the first offer and later ones alike: inside a call the answer alone is enough,
        // and only a call not yet accepted needs accept() as well.
        callee.on["offer"] = [this] {
            callee.call->provideAnswer(sdp(4002));
            if (!callee.incoming->isAccepted()) callee.incoming->accept();
        };
    }

    void invite(const SdpContents* offer) {
        alice.dum->send(alice.dum->makeInviteSession(bob.address(), offer));
    }
    // Both logs start empty afterwards, so a test that begins with this compares only what happens
    // inside the call.
    void connect() {
        const SdpContents offer = sdp(4000);
        invite(&offer);
        ASSERT_TRUE(until([&] { return callee.has("connected") && caller.has("connected"); }));
        caller.heard.clear();
        callee.heard.clear();
    }
    bool until(const std::function<bool()>& done, int ms = 5000) {
        return drive({&alice, &bob}, done, ms);
    }
    bool bothEnd() {
        return until([&] { return caller.has("terminated") && callee.has("terminated"); });
    }

    UserAgent alice, bob;
    CallLog caller, callee;
};

TEST_F(CallTest, RingsTalksAndEnds) {
    callee.on["new"] = [&] { callee.incoming->provisional(); };
    const SdpContents offer = sdp(4000);
    invite(&offer);
    ASSERT_TRUE(until([&] { return callee.has("connected") && caller.has("connected"); }));
    // The number after a word is the status of the response that brought it. The callee hears
    // requests and its own acceptance, so its words have none.
    EXPECT_EQ(caller.heard, "new180 provisional180 answer200 connected200");
    EXPECT_EQ(callee.heard, "new offer connected");
    EXPECT_EQ(caller.call->remoteSdp().session().media().front().port, 4002);
    EXPECT_EQ(callee.call->localSdp().session().media().front().port, 4002);

    // Nothing is pumped between this and the next check, so a "terminated" there could only have
    // come from within end() itself.
    caller.call->end("lunch");
    EXPECT_EQ(caller.heard.find("terminated"), std::string::npos) << "no callback inside a call";
    ASSERT_TRUE(bothEnd());
    EXPECT_TRUE(caller.has("terminated:LocalBye"));
    EXPECT_TRUE(callee.has("terminated:RemoteBye"));
    // The handles outlive the last callback by a while. The result is ignored here because the two
    // checks below tell which side failed.
    until([&] { return !caller.call.isValid() && !callee.call.isValid(); });
    EXPECT_FALSE(caller.call.isValid());
    EXPECT_FALSE(callee.call.isValid());
}

TEST_F(CallTest, EndsBeforeItIsAnswered) {
    struct Case {
        const char* what;
        std::function<void()> atCallee;
        std::function<void()> atCaller;
        const char* caller;
        const char* callee;
    };
    // A refusal ends as Rejected on both sides, whatever its code, and end() without a code
    // reaches the caller as 480. Only the cancelled call tells the sides apart: LocalCancel for
    // the one who gave up, RemoteCancel for the other.
    const Case cases[] = {
        {"busy",
         [&] { callee.incoming->reject(486); },
         {},
         "failure486 terminated:Rejected",
         "new terminated:Rejected"},
        {"hung up unanswered",
         [&] { callee.incoming->end(); },
         {},
         "failure480 terminated:Rejected",
         "new terminated:Rejected"},
        {"cancelled while it rings", [&] { callee.incoming->provisional(); },
         [&] { caller.call->end(); }, "new180 provisional180 terminated:LocalCancel",
         "new offer terminated:RemoteCancel"},
        {"moved",
         [&] {
             // Alice has no redirect handler here, so the 302 is a failure to her like any other
             // and the new target is not tried.
             ParserContainer<NameAddr> contacts;
             contacts.push_back(NameAddr("<sip:other@127.0.0.1:9>"));
             callee.incoming->redirect(contacts, 302, "lunch");
         },
         {},
         "failure302 terminated:Rejected",
         "new terminated:Rejected"},
    };
    const SdpContents offer = sdp(4000);
    // Without this the fixture would accept every call at once, and none of the cases could end
    // before an answer.
    callee.on.erase("offer");
    for (const Case& test : cases) {
        SCOPED_TRACE(test.what);
        caller.heard.clear();
        callee.heard.clear();
        callee.on["new"] = test.atCallee;
        // Calling an empty std::function throws, so a case without an action gets one that does
        // nothing. It also displaces the action of the case before, which would otherwise hang up
        // again.
        caller.on["provisional"] = test.atCaller ? test.atCaller : [] {};
        invite(&offer);
        EXPECT_TRUE(bothEnd());
        EXPECT_EQ(caller.heard, test.caller);
        EXPECT_EQ(callee.heard, test.callee);
    }
    // Left from the last case: the text given to redirect() travelled in the response and was kept
    // by the caller's log.
    EXPECT_EQ(caller.reason, "SIP;text=lunch");
}

TEST_F(CallTest, EndsBeforeItsInviteLeaves) {
    // Counts in a variable of the test, because the object itself is gone by the time its deletion
    // is to be checked.
    class Marked final : public AppDialogSet {
    public:
        Marked(DialogUsageManager& dum, int& deleted) : AppDialogSet(dum), mDeleted(deleted) {}
        ~Marked() override { ++mDeleted; }

    private:
        int& mDeleted;
    };
    int deleted = 0;
    const SdpContents offer = sdp(4000);
    // The test never deletes it. Once handed to makeInviteSession() it is the dialog layer that
    // has to, exactly once, and the counter shows when.
    auto* const dialogs = new Marked(*alice.dum, deleted);
    // The returned INVITE is dropped unsent, so no transaction exists whose response or timeout
    // could clean up later.
    alice.dum->makeInviteSession(bob.address(), &offer, dialogs);
    // One dialog set carries one invitation. The refused second try must leave the set alive,
    // which is why the counter is still 0 after it.
    EXPECT_THROW(alice.dum->makeInviteSession(bob.address(), &offer, dialogs), DumException);
    EXPECT_EQ(deleted, 0);
    dialogs->end();
    EXPECT_TRUE(until([&] { return deleted == 1; })) << "nothing else comes that would wake it";
}

TEST_F(CallTest, HasTheContactOfTheRegistration) {
    alice.profile->setOverrideHostAndPort(Uri("sip:203.0.113.1:6000"));
    const SdpContents offer = sdp(4000);
    for (const std::string scheme : {"sip", "sips"}) {
        // Nothing is sent; only the Contact is read. The new UserProfile rests on Alice's and so
        // takes over the host and port set above.
        const auto invite =
            alice.dum->makeInviteSession(NameAddr("<" + scheme + ":bob@example.com>"),
                                         std::make_shared<UserProfile>(alice.profile), &offer);
        EXPECT_EQ(invite->header(h_Contacts).front().uri().text(),
                  scheme + ":alice@203.0.113.1:6000")
            << "over whichever transport it leaves";
    }
}

/// Neither knows the address by which others reach it, and no server tells.
TEST_F(CallTest, PassesTheNatsOfAPhoneAtHomeAndAServerInACloud) {
    const char* const network =
        "ip address add 203.0.113.7/32 dev lo && ip route add default dev lo &&"
        "nft 'table ip cloud {"
        " chain lead { type nat hook output priority -100; ip daddr 203.0.113.10 dnat to 10.9.9.1; "
        "};"
        " chain hide { type filter hook output priority 0; ct status dnat accept;"
        "  ip saddr 203.0.113.7 ip daddr 10.9.9.1 drop; }; }'";
    // The order matters: the commands change addresses, routes and filters, and run only once the
    // process is in a network of its own.
    if (!enterOwnNetwork() || std::system(network) != 0) GTEST_SKIP() << "needs nft";
    const auto moveTo = [](UserAgent& agent, const char* address) {
        TransportOptions options;
        options.interfaceText = address;
        agent.stack->setTransportInUse(agent.transport, false);
        agent.transport = agent.stack->addTransport(TransportType::UDP, 0, IpVersion::V4, options);
    };
    moveTo(alice, "203.0.113.7");
    moveTo(bob, kOwnAddress);
    // An address where nobody answers, as a phone behind a router would name it. Bob can reach
    // Alice only where her packets really came from.
    alice.profile->setOverrideHostAndPort(Uri("sip:192.168.1.20:5060"));

    const SdpContents offer = sdp(4000);
    const std::string port = std::to_string(bob.transport->port());
    alice.dum->send(
        alice.dum->makeInviteSession(NameAddr("<sip:bob@203.0.113.10:" + port + ">"), &offer));
    ASSERT_TRUE(until([&] { return callee.has("connected") && caller.has("connected"); }));
    // The caller keeps the address it dialled. Had it gone over to the one Bob is bound to, the
    // filter would have dropped its ACK.
    EXPECT_EQ(caller.call->remoteTarget().host(), "203.0.113.10");
    // The BYE goes from the server to the phone, the direction in which Alice's own Contact leads
    // nowhere.
    callee.call->end();
    EXPECT_TRUE(until([&] { return caller.has("terminated:RemoteBye"); }));
}

TEST_F(CallTest, CalleeMakesTheOffer) {
    // An INVITE without a body asks the callee for the offer, which then leaves in the 200. The
    // caller's answer follows in the ACK.
    callee.on["required"] = [&] {
        callee.call->provideOffer(sdp(4002));
        callee.incoming->accept();
    };
    caller.on["offer"] = [&] { caller.call->provideAnswer(sdp(4000)); };
    invite(nullptr);
    // Waiting for the callee is enough: it connects on the ACK, which the caller sends only after
    // its own side has the 200.
    ASSERT_TRUE(until([&] { return callee.has("connected"); }));
    EXPECT_EQ(caller.heard, "new200 offer connected200");
    EXPECT_EQ(callee.heard, "new required answer connected");
    EXPECT_EQ(callee.call->remoteSdp().session().media().front().port, 4000);
}

TEST_F(CallTest, NewOffersInsideACall) {
    connect();
    caller.call->provideOffer(sdp(4010, 2));
    // One offer may be open at a time. The second is refused on the spot and leaves the first
    // untouched, whose port 4010 arrives below.
    EXPECT_THROW(caller.call->provideOffer(sdp(4012, 3)), DialogUsage::Exception);
    ASSERT_TRUE(until([&] { return caller.has("answer200"); }));
    EXPECT_EQ(callee.call->remoteSdp().session().media().front().port, 4010);

    callee.heard.clear();
    // Only the port differs from the last offer; the second argument stays 2. The callee must
    // still hear of it.
    caller.call->provideOffer(sdp(4012, 2));
    // The caller's log was not cleared, so this answer is the second in it.
    ASSERT_TRUE(until([&] { return caller.count("answer200") == 2; }));
    EXPECT_EQ(callee.heard, "offer") << "some hold without a new version";

    callee.on["offer"] = [&] {
        // A success code is no refusal. The throw leaves the offer open, or the 488 on the next
        // line would have nothing to refuse.
        EXPECT_THROW(callee.call->reject(200), DialogUsage::Exception);
        callee.call->reject(488);
    };
    caller.call->provideOffer(sdp(4014, 3));
    ASSERT_TRUE(until([&] { return caller.has("rejected488"); }));
    EXPECT_TRUE(caller.call->isConnected());
    // A refused offer changes nothing: the description from before it, with port 4012, is still in
    // force, not 4014.
    EXPECT_EQ(callee.call->remoteSdp().session().media().front().port, 4012);

    // Both at once: one comes first after the waits of RFC 3261 14.1, then the other.
    callee.on["offer"] = [&] { callee.call->provideAnswer(sdp(4002, 9)); };
    caller.on["offer"] = [&] { caller.call->provideAnswer(sdp(4016, 9)); };
    caller.heard.clear();
    callee.heard.clear();
    caller.call->provideOffer(sdp(4016, 4));
    // Neither side has been pumped since the caller's offer, so the two INVITEs cross on the way
    // and each side meets the other's while its own is open.
    callee.call->provideOffer(sdp(4018, 4));
    // The side that made the call may wait up to 4 s before it tries again and the other up to 2
    // s, hence more than the usual 5 s.
    ASSERT_TRUE(until([&] { return caller.has("answer200") && callee.has("answer200"); }, 10000));
    // Losing the collision is settled by the repeated try and is no refusal for the application to
    // hear.
    EXPECT_FALSE(caller.has("rejected") || callee.has("rejected"));
}

TEST_F(CallTest, InfosAndMessagesGoOneByOne) {
    connect();
    callee.on["info"] = [&] { callee.call->acceptNIT(); };
    callee.on["message"] = [&] { callee.call->rejectNIT(415); };
    // All three are handed over without a pause. Each leaves when the one before has its answer,
    // so the order stays as written.
    caller.call->info(sdp(1));
    caller.call->message(sdp(2));
    caller.call->info(sdp(3));
    ASSERT_TRUE(until([&] { return caller.count("informed200") == 2; }));
    // The 415 belongs to the MESSAGE alone; the INFO queued behind it goes out all the same.
    EXPECT_EQ(caller.heard, "informed200 untold415 informed200");
    EXPECT_EQ(callee.heard, "info message info");
}

/// Some phones send what is typed during a call inside it.
TEST_F(CallTest, WhoeverReadsMessagesReadsThoseOfCalls) {
    struct : ServerPagerMessageHandler {
        void onMessageArrived(ServerPagerMessageHandle message, const SipMessage&) override {
            message->send(message->accept());
        }
    } reader;
    bob.profile->addSupportedMethod(MESSAGE);
    // The messages below carry SDP as a body, so that is the type Bob has to admit.
    bob.profile->addSupportedMimeType(MESSAGE, Mime("application", "sdp"));
    bob.dum->setServerPagerMessageHandler(&reader);
    connect();
    caller.call->message(sdp(1));
    caller.call->message(sdp(2));
    ASSERT_TRUE(until([&] { return caller.count("told200") == 2; }));
    caller.call->end();
    EXPECT_TRUE(bothEnd());
}

TEST_F(CallTest, NothingIsHeardAfterTheLastWord) {
    connect();
    // Takes the place of the fixture's answer, so the offer is still open when the BYE arrives.
    callee.on["offer"] = [] {};
    // Even from within the last callback the open offer can no longer be answered.
    callee.on["terminated:RemoteBye"] = [&] {
        EXPECT_THROW(callee.call->provideAnswer(sdp(4002, 2)), DialogUsage::Exception);
    };
    caller.call->info(sdp(1));
    caller.call->provideOffer(sdp(4010, 2));
    ASSERT_TRUE(until([&] { return callee.has("info") && callee.has("offer"); }));
    caller.call->end();
    ASSERT_TRUE(until([&] { return !caller.call.isValid() && !callee.call.isValid(); }));
    // An INFO and an offer were still without answers when the caller hung up. Whatever becomes of
    // them, no word of it may follow or precede the end in the log.
    EXPECT_EQ(caller.heard, "terminated:LocalBye");
    EXPECT_TRUE(callee.has("terminated:RemoteBye"));
}

TEST_F(CallTest, ReliableProvisionalResponses) {
    alice.profile->setUacReliableProvisionalMode(1);
    bob.profile->setUasReliableProvisionalMode(1);
    callee.on["offer"] = [&] {
        if (callee.incoming->isAccepted()) return;
        // Given before the first provisional response, so the answer already travels in the 183.
        callee.call->provideAnswer(sdp(4002));
        callee.incoming->provisional(183);
        callee.incoming->provisional(180);
        callee.incoming->accept();
    };
    const SdpContents offer = sdp(4000);
    invite(&offer);
    ASSERT_TRUE(until([&] { return callee.has("connected") && caller.has("connected"); }));
    // "answer183" and no "answer200" shows that the answer came reliably before the call was
    // taken. The 180 leaves no trace, as accept() follows it while the 183 still awaits its PRACK.
    EXPECT_EQ(caller.heard, "new183 provisional183 answer183 connected200");
}

TEST_F(CallTest, AnotherCallTakesItsPlace) {
    connect();
    UserAgent carol;
    CallLog third;
    carol.dum->setInviteSessionHandler(&third);
    const auto replaced = callee.call;
    const DialogId id = replaced->getAppDialog()->dialogId();
    // Whichever side the tags are named from.
    for (const auto& [local, remote] :
         {std::pair(id.set.localTag, id.remoteTag), std::pair(id.remoteTag, id.set.localTag)}) {
        // The same two tags are tried both ways round, since whoever names the call may see itself
        // or Bob as the local side.
        CallIdValue named(id.set.callId);
        named.setParam("local-tag", local);
        named.setParam("remote-tag", remote);
        EXPECT_EQ(bob.dum->findSession(named).first, replaced);
    }

    NameAddr target = bob.address();
    Uri uri = target.uri();
    // The tags are named as the receiver sees them: to-tag is Bob's own and from-tag is Alice's.
    // Embedded in the URI, the header ends up in the INVITE made from it.
    uri.addEmbeddedHeader(
        "Replaces", id.set.callId + ";to-tag=" + id.set.localTag + ";from-tag=" + id.remoteTag);
    target.setUri(uri);
    const SdpContents offer = sdp(4020);
    carol.dum->send(carol.dum->makeInviteSession(target, &offer));
    // The fixture's until() pumps only two agents, and Carol would stay silent with it.
    ASSERT_TRUE(drive({&alice, &bob, &carol}, [&] {
        return third.has("connected") && caller.has("terminated") && callee.has("terminated");
    }));
    EXPECT_TRUE(callee.has("terminated:Replaced"));
    EXPECT_TRUE(caller.has("terminated:RemoteBye"));
}

TEST_F(CallTest, IsTransferred) {
    UserAgent carol;
    CallLog third;
    Watcher progress;
    Source asked;
    carol.dum->setInviteSessionHandler(&third);
    third.on["offer"] = [&] {
        third.call->provideAnswer(sdp(4030));
        third.incoming->accept();
    };
    alice.dum->addClientSubscriptionHandler("refer", &progress);
    bob.dum->addServerSubscriptionHandler("refer", &asked);
    for (UserAgent* agent : {&alice, &bob}) agent->profile->addSupportedMethod(REFER);
    const auto identity = std::make_shared<UserProfile>(bob.profile);
    // The subscription is accepted first and then passed on with the new call, so that the
    // progress of the call to Carol is reported to Alice through it.
    callee.on["refer"] = [&] {
        callee.asked->send(callee.asked->accept(202));
        const SdpContents offer = sdp(4002);
        const auto invite =
            bob.dum->makeInviteSessionFromRefer(*callee.refer, identity, callee.asked, &offer);
        // The dialog set can be found before its INVITE is sent, and keeps the very profile it was
        // given.
        const auto dialogs = bob.dum->findAppDialogSet(DialogSetId(*invite));
        EXPECT_EQ(dialogs->getUserProfile(), identity);
        bob.dum->send(invite);
    };
    // Set before connect(), because the call takes its From when it is made. The parameter must
    // not show in Referred-By.
    alice.profile->setDefaultFrom(NameAddr("<sip:alice@example.com;rinstance=secret>"));
    connect();
    const auto first = callee.call;
    NameAddr target = carol.address();
    // A tag belongs to a dialog and means nothing in Refer-To, so it has to be gone when Bob reads
    // the header.
    target.setParam("tag", "as-in-peerAddress");
    alice.profile->setMethodParamInReferToEnabled(true);
    caller.call->refer(target);
    const std::initializer_list<UserAgent*> all = {&alice, &bob, &carol};
    ASSERT_TRUE(drive(all, [&] {
        return third.has("connected") && progress.heard.find("terminated") != std::string::npos;
    }));
    EXPECT_EQ(caller.heard, "referred202");
    EXPECT_FALSE(callee.refer->header(h_ReferTo).hasParam("tag"));
    EXPECT_EQ(callee.refer->header(h_ReferTo).uri().param("method"), "INVITE");
    EXPECT_FALSE(callee.refer->header(h_ReferredBy).uri().hasParam("rinstance"));
    // The first report comes with the subscription, the last carries the final status of the new
    // call and closes it.
    EXPECT_EQ(progress.heard,
              "new active:SIP/2.0 100 Trying\r\n terminated:noresource:SIP/2.0 200 OK\r\n ");
    // The old call is as alive as before.
    EXPECT_TRUE(first.isValid() && first->isConnected());

    caller.heard.clear();
    callee.on["quiet-refer"] = [&] { first->acceptReferNoSub(); };
    // The `false` asks for no subscription. Bob merely accepts, so no further call to Carol is
    // made and no progress follows.
    caller.call->refer(carol.address(), false);
    ASSERT_TRUE(drive(all, [&] { return caller.has("referred202"); }));
}

}  // namespace
}  // namespace resip
