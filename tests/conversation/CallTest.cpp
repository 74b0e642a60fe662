/*
 * Tests calls from the INVITE to their end by the words that the manager writes down, with silent
 * media that record a plan instead of sending sound. The SippCall tests play against a script,
 * which fixes the exact messages and their order. The others let two phones in one process call
 * each other, and resip::drive keeps both stacks going until a condition holds or time is up.
 * Handlers in manager->on react to events and have to be set before the call.
 */
#include "CallingPhone.h"
#include "OwnNetwork.h"
#include "sip/Sipp.h"

namespace recon {
namespace {

class SippCall : public testing::Test {
protected:
    void SetUp() override {
        if (!resip::Sipp::isInstalled()) GTEST_SKIP() << "sipp is not installed";
    }
    CallingPhone phone;
};

TEST_F(SippCall, WhatBecomesOfOutgoingCalls) {
    // In a script '<' is what bob receives and '>' what he sends, while '|' ends a line of a
    // message. The refusal with 503 comes without a ringing before it, and "new" isn't heard. The
    // unreadable answer is still acknowledged, as SIP demands for a 200, and then the call is
    // ended with BYE without having been connected.
    struct Case {
        std::vector<std::string> bob;
        const char* heard;
    };
    for (const auto& c : std::initializer_list<Case>{
             {{"< INVITE", "> 180", "> 200 sdp", "< ACK", "pause 100", "> BYE", "< 200"},
              "new alerting180 connected terminated:RemoteBye destroyed"},
             {{"< INVITE", "> 183 sdp", "> 200 sdp", "< ACK", "pause 100", "> BYE", "< 200"},
              "new alerting183 early183 connected terminated:RemoteBye destroyed"},
             {{"< INVITE", "> 180", "> 486", "< ACK"},
              "new alerting180 terminated:Rejected486 destroyed"},
             {{"< INVITE", "> 503", "< ACK"}, "terminated:Rejected503 destroyed"},
             {{"< INVITE", "> 200|Content-Type: application/sdp||nonsense", "< ACK", "< BYE",
               "> 200"},
              "new terminated:LocalBye destroyed"},
         }) {
        // One phone serves all cases, so what the last one left must go, or the wait for
        // "destroyed" would be over at once.
        phone.manager->heard.clear();
        phone.network.plan.clear();
        resip::Sipp bob(c.bob);
        phone.call(bob.port);
        EXPECT_TRUE(phone.waitFor("destroyed")) << phone.manager->heard;
        EXPECT_EQ(phone.manager->heard, c.heard);
        if (phone.manager->has("connected")) {
            EXPECT_EQ(phone.network.plan, "audio sendrecv PCMU 127.0.0.1:5000");
        }
        EXPECT_TRUE(phone.isClean());
        // Zero means that the script ran to its end, so the phone sent what was expected and in
        // that order.
        EXPECT_EQ(bob.wait(), 0);
    }
}

TEST_F(SippCall, IsGivenUp) {
    // CANCEL and INVITE each get their own final response: 200 for the first and 487 for the
    // second, which is why the script names INVITE there.
    resip::Sipp bob({"< INVITE", "> 180", "< CANCEL", "> 200", "> 487 INVITE", "< ACK"});
    const auto call = phone.call(bob.port);
    // SIP allows a CANCEL only after a first provisional response, so the call is given up once it
    // rings.
    ASSERT_TRUE(phone.waitFor("alerting")) << phone.manager->heard;
    phone.manager->destroyParticipant(call);
    EXPECT_TRUE(phone.waitFor("destroyed")) << phone.manager->heard;
    EXPECT_EQ(phone.manager->heard, "new alerting180 terminated:LocalCancel487 destroyed");
    EXPECT_TRUE(phone.isClean());
    EXPECT_EQ(bob.wait(), 0);
}

TEST_F(SippCall, ComesInWithAndWithoutAnOffer) {
    struct Case {
        std::vector<std::string> bob;
        const char* plan;
    };
    phone.manager->on["incoming"] = [&] {
        phone.manager->alertParticipant(phone.manager->asked);
        phone.answer();
    };
    phone.manager->on["connected"] = [&] {
        phone.manager->destroyParticipant(phone.manager->asked);
    };
    // The first caller offers in the INVITE and gets the answer in our 200. The second offers
    // nothing, so our 200 carries the offer and the ACK the answer. Both ways have to end in the
    // same plan.
    for (const auto& bob : std::initializer_list<std::vector<std::string>>{
             {"> INVITE sdp", "< 180", "< 200", "> ACK", "< BYE", "> 200"},
             {"> INVITE", "< 180", "< 200", "> ACK sdp", "< BYE", "> 200"},
         }) {
        phone.manager->heard.clear();
        resip::Sipp caller(bob, phone.port());
        EXPECT_TRUE(phone.waitFor("destroyed")) << phone.manager->heard;
        EXPECT_EQ(phone.manager->heard, "incoming connected terminated:LocalBye destroyed");
        EXPECT_EQ(phone.network.plan, "audio sendrecv PCMU 127.0.0.1:5000");
        EXPECT_TRUE(phone.isClean());
        EXPECT_EQ(caller.wait(), 0);
    }
}

/// Some relays offer both kinds of keys at once.
TEST_F(SippCall, OffersNothingAfterAnAnswerWithoutDtls) {
    phone.wanted.secureAudioMode = SecureMediaMode::Sdes;
    phone.wanted.secureAudioDefaultCryptoSuites = {flowmanager::AesCm128Tag80};
    phone.manager->on["incoming"] = [&] { phone.answer(); };
    // The offer has a crypto line and a fingerprint, and we want the former. The script expects
    // nothing but a BYE after the ACK, so a further offer would make it fail.
    resip::Sipp caller({"> INVITE|Content-Type: application/sdp||v=0|o=- 1 1 IN IP4 127.0.0.1|s=-|"
                        "c=IN IP4 127.0.0.1|t=0 0|m=audio 5000 RTP/SAVP 0|a=setup:actpass|"
                        "a=crypto:1 AES_CM_128_HMAC_SHA1_80 "
                        "inline:AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA|"
                        "a=fingerprint:sha-256 12:34",
                        "< 200", "> ACK", "< BYE", "> 200"},
                       phone.port());
    ASSERT_TRUE(phone.waitFor("connected")) << phone.manager->heard;
    // Leaves time in which an unwanted second offer could go out. Ending the call at once would
    // hide it.
    phone.pass(300);
    phone.manager->destroyParticipant(phone.manager->asked);
    EXPECT_TRUE(phone.waitFor("destroyed"));
    EXPECT_EQ(caller.wait(), 0);
}

TEST(Call, IsHeardBeforeItIsAnswered) {
    CallingPhone alice, bob;
    bob.manager->on["incoming"] = [&] {
        bob.manager->addParticipant(bob.conversation, bob.manager->asked);
        // The call is put into the conversation before it is alerted with early media, so that
        // there is something to hear. Bob answers only when alice reports "early", which fixes the
        // order of her words.
        bob.manager->alertParticipant(bob.manager->asked, true);
    };
    alice.manager->on["early"] = [&] { bob.manager->answerParticipant(bob.manager->asked, {}); };
    alice.call(bob.port());
    EXPECT_TRUE(resip::drive({&alice.sip, &bob.sip}, [&] { return bob.manager->has("connected"); }))
        << bob.manager->heard;
    EXPECT_EQ(alice.manager->heard, "new alerting180 early180 connected");
}

/// The peer still checks it, and some phones never answer whoever is faster than that.
TEST(Call, TellsOfItsPathWithoutHaste) {
    CallingPhone alice, bob;
    NegotiatedMedium& agreed = alice.manager->audio;
    std::uint64_t foundMs = 0;
    bob.manager->on["incoming"] = [&] { bob.answer(); };
    alice.manager->on["connected"] = [&] {
        // Clears what the connection has just reported, so that the direction seen below can only
        // come from the report that follows the path. That report must come at least 400 ms after
        // the path was found.
        agreed = {};
        foundMs = resip::Clock::monoMs();
        alice.network.call->onPath(true);
    };
    alice.call(bob.port());
    EXPECT_TRUE(resip::drive({&alice.sip, &bob.sip}, [&] {
        return foundMs != 0 && agreed.local == MediaDirection::SendReceive;
    })) << alice.manager->heard;
    EXPECT_GE(resip::Clock::monoMs(), foundMs + 400);
}

TEST(Call, IsDescribedByTheApplications) {
    const auto describe = [](int port) {
        return resip::SdpContents(
            "v=0\r\no=- 7 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\nm=audio " +
            std::to_string(port) + " RTP/AVP 0\r\n");
    };
    CallingPhone alice, bob;
    alice.manager->writesOffers = bob.manager->writesAnswers = true;
    bob.manager->on["incoming"] = [&] {
        bob.answer();
        bob.manager->provideAppSpecifiedAnswer(bob.manager->asked, describe(6000));
    };
    const auto call = alice.call(bob.port());
    // Lets 50 ms pass. Bob must have heard nothing by then, because the INVITE waits for the
    // application's offer.
    resip::drive(
        {&alice.sip, &bob.sip}, [] { return false; }, 50);
    EXPECT_EQ(bob.manager->heard, "");
    alice.manager->provideAppSpecifiedOffer(call, describe(7000));
    EXPECT_TRUE(resip::drive({&alice.sip, &bob.sip}, [&] { return bob.manager->has("connected"); }))
        << bob.manager->heard;
    // Each plan names the other's port: alice sends to 6000 from bob's answer, and bob to 7000
    // from her offer.
    EXPECT_EQ(alice.network.plan, "audio sendrecv PCMU 127.0.0.1:6000");
    EXPECT_EQ(bob.network.plan, "audio sendrecv PCMU 127.0.0.1:7000");
    EXPECT_EQ(alice.network.openPorts + bob.network.openPorts, 0);  // the media are theirs, too
}

/// The account has 127.0.0.1.
TEST(Call, AnswersFromAnAddressThatLeadsToTheCaller) {
    if (!resip::enterOwnNetwork()) GTEST_SKIP() << "needs a network of its own";
    struct Case {
        const char* offered;
        const char* own;
        const char* heard;
        bool isDirect = false;  ///< no server is between them
    };
    for (const auto& c : std::initializer_list<Case>{
             {"4 127.0.0.1", "127.0.0.1", "incoming connected"},
             {"4 10.9.9.1", "127.0.0.1", "incoming connected"},
             {"4 10.9.9.1", "10.9.9.1", "incoming connected", true},
             {"6 ::1", "::1", "incoming connected"},
             {"6 2001:db8::1", "127.0.0.1", "incoming unreachable connected"},
         }) {
        CallingPhone alice, bob;
        // Alice's offer is written by hand, so that it can name addresses that she doesn't have.
        alice.manager->writesOffers = true;
        bob.manager->getDefaultOutgoingConversationProfile()->peersAreDirect = c.isDirect;
        bob.manager->on["incoming"] = [&] { bob.answer(); };
        const auto call = alice.call(bob.port());
        resip::drive(
            {&alice.sip, &bob.sip}, [] { return false; }, 50);
        const resip::Data offer = std::string(
                                      "v=0\r\no=- 7 1 IN IP4 127.0.0.1\r\ns=-\r\nt=0 0\r\n"
                                      "m=audio 7000 RTP/AVP 0\r\nc=IN IP") +
                                  c.offered + "\r\n";
        alice.manager->provideAppSpecifiedOffer(call, resip::SdpContents(offer));
        EXPECT_TRUE(
            resip::drive({&alice.sip, &bob.sip}, [&] { return bob.manager->has("connected"); }));
        EXPECT_EQ(bob.manager->heard, c.heard);
        EXPECT_EQ(bob.network.address, c.own);
    }
    CallingPhone alice, bob;
    const auto profile = alice.manager->getDefaultOutgoingConversationProfile();
    profile->peersAreDirect = true;
    alice.beginConversation();
    alice.call("sip:10.9.9.1");
    // Holds without driving the stacks, since an address given in numbers needs no lookup.
    EXPECT_EQ(alice.network.address, "10.9.9.1") << "she calls a device";

    profile->localInterfaceOverride = "10.9.9.1";
    alice.beginConversation();
    bob.manager->on["incoming"] = [&] { bob.answer(); };
    alice.call("sip:bob@localhost:" + std::to_string(bob.port()));
    EXPECT_TRUE(resip::drive({&alice.sip, &bob.sip}, [&] {
        return alice.network.address == "127.0.0.1";
    })) << "she calls him by name";
}

/// Until the media know their addresses nobody hears of the call.
TEST(Call, EndsUnheardWithoutMedia) {
    using Outcome = SilentNetwork::Outcome;
    for (const Outcome outcome : {Outcome::Never, Outcome::Failed}) {
        CallingPhone phone, bob;
        phone.network.outcome = outcome;
        const auto call = phone.call(bob.port());
        // A failure ends the call by itself, which stops this early. With Never the full 100 ms
        // pass in silence, and the call has to be ended by hand.
        resip::drive(
            {&phone.sip, &bob.sip}, [&] { return phone.manager->has("destroyed"); }, 100);
        if (outcome == Outcome::Never) {
            EXPECT_EQ(phone.manager->heard, "");
            phone.manager->destroyParticipant(call);
        }
        EXPECT_TRUE(phone.waitFor("destroyed", 200));
        EXPECT_EQ(phone.manager->heard, "terminated:LocalCancel destroyed");
        EXPECT_TRUE(phone.isClean());
        // Gives an INVITE sent by mistake time to arrive, so that bob's empty log proves
        // something.
        resip::drive(
            {&phone.sip, &bob.sip}, [] { return false; }, 100);
        EXPECT_EQ(bob.manager->heard, "");
    }
}

}  // namespace
}  // namespace recon
