// Calls that move from one peer to another, in both roles.

#include "CallingPhone.h"
#include "sip/Sipp.h"

namespace recon {
namespace {

// The peer is a sipp script here, which can send answers and reports that a second phone would
// not. Skipping in SetUp() keeps the test body from running.
class TransferTest : public testing::Test {
protected:
    void SetUp() override {
        if (!resip::Sipp::isInstalled()) GTEST_SKIP() << "sipp is not installed";
    }
    CallingPhone phone;
};

/// Alice talks with Bob. Carol takes whatever comes.
class ThreePhones : public testing::Test {
protected:
    ThreePhones() {
        for (CallingPhone* phone : {&bob, &carol}) {
            // Answers new calls as well as later offers, such as a hold. The pointer is captured
            // by value, because the loop variable is gone when the handler runs. A test changes
            // the behaviour by assigning to the same key again.
            phone->manager->on["incoming"] =
                phone->manager->on["offer"] = [phone] { phone->answer(); };
        }
        call = alice.call(bob.port());
        // An ASSERT cannot stand in a constructor, as it returns from the function, so a failure
        // here does not stop the test.
        EXPECT_TRUE(wait([&] { return bob.manager->has("connected"); })) << bob.manager->heard;
    }
    // All three phones are driven here, since a phone left out would not handle its messages. With
    // a condition that is never true it just lets them run for the given time.
    bool wait(const std::function<bool()>& done, int ms = 5000) {
        return resip::drive({&alice.sip, &bob.sip, &carol.sip}, done, ms);
    }
    // The user part is carol for whichever phone is given; the port alone decides who is reached.
    static resip::NameAddr addressOf(const CallingPhone& phone) {
        return resip::NameAddr("<sip:carol@127.0.0.1:" + std::to_string(phone.port()) + ">");
    }

