// Registrations with a registrar of another make, and calls through it.

#include <gtest/gtest.h>

#include "TestAuthority.h"
#include "base/Timer.h"
#include "security/XWinSecurity.h"
#include "sip/CallLog.h"
#include "sip/Kamailio.h"
#include "sip/UserAgent.h"

namespace resip {
namespace {

/// A registrar and proxy with one realm, whose users all have the password "secret".
constexpr const char* kConfiguration = R"(
loadmodule "usrloc.so"
loadmodule "registrar.so"
modparam("registrar", "max_expires", 3600)
modparam("registrar", "append_branches", 0)

request_route {
    if (!mf_process_maxfwd_header("10")) { sl_send_reply("483", "Too Many Hops"); exit; }
    if (is_method("REGISTER")) {
        if (proto != UDP) force_tcp_alias();
        if (!pv_www_authenticate("example.com", "secret", "0")) {
            www_challenge("example.com", "1");
            exit;
        }
        if ($hdr(Expires) != "0" && $(hdr(Expires){s.int}) < 60) {
            append_to_reply("Min-Expires: 60\r\n");
            sl_send_reply("423", "Interval Too Brief");
            exit;
        }
        if (!save("location")) sl_reply_error();
        exit;
    }
    if (is_method("CANCEL")) { if (t_check_trans()) t_relay(); exit; }
    if (has_totag()) { if (loose_route()) { t_relay(); exit; } }
    if (!pv_proxy_authenticate("example.com", "secret", "0")) {
        proxy_challenge("example.com", "1");
        exit;
    }
    record_route();
    if (!lookup("location")) { sl_send_reply("404", "Not Found"); exit; }
    t_relay();
}
)";

class Registrations final : public ClientRegistrationHandler {
public:
    void onSuccess(ClientRegistrationHandle h, const SipMessage& response) override {
        handle = h;
        ++successes;
        contacts = response.exists(h_Contacts) ? response.header(h_Contacts).size() : 0;
    }
    void onRemoved(ClientRegistrationHandle h, const SipMessage&) override {
        handle = h;
        ++removals;
        if (whenRemoved) std::exchange(whenRemoved, nullptr)();
    }
    int onRequestRetry(ClientRegistrationHandle, int, const SipMessage&) override {
        ++retries;
        return retrySeconds;
    }
    void onFailure(ClientRegistrationHandle, const SipMessage& response) override {
        failure = response.header(h_StatusLine).statusCode();
    }

    ClientRegistrationHandle handle;
    std::size_t contacts = 0;
    void onRegistrationConnectionTerminated(ClientRegistrationHandle) override { ++losses; }

    int successes = 0, removals = 0, retries = 0, failure = 0, retrySeconds = -1, losses = 0;
    std::function<void()> whenRemoved;
};

class KamailioTest : public testing::Test {
protected:
    explicit KamailioTest(TransportType type = TransportType::UDP, const std::string& more = "",
                          SipStackOptions options = {})
        : registrar(more + kConfiguration, type), agent(type, std::move(options)) {}

    void SetUp() override {
        if (!Kamailio::isInstalled()) GTEST_SKIP() << "kamailio is not installed";
        registrar.start();
        useRegistrar(agent);
    }
    void useRegistrar(UserAgent& user) {
        user.dum->setClientRegistrationHandler(&heard);
        Uri proxy("sip:127.0.0.1:" + std::to_string(registrar.port));
        proxy.setParam("transport", transportParameter(registrar.type));
        user.profile->setOutboundProxy(proxy);
    }
    void registerAlice(const char* password = "secret") { registerUser(agent, "alice", password); }
    static void registerUser(UserAgent& user, const char* name, const char* password) {
        user.profile->setDigestCredential("example.com", name, password);
        user.dum->send(user.dum->makeRegistration(user.profile->getDefaultFrom()));
    }
    bool drive(const std::function<bool()>& done, int ms = 10'000) {
        return resip::drive({&agent}, done, ms);
    }

