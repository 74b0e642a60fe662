// What becomes of a call, with a user agent of another make that does what it is told.

#include "Baresip.h"
#include "CallingPerson.h"
#include "conversation/CallingPhone.h"
#include "sip/Sipp.h"

namespace Orvane::SipConversation {
namespace {

using resip::Sipp;

// Plays scripted SIP exchanges against a real phone and compares what the phone reports with an
// expected line of words. A script lists its steps in order: "<" is what sipp receives, ">" what
// it sends, "|" parts header lines and "||" comes before a body. Where Alice calls, sipp has to
// exist first, because its port goes into the address she dials; where she is called, her handler
// has to be set first, because sipp gets her port and may call at once. One test has a recon phone
// as the peer instead.
class SippCall : public OnNetwork {
protected:
    void SetUp() override {
        OnNetwork::SetUp();
        if (!Sipp::isInstalled()) GTEST_SKIP() << "needs sipp";
    }
    /// What Alice has heard by the time that sipp has played its part and the call has ended.
    static std::string play(CallingPerson& alice, Sipp& sipp) {
        // Turns Alice's loop while sipp runs, for ten seconds at most. The exit status is asked
        // for only if sipp has stopped by then.
        const bool hasPlayed = alice.until([&] { return !sipp.isRunning(); }, 10'000);
        EXPECT_TRUE(hasPlayed) << alice.heard;
        if (hasPlayed) {
            EXPECT_EQ(sipp.wait(), 0) << alice.heard;
        }
        EXPECT_TRUE(alice.hears("ended")) << alice.heard;
        EXPECT_EQ(alice.calls->getActiveCallCount(), 0u);
        // Returns the record and leaves it empty, so that a loop over cases compares one call at a
        // time. `ended` still has the details of the call for the test to check afterwards.
        return std::exchange(alice.heard, "");
    }
};

TEST_F(SippCall, WeCall) {
    Using<CallingPerson> alice("alice");
    alice->enable();
    const struct {
        std::vector<std::string> steps;
        // Not each answer gives a word: in the first case two 180s make one "ringing", and the 181
        // before them makes none.
        std::string heard;
        ConversationEndReason reason;
        // The text of the Reason header where the BYE brings one, as "Q.850;cause=16" in the first
        // case. A bare BYE gives "BYE".
        const char* signalling;
    } cases[] = {
        {{"< INVITE", "> 181", "> 180", "> 180", "> 200 sdp", "< ACK",
          "> BYE|Reason: Q.850;cause=16", "< 200"},
         "calls ringing media connected ended",
         ConversationEndReason_UserTerminatedRemotely,
         "Q.850;cause=16"},
        {{"< INVITE", "> 183 sdp", "> 200 sdp", "< ACK", "> BYE", "< 200"},
         "calls media early media connected ended",
         ConversationEndReason_UserTerminatedRemotely,
         "BYE"},
        // The second place that rings says something, too.
        {{"< INVITE", "> 180 elsewhere", "> 180", "> INFO", "< 200", "> 200 sdp INVITE", "< ACK",
          "> BYE", "< 200"},
         "calls ringing media connected ended",
         ConversationEndReason_UserTerminatedRemotely,
         "BYE"},
        {{"< INVITE", "> 486", "< ACK"},
         "calls ended486",
         ConversationEndReason_ServerRejected,
         "x"},
        {{"< INVITE", "> 603", "< ACK"}, "calls ended603", ConversationEndReason_ServerError, "x"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.heard);
        Sipp bob(test.steps);
        alice->call("\"Bob\" <sip:bob@127.0.0.1:" + std::to_string(bob.port) + ">");
        EXPECT_EQ(play(*alice, bob), test.heard);
        EXPECT_EQ(alice->ended.endReason, test.reason);
        EXPECT_STREQ(alice->ended.signallingEndReason.c_str(), test.signalling);
    }
}

TEST_F(SippCall, WeAreCalled) {
    Using<CallingPerson> alice("alice");
    alice->enable();
    const auto ring = [&](auto call) { alice->calls->sendRingingResponse(call); };
    const auto accept = [&](auto call) { alice->calls->accept(call); };
    const struct {
        std::vector<std::string> steps;
        // Runs on the "called" event and so decides what sipp receives: ringing sends 180,
        // `reject` with 0 sends 486, and `redirect` sends 302.
        std::function<void(SipConversationHandle)> answer;
        std::string heard;
        // A CANCEL whose Reason says "SIP;cause=200" means that another place has taken the call,
        // so the first case expects "answered elsewhere" and not that the caller gave up.
        ConversationEndReason reason;
    } cases[] = {
        {{"> INVITE sdp", "<? 100", "< 180", "> CANCEL|Reason: SIP;cause=200", "< 200", "< 487",
          "> ACK"},
         ring,
         "called rings ended",
         ConversationEndReason_CallAnsweredElsewhere},
        {{"> INVITE sdp", "<? 100", "< 486", "> ACK"},
         [&](auto call) { alice->calls->reject(call, 0); },
         "called ended",
         ConversationEndReason_UserTerminatedLocally},
        {{"> INVITE sdp", "<? 100", "< 302", "> ACK"},
         [&](auto call) { alice->calls->redirect(call, "carol@example.org", ""); },
         "called ended",
         ConversationEndReason_Redirected},
        // What nobody can make sense of costs nothing but itself.
        {{"> INVITE sdp|Reason: ;;;|History-Info: <sip:x@y?Reason=%01>;index=;;|Refer-To: "
          "\"|Alert-Info: "
          "<|Diversion: <sip:|Session-ID: |Answer-Mode: ;=",
          "<? 100", "< 200", "> ACK", "> INFO|Event: talk", "< 403", "> BYE", "< 200"},
         accept,
         "called media connected ended",
         ConversationEndReason_UserTerminatedRemotely},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.heard);
        alice->on["called"] = test.answer;
        Sipp bob(test.steps, alice->port);
        EXPECT_EQ(play(*alice, bob), test.heard);
        EXPECT_EQ(alice->ended.endReason, test.reason);
    }
}

TEST_F(SippCall, AForwardNamesWhoHasAnswered) {
    Using<CallingPerson> alice("alice");
    alice->enable();
    // sipp puts its own address in place of the words in brackets, so erin, carol and dave all
    // lead back to this one script.
    const std::string place = "@[local_ip]:[local_port]>;q=";
    // The highest q is tried first: carol at 0.9 gets 404, dave at 0.5 answers, and erin at 0.1 is
    // not called, though she is named first.
    Sipp bob({"< INVITE",
              "> 302|Contact: <sip:erin" + place + "0.1, <sip:carol" + place + "0.9, <sip:dave" +
                  place + "0.5",
              "< ACK", "< INVITE", "> 404", "< ACK", "< INVITE", "> 200 sdp", "< ACK", "> BYE",
              "< 200"});
    const std::string port = std::to_string(bob.port);
    alice->call("sip:bob@127.0.0.1:" + port);
    // Carol's 404 adds no word of its own. The user hears of one redirection and then of the call
    // that came about.
    EXPECT_EQ(play(*alice, bob), "calls redirected calls media connected ended");
    EXPECT_EQ(std::string(alice->offered.remoteAddress), "sip:dave@127.0.0.1:" + port);
}

TEST_F(SippCall, GoesOnWhenThePeerTakesItsOfferBack) {
    Using<CallingPerson> alice("alice");
    alice->enable();
    recon::CallingPhone bob;
    // Makes Bob's phone give up a re-INVITE of its own soon if it gets no final answer. Alice has
    // no handler for "offer", so his stays open until then.
    bob.sip.profile->setDefaultStaleReInviteTime(1);
    const auto hears = [&](const char* word) {
        return alice->until([&] { return alice->count(word) > 0; }, 5000, [&] { bob.pass(1); });
    };
    alice->on["called"] = [&](auto call) { alice->calls->accept(call); };
    const auto call = bob.call(alice->port);
    ASSERT_TRUE(hears("connected")) << alice->heard;
    // Taking the device out of the conversation makes Bob's side send the offer that is waited for
    // next.
    bob.manager->removeParticipant(bob.conversation, bob.device);
    ASSERT_TRUE(hears("offer")) << alice->heard;
    alice->calls->hold(alice->latest);  // as soon as the offer is decided, or gone
    // Alice's hold, once it may go out, is an offer in its turn, and this is what answers it.
    bob.manager->on["offer"] = [&] { bob.manager->answerParticipant(call, {}); };
    EXPECT_TRUE(hears("holds")) << alice->heard;
    // Bob's offer is gone by now, so accepting it late has to give an error and leave the call as
    // it is.
    alice->calls->accept(alice->latest);
    EXPECT_TRUE(hears("error(Accept")) << alice->heard;
    bob.manager->destroyParticipant(call);
    EXPECT_TRUE(hears("ended")) << alice->heard;
}

TEST_F(SippCall, SomeAnswerAndTakeNothingThatIsEncrypted) {
    Using<CallingPerson> alice("alice");
    alice->enable();
    // Port 0 in the m= line refuses the stream, although the call itself is answered with 200.
    const std::string refusal =
        "v=0|o=- 1 1 IN IP4 127.0.0.1|s=-|c=IN IP4 127.0.0.1|t=0 0|m=audio 0 RTP/SAVP 0";
    Sipp bob({"< INVITE", "> 200|Content-Type: application/sdp||" + refusal, "< ACK", "< INVITE",
              "> 200 sdp", "< ACK", "> BYE", "< 200"});
    const auto call = alice->calls->createConversation(alice->account);
    alice->calls->addParticipant(call, ("sip:bob@127.0.0.1:" + std::to_string(bob.port)).c_str());
    // Set between creating and starting, so that the first INVITE already offers encryption. After
    // the refusal Alice offers once more within the same call, which therefore has one "connected"
    // and goes from "held" to "media".
    alice->calls->setBestEffortMediaEncryption(call, true);
    alice->calls->start(call);
    EXPECT_EQ(play(*alice, bob), "calls held connected media ended");
}

TEST_F(SippCall, TheSecondPlaceThatRingsMovesItsMedia) {
    Using<CallingPerson> alice("alice");
    SipConversationSettings settings;
    // The script's second 183 requires 100rel and waits for a PRACK, so the phone must support
    // reliable provisional answers.
    settings.prackMode = PrackMode_Supported;
    alice->calls->setDefaultSettings(alice->account, settings);
    alice->enable();
    alice->on["offer"] = [&](auto call) { alice->calls->accept(call); };
    // Names port 5002 and is sent by UPDATE, so the media move before the call has been answered.
    const std::string moved =
        "v=0|o=- 1 2 IN IP4 127.0.0.1|s=-|c=IN IP4 127.0.0.1|t=0 0|m=audio 5002 RTP/AVP 0";
    Sipp bob({"< INVITE", "> 183 sdp elsewhere", "> 183 sdp|Require: 100rel|RSeq: 1", "< PRACK",
              "> 200", "> UPDATE|Content-Type: application/sdp||" + moved, "< 200", "> 200 INVITE",
              "< ACK", "> BYE", "< 200"});
    alice->call("sip:bob@127.0.0.1:" + std::to_string(bob.port));
    // The third "early" tells that the offer names him by another address.
    EXPECT_EQ(play(*alice, bob), "calls media early media early offer media early connected ended");
}

/// A switchboard that keeps the media to itself says in this way alone whom the user talks to,
/// after a colleague has transferred the caller.
TEST_F(SippCall, TheServerSaysWhoIsThereNow) {
    const auto is = [](const char* name) {
        return "|P-Asserted-Identity: <sip:" + std::string(name) + "@example.com>";
    };
    // The names come by INVITE with a body, by UPDATE, and by INVITE without a body, where the ACK
    // brings the answer. The first re-INVITE names Bob again and the last names nobody; neither
    // may add to `seen`.
    Sipp server({"< INVITE", "> 200 sdp", "< ACK", "> INVITE sdp" + is("bob"), "< 200", "> ACK",
                 "> INVITE sdp" + is("carol"), "< 200", "> ACK", "> UPDATE" + is("dave"), "< 200",
                 "> INVITE" + is("erin"), "< 200", "> ACK sdp", "> INVITE sdp", "< 200", "> ACK",
                 "> BYE", "< 200"});
    Using<CallingPerson> alice("alice");
    alice->useServer(server.port);
    std::string seen;
    alice->on["connected"] = [&](auto) { seen += std::string(alice->state.remoteAddress) + ' '; };
    alice->on["offer"] = [&](auto call) { alice->calls->accept(call); };
    alice->enable();
    alice->call("bob");
    // The words returned don't matter here, but `play` still checks sipp's exit status and that
    // the call has ended.
    play(*alice, server);
    EXPECT_EQ(seen,
              "sip:bob@example.com sip:carol@example.com sip:dave@example.com "
              "sip:erin@example.com ");
}

TEST_F(SippCall, NobodyRingsWhomNobodyCouldAnswer) {
    Using<CallingPerson> alice("alice");
    alice->enable();
    // One body is no SDP at all; the other looks like it but has a letter for its audio port.
    for (const std::string body :
         {"nonsense", "v=0|o=- 1 1 IN IP4 127.0.0.1|s=-|t=0 0|m=audio x RTP/AVP 0"}) {
        Sipp bob({"> INVITE|Content-Type: application/sdp||" + body, "<? 100", "< 488", "> ACK"},
                 alice->port);
        // `play` would not do here, because it demands "ended", and the user must not hear a word
        // about such a call.
        alice->until([&] { return !bob.isRunning(); }, 10'000);
        EXPECT_EQ(bob.wait(), 0) << body << alice->heard;
        EXPECT_EQ(std::exchange(alice->heard, ""), "") << body;
    }
}

}  // namespace
}  // namespace Orvane::SipConversation
