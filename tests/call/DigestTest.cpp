// Who gets a digest of the user's password.

#include "CallingPerson.h"
#include "sip/Kamailio.h"
#include "sip/Peer.h"
#include "sip/message/GenericContents.h"
#include "sip/message/Responses.h"

namespace Orvane::SipConversation {
namespace {

using resip::SipMessage;

/// A proxy that challenges each request of alice, with nonces for a short while.
constexpr const char* kProxy = R"(
modparam("auth", "nonce_expire", 2)
loadmodule "usrloc.so"
loadmodule "registrar.so"

request_route {
    if (is_method("CANCEL")) { if (t_check_trans()) t_relay(); exit; }
    if ($fU =~ "^(alice|anonymous)$" && !is_method("ACK")) {
        if (is_method("REGISTER")) {
            if (!pv_www_authenticate("example.com", "secret", "0")) {
                www_challenge("example.com", "1");
                exit;
            }
        } else if (!pv_proxy_authenticate("example.com", "secret", "0")) {
            proxy_challenge("example.com", "1");
            exit;
        }
    }
    if (is_method("REGISTER")) { save("location"); exit; }
    if (has_totag()) { loose_route(); t_relay(); exit; }
    $RECORD
    if ($rU == "mallory") { $ru = "sip:mallory@127.0.0.2:$MALLORY"; t_relay(); exit; }
    if (!lookup("location")) { sl_send_reply("404", "Not Found"); exit; }
    t_relay();
}
)";

/// Takes every call and registration, and asks for the password of whoever wants anything else.
class Asker {
public:
    explicit Asker(const std::string& host)
        : alias(host), mHost(host), mPeer({}, resip::TransportType::UDP, at(host)) {}
    int port() const { return mPeer.transport->port(); }

    // `target` is what the request line says, and `by` is the local port that it is really sent
    // to. `to` matters later: when the one called hangs up, her BYE has it as its From. With `b`
    // the proxy's check for alice does not match and the BYE passes unasked; with alice's own
    // address it is challenged.
    void call(const std::string& target, int by, const std::string& to = "sip:b@example.com") {
        auto invite =
            mPeer.request(resip::INVITE, resip::Tuple("127.0.0.1", by, resip::TransportType::UDP));
        invite->header(resip::h_RequestLine).setUri(resip::Uri(target));
        invite->header(resip::h_To).setUri(resip::Uri(to));
        // Sends it to that port without looking up the host in `target`, so `example.com` need not
        // lead anywhere.
        invite->setForceTarget(resip::Tuple("127.0.0.1", by, resip::TransportType::UDP));
        invite->header(resip::h_CallID).setValue(mHost + std::to_string(++mCalls));
        invite->header(resip::h_Contacts).push_back(contact());
        invite->setContents(description());
        mPeer.stack.send(std::move(invite), &mPeer);
    }
    void process() {
        resip::FdSet fds;
        mPeer.stack.buildFdSet(fds);
        // Does not wait: this runs as a step in the loop of somebody else's phone, in the same
        // thread.
        fds.wait(0);
        mPeer.stack.process(fds);
        while (const auto message = mPeer.next())
            message->isRequest() ? answer(*message) : acknowledge(*message);
    }

    std::string alias;  ///< that he gives himself
    std::string heard;  ///< the requests in his calls; a digest is marked with "!"

private:
    static resip::TransportOptions at(const std::string& host) {
        resip::TransportOptions options;
        options.interfaceText = host;
        return options;
    }
    resip::NameAddr contact() const {
        // The host is the alias, but `maddr` carries the real address, so requests still come
        // here. With the alias `example.com` the URI claims the name of the proxy's domain. The
        // angle brackets make `maddr` belong to the URI and not to the header.
        return resip::NameAddr(std::string_view("<sip:x@" + alias + ":" + std::to_string(port()) +
                                                ";maddr=" + mHost + ">"));
    }
    static std::unique_ptr<resip::Contents> description() {
        return std::make_unique<resip::GenericContents>(
            resip::Data("v=0\r\no=- 1 1 IN IP4 127.0.0.2\r\ns=-\r\nc=IN IP4 127.0.0.2\r\nt=0 0\r\n"
                        "m=audio 40000 RTP/AVP 0\r\n"),
            resip::Mime("application", "sdp"));
    }
    void answer(const SipMessage& request) {
        const bool hasDigest =
            request.exists(resip::h_Authorizations) || request.exists(resip::h_ProxyAuthorizations);
        heard += std::string(request.header(resip::h_RequestLine).methodText()) +
                 (hasDigest ? "! " : " ");
        if (request.method() == resip::ACK) return;
        const bool isCall = request.method() == resip::INVITE;
        const bool isRegister = request.method() == resip::REGISTER;
        // Whatever is neither a call nor a registration gets a 407, with or without a digest:
        // nothing here checks one. A client that gives in is heard as `BYE BYE! `, one that does
        // not as `BYE `.
        auto response = resip::makeResponse(request, isCall || isRegister ? 200 : 407);
        if (isRegister) {
            response->header(resip::h_Contacts) = request.header(resip::h_Contacts);
            response->header(resip::h_Expires).setNumber(600);
        } else if (isCall) {
            response->header(resip::h_Contacts).push_back(contact());
            response->header(resip::h_To).setParam("tag", "m");
            response->setContents(description());
        } else {
            resip::Auth question("Digest");
            // The realm is the one that the proxy uses too, so the realm alone does not tell who
            // is asking.
            question.setParam("realm", "example.com");
            question.setParam("nonce", "1");
            response->header(resip::h_ProxyAuthenticates).push_back(question);
        }
        mPeer.stack.send(std::move(response), &mPeer);
    }
    void acknowledge(const SipMessage& response) {
        // Other responses need nothing here, but a 200 to an INVITE is sent again until the caller
        // acknowledges it.
        if (response.header(resip::h_StatusLine).statusCode() != 200) return;
        auto ack = mPeer.request(resip::ACK, response.getSource());
        ack->header(resip::h_RequestLine).setUri(response.header(resip::h_Contacts).front().uri());
        // Taken from the response, since that has her tag. The number 1 further down must be that
        // of the INVITE, as an ACK shares it.
        ack->header(resip::h_To) = response.header(resip::h_To);
        ack->header(resip::h_CallID) = response.header(resip::h_CallID);
        ack->header(resip::h_CSeq) = resip::CSeq(1, resip::ACK);
        mPeer.stack.send(std::move(ack), &mPeer);
    }

