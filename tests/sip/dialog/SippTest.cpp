// Calls with a user agent of another make.

#include <gtest/gtest.h>

#include "sip/CallLog.h"
#include "sip/Sipp.h"
#include "sip/UserAgent.h"

namespace resip {
namespace {

// Alice is under test and sipp plays the other side from a list of steps. The log gathers events
// as words and runs the reaction stored under an event's name, so a case compares both the
// messages on the wire, through sipp's exit code, and what the application heard.
class SippTest : public testing::Test {
protected:
    SippTest() {
        alice.dum->setInviteSessionHandler(&log);
        alice.profile->setDigestCredential("home", "alice", "secret");
        // Serves both directions. For a call of our own, or a new offer inside an accepted call,
        // the answer is enough. A fresh incoming call must also ring and be accepted, and the
        // answer has to be provided before that.
        log.on["offer"] = [this] {
            log.call->provideAnswer(sdp(4002));
            if (!log.incoming.isValid() || log.incoming->isAccepted()) return;
            log.incoming->provisional();
            log.incoming->accept();
        };
        log.on["info"] = [this] { log.call->acceptNIT(); };
        // The peer has sent an INVITE without a description, so the offer has to come from us and
        // its ACK should carry the answer.
        log.on["required"] = [this] { log.call->provideOffer(sdp(4002, 2)); };
    }

