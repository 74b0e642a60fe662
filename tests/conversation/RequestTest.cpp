// What calls and their neighbours say, and what players play to whom.

#include "CallingPhone.h"
#include "sip/Peer.h"
#include "sip/message/SipHelpers.h"

namespace recon {
namespace {

// Each case changes the call's options or the default outgoing profile, then looks for its text in
// the INVITE that the phone's manager kept.
TEST(Invite, SaysWhatTheCallerWants) {
    struct Case {
        std::function<void(OutgoingCallOptions&, ConversationProfile&)> change;
        // Searched for as a plain substring. The leading line break ties it to the start of a
        // header, and a trailing one also rules out further parameters. The From and Supported
        // cases leave the end open, since a tag or more option names may follow.
        const char* line;
    };
    for (const auto& c : std::initializer_list<Case>{
             {[](auto&options, auto&) {
                  options.answerMode = AnswerMode::Auto;
                  options.privilegedAnswerMode = options.answerModeRequired = true;
              },
              "\r\nPriv-Answer-Mode: Auto;require\r\n"},
             {[](auto&options, auto&) { options.answerMode = AnswerMode::Manual; },
              "\r\nAnswer-Mode: Manual\r\n"},
             {[](auto&options, auto&) { options.anonymous = true; }, "\r\nPrivacy: id\r\n"},
             {[](auto&options, auto&profile) {
                  // With the privacy header alone asked for, From still shows Alice although the
                  // call is anonymous.
                  options.anonymous = true;
                  profile.setPrivacyHeaderOnlyForAnonymous(true);
              },
              "\r\nFrom: \"Alice\" <sip:alice@example.com>;tag="},
             {[](auto&options, auto&) {
                  // The second value becomes to-tag and the third from-tag, so swapping them would
                  // name the dialog from the wrong side.
                  options.replaces = {"call", "here", "there"};
              },
              "\r\nReplaces: call;to-tag=here;from-tag=there\r\n"},
             {[](auto&options, auto&) {
                  // An empty third value leaves from-tag out altogether instead of writing it with
                  // nothing after it.
                  options.join = {"call", "here", ""};
              },
              "\r\nJoin: call;to-tag=here\r\n"},
             {[](auto&options, auto&) { options.extraHeaders["X-Door"] = "front"; },
              "\r\nX-Door: front\r\n"},
             {[](auto&, auto&profile) { profile.includePPreferredIdentity = true; },
              "\r\nP-Preferred-Identity: \"Alice\" <sip:alice@example.com>\r\n"},
             {[](auto&, auto&profile) { profile.setUacReliableProvisionalMode(3); },
              "\r\nSupported: 100rel"},
         }) {
        // A new phone for each case, because a case may change the default profile and the next
        // must not inherit that.
        CallingPhone phone;
        OutgoingCallOptions options;
        c.change(options, *phone.manager->getDefaultOutgoingConversationProfile());
        phone.beginConversation();
        phone.call(9, options);
        EXPECT_TRUE(phone.wait([&] { return !phone.manager->invite.empty(); }));
        EXPECT_NE(phone.manager->invite.find(c.line), std::string::npos) << phone.manager->invite;
    }
}

TEST(Invite, DoesNotLeaveWithAHeaderThatIsNone) {
    CallingPhone phone;
    OutgoingCallOptions options;
    // Written out as it stands, this value would end X-Door and start a second header, X-Key. The
    // call is cancelled locally instead and no INVITE is built.
    options.extraHeaders["X-Door"] = "front\r\nX-Key: found";
    phone.call(9, options);
    EXPECT_TRUE(phone.waitFor("destroyed"));
    EXPECT_EQ(phone.manager->heard, "terminated:LocalCancel destroyed");
    EXPECT_EQ(phone.manager->invite, "");
    EXPECT_TRUE(phone.isClean());
}

TEST(OutsideOfCalls, AnswersWhatAStrangerAsks) {
    struct Case {
        resip::MethodTypes method;
        const char* header;
        const char* value;
        int code;
        bool hasSdp;
    };
    CallingPhone phone;
    resip::Peer stranger;
    int calls = 0;
    // OPTIONS brings back SDP only when Accept names application/sdp; with text/plain it is still
    // a 200, but without a body. A REFER outside a call is refused with 403 if it has a Refer-To,
    // and with 400 if that is missing.
    for (const auto& c : std::initializer_list<Case>{
             {resip::OPTIONS, "Accept", "application/sdp", 200, true},
             {resip::OPTIONS, "Accept", "text/plain", 200, false},
             {resip::REFER, "Refer-To", "<sip:carol@127.0.0.1>", 403, false},
             {resip::REFER, "X-Nothing", "1", 400, false},
         }) {
        auto request = stranger.request(c.method, phone.sip.transport->tuple());
        // Gives each request a Call-ID of its own, call1 to call4, so that none looks like part of
        // an earlier one.
        request->header(resip::h_CallID).setValue("call" + std::to_string(++calls));
        request->header(resip::h_Contacts).push_back(resip::NameAddr("<sip:a@127.0.0.1>"));
        Orvane::SipHelpers::setHeader(*request, c.header, c.value);
        stranger.stack.send(std::move(request), &stranger);
        std::unique_ptr<resip::SipMessage> response;
        phone.wait([&] {
            resip::FdSet fds;
            stranger.stack.buildFdSet(fds);
            fds.wait(0);
            stranger.stack.process(fds);
            return (response = stranger.next()) != nullptr;
        });
        EXPECT_EQ(resip::status(response), c.code) << c.header;
        ASSERT_TRUE(response);
        const auto* const sdp = resip::SdpContents::find(response->getContents());
        EXPECT_EQ(sdp != nullptr, c.hasSdp);
        EXPECT_TRUE(!sdp || sdp->session().origin.sessionId != 0);
    }
}

TEST(Player, PlaysToItsOwnConversation) {
    CallingPhone alice, bob;
    bob.manager->on["incoming"] = [&] { bob.answer(); };
    ParticipantHandle calls[2];
    ConversationHandle conversations[2];
    for (int i = 0; i < 2; ++i) {
        alice.beginConversation();
        conversations[i] = alice.conversation;
        calls[i] = alice.call(bob.port());
    }
    // Runs both phones' stacks until the condition holds; waiting on one alone would leave the
    // other's messages unhandled.
    const auto until = [&](const std::function<bool()>& done) {
        return resip::drive({&alice.sip, &bob.sip}, done);
    };
    ASSERT_TRUE(until([&] { return alice.manager->count("connected") == 2; }));
    // Looks the stream up by call, so what was played can be checked for each conversation apart.
    // The cast to a reference throws if the stream is not a SilentStream.
    const auto played = [&](int call) -> std::string& {
        const auto stream = alice.manager->getRtpStream(calls[call], MediaType::Audio);
        return dynamic_cast<SilentStream&>(*stream).played;
    };
    // The # key is telephone event 11, hence "11" in the record. After its 50 ms the tone stops
    // and its participant is destroyed without being asked; the other conversation's stream must
    // stay empty.
    alice.manager->createMediaResourceParticipant(conversations[0],
                                                  resip::Uri("tone:#;duration=50"));
    EXPECT_TRUE(until([&] { return alice.manager->has("destroyed"); }));
    EXPECT_EQ(played(0), "11 stop ");
    EXPECT_EQ(played(1), "");

    // A repeating file has no end of its own, so "stop" shows up only after destroyParticipant.
    // Both changes are visible at once, without running the stacks in between.
    const auto file = alice.manager->createMediaResourceParticipant(
        conversations[1], resip::Uri("file://sounds/ring.wav;repeat"));
    EXPECT_EQ(played(1), "file:sounds/ring.wav ");
    alice.manager->destroyParticipant(file);
    EXPECT_EQ(played(1), "file:sounds/ring.wav stop ");
}

}  // namespace
}  // namespace recon
