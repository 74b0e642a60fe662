/*
 * The client's side of registrations, and of messages that need a password, is tested against a
 * registrar whose answers the tests write themselves. beginRegistration() sends the request and
 * hear() returns what reaches the registrar while alice keeps running; answer() or a hand-made
 * response then goes back. The fixture is also the registration handler, so callbacks leave the
 * handle or the failure code in its fields, where drive() can wait for them. A test that waits for
 * a further success must clear the handle first, or the old one would satisfy it at once.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>

#include "base/Clock.h"
#include "base/Socket.h"
#include "sip/Peer.h"
#include "sip/UserAgent.h"
#include "sip/dialog/ClientRegistration.h"
#include "sip/dialog/KeepAliveManager.h"
#include "sip/dialog/PagerMessage.h"
#include "sip/message/PlainContents.h"
#include "sip/message/Responses.h"

namespace resip {
namespace {

/// The registrar is played by hand, and asked again a second after it was silent.
class RegistrationTest : public testing::Test, ClientRegistrationHandler {
protected:
    RegistrationTest() { alice.dum->setClientRegistrationHandler(this); }
    void onSuccess(ClientRegistrationHandle handle, const SipMessage&) override {
        registration = handle;
    }
    void onRemoved(ClientRegistrationHandle, const SipMessage&) override {}
    int onRequestRetry(ClientRegistrationHandle, int, const SipMessage&) override { return 1; }
    // Keeps the status of the response that led to the failure, which can be a 200 if its content
    // is unacceptable.
    void onFailure(ClientRegistrationHandle, const SipMessage& response) override {
        failure = response.header(h_StatusLine).statusCode();
    }

    // Alice and the registrar share one thread: drive() runs alice, and its condition polls the
    // registrar without blocking. The result is null when nothing came in time, so callers check
    // it before use.
    std::unique_ptr<SipMessage> hear(int ms = 5000) {
        std::unique_ptr<SipMessage> heard;
        const auto listen = [&] {
            FdSet fds;
            registrar.stack.buildFdSet(fds);
            fds.wait(0);
            registrar.stack.process(fds);
            heard = registrar.next();
            return heard != nullptr;
        };
        drive({&alice}, listen, ms);
        return heard;
    }
    std::unique_ptr<SipMessage> beginRegistration(AppDialogSet* dialogs = nullptr) {
        const Data port(registrar.transport->port());
        const Data target = "<sip:127.0.0.1:" + port + ">";
        const auto request = alice.dum->makeRegistration(NameAddr(target.toString()), dialogs);
        // Shortens the wait for a final response to 300 milliseconds, so that a silent registrar
        // is noticed well within the time hear() allows.
        request->overrideTimerF(300);
        alice.dum->send(request);
        return hear();
    }
    // 407 puts the challenges into the proxy's header and other codes into the server's. Their
    // order is kept, which matters to the choice among several. With an empty list this is a plain
    // response.
    void answer(const SipMessage& request, int code,
                std::initializer_list<const char*> challenges) {
        auto response = makeResponse(request, code);
        for (const char* text : challenges) {
            response->header(code == 407 ? h_ProxyAuthenticates : h_WWWAuthenticates)
                .push_back(Auth(Received{text}));
        }
        registrar.stack.send(std::move(response), &registrar);
    }

    UserAgent alice;
    Peer registrar;
    ClientRegistrationHandle registration;
    int failure = 0;
};

TEST_F(RegistrationTest, NamesItsUserBeforeAnyChallengeAndStopsWithoutAWord) {
    alice.profile->setImsAuthHeader("alice", "ims.test");
    alice.profile->setDigestCredential("ims.test", "alice", "secret");
    auto* dialogs = new AppDialogSet(*alice.dum);
    const auto first = beginRegistration(dialogs);
    ASSERT_TRUE(first);
    // Yields text only if there is exactly one such header, so comparing it with the expected line
    // also checks the number.
    const auto authorization = [](const SipMessage& request) {
        const auto& all = request.header(h_Authorizations);
        return all.size() == 1 ? Data(all.front().text()) : Data();
    };
    const Data unasked =
        "Digest username=\"alice\", realm=\"ims.test\", uri=\"sip:ims.test\", nonce=\"\", "
        "response=\"\"";
    EXPECT_EQ(authorization(*first), unasked);

    // The second request is answered without delay, so a response time of 30 milliseconds or more
    // can come only from counting the first exchange too.
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    answer(*first, 401, {"Digest realm=\"ims.test\", nonce=\"1\""});
    const auto second = hear();
    ASSERT_TRUE(second);
    EXPECT_EQ(second->header(h_Authorizations).size(), 1u);
    answer(*second, 200, {});
    // The way to the challenge counts as well.
    EXPECT_TRUE(drive({&alice}, [&] { return dialogs->getResponseTime() >= 30; }));

    // The refresh still uses the challenge it knows. After it has gone unanswered, the next try
    // forgets that challenge and names the user as at the very beginning.
    registration->requestRefresh();
    const auto unanswered = hear();
    ASSERT_TRUE(unanswered);
    EXPECT_NE(authorization(*unanswered), unasked);
    const auto again = hear();
    ASSERT_TRUE(again);
    EXPECT_EQ(authorization(*again), unasked);

    alice.dum->stopRegistration();
    // Stopping sends no request to remove the registration; 200 milliseconds of silence are taken
    // as proof.
    EXPECT_FALSE(hear(200));
}

TEST_F(RegistrationTest, FailsWhenItsContactIsDropped) {
    const auto request = beginRegistration();
    ASSERT_TRUE(request);
    // The registrar says 200 but lists our contact with no time left, so the phone would not be
    // reachable. That counts as a failure, reported with the code 200.
    auto response = makeResponse(*request, 200);
    response->header(h_Contacts) = request->header(h_Contacts);
    response->header(h_Contacts).front().setParam("expires", "0");
    registrar.stack.send(std::move(response), &registrar);
    EXPECT_TRUE(drive({&alice}, [&] { return failure == 200; }));
}

/// Longer, and nobody reaches the phone until it registers again.
TEST_F(RegistrationTest, LastsAsLongAsTheRegistrarSays) {
    // The time given to our own contact comes first: 90 wins over a header of 60 and over another
    // phone's 9. If ours is not listed, the header decides. Without a header the foreign contacts
    // are the last resort, and 70 is taken rather than 80.
    const struct {
        const char* expires;  ///< the header
        std::initializer_list<const char*> others;
        bool isListed;  ///< with 90 seconds for our contact
        std::uint32_t seconds;
    } cases[] = {{"", {}, true, 90},
                 {"60", {"<sip:alice@192.0.2.9;rinstance=other>;expires=9"}, true, 90},
                 {"60", {}, false, 60},
                 {"60", {"<sip:alice@192.0.2.7;uniq=1>"}, false, 60},
                 {"", {"<sip:1@192.0.2.7>;expires=70", "<sip:2@192.0.2.8>;expires=80"}, false, 70}};
    for (const auto& c : cases) {
        const auto request = beginRegistration();
        ASSERT_TRUE(request);
        auto response = makeResponse(*request, 200);
        if (*c.expires) response->header(h_Expires).setNumber(Data(c.expires).toUInt32());
        for (const char* other : c.others) response->header(h_Contacts).push_back(NameAddr(other));
        if (c.isListed) {
            // Our contact is copied from the request, so it matches what was registered, and it
            // comes after the foreign ones, so it has to be searched for.
            NameAddr own = request->header(h_Contacts).front();
            own.setParam("expires", "90");
            response->header(h_Contacts).push_back(own);
        }
        registration = {};
        registrar.stack.send(std::move(response), &registrar);
        ASSERT_TRUE(drive({&alice}, [&] { return registration.isValid(); }));
        // A second may pass between the answer and this check.
        EXPECT_NEAR(registration->secondsToExpiry(), c.seconds, 1);
        // Otherwise this registration would live on beside the one that the next case begins.
        alice.dum->stopRegistration();
    }
}

/// Or one false answer would keep the phone away from its registrar for good.
TEST_F(RegistrationTest, IsRenewedWhenItWantsAndNotYearsLater) {
    const auto request = beginRegistration();
    ASSERT_TRUE(request);
    auto response = makeResponse(*request, 200);
    // This is more than three years, in seconds. The clock is then moved by the profile's own
    // registration time, turned into milliseconds, and a new request must follow although the
    // granted time has hardly begun.
    response->header(h_Expires).setNumber(100'000'000);
    registrar.stack.send(std::move(response), &registrar);
    ASSERT_TRUE(drive({&alice}, [&] { return registration.isValid(); }));
    Clock::skip(std::uint64_t{1000} * alice.profile->getDefaultRegistrationTime());
    EXPECT_TRUE(hear());
}

/// Otherwise calls go on to a server that has been replaced.
TEST_F(RegistrationTest, NamesTheRouteOfTheLastAnswerAlone) {
    auto request = beginRegistration();
    // The first answer names a route and the second names none, so the stored set must shrink from
    // one to zero instead of keeping the old entry. The refresh at the end of a round provides the
    // request that the next round answers.
    for (const std::size_t routes : {1, 0}) {
        ASSERT_TRUE(request);
        auto response = makeResponse(*request, 200);
        if (routes) response->header(h_ServiceRoutes).push_back(NameAddr("<sip:192.0.2.1;lr>"));
        registration = {};
        registrar.stack.send(std::move(response), &registrar);
        ASSERT_TRUE(drive({&alice}, [&] { return registration.isValid(); }));
        EXPECT_EQ(alice.profile->getServiceRoute().size(), routes);
        registration->requestRefresh();
        request = hear();
    }
}

TEST_F(RegistrationTest, TellsItsPasswordToOneServerAlone) {
    alice.profile->setDigestCredential("example.com", "alice", "secret");
    const Data port(registrar.transport->port());
    const auto page = alice.dum->makePagerMessage(NameAddr("<sip:127.0.0.1:" + port + ">"));
    // The cases share one profile and run in this order. The credential is stored for
    // "example.com", yet the first challenge, for "pbx", is answered. After that "somebody" gets
    // nothing with either status, while "pbx" is still answered when it asks with 407.
    const struct {
        int status;  ///< a PBX asks with 401, a proxy with 407
        const char* challenge;
        bool isAnswered;
    } cases[] = {{401, "Digest realm=\"pbx\", nonce=\"1\"", true},
                 {401, "Digest realm=\"somebody\", nonce=\"2\"", false},
                 {407, "Digest realm=\"somebody\", nonce=\"3\"", false},
                 {407, "Digest realm=\"pbx\", nonce=\"4\"", true}};
    for (const auto& c : cases) {
        page->page(std::make_unique<PlainContents>("hello"));
        const auto request = hear();
        ASSERT_TRUE(request) << c.challenge;
        answer(*request, c.status, {c.challenge});
        // In two cases silence is the right outcome, so the wait is short.
        const auto again = hear(300);
        EXPECT_EQ(again != nullptr, c.isAnswered) << c.challenge;
        // Completes the message, so that the next request heard belongs to the next case.
        if (again) answer(*again, 200, {});
    }
}

TEST_F(RegistrationTest, AnswersTheFirstChallengeThatItCan) {
    const char* const md5 = "Digest realm=\"r\", nonce=\"1\", algorithm=MD5";
    const char* const sha = "Digest realm=\"r\", nonce=\"2\", algorithm=SHA-256";
    const char* const other = "Digest realm=\"r\", nonce=\"3\", algorithm=SHA-512-256";
    // The nonce shows which challenge was chosen. SHA-512-256 is passed over, and between the
    // other two the server's order decides. A credential stored as a hash fits MD5 alone, so in
    // the last case the SHA-256 challenge is skipped although it comes first.
    const struct {
        bool isA1;
        std::initializer_list<const char*> challenges;
        const char* nonce;
    } cases[] = {
        {false, {other, sha, md5}, "2"}, {false, {md5, sha}, "1"}, {true, {sha, md5}, "1"}};
    for (const auto& c : cases) {
        // A plain password left from the case before could answer the SHA-256 challenge and spoil
        // the last case.
        alice.profile->clearDigestCredentials();
        alice.profile->setDigestCredential("r", "alice", "secret", c.isA1);
        const auto first = beginRegistration();
        ASSERT_TRUE(first);
        answer(*first, 401, c.challenges);
        const auto second = hear();
        ASSERT_TRUE(second);
        ASSERT_EQ(second->header(h_Authorizations).size(), 1u);
        EXPECT_EQ(second->header(h_Authorizations).front().param("nonce"), c.nonce);
        answer(*second, 200, {});
        alice.dum->stopRegistration();
    }
}

TEST_F(RegistrationTest, KeepsTheWayOpenToTheServerThatAnsweredLast) {
    alice.profile->setKeepAliveTimeForDatagram(1000);
    alice.dum->setKeepAliveManager(std::make_unique<KeepAliveManager>());
    const auto first = beginRegistration();
    ASSERT_TRUE(first);
    answer(*first, 200, {});
    ASSERT_TRUE(drive({&alice}, [&] { return registration.isValid(); }));
    registration->requestRefresh();
    const auto second = hear();
    ASSERT_TRUE(second);
    registration = {};

    // Port 0 lets the system choose, so this socket has another address than the registrar's
    // transport.
    const Tuple other("127.0.0.1", 0, TransportType::UDP);
    const int socket = createSocketFor(other);
    ::bind(socket, &other.getSockaddr(), other.length());
    // The response belongs to the request just heard but is sent from the other socket to alice's
    // address. From then on the keep-alive has to go there and not to the registrar's first
    // address.
    const auto ok = makeResponse(*second, 200)->toWire();
    const Tuple& source = second->getSource();
    ::sendto(socket, ok.data(), ok.size(), 0, &source.getSockaddr(), source.length());
    ASSERT_TRUE(drive({&alice}, [&] { return registration.isValid(); }));
    // 950 seconds, a little less than the 1000 set above: the ping has to come before the full
    // time has passed. It is four bytes long, and the larger buffer lets a longer datagram be told
    // apart.
    Clock::skip(950'000);
    char ping[8];
    EXPECT_TRUE(drive({&alice}, [&] { return ::recv(socket, ping, sizeof ping, 0) == 4; }))
        << "routers forget after the same time";
    closeSocket(socket);
}

TEST_F(RegistrationTest, ARefusalDoesNotMakeThePasswordWrong) {
    alice.profile->setDigestCredential("r", "alice", "secret");
    const Data port(registrar.transport->port());
    const auto page = alice.dum->makePagerMessage(NameAddr("<sip:127.0.0.1:" + port + ">"));
    // Both messages are queued at once, and the loop relies on the second being sent after the
    // first is finished. Otherwise the request heard after a challenge could be the other message
    // and not the repeated one.
    for (int i = 0; i < 2; ++i) page->page(std::make_unique<PlainContents>("hello"));
    for (const char* challenge :
         {"Digest realm=\"r\", nonce=\"1\"", "Digest realm=\"r\", nonce=\"2\""}) {
        const auto first = hear();
        ASSERT_TRUE(first);
        auto response = makeResponse(*first, 407);
        response->header(h_ProxyAuthenticates).push_back(Auth(Received{challenge}));
        registrar.stack.send(std::move(response), &registrar);
        const auto second = hear(500);
        ASSERT_TRUE(second) << challenge;
        // The 404 comes after the password was sent, but it refuses the message and not the
        // credential. The next message meets a new nonce and must be answered with the same
        // password.
        answer(*second, 404, {});
    }
}

}  // namespace
}  // namespace resip