    Kamailio registrar;
    Registrations heard;
    UserAgent agent;
};

TEST_F(KamailioTest, RegistersRefreshesAndRemoves) {
    registerAlice();
    ASSERT_TRUE(drive([&] { return heard.successes == 1; }));
    EXPECT_EQ(heard.contacts, 1u);
    EXPECT_GT(heard.handle->secondsToExpiry(), 3000u);
    EXPECT_TRUE(heard.handle->getAppDialogSet().isValid());

    heard.handle->requestRefresh();
    ASSERT_TRUE(drive([&] { return heard.successes == 2; }));

    // A contact is replaced from inside the callback.
    NameAddr contact = heard.handle->myContacts().front();
    Uri uri = contact.uri();
    uri.setHost("192.0.2.1");
    contact.setUri(uri);
    heard.whenRemoved = [&] { heard.handle->addBinding(contact); };
    heard.handle->removeMyBindings(false);
    ASSERT_TRUE(drive([&] { return heard.removals == 1 && heard.successes == 3; }));

    heard.handle->end();
    EXPECT_THROW(heard.handle->end(), UsageUseException);
    ASSERT_TRUE(drive([&] { return heard.removals == 2; }));
    EXPECT_FALSE(heard.handle.isValid());
}

TEST_F(KamailioTest, AWrongPasswordFailsOnce) {
    registerAlice("guess");
    ASSERT_TRUE(drive([&] { return heard.failure != 0; }));
    EXPECT_EQ(heard.failure, 401);
    EXPECT_EQ(heard.successes, 0);
}

TEST_F(KamailioTest, AdoptsALongerPeriodWhenItsOwnIsTooBrief) {
    agent.profile->setDefaultRegistrationTime(10);  // the registrar wants 60
    registerAlice();
    ASSERT_TRUE(drive([&] { return heard.successes == 1; }));
    EXPECT_GT(heard.handle->secondsToExpiry(), 50u);
}

TEST_F(KamailioTest, GivesAnAddressThatLeadsToThisDevice) {
    const auto inherited = std::make_shared<UserProfile>(agent.profile);
    agent.profile->setGruuEnabled(true);
    agent.profile->addSupportedOptionTag("gruu");
    agent.profile->setInstanceId("<urn:uuid:5d0e2e62-0000-5000-8000-000000000001>");
    registerAlice();
    ASSERT_TRUE(drive([&] { return heard.successes == 1; }));
    const auto contactOf = [&](const std::shared_ptr<UserProfile>& profile) {
        const auto request = agent.dum->makeSubscription(agent.address(), profile, "presence");
        return std::string(request->header(h_Contacts).front().uri().text());
    };
    EXPECT_EQ(contactOf(agent.profile),
              "sip:alice@example.com;gr=urn:uuid:5d0e2e62-0000-5000-8000-000000000001");
    EXPECT_EQ(contactOf(inherited), contactOf(agent.profile));
    EXPECT_EQ(inherited->getDefaultFrom().uri().user(), "alice");
    EXPECT_EQ(inherited->digestCredentials().size(), 1u);
    EXPECT_EQ(contactOf(agent.profile->anonymousProfile()).find("alice"), std::string::npos);
    heard.handle->requestRefresh();
    ASSERT_TRUE(drive([&] { return heard.successes == 2; }));
    EXPECT_EQ(heard.contacts, 1u) << "the registrar itself needs the other address";
}

TEST_F(KamailioTest, WaitsForAServerThatComesBack) {
    Timer::TF = 300;
    registrar.stop();
    heard.retrySeconds = 1;
    registerAlice();
    ASSERT_TRUE(drive([&] { return heard.retries == 1; }));
    registrar.start();
    EXPECT_TRUE(drive([&] { return heard.successes == 1; }));
    Timer::TF = 32'000;
}

TEST_F(KamailioTest, ShutsDownWithoutLeavingABinding) {
    struct Done : DumShutdownHandler {
        void onDumCanBeDeleted() override { ++count; }
        int count = 0;
    } done;
    registerAlice();
    ASSERT_TRUE(drive([&] { return heard.successes == 1; }));
    agent.dum->shutdown(&done);
    EXPECT_EQ(done.count, 0);
    ASSERT_TRUE(drive([&] { return done.count == 1; }));
    EXPECT_EQ(heard.removals, 1);
    EXPECT_THROW(agent.dum->makeRegistration(agent.profile->getDefaultFrom()), DumException);
}

class KamailioStreamTest : public KamailioTest, public testing::WithParamInterface<TransportType> {
protected:
    KamailioStreamTest()
        : KamailioTest(GetParam(), GetParam() == TransportType::TLS ? kTls : kSha256, trusting()) {}