    CallingPhone alice, bob, carol;
    ParticipantHandle call = 0;
};

TEST_F(ThreePhones, OneSendsAnotherToTheThird) {
    // Kept now, because asked names another participant once the refer has come in.
    const auto atBob = bob.manager->asked;
    bob.manager->on["refer"] = [&] { bob.answer(); };
    alice.manager->redirectParticipant(call, addressOf(carol));
    EXPECT_TRUE(wait([&] { return alice.manager->has("moved"); })) << alice.manager->heard;
    // The whole log is compared, so it also shows that Alice's first call was not terminated by
    // the transfer.
    EXPECT_EQ(alice.manager->heard, "new connected moving moved");
    EXPECT_TRUE(carol.manager->has("connected"));
    // The application at Bob decides what becomes of the first call.
    EXPECT_NE(bob.manager->asked, atBob);
    EXPECT_TRUE(bob.manager->getInviteSession(atBob).isValid());
}

TEST_F(ThreePhones, TheOtherDoesNotWantTo) {
    // The code given here travels back to Alice and shows up in her "unmoved486". At Bob just the
    // participant made for the refer ends, and the first call goes on.
    bob.manager->on["refer"] = [&] { bob.manager->rejectParticipant(bob.manager->asked, 486); };
    alice.manager->redirectParticipant(call, addressOf(carol));
    EXPECT_TRUE(wait([&] { return alice.manager->has("unmoved"); })) << alice.manager->heard;
    EXPECT_EQ(alice.manager->heard, "new connected moving unmoved486");
    EXPECT_EQ(bob.manager->heard, "incoming connected refer terminated:Rejected486 destroyed");
    EXPECT_EQ(carol.manager->heard, "");
}

TEST_F(ThreePhones, OneAsksForCallsWithoutEnd) {
    // While he is friendly, Bob follows such a refer without telling his application, and there
    // would be nothing to count.
    bob.manager->isFriendly = false;
    // Tells whether Bob's application heard of this very request. The counter lives in the lambda
    // and grows with each call, hence mutable. No handler is set for "refer", so the requests stay
    // undecided and pile up.
    auto ask = [&, asked = std::size_t{0}]() mutable {
        alice.manager->getInviteSession(call)->refer(addressOf(carol), false);
        ++asked;
        const bool isHeard = wait([&] { return bob.manager->count("refer") == asked; }, 300);
        wait([] { return false; }, 5);  // until the answer is there
        return isHeard;
    };
    for (int i = 0; i < 50; ++i) ASSERT_TRUE(ask()) << i;
    // With 50 undecided, the 51st is not passed on: the count stays at 50 and the wait runs out
    // after 300 ms.
    EXPECT_FALSE(ask());
}

TEST_F(ThreePhones, OneAsksTheThirdFirst) {
    const auto atCarol = alice.call(carol.port());
    ASSERT_TRUE(wait([&] { return carol.manager->has("connected"); })) << carol.manager->heard;
    bob.manager->on["refer"] = [&] { bob.answer(); };
    // Bob's new call names the one it replaces, so Carol hears "replacing" and not "incoming". The
    // handler from the constructor would not answer it.
    carol.manager->on["replacing"] = [&] { carol.answer(); };
    alice.manager->redirectToParticipant(call, atCarol);
    EXPECT_TRUE(wait([&] {
        return alice.manager->has("moved") && alice.manager->has("destroyed");
    })) << alice.manager->heard;
    // This is the call with Carol, whose place Bob has taken. The one with Bob is left for the
    // application to end.
    EXPECT_EQ(alice.manager->count("terminated"), 1u);
    // Once for Alice's call and once for Bob's.
    EXPECT_EQ(carol.manager->count("connected"), 2u) << carol.manager->heard;
    EXPECT_TRUE(carol.manager->has("terminated:Replaced")) << carol.manager->heard;
}

/// The transfer waits for Bob's answer to a hold, and Carol is gone by then.
TEST_F(ThreePhones, TheThirdHangsUpAtTheLastMoment) {
    const auto atCarol = alice.call(carol.port());
    ASSERT_TRUE(wait([&] { return carol.manager->has("connected"); })) << carol.manager->heard;
    // Takes the place of the handler that answers at once. Bob's answer stays out until the test
    // gives it, and Carol hangs up in between.
    bob.manager->on["offer"] = [&] { carol.manager->destroyParticipant(carol.manager->asked); };
    // Taking the device out of the conversation puts Bob on hold, which sends him the offer.
    alice.manager->removeParticipant(alice.conversation, alice.device);
    ASSERT_TRUE(wait([&] { return bob.manager->has("offer"); })) << bob.manager->heard;
    alice.manager->redirectToParticipant(call, atCarol);
    // Alice must know that Carol is gone before Bob answers, or the transfer could still start.
    ASSERT_TRUE(wait([&] { return alice.manager->has("terminated"); })) << alice.manager->heard;
    bob.answer();
    // 481 is SIP's code for a call that does not exist. It is reported by Alice's own side, as Bob
    // never got a refer.
    EXPECT_TRUE(wait([&] { return alice.manager->has("unmoved481"); })) << alice.manager->heard;
    EXPECT_FALSE(bob.manager->has("refer"));
}

TEST_F(ThreePhones, OneConnectsACallerWhoHidesHisNumber) {
    // The constructor gives handlers to Bob and Carol only, so Alice needs her own to take a call.
    alice.manager->on["incoming"] = [&] { alice.answer(); };
    bob.manager->on["refer"] = [&] { bob.answer(); };
    carol.manager->on["replacing"] = [&] { carol.answer(); };
    OutgoingCallOptions options;
    options.anonymous = true;
    carol.call(alice.port(), options);
    // The first is her call to Bob, the second the one from Carol, which asked now names.
    ASSERT_TRUE(wait([&] { return alice.manager->count("connected") == 2; }));
    alice.manager->redirectToParticipant(call, alice.manager->asked);
    EXPECT_TRUE(wait([&] { return alice.manager->has("moved"); })) << alice.manager->heard;
}

/// Who wants the place of another call and has no common codec with us leaves it alone.
TEST_F(ThreePhones, ReplacesOnlyWhatItCanGoOnWith) {
    carol.manager->on["replacing"] = [&] { carol.answer(); };
    const auto atCarol = alice.call(carol.port());
    ASSERT_TRUE(wait([&] { return carol.manager->has("connected"); })) << carol.manager->heard;
    OutgoingCallOptions options;
    // The ids are read at Alice but have to fit at Carol, who sees the tags the other way round.
    // Alice's remote tag is Carol's own, so it goes before Alice's local one.
    const auto talk = alice.manager->getInviteSession(atCarol)->getAppDialog()->dialogId();
    options.replaces = {talk.set.callId, talk.remoteTag, talk.set.localTag};
    // Bob's call now waits for the offer that the test hands over below.
    bob.manager->writesOffers = true;
    const auto second = bob.call(carol.port(), options);
    // The only format offered is one that Carol does not share. Her handler says yes to the
    // replacement, and still it must end with 488 and leave her call with Alice as it was.
    bob.manager->provideAppSpecifiedOffer(
        second, resip::SdpContents("v=0\r\no=- 7 1 IN IP4 127.0.0.1\r\ns=-\r\n"
                                   "c=IN IP4 127.0.0.1\r\nt=0 0\r\nm=audio 5000 RTP/AVP 15\r\n"));
    EXPECT_TRUE(wait([&] { return bob.manager->has("terminated"); })) << bob.manager->heard;
    EXPECT_TRUE(bob.manager->has("terminated:Rejected488")) << bob.manager->heard;
    EXPECT_FALSE(carol.manager->has("terminated:Replaced"));
    EXPECT_TRUE(alice.manager->getInviteSession(atCarol)->isConnected());
}

/// Our server moves calls without asking; a stranger must not make the phone dial.
TEST_F(ThreePhones, TheServerMovesTheCall) {
    const auto atBob = bob.manager->asked;
    // In the first round Carol refuses, so that Bob has to return to Alice.
    carol.manager->on["incoming"] = [&] {
        carol.manager->rejectParticipant(carol.manager->asked, 486);
    };
    // Goes through the session itself and not through redirectParticipant(). It is used three
    // times: Carol refuses, Carol answers, and Bob is no longer friendly.
    const auto refer = [&] {
        alice.manager->getInviteSession(call)->refer(addressOf(carol), false);
    };
    refer();
    EXPECT_TRUE(wait([&] { return carol.manager->has("destroyed"); })) << carol.manager->heard;
    // Carol's end comes before Bob has dealt with her refusal, so he gets a little more time
    // before his log is read.
    wait([] { return false; }, 50);
    EXPECT_EQ(bob.manager->heard, "incoming connected");  // back at Alice
    ASSERT_TRUE(bob.manager->getInviteSession(atBob).isValid());
    // All phones share one address, so the port tells whom Bob is talking to.
    EXPECT_EQ(bob.manager->getInviteSession(atBob)->remoteTarget().port(), alice.port());

    carol.manager->on["incoming"] = [&] { carol.answer(); };
    refer();
    EXPECT_TRUE(wait([&] { return carol.manager->has("connected"); })) << carol.manager->heard;
    // The same handle now leads to Carol. The application keeps its participant and need not know
    // of the move.
    EXPECT_EQ(bob.manager->getInviteSession(atBob)->remoteTarget().port(), carol.port());

    // From here on a refer is put to the application and no longer followed silently.
    bob.manager->isFriendly = false;
    refer();
    EXPECT_TRUE(wait([&] { return bob.manager->has("refer"); })) << bob.manager->heard;

    // The server has left it to Bob to end the first call, which he does not see any more.
    bob.manager->destroyParticipant(atBob);
    // One destroyParticipant() must also send a BYE on the old call with Alice, though the handle
    // led to Carol.
    EXPECT_TRUE(wait([&] { return alice.manager->has("terminated:RemoteBye"); }))
        << alice.manager->heard;
}

TEST_F(ThreePhones, OneHangsUpWhileTheServerMovesTheCall) {
    // Leaves the call ringing, so that Bob is caught between the two calls.
    carol.manager->on["incoming"] = [] {};
    alice.manager->getInviteSession(call)->refer(addressOf(carol), false);
    ASSERT_TRUE(wait([&] { return carol.manager->has("incoming"); })) << carol.manager->heard;
    // No "refer" was reported, so asked still names the first call. Ending it has to close both:
    // Alice gets a BYE, and the unanswered call to Carol is cancelled.
    bob.manager->destroyParticipant(bob.manager->asked);
    EXPECT_TRUE(wait([&] { return alice.manager->has("terminated:RemoteBye"); }))
        << alice.manager->heard;
    EXPECT_TRUE(bob.manager->has("terminated:LocalCancel")) << bob.manager->heard;
}

TEST_F(TransferTest, WhatBecomesOfOurRefer) {
    // A bar ends a line of the message and the double bar ends the headers, so a status line put
    // after it becomes the body.
    const std::string report =
        "> NOTIFY|Event: refer|Subscription-State: terminated|Content-Type: message/sipfrag||";
    // The expected text begins with a blank because it is appended to what each case hears first.
    struct Case {
        std::vector<std::string> bob;
        const char* heard;
    };
    // A refusal is reported with its code. Refer-Sub: false says that no reports will follow, so
    // the 202 alone counts as moved. In the last case the final word comes with the NOTIFY that
    // carries 200.
    for (const auto& c : std::initializer_list<Case>{
             {{"< REFER", "> 403"}, " unmoved403"},
             {{"< REFER", "> 202|Refer-Sub: false"}, " moved"},
             {{"< REFER", "> 202", report + "SIP/2.0 100 Trying", "< 200",
               report + "SIP/2.0 200 OK", "< 200"},
              " moving moved"},
         }) {
        phone.manager->heard.clear();
        // In the script "<" is what the peer waits for and ">" what it sends. The case's own steps
        // go between the call's start and the BYE that destroyParticipant() causes below.
        std::vector<std::string> steps{"< INVITE", "> 200 sdp", "< ACK"};
        steps.insert(steps.end(), c.bob.begin(), c.bob.end());
        steps.insert(steps.end(), {"< BYE", "> 200"});
        resip::Sipp bob(steps);
        const auto call = phone.call(bob.port);
        // Can be set after the call was placed, as events arrive only while the phone is driven.
        // It is set anew for each case, since it refers to that round's call.
        phone.manager->on["connected"] = [&] {
            phone.manager->redirectParticipant(call, resip::NameAddr("sip:carol@127.0.0.1"));
            // One at a time.
            phone.manager->redirectParticipant(call, resip::NameAddr("sip:dave@127.0.0.1"));
        };
        EXPECT_TRUE(phone.waitFor(c.heard)) << phone.manager->heard;
        // The 406 belongs to the second redirect, which is refused at once while the first is
        // open. It therefore stands before the result of the first, and the script sees a single
        // REFER.
        EXPECT_EQ(phone.manager->heard, std::string("new connected unmoved406") + c.heard);
        phone.manager->destroyParticipant(call);
        EXPECT_TRUE(phone.waitFor("destroyed"));
        // Zero means that the script ran to its end in the given order.
        EXPECT_EQ(bob.wait(), 0);
    }
}

/// Else it would stay for as long as the peer's reports may come: here an hour.
TEST_F(TransferTest, EndsWithItsCall) {
    resip::Sipp bob({"< INVITE", "> 200 sdp", "< ACK", "< REFER", "> 202",
                     "> NOTIFY|Event: refer|Subscription-State: active;expires=3600|Content-Type: "
                     "message/sipfrag||SIP/2.0 100 Trying",
                     "< 200", "> BYE", "< 200"});
    const auto call = phone.call(bob.port);
    phone.manager->on["connected"] = [&] {
        phone.manager->redirectParticipant(call, resip::NameAddr("sip:carol@127.0.0.1"));
    };
    EXPECT_TRUE(phone.waitFor("destroyed")) << phone.manager->heard;
    // The application hears neither moved nor unmoved, as the end of the call settles the open
    // transfer as well.
    EXPECT_EQ(phone.manager->heard, "new connected moving terminated:RemoteBye destroyed");
    EXPECT_EQ(bob.wait(), 0);
}

TEST_F(TransferTest, NobodyIsSentNowhere) {
    // The target cannot be parsed. It is sent both with and without Refer-Sub, and each time the
    // phone must answer 400 and keep the call until the BYE.
    resip::Sipp server({"< INVITE", "> 200 sdp", "< ACK", "> REFER|Refer-Sub: false|Refer-To: x<",
                        "< 400", "> REFER|Refer-To: x<", "< 400", "> BYE", "< 200"});
    phone.call(server.port);
    EXPECT_TRUE(phone.waitFor("destroyed", 8000)) << phone.manager->heard;
    // No refer shows up here, so the application was not asked about either of them.
    EXPECT_EQ(phone.manager->heard, "new connected terminated:RemoteBye destroyed");
    EXPECT_EQ(server.wait(), 0);
}

}  // namespace
}  // namespace recon
