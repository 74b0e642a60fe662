// Three people: transfers, conferences, and calls that several places or persons may take.

#include "Baresip.h"
#include "CallingPerson.h"
#include "Pitch.h"

namespace Orvane::SipConversation {
namespace {

// Runs three phones in one loop and checks who talks to whom after transfers, redirections, holds
// and conferences. `SetUp` lets each person accept calls and offers, and a test replaces single
// handlers where somebody is to behave otherwise. There are two kinds of evidence: the words each
// has heard, such as "connected" or "transfer200", and the pitch of the recorded sound, since
// Alice, Bob and Carol play 1000, 440 and 2000 Hz. A transfer reaches the one who is sent away as
// a "refer" event, whose handler accepts or rejects the conversation it brings.
class ThreePeople : public OnNetwork {
protected:
    void SetUp() override {
        OnNetwork::SetUp();
        for (CallingPerson* person : people()) {
            person->on["called"] = [person](auto call) { person->calls->accept(call); };
            // A copy, so that a test may replace one of the two answers and keep the other.
            person->on["offer"] = person->on["called"];
            person->enable();
        }
    }
    std::vector<CallingPerson*> people() { return {&*alice, &*bob, &*carol}; }
    /// Runs all three until `done`.
    bool until(const std::function<bool()>& done, int ms = 5000) {
        // Alice's loop does the waiting, and the other two are served at each turn; otherwise they
        // would not react to anything.
        return alice->until(done, ms, [&] {
            bob->phone->process(-1);
            carol->phone->process(-1);
        });
    }
    void pass(int ms) {
        // The condition never holds, so the phones run for the full time.
        until([] { return false; }, ms);
    }
    bool talk(CallingPerson& one, CallingPerson& other, std::size_t count = 1) {
        return until(
            [&] { return one.count("connected") >= count && other.count("connected") >= count; });
    }
    std::string said() {
        return "alice: " + alice->heard + "\nbob: " + bob->heard + "\ncarol: " + carol->heard;
    }
    /// How much of the last second is a tone of `hertz`.
    static double lastPitch(CallingPerson& person, double hertz) {
        const auto sound = person.sound();
        constexpr std::size_t kSecond = 48'000;
        // Too short a recording gives -1, which fails a check that a tone is there.
        if (sound.size() < 2 * kSecond) return -1;
        // Of the last 52,800 samples the first 48,000: one second that ended a tenth of a second
        // ago. The two seconds demanded above are enough for it.
        return resip::pitch(std::span(sound).last(kSecond + 4800).first(kSecond), 48'000, hertz);
    }

    Using<CallingPerson> alice{"alice", 1000.0}, bob{"bob", 440.0}, carol{"carol", 2000.0};
};

/// Whoever is called must not learn by a transfer who hides his number.
TEST_F(ThreePeople, AnAnonymousCallerIsTransferred) {
    bob->on["refer"] = [&](auto) {
        bob->calls->acceptIncomingTransferRequest(bob->transfer.transferTargetConversation);
    };
    const auto call = bob->calls->createConversation(bob->account);
    bob->calls->addParticipant(call, alice->uri.c_str());
    // Set before `start`, so that the first INVITE already hides him. The transfer opens a new
    // call, and that one has to take the setting over.
    bob->calls->setAnonymousMode(call, 1);
    bob->calls->start(call);
    ASSERT_TRUE(talk(*bob, *alice)) << said();
    alice->calls->transfer(alice->latest, carol->uri.c_str());
    ASSERT_TRUE(until([&] { return carol->count("called") > 0; })) << said();
    // Searches the message as it came in, so his name counts wherever it stands and not just in
    // the From header.
    EXPECT_EQ(std::string(carol->offered.sipMessage).find("bob"), std::string::npos)
        << carol->offered.sipMessage;
}

TEST_F(ThreePeople, BobIsSentToCarol) {
    // The event brings a conversation made for the target, and accepting that one is what places
    // the call to Carol.
    bob->on["refer"] = [&](auto) {
        bob->calls->acceptIncomingTransferRequest(bob->transfer.transferTargetConversation);
    };
    const auto call = alice->call(bob->uri);
    ASSERT_TRUE(talk(*alice, *bob)) << said();
    alice->calls->transfer(call, carol->uri.c_str());
    ASSERT_TRUE(until([&] { return carol->count("connected") && alice->count("ended"); }))
        << said();
    // Two stages: 202 tells that Bob has taken the request, and 200 that Carol has answered him.
    EXPECT_EQ(alice->count("refer202"), 1u) << said();
    EXPECT_EQ(alice->count("transfer200"), 1u) << said();
    // `lastPitch` wants two seconds of recording and judges part of the last 1.1, so 2.2 seconds
    // keep the talk with Alice out of the result.
    pass(2200);
    EXPECT_GT(lastPitch(*carol, 440), 0.9);
    EXPECT_GT(lastPitch(*bob, 2000), 0.9);
    EXPECT_EQ(bob->calls->getActiveCallCount(), 1u);
}

/// Alice need not wait until the phone that nobody answers gives up.
TEST_F(ThreePeople, BobIsSentOnToTheNext) {
    bob->on["refer"] = [&](auto) {
        bob->calls->acceptIncomingTransferRequest(bob->transfer.transferTargetConversation);
    };
    carol->on["called"] = [&](auto call) {
        // The word is recorded before the handler runs, so the count is already 1 at the first
        // call. That one just rings, and the next is taken.
        carol->count("called") == 1 ? carol->calls->sendRingingResponse(call)
                                    : carol->calls->accept(call);
    };
    const auto call = alice->call(bob->uri);
    ASSERT_TRUE(talk(*alice, *bob)) << said();
    for (const char* outcome : {"transfer180", "transfer200"}) {
        // Both rounds use the same call to Bob. The first waits no longer than "transfer180", so
        // the second request comes while Carol's phone still rings.
        alice->calls->transfer(call, carol->uri.c_str());
        ASSERT_TRUE(until([&] { return alice->count(outcome) > 0; })) << said();
    }
    // Carol's "ended" belongs to the attempt that only rang, which has to be given up and not left
    // ringing.
    EXPECT_TRUE(until([&] { return alice->count("ended") && carol->count("ended"); })) << said();
    EXPECT_TRUE(until([&] { return bob->calls->getActiveCallCount() == 1; })) << said();
}

/// Her phone and Bob's are still agreeing on the hold.
TEST_F(ThreePeople, AliceHangsUpAtOnce) {
    bob->on["refer"] = [&](auto) {
        bob->calls->acceptIncomingTransferRequest(bob->transfer.transferTargetConversation);
    };
    const auto call = alice->call(bob->uri);
    ASSERT_TRUE(talk(*alice, *bob)) << said();
    // Bob leaves the hold unanswered, so that the transfer and the hanging up both come while that
    // re-INVITE is open.
    bob->on["offer"] = [](auto) {};
    alice->calls->hold(call);
    ASSERT_TRUE(until([&] { return bob->count("offer") > 0; })) << said();
    alice->calls->transfer(call, carol->uri.c_str());
    alice->calls->end(call);
    EXPECT_TRUE(until([&] { return carol->count("connected") && bob->count("connected") == 2; }))
        << said();
}

TEST_F(ThreePeople, AliceAsksCarolFirst) {
    bob->on["refer"] = [&](auto) {
        bob->calls->acceptIncomingTransferRequest(bob->transfer.transferTargetConversation);
    };
    const auto withBob = alice->call(bob->uri);
    ASSERT_TRUE(talk(*alice, *bob)) << said();
    alice->calls->hold(withBob);
    const auto withCarol = alice->call(carol->uri);
    ASSERT_TRUE(until([&] { return alice->count("connected") == 2 && carol->count("connected"); }))
        << said();
    // The first call is the one to be taken over, the second the one whose peer is sent: it is Bob
    // who gets the "refer".
    alice->calls->transfer(withCarol, withBob);
    ASSERT_TRUE(until([&] { return alice->count("ended") == 2 && carol->count("connected") == 2; }))
        << said();
    EXPECT_TRUE(until([&] { return bob->count("connected") == 2; })) << said();
    // Carol's phone must learn which of its calls the new one replaces. It then ends that one
    // alone, which makes two "connected" and one "ended".
    EXPECT_NE(carol->offered.conversationToReplace, 0u);
    EXPECT_EQ(bob->offered.remoteAddress, carol->uri.c_str());
    EXPECT_EQ(bob->state.remoteAddress, carol->uri.c_str());
    EXPECT_EQ(carol->count("ended"), 1u) << said();
    pass(2200);
    EXPECT_GT(lastPitch(*carol, 440), 0.9);
    EXPECT_GT(lastPitch(*bob, 2000), 0.9);
}

/// That a call was to stay holds for one transfer alone.
TEST_F(ThreePeople, BobRefusesFirstAndGoesThen) {
    bob->on["refer"] = [&](auto) {
        const auto target = bob->transfer.transferTargetConversation;
        // The first request is rejected, which Alice hears as "transfer603"; the second is
        // accepted.
        bob->count("refer") == 1 ? bob->calls->rejectIncomingTransferRequest(target)
                                 : bob->calls->acceptIncomingTransferRequest(target);
    };
    const auto withBob = alice->call(bob->uri);
    ASSERT_TRUE(talk(*alice, *bob)) << said();
    const auto withCarol = alice->call(carol->uri);
    ASSERT_TRUE(until([&] { return alice->count("connected") == 2 && carol->count("connected"); }))
        << said();
    // With `false` the calls are to stay. The next transfer is asked for without it, so the call
    // to Bob has to end once that one succeeds.
    alice->calls->transfer(withCarol, withBob, false);
    ASSERT_TRUE(until([&] { return alice->count("transfer603") > 0; })) << said();
    alice->calls->transfer(withBob, carol->uri.c_str());
    ASSERT_TRUE(until([&] { return alice->count("transfer200") > 0; })) << said();
    EXPECT_TRUE(until([&] { return alice->count("ended") > 0; })) << said();
}

TEST_F(ThreePeople, BobLetsCarolAnswer) {
    bob->on["called"] = [&](auto call) { bob->calls->redirect(call, carol->uri.c_str(), ""); };
    alice->call(bob->uri);
    ASSERT_TRUE(talk(*alice, *carol)) << said();
    // "calls " has 6 characters, "redirected " 11 and "calls " 6 again, 23 together. What follows
    // is left open.
    EXPECT_EQ(alice->heard.substr(0, 23), "calls redirected calls ") << said();
    EXPECT_EQ(alice->offered.remoteAddress, carol->uri.c_str());
    EXPECT_EQ(alice->count("ended"), 0u) << said();
    EXPECT_EQ(bob->ended.endReason, ConversationEndReason_Redirected);
    EXPECT_EQ(alice->calls->getActiveCallCount(), 1u);
}

TEST_F(ThreePeople, ConferAndPart) {
    const auto withBob = alice->call(bob->uri);
    ASSERT_TRUE(talk(*alice, *bob)) << said();
    // Bob is not put on hold first, so Alice has two calls running at once, and her phone passes
    // each peer the sound of the other.
    alice->call(carol->uri);
    ASSERT_TRUE(until([&] { return alice->count("connected") == 2 && carol->count("connected"); }))
        << said();
    pass(2500);
    // Alice's own tone takes its share of the same sound, so the limit is far below the 0.9 used
    // where just two talk.
    EXPECT_GT(lastPitch(*bob, 2000), 0.3) << "bob hears carol beside alice";
    EXPECT_GT(lastPitch(*carol, 440), 0.3);
    alice->calls->hold(withBob);
    ASSERT_TRUE(until([&] { return bob->count("held") > 0; })) << said();
    // Longer than the 1.1 seconds that `lastPitch` looks back, so the stretch it judges lies after
    // the hold.
    pass(1500);
    EXPECT_LT(lastPitch(*carol, 440), 0.05) << "carol hears alice alone";
    EXPECT_GT(lastPitch(*carol, 1000), 0.9);
}

TEST_F(ThreePeople, EncryptedIfTheyCan) {
    // Bob refuses what is encrypted, then takes the same call in clear.
    std::string offers;
    // The list grows over both calls. The first offers sound and video with encryption, leaves
    // "secret secret " and gets 488; the second adds "clear clear ", so the list no longer ends in
    // "secret " and the call is accepted.
    bob->on["called"] = [&](auto call) {
        for (const MediaInfo& medium : bob->offered.remoteMediaInfo) {
            offers += medium.mediaEncryptionOptions.secureMediaRequired ? "secret " : "clear ";
        }
        offers.ends_with("secret ") ? bob->calls->reject(call, 488) : bob->calls->accept(call);
    };
    const auto call = alice->calls->createConversation(alice->account);
    alice->calls->addParticipant(call, bob->uri.c_str());
    // The second medium is why each offer adds two words to the list and not one.
    alice->calls->setMediaEnabled(call, MediaType_Video, true);
    alice->calls->setBestEffortMediaEncryption(call, true);
    alice->calls->start(call);
    ASSERT_TRUE(talk(*alice, *bob)) << said();
    EXPECT_EQ(offers, "secret secret clear clear ");
    // The new attempt stays hidden from Alice's user: she has one call that has not ended, while
    // Bob has been called twice.
    EXPECT_EQ(alice->count("calls"), 1u) << said();
    EXPECT_EQ(alice->count("ended"), 0u) << said();
    EXPECT_EQ(bob->count("called"), 2u) << said();
}

}  // namespace
}  // namespace Orvane::SipConversation