    void SetUp() override {
        if (!Kamailio::isInstalled("tls")) GTEST_SKIP() << "kamailio's TLS is not installed";
        const auto pair = authority().issue({"IP:127.0.0.1"});
        std::ofstream(registrar.folder() + "/certificate.pem") << pair.certificate;
        std::ofstream(registrar.folder() + "/key.pem") << pair.key;
        KamailioTest::SetUp();
    }

protected:
    static constexpr const char* kSha256 = R"(
modparam("auth", "algorithm", "SHA-256")
)";
    static constexpr const char* kTls = R"(
enable_tls=yes
loadmodule "tls.so"
modparam("tls", "tls_method", "TLSv1.2+")
modparam("tls", "certificate", "$FOLDER/certificate.pem")
modparam("tls", "private_key", "$FOLDER/key.pem")
)";

    static const TestAuthority& authority() {
        static const TestAuthority authority;
        return authority;
    }
    static SipStackOptions trusting() {
        SipStackOptions options;
        options.security =
            std::make_unique<XWinSecurity>("", 0, "DEFAULT", SecurityTypes::TLS_NON_DEPRECATED);
        options.security->addRootCert(authority().rootDer());
        return options;
    }
};

TEST_P(KamailioStreamTest, NoticesALostConnectionAndRegistersOverANewOne) {
    heard.retrySeconds = 0;  // until the server is up
    registerAlice();
    ASSERT_TRUE(drive([&] { return heard.successes == 1; }));
    registrar.stop();
    ASSERT_TRUE(drive([&] { return heard.losses == 1; }));
    registrar.start();
    heard.handle->requestRefresh();
    EXPECT_TRUE(drive([&] { return heard.successes == 2; }));
}

INSTANTIATE_TEST_SUITE_P(, KamailioStreamTest,
                         testing::Values(TransportType::TCP, TransportType::TLS),
                         [](const auto& info) { return std::string(transportName(info.param)); });

class KamailioCallTest : public KamailioStreamTest {};

TEST_P(KamailioCallTest, CallsThroughARecordRoutingProxy) {
    UserAgent bob(GetParam(), trusting());
    const auto until = [&](const std::function<bool()>& done) {
        return resip::drive({&agent, &bob}, done, 10'000);
    };
    useRegistrar(bob);
    heard.retrySeconds = 0;  // until the server is up
    bob.profile->setDefaultFrom(NameAddr("<sip:bob@example.com>"));
    registerAlice();
    registerUser(bob, "bob", "secret");
    ASSERT_TRUE(until([&] { return heard.successes == 2; }));

    CallLog caller, callee;
    agent.dum->setInviteSessionHandler(&caller);
    bob.dum->setInviteSessionHandler(&callee);
    callee.on["new"] = [&] { callee.incoming->provisional(); };
    callee.on["offer"] = [&] {
        callee.call->provideAnswer(sdp(4002));
        callee.incoming->accept();
    };
    caller.on["offer"] = [&] { caller.call->provideAnswer(sdp(4004, 2)); };
    const SdpContents offer = sdp(4000);
    agent.dum->send(agent.dum->makeInviteSession(NameAddr("<sip:bob@example.com>"), &offer));
    ASSERT_TRUE(until([&] { return callee.has("connected") && caller.has("connected"); }));
    EXPECT_TRUE(caller.has("answer200 connected200"));  // the 180 may come later
    callee.call->provideOffer(sdp(4002, 2));
    ASSERT_TRUE(until([&] { return callee.has("answer200"); }));
    callee.call->end();
    ASSERT_TRUE(until([&] { return !callee.call.isValid() && !caller.call.isValid(); }));
    EXPECT_TRUE(caller.has("terminated:RemoteBye"));
}

INSTANTIATE_TEST_SUITE_P(, KamailioCallTest,
                         testing::Values(TransportType::UDP, TransportType::TCP,
                                         TransportType::TLS),
                         [](const auto& info) { return std::string(transportName(info.param)); });

}  // namespace
}  // namespace resip