    const std::string mHost;
    resip::Peer mPeer;
    int mCalls = 0;
};

/// Somebody whose account may complain.
class Caller final : public CallingPerson {
public:
    using CallingPerson::CallingPerson;
    std::string complaint;

private:
    // Takes the errors of the account; those of a call have another event type and still go into
    // `heard`.
    int onError(SipAccount::SipAccountHandle, const SipAccount::ErrorEvent& event) override {
        complaint = event.errorText.view();
        return 0;
    }
};

// The parameter says whether the proxy records its route. If it does, later requests in a call
// pass through it; if not, they go straight to the other side.
class Digests : public OnNetwork, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(, Digests, testing::Bool());

TEST_P(Digests, GoToTheProxyAlone) {
    if (!resip::Kamailio::isInstalled("registrar")) GTEST_SKIP() << "needs kamailio";
    Asker mallory("127.0.0.2");
    // Without a recorded route her BYE goes straight to him, and now under the name of the proxy's
    // domain.
    if (!GetParam()) mallory.alias = "example.com";
    std::string configuration = kProxy;
    const auto replace = [&](const std::string& what, const std::string& by) {
        // Replaces the first match, and throws if there is none, as `find` then gives `npos`.
        configuration.replace(configuration.find(what), what.size(), by);
    };
    replace("$RECORD", GetParam() ? "record_route();" : "");
    replace("$MALLORY", std::to_string(mallory.port()));
    resip::Kamailio proxy(configuration);
    proxy.start();
    Using<Caller> alice("alice", 1000.0, proxy.port), bob("bob", 440.0, proxy.port);
    for (CallingPerson* person : {&*alice, &*bob}) {
        // The hold comes to bob as an offer, which he has to accept as well. The pointer is
        // copied, as the loop variable is gone when the action runs.
        person->on["called"] =
            person->on["offer"] = [=](auto call) { person->calls->accept(call); };
        person->enable();
    }
    const auto hears = [&](const std::string& word, std::size_t count = 1) {
        // The method `hears` would leave bob and mallory unserved: they have to run in the same
        // loop, or nobody answers alice.
        return alice->until([&] { return alice->count(word) >= count; }, 5000,
                            [&] {
                                bob->phone->process(-1);
                                mallory.process();
                            });
    };
    const auto pass = [&](int ms) {
        alice->until([] { return false; }, ms,
                     [&] {
                         bob->phone->process(-1);
                         mallory.process();
                     });
    };

    // A friend: whatever alice does is signed, also when the nonce is old.
    alice->call("sip:bob@example.com");
    ASSERT_TRUE(hears("connected")) << alice->heard;
    // Longer than the 2 seconds that a nonce lasts, so on a recorded route the hold is challenged
    // anew.
    pass(3000);
    alice->calls->hold(alice->latest);
    ASSERT_TRUE(hears("holds")) << alice->heard;
    alice->calls->end(alice->latest);
    ASSERT_TRUE(hears("ended")) << alice->heard;
    EXPECT_TRUE(bob->hears("ended")) << bob->heard;

    // Whom she calls gets what the proxy has let through, and nothing else. When she is anonymous
    // that is only what the proxy has asked for: each digest names her.
    for (const bool isAnonymous : {false, true}) {
        mallory.heard.clear();
        const auto call = alice->calls->createConversation(alice->account);
        alice->calls->addParticipant(call, "sip:mallory@example.com");
        alice->calls->setAnonymousMode(call, isAnonymous);
        alice->calls->start(call);
        // The call to bob has left one `connected`, so these two bring it to 2 and 3.
        ASSERT_TRUE(hears("connected", isAnonymous ? 3 : 2)) << alice->heard;
        pass(200);
        alice->calls->end(call);
        // Time for a second BYE with a digest, which would show in the text below.
        pass(1000);
        // With the route and her name: `INVITE! ACK! BYE! `. Anonymous: `INVITE! ACK BYE! `, as
        // the proxy does not challenge an ACK but does challenge the BYE. Without the route it is
        // `INVITE! ACK BYE ` both times, though he asks for a digest of the BYE.
        const std::string ack = GetParam() && !isAnonymous ? "ACK! " : "ACK ";
        EXPECT_EQ(mallory.heard, "INVITE! " + ack + (GetParam() ? "BYE! " : "BYE "));
    }

    // Who calls her gets nothing, whichever way he comes.
    for (const int way : {alice->port, proxy.port}) {
        mallory.heard.clear();
        mallory.call("sip:alice@127.0.0.1:" + std::to_string(way), way);
        const auto calls = alice->count("connected");
        ASSERT_TRUE(hears("connected", calls + 1)) << alice->heard;
        pass(200);
        alice->calls->end(alice->latest);
        pass(1000);
        // He answers this BYE with a 407, and a digest for him would add `BYE! `.
        EXPECT_EQ(mallory.heard, "BYE ") << way;
    }
    // Through the proxy he seems to be the proxy: she hears why her call has ended for her alone.
    EXPECT_EQ(!alice->complaint.empty(), GetParam()) << alice->complaint;
}

/// Some proxies ask inside every call. Whoever called her has to hang up himself when the proxy
/// would hand her answer on to him.
TEST(Digest, GoesInCallsOfOthersToAProxyThatKeepsIt) {
    if (!resip::Kamailio::isInstalled("registrar")) GTEST_SKIP() << "needs kamailio";
    for (const bool isKept : {true, false}) {
        SCOPED_TRACE(isKept);
        Asker mallory("127.0.0.2");
        std::string configuration = kProxy;
        const std::string record = "$RECORD", place = "    if (is_method(\"REGISTER\")) { save";
        configuration.replace(configuration.find(record), record.size(), "record_route();");
        // Nobody dials mallory in this test, so any port will do.
        configuration.replace(configuration.find("$MALLORY"), 8, "9");
        // `consume_credentials` removes the digest that the proxy has checked before the request
        // goes on. The text in `place` with its `save` is found once, after the check; put in
        // earlier, there would be nothing checked to remove.
        if (isKept) configuration.insert(configuration.find(place), "    consume_credentials();\n");
        resip::Kamailio proxy(configuration);
        proxy.start();
        Using<Caller> alice("alice", 1000.0, proxy.port);
        alice->on["called"] = [&](auto call) { alice->calls->accept(call); };
        alice->enable();
        // Addressed to alice, so her BYE has her name in From and the proxy challenges it.
        mallory.call("sip:alice@example.com", proxy.port, "sip:alice@example.com");
        const auto until = [&](const std::function<bool()>& done, int ms) {
            return alice->until(done, ms, [&] { mallory.process(); });
        };
        ASSERT_TRUE(until([&] { return alice->count("connected") > 0; }, 5000)) << alice->heard;
        alice->calls->end(alice->latest);
        until([] { return false; }, 1000);
        // Kept, the BYE arrives without the digest. Otherwise alice leaves the challenge
        // unanswered: he hears nothing at all, and her account complains.
        EXPECT_EQ(mallory.heard, isKept ? "BYE " : "");
        EXPECT_EQ(alice->complaint.empty(), isKept) << alice->complaint;
    }
}

TEST(Digest, GoesToAPbxInTheCallsThatItMakes) {
    Asker pbx("127.0.0.1");
    Using<CallingPerson> alice("alice", 1000.0, pbx.port());
    alice->on["called"] = [&](auto call) { alice->calls->accept(call); };
    const auto until = [&](const std::function<bool()>& done) {
        return alice->until(done, 5000, [&] { pbx.process(); });
    };
    // Just starts it; the wait follows in `until`, which also lets the pbx answer the REGISTER.
    alice->accounts->enable(alice->account);
    ASSERT_TRUE(until([&] { return alice->isEnabled; }));
    pbx.call(alice->uri, alice->port);
    ASSERT_TRUE(until([&] { return alice->count("connected") > 0; })) << alice->heard;
    // Drops the REGISTER from the start, so that the text below begins with the hangup.
    pbx.heard.clear();
    alice->calls->end(alice->latest);
    // He may take no BYE from who has left.
    alice->accounts->disable(alice->account, false);
    // The first BYE is asked for a digest and repeated with one; the REGISTER that signs off comes
    // after that, and without a digest since he asks for none.
    EXPECT_TRUE(until([&] { return pbx.heard == "BYE BYE! REGISTER "; })) << pbx.heard;
}

}  // namespace
}  // namespace Orvane::SipConversation
