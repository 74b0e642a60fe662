// Outgoing calls that reach several places, or are sent elsewhere.

#include "CallingPhone.h"
#include "base/Timer.h"
#include "sip/Peer.h"
#include "sip/message/Responses.h"

namespace recon {
namespace {

// Each test starts with a call under way: the phone has dialled `proxy`, the INVITE that arrived
// there waits in `invite`, and the test plays the places behind the proxy through `answer`.
class ForkTest : public testing::Test {
protected:
    ForkTest() {
        // Shortens 64 * T1 to 1280 ms, well inside the 3000 ms of `until`; with 500 it would be 32
        // s. Both timers are static, so the destructor must set them back for other tests.
        resip::Timer::T1 = 20;
        resip::Timer::TF = 400;
        phone.call(proxy.transport->port());
        invite = next();
    }
    ~ForkTest() override {
        resip::Timer::T1 = 500;
        resip::Timer::TF = 32'000;
    }

    bool until(const std::function<bool()>& done, int ms = 3000) {
        return phone.wait(
            [&] {
                // The proxy's stack has no loop of its own here: it gets one turn at each check of
                // the phone's wait. `wait(0)` must not block, or the phone would stand still
                // meanwhile.
                resip::FdSet fds;
                proxy.stack.buildFdSet(fds);
                fds.wait(0);
                proxy.stack.process(fds);
                return done();
            },
            ms);
    }
    std::unique_ptr<resip::SipMessage> next(int ms = 3000) {
        std::unique_ptr<resip::SipMessage> message;
        // A message leaves the queue when it is found; null comes back if none arrives in time.
        until([&] { return (message = proxy.next()) != nullptr; }, ms);
        return message;
    }
    resip::MethodTypes nextMethod() {
        const auto message = next();
        return message ? message->method() : resip::UNKNOWN;
    }
    void answer(int code, const char* place, int port = 5000) {
        auto response = resip::makeResponse(*invite, code);
        // The To tag tells the dialogs of one INVITE apart, so each `place` is a branch of its
        // own, and the same name again continues that branch.
        response->header(resip::h_To).setParam("tag", place);
        // Makes the 183 reliable, which asks for a PRACK. The number can be 1 for each place, as
        // each counts for itself.
        if (code == 183) {
            response->header(resip::h_Requires).push_back(resip::TokenValue("100rel"));
            response->header(resip::h_RSeq).setNumber(1);
        }
        if (code == 183 || code == 200) {
            const resip::SdpContents body = resip::SdpContents(
                "v=0\r\no=- 7 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\n"
                "m=audio " +
                std::to_string(port) + " RTP/AVP 0\r\n");
            response->setContents(&body);
        }
        const auto home = std::to_string(proxy.transport->port());
        response->header(resip::h_Contacts)
            .push_back(resip::NameAddr("<sip:" + std::string(code == 302 ? "carol" : "bob") +
                                       "@127.0.0.1:" + home + ">"));
        proxy.stack.send(std::move(response), &proxy);
    }
    const std::string& heard() const { return phone.manager->heard; }

    CallingPhone phone;
    resip::Peer proxy;
    std::unique_ptr<resip::SipMessage> invite;
};

TEST_F(ForkTest, TwoPlacesAnswerAndAThirdRings) {
    for (const char* place : {"a", "b", "c"}) answer(180, place);
    answer(200, "b");
    answer(200, "a");
    ASSERT_TRUE(until([&] { return phone.manager->has("destroyed"); })) << heard();
    EXPECT_EQ(heard(),
              "new alerting180 related new alerting180 related new alerting180 "
              "connected beaten beaten destroyed");
    // Both 200s need an ACK, but only "b" keeps the call: "a" came later and gets the BYE.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(nextMethod(), resip::ACK);
    EXPECT_EQ(nextMethod(), resip::BYE);

    // The third place is forgotten 64 * T1 after the first answer, with all that was made for it.
    ASSERT_TRUE(until([&] { return phone.manager->count("destroyed") == 2; })) << heard();
    EXPECT_EQ(phone.media->mixer->devices, 1);
    EXPECT_EQ(phone.network.openPorts, 1);
    phone.manager->shutdown();
    EXPECT_TRUE(until([&] { return phone.manager->has("terminated:LocalBye"); })) << heard();
    EXPECT_EQ(phone.manager->count("terminated"), 1u);
}

TEST_F(ForkTest, TalksToWhoAnswersThoughAnotherPlaceHadTheStreamsLast) {
    const auto talksTo = [&](const char* port) {
        return until([&] { return phone.network.plan.find(port) != std::string::npos; });
    };
    answer(183, "a", 5000);
    EXPECT_TRUE(talksTo(":5000")) << phone.network.plan;
    answer(183, "b", 5002);
    EXPECT_TRUE(talksTo(":5002")) << phone.network.plan;
    // The streams went to 5002 with "b"; the 200 of "a" has to bring them back to 5000.
    answer(200, "a", 5000);
    EXPECT_TRUE(talksTo(":5000")) << phone.network.plan;
}

TEST_F(ForkTest, SendsNothingAfterTheEndThoughAnotherPlaceStillRings) {
    answer(180, "a");
    answer(200, "b");
    ASSERT_TRUE(until([&] { return phone.manager->has("connected"); })) << heard();
    phone.manager->shutdown();
    ASSERT_TRUE(until([&] { return phone.manager->has("terminated:LocalBye"); })) << heard();
    // The branch of "a" never got a final answer, yet it must not keep a port open.
    EXPECT_EQ(phone.network.openPorts, 0);
}

TEST_F(ForkTest, GoesWhereItIsSent) {
    for (const bool rings : {false, true}) {
        if (rings) answer(180, "a");
        answer(302, "a");
        // Later answers must be built from the INVITE to the new target, so the old one is
        // replaced.
        invite = next();
        ASSERT_TRUE(invite);
        EXPECT_EQ(invite->header(resip::h_RequestLine).uri().user(), "carol");
        answer(180, "b");
        answer(200, "b");
        ASSERT_TRUE(until([&] { return phone.manager->has("connected"); })) << heard();
        EXPECT_EQ(heard(), rings ? "new alerting180 redirected new-target alerting180 connected"
                                 : "redirected new-target alerting180 connected");
        EXPECT_EQ(nextMethod(), resip::ACK);
        // Still where it was called from: it ends with that conversation.
        phone.manager->destroyConversation(phone.conversation);
        EXPECT_EQ(nextMethod(), resip::BYE);
        ASSERT_TRUE(until([&] { return phone.manager->has("terminated"); })) << heard();

        // The old conversation is gone, so the second round needs a new one, and an empty log for
        // the exact comparison.
        phone.beginConversation();
        phone.manager->heard.clear();
        phone.call(proxy.transport->port());
        invite = next();
    }
}

/// The only place that rang refuses by itself (RFC 6228); in the end all do.
TEST_F(ForkTest, HearsOfARefusalUnderTheNameItKnows) {
    answer(180, "a");
    answer(199, "a");
    // This refusal carries the tag of "b", which never rang. The log shows no second "new": the
    // 486 is reported for the participant known from "a".
    answer(486, "b");
    ASSERT_TRUE(until([&] { return phone.manager->has("destroyed"); })) << heard();
    EXPECT_EQ(heard(), "new alerting180 terminated:Rejected486 destroyed");
}

}  // namespace
}  // namespace recon