    /// What we heard, once sipp has played its part.
    std::string play(Sipp& sipp) {
        // An exit code of zero means that the steps went as listed. Sipp may finish slightly
        // before alice has handled the last message, so she gets up to 300 milliseconds more.
        // Whether the call ended is not checked here, as a missing "terminated" shows in the
        // returned text.
        EXPECT_TRUE(drive(
            {&alice}, [&] { return !sipp.isRunning(); }, 10'000));
        EXPECT_EQ(sipp.wait(), 0) << log.heard;
        drive(
            {&alice}, [&] { return !log.call.isValid(); }, 300);
        return std::exchange(log.heard, "");
    }

    UserAgent alice;
    CallLog log;
};

TEST_F(SippTest, WeCall) {
    if (!Sipp::isInstalled()) GTEST_SKIP() << "needs sipp";
    const std::string challenge = " Digest realm=\"home\", nonce=\"n\", qop=\"auth\"";
    // Steps are seen from sipp: "<" is a message it waits for and ">" one it sends, with
    // additional headers after the bars. In the first case the INVITE arrives three times: plain,
    // after the 401 and after the 407. The application hears nothing of the challenges. A 422 is
    // likewise mended once, with the 7200 seconds demanded, but a second one asking for 7300 ends
    // the call.
    const struct {
        const char* what;
        std::vector<std::string> steps;
        std::string heard;
    } cases[] = {
        {"two challenges",
         {"< INVITE", "> 401|WWW-Authenticate:" + challenge, "< ACK", "< INVITE",
          "> 407|Proxy-Authenticate:" + challenge, "< ACK", "< INVITE", "> 200 sdp", "< ACK",
          "> BYE", "< 200"},
         "new200 answer200 connected200 terminated:RemoteBye"},
        {"a reliable provisional response",
         {"< INVITE", "> 183 sdp|Require: 100rel|RSeq: 5", "< PRACK", "> 200", "> 200 INVITE",
          "< ACK", "> BYE", "< 200"},
         "new183 provisional183 answer183 connected200 terminated:RemoteBye"},
        {"requests of the peer inside the call",
         {"< INVITE", "> 200 sdp", "< ACK", "> INFO", "< 200", "> UPDATE", "< 200", "> INVITE",
          "< 200", "> ACK sdp", "> BYE", "< 200"},
         "new200 answer200 connected200 info required answer terminated:RemoteBye"},
        {"an offer that the peer does not answer",
         {"< INVITE", "> 200 sdp", "< ACK", "> INVITE", "< 200", "> ACK", "> INFO", "< 200",
          "> BYE", "< 200"},
         "new200 answer200 connected200 required rejected info terminated:RemoteBye"},
        {"a gateway that only its own network can find",
         {"< INVITE", "> 200 sdp|Record-Route: <sip:gateway.invalid;transport=sctp;lr>", "< ACK",
          "> BYE", "< 200"},
         "new200 answer200 connected200 terminated:RemoteBye"},
        {"a session that has to last longer",
         {"< INVITE", "> 422|Min-SE: 7200", "< ACK", "< INVITE",
          "> 200 sdp|Session-Expires: 7200;refresher=uac", "< ACK", "> BYE", "< 200"},
         "new200 answer200 connected200 terminated:RemoteBye"},
        {"a session that can never last long enough",
         {"< INVITE", "> 422|Min-SE: 7200", "< ACK", "< INVITE", "> 422|Min-SE: 7300", "< ACK"},
         "failure422 terminated:Rejected"},
    };
    alice.profile->setUacReliableProvisionalMode(1);
    alice.profile->addSupportedOptionTag("timer", INVITE);
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        // The peer is started before the call is made, because its port is part of the address to
        // be called.
        Sipp bob(test.steps);
        const SdpContents offer = sdp(4000);
        alice.dum->send(alice.dum->makeInviteSession(
            NameAddr("<sip:bob@127.0.0.1:" + std::to_string(bob.port) + ">"), &offer));
        EXPECT_EQ(play(bob), test.heard);
    }
}

TEST_F(SippTest, WeAreCalled) {
    if (!Sipp::isInstalled()) GTEST_SKIP() << "needs sipp";
    alice.profile->setUasReliableProvisionalMode(1);
    alice.profile->setDefaultSessionTimerMode(1);  // only for those who ask for one
    alice.profile->addSupportedOptionTag("timer", INVITE);
    // A question mark after "<" marks a message that may be missing, as 100 may. A header named
    // behind an expected response is kept, and "[$kept]" puts its value into a later request: the
    // RSeq of a 180 returns in the RAck of the PRACK.
    const struct {
        const char* what;
        std::vector<std::string> steps;
        std::string heard;
        // How far the clock is moved while the call rings, in jumps of the size below. 180'000
        // with the default of 30'000 makes six jumps; 40'000 in one jump of 40'000 is a single
        // leap. Zero leaves the clock alone.
        std::uint64_t ringsMs = 0;
        std::uint64_t atOnceMs = 30'000;  ///< longer: the machine sleeps
    } cases[] = {
        {"the ACK comes late",
         {"> INVITE sdp", "<? 100", "< 180", "< 200", "pause 1200", "> ACK", "> BYE", "< 200"},
         "new offer connected terminated:RemoteBye"},
        {"the caller wants reliable responses",
         {"> INVITE sdp|Require: 100rel", "<? 100", "< 180|RSeq", "> PRACK|RAck: [$kept] 1 INVITE",
          "< 200", "< 200", "> ACK", "> BYE", "< 200"},
         "new offer connected terminated:RemoteBye"},
        {"a request in between does not speak of the signs of life that are agreed on",
         {"> INVITE sdp|Supported: timer|Session-Expires: 90;refresher=uas", "<? 100", "< 180",
          "< 200", "> ACK", "> UPDATE", "< 200|Session-Expires", "> BYE|Expires: [$kept]", "< 200"},
         "new offer connected terminated:RemoteBye"},
        {"a REFER that names nobody",
         {"> INVITE sdp", "<? 100", "< 180", "< 200", "> ACK", "> REFER", "< 400", "> BYE",
          "< 200"},
         "new offer connected terminated:RemoteBye"},
        {"a later request overtakes the BYE",
         {"> INVITE sdp", "<? 100", "< 180", "< 200", "> ACK", "> INFO|CSeq: 9 INFO", "< 200",
          "> BYE", "< 200"},
         "new offer connected info terminated:RemoteBye"},
        {"a later request overtakes our BYE",
         {"> INVITE sdp", "<? 100", "< 180", "< 200", "> ACK", "> INFO", "< 200", "< BYE", "> 500",
          "< BYE", "> 200"},
         "new offer connected info terminated:LocalBye"},
        {"a new offer with the PRACK, which we refuse",
         {"> INVITE sdp|Require: 100rel", "<? 100", "< 183|RSeq",
          "> PRACK sdp|RAck: [$kept] 1 INVITE", "< 200", "< 488", "> ACK"},
         "new offer offer terminated:Rejected"},
        {"the caller vanishes, but has said how long it would wait",
         {"> INVITE sdp|Expires: 1", "<? 100", "< 183", "< 487", "> ACK"},
         "new offer terminated:RemoteCancel"},
        {"the caller vanishes, and has said nothing",
         {"> INVITE sdp", "<? 100", "< 183", "< 487", "> ACK"},
         "new offer terminated:RemoteCancel",
         180'000},
        {"the caller gives up while the machine sleeps",
         {"> INVITE sdp", "<? 100", "< 183", "< 487", "> ACK"},
         "new offer terminated:RemoteCancel",
         40'000,
         40'000},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        // The expected text selects the reaction: where we are to hang up, the request is accepted
        // first, so the peer gets its 200 before our BYE.
        if (test.heard.find("LocalBye") != test.heard.npos) {
            log.on["info"] = [&] {
                log.call->acceptNIT();
                log.call->end();
            };
        }
        // The first offer is answered and announced with 183; a second one in the same call is
        // refused with 488. This reaction stays in place for the cases that follow, and they
        // depend on it: it does not accept the call, so the caller can vanish while it rings.
        // Moving such a case further up would let the original reaction accept it.
        if (test.heard.find("Rejected") != test.heard.npos) {
            log.on["offer"] = [&] {
                if (log.count("offer") == 2) return log.call->reject(488);
                log.call->provideAnswer(sdp(4002));
                log.incoming->provisional(183);
            };
        }
        // The reactions are set before sipp starts, since its INVITE can arrive as soon as it
        // runs. With alice's port given, sipp is the one who calls.
        Sipp bob(test.steps, alice.transport->port());
        // The call must be ringing before the clock moves, or its timers would start after the
        // jump.
        if (test.ringsMs) drive({&alice}, [&] { return log.has("offer"); });
        for (std::uint64_t ms = 0; ms < test.ringsMs; ms += test.atOnceMs) {
            // Checked before a jump, so with six jumps of 30 seconds the call must still be alive
            // after 150 seconds and may end after the last.
            EXPECT_FALSE(log.has("terminated"));
            Clock::skip(test.atOnceMs);
            // The condition stays false, so alice gets the full five milliseconds to handle the
            // timers that the jump has made due.
            drive(
                {&alice}, [] { return false; }, 5);
        }
        EXPECT_EQ(play(bob), test.heard);
    }
}

TEST_F(SippTest, WeNoticeThatAPeerWithoutSessionTimersIsGone) {
    if (!Sipp::isInstalled()) GTEST_SKIP() << "needs sipp";
    alice.profile->addSupportedOptionTag("timer", INVITE);
    // A refresh by INVITE is answered with 481, which means that the peer no longer knows the
    // call. We must then send BYE and report an error instead of keeping the call.
    const std::vector<std::string> gone{"< INVITE", "> 481", "< ACK", "< BYE", "> 200"};
    for (const bool weCall : {false, true}) {
        SCOPED_TRACE(weCall);
        std::vector<std::string> steps{"> INVITE sdp|Min-SE: 2400", "<? 100", "< 180", "< 200",
                                       "> ACK"};
        // This peer says that it allows UPDATE, so the refresh begins with one. The 405 must not
        // end the call: the same refresh is tried again as an INVITE, and the steps in "gone"
        // follow.
        if (weCall) {  // through a server that takes no UPDATE
            steps = {"< INVITE", "> 200 sdp|Allow: UPDATE", "< ACK", "< UPDATE", "> 405"};
        }
        steps.insert(steps.end(), gone.begin(), gone.end());
        Sipp bob(steps, weCall ? 0 : alice.transport->port());
        const SdpContents offer = sdp(4000);
        const NameAddr place("<sip:bob@127.0.0.1:" + std::to_string(bob.port) + ">");
        if (weCall) alice.dum->send(alice.dum->makeInviteSession(place, &offer));
        // The call has to be connected before the clock is moved, so that the jump meets a running
        // session timer.
        drive({&alice}, [&] { return log.has("connected"); });
        // The refresh is due at half the session time. For an incoming call the caller's Min-SE of
        // 2400 seconds is the interval, so the jump is 2400 * 1000 / 2 = 1'200'000 milliseconds.
        // For our own call it is the profile's default.
        Clock::skip((weCall ? alice.profile->getDefaultSessionTime() : 2400) * 1000 / 2);
        EXPECT_EQ(play(bob), weCall ? "new200 answer200 connected200 terminated:Error"
                                    : "new offer connected terminated:Error");
    }
}

}  // namespace
}  // namespace resip
