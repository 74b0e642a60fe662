// Accounts at a registrar of another make.

#include <gtest/gtest.h>
#include <orvane/IpHelpers.h>

#include "OwnNetwork.h"
#include "ScriptedRegistrar.h"
#include "TestAccount.h"
#include "TestAuthority.h"
#include "security/XWinSecurity.h"
#include "sip/Dnsmasq.h"
#include "sip/Kamailio.h"

namespace Orvane {
namespace SipAccount {
namespace {

using Status = SipAccountStatusChangedEvent;

/// A registrar that knows alice with the password "secret".
constexpr const char* kRegistrar = R"(
loadmodule "usrloc.so"
loadmodule "registrar.so"
modparam("registrar", "max_expires", 3600)

request_route {
    if (!mf_process_maxfwd_header("10")) { sl_send_reply("483", "Too Many Hops"); exit; }
    force_rport();
    if (!is_method("REGISTER")) { sl_send_reply("404", "Not Found"); exit; }
    if (!pv_www_authenticate("example.com", "secret", "0")) {
        www_challenge("example.com", "1");
        exit;
    }
    if (!save("location")) sl_reply_error();
    exit;
}
)";

// Stands in front of kRegistrar, so that the module is loaded before its parameters are set. The
// test writes both PEM files into the registrar's folder before it calls start().
constexpr const char* kTls = R"(
enable_tls=yes
loadmodule "tls.so"
modparam("tls", "tls_method", "TLSv1.2+")
modparam("tls", "certificate", "$FOLDER/certificate.pem")
modparam("tls", "private_key", "$FOLDER/key.pem")
)";

// Goes between kTls and kRegistrar, because a modparam needs its module loaded first. With it a
// client must show a certificate, and one that leads to a root in clients.pem.
constexpr const char* kKnowsItsClients = R"(
modparam("tls", "ca_list", "$FOLDER/clients.pem")
modparam("tls", "verify_certificate", 1)
modparam("tls", "require_certificate", 1)
)";

// The whole life of a registration over UDP, without a failure. Calls into the account run on its
// worker, while the test's own thread waits for the status events.
TEST(Registration, RegistersRefreshesAndLeaves) {
    if (!resip::Kamailio::isInstalled()) GTEST_SKIP() << "kamailio is not installed";
    resip::Kamailio registrar(kRegistrar);
    registrar.start();

    TestAccount account;
    account.apply(TestAccount::settings(registrar.port, SipAccountTransport_UDP));
    account.onWorker([&] { EXPECT_EQ(account->enable(), 0); });
    const Status registered = account.awaitStatus(Status::Status_Registered);
    EXPECT_EQ(registered.signalingStatusCode, 200u);
    EXPECT_EQ(registered.accountBindingIpAddress, "sip:alice@127.0.0.1");
    EXPECT_EQ(registered.serverPort, static_cast<unsigned>(registrar.port));

    account.onWorker([&] { account->requestRegistrationRefresh(0); });
    // The second argument counts events of this status from the start of the account. One
    // Registered has been told already, so a wait for the first would return at once and prove
    // nothing of the refresh.
    account.awaitStatus(Status::Status_Registered, 2);
    account.onWorker([&] { account->disable(false); });
    account.awaitStatus(Status::Status_Unregistered);
    // The complete list in its order, so a status that is told twice or between two steps fails
    // the test as well.
    EXPECT_EQ(account.statuses(),
              (std::vector<int>{Status::Status_Registering, Status::Status_Registered,
                                Status::Status_Refreshing, Status::Status_Registered,
                                Status::Status_Unregistering, Status::Status_Unregistered}));
    EXPECT_EQ(account.errors(), std::vector<std::string>());
}

// The same registrar is refused while the account does not know its authority, and accepted once
// the root lies in the folder that the account reads.
TEST(Registration, TrustsOverTlsWhomItKnows) {
    if (!resip::Kamailio::isInstalled("tls")) GTEST_SKIP() << "kamailio's TLS is not installed";
    const resip::TestAuthority authority;
    resip::Kamailio registrar(std::string(kTls) + kRegistrar, resip::TransportType::TLS);
    const auto pair = authority.issue({"IP:127.0.0.1"});
    std::ofstream(registrar.folder() + "/certificate.pem") << pair.certificate;
    std::ofstream(registrar.folder() + "/key.pem") << pair.key;
    // A folder for the root alone, apart from the server's certificate and key.
    const std::string roots = registrar.folder() + "/roots";
    std::filesystem::create_directories(roots);
    std::ofstream(roots + "/root.pem") << authority.rootPem();
    registrar.start();

    TestAccount account;
    account.apply(TestAccount::settings(registrar.port, SipAccountTransport_TLS));
    account.onWorker([&] { account->enable(); });
    // Certificates that fail do not end the account: it goes on waiting, and the text of the event
    // tells the reason.
    const Status refused = account.awaitStatus(Status::Status_WaitingToRegister);
    EXPECT_EQ(refused.signalingResponseText, "Certificate validation failure");

    // The source and the folder are set first, then the account leaves and starts anew, so that
    // the next handshake finds the root.
    account.onWorker([&] {
        account->setCertificateSource(resip::XWinSecurity::FromFolder);
        account->setCertificateFolder(roots);
        account->disable(false);
        account->enable();
    });
    const Status registered = account.awaitStatus(Status::Status_Registered);
    EXPECT_EQ(registered.transportType, SipAccountTransport_TLS);
    EXPECT_EQ(registered.tlsInfo.certificateStatus, 0);
    EXPECT_GE(registered.tlsInfo.sslVersion, TLS_V1_2);
}

// The account gets a certificate of another authority while it is registered, and is not disabled
// for that. The registrar then comes back trusting only the new authority. A refresh can succeed
// only if the new connection shows the new certificate.
TEST(Registration, ShowsTheCertificateThatItWasGivenMeanwhile) {
    if (!resip::Kamailio::isInstalled("tls")) GTEST_SKIP() << "kamailio's TLS is not installed";
    const resip::TestAuthority former, next;
    resip::Kamailio registrar(std::string(kTls) + kKnowsItsClients + kRegistrar,
                              resip::TransportType::TLS);
    const auto write = [&](const char* name, const resip::Data& pem) {
        std::ofstream(registrar.folder() + "/" + name) << pem;
    };
    const auto server = former.issue({"IP:127.0.0.1"});
    write("certificate.pem", server.certificate);
    write("key.pem", server.key);
    write("clients.pem", former.rootPem());
    registrar.start();

    TestAccount account;
    SipAccountSettings settings = TestAccount::settings(registrar.port, SipAccountTransport_TLS);
    // The account knows no root for the server's certificate. Only the certificate of the client
    // matters here.
    settings.ignoreCertVerification = true;
    const auto apply = [&](const resip::TestAuthority::Pair& pair) {
        settings.userCertificatePEM = pair.certificate;
        settings.userPrivateKeyPEM = pair.key;
        account.apply(settings);
    };
    apply(former.issue({"URI:sip:alice@example.org"}));
    account.onWorker([&] { account->enable(); });
    account.awaitStatus(Status::Status_Registered);
    apply(next.issue({"URI:sip:alice@example.org"}));
    // The stop ends the connection that was made with the former certificate, and the new list is
    // in place before the registrar reads it at its start.
    registrar.stop();
    write("clients.pem", next.rootPem());
    registrar.start();
    account.onWorker([&] { account->requestRegistrationRefresh(0); });
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered, 2).signalingStatusCode, 200u);
}

// A registration over TCP hangs on its connection. When the server goes, the account must notice
// and register again by itself: after the restart the test asks for nothing.
TEST(Registration, OutlivesARestartOfTheServer) {
    if (!resip::Kamailio::isInstalled()) GTEST_SKIP() << "kamailio is not installed";
    resip::Kamailio registrar(kRegistrar, resip::TransportType::TCP);
    registrar.start();
    TestAccount account;
    SipAccountSettings settings = TestAccount::settings(registrar.port, SipAccountTransport_TCP);
    settings.autoRetryOnTransportDisconnect = true;
    account.apply(settings);
    account.onWorker([&] { account->enable(); });
    account.awaitStatus(Status::Status_Registered);
    registrar.stop();
    // The condition never holds, so this lets the whole time pass while nothing listens on the
    // port. The account can notice the loss and fail to connect before the server is back.
    account.await([] { return false; }, 500);
    registrar.start();
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered, 2).signalingStatusCode, 200u);
}

/// The registrar has both kinds of address and answers over IPv4 alone.
TEST(Registration, TakesTheIpVersionThatWorks) {
    if (!resip::Dnsmasq::isInstalled()) GTEST_SKIP() << "needs dnsmasq";
    if (!IpHelpers::isAvailableIpAddress("::1")) GTEST_SKIP() << "needs IPv6";
    // One name with an address of each family. The registrar's port answers only on the first of
    // them.
    const resip::Dnsmasq dns({"--host-record=both.test,127.0.0.1,::1"});
    resip::DnsStub::setDefaultNameServers({dns.address()});
    ScriptedRegistrar registrar;
    TestAccount account;
    SipAccountSettings settings = TestAccount::settings(registrar.port, SipAccountTransport_UDP);
    // A fixed source address would settle the IP version beforehand, and there would be nothing
    // left to choose.
    settings.sourceAddress = "";
    settings.outboundProxy = "both.test:" + std::to_string(registrar.port);
    settings.ipVersion = IpVersion_Auto_PreferV6;
    account.apply(settings);
    account.onWorker([&] { account->enable(); });
    // IPv6 is preferred, yet IPv4 must be in use in the end, because only there does an answer
    // come.
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered, 1, 4000).ipVersionInUse, IpVersion_V4);
    const auto probes = registrar.requests(resip::OPTIONS);
    // Of the probes only the one over IPv4 can arrive. ASSERT, because the next line reads the
    // first element.
    ASSERT_EQ(probes.size(), 1u);
    // With zero hops left no proxy passes the probe on, so whoever answers is the next hop itself.
    EXPECT_EQ(probes[0].header(resip::h_MaxForwards).number(), 0u);
    // The setting belongs to the class and not to this account. Emptied, it does not send later
    // tests to a name server that has gone.
    resip::DnsStub::setDefaultNameServers({});
}

/// On the usual port, for a network of our own.
resip::Program nameServer(const std::string& record) {
    // With no port given, dnsmasq takes 53, where an account with a plain server address asks. The
    // other options keep the host's own configuration, resolvers and hosts file out, so that it
    // knows the given record alone.
    return resip::Program({"dnsmasq", "--no-daemon", "--conf-file=/dev/null",
                           "--pid-file=", "--no-resolv", "--no-hosts", "--host-record=" + record});
}

/// A host with IPv6 alone, and a registrar with IPv4 alone behind a gateway that does no more than
/// lead there. The name server, which knows of the gateway, comes late.
TEST(Registration, CrossesANat64Gateway) {
    if (!resip::Dnsmasq::isInstalled()) GTEST_SKIP() << "needs dnsmasq";
    if (!resip::enterEmptyNetwork()) GTEST_SKIP() << "needs a network of its own";
    // The prefix is kept for the whole process, and one found by an earlier test would spare this
    // account the search.
    resip::resetDns64PrefixCache();
    ASSERT_EQ(std::system("ip address add 2001:db8:64::c633:6407 dev lo"), 0);
    ScriptedRegistrar registrar({.seenHost = "198.51.100.1", .address = "2001:db8:64::c633:6407"});
    TestAccount account;
    SipAccountSettings settings = TestAccount::settings(registrar.port, SipAccountTransport_UDP);
    settings.sourceAddress = "";
    settings.ipVersion = IpVersion_V6;
    // An IPv4 literal, which a host with IPv6 alone can reach only after it has put the gateway's
    // prefix in front.
    settings.outboundProxy = "198.51.100.7:" + std::to_string(registrar.port);
    settings.nameServers = {"127.0.0.1"};
    account.apply(settings);
    account.onWorker([&] { account->enable(); });
    // The name server starts only after the first search has timed out, so the account has to
    // search again and may not take the failure for final.
    EXPECT_TRUE(account.await([] { return resip::isDns64DiscoveryTimedOut(); }));
    const resip::Program dns = nameServer("ipv4only.arpa,2001:db8:64::c000:aa");
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered, 1, 40'000).ipVersionInUse,
              IpVersion_V6);
    const auto requests = registrar.requests();
    const auto contactOf = [](const resip::SipMessage& request) {
        return std::string(request.header(resip::h_Contacts).front().uri().host());
    };
    EXPECT_EQ(requests.front().header(resip::h_Vias).front().sentByHost(), "192.168.0.1");
    EXPECT_EQ(contactOf(requests.front()), "192.168.0.1");
    EXPECT_EQ(contactOf(requests.back()), "198.51.100.1");
    // What is written into the messages does not change the real local address, which is still the
    // IPv6 one.
    account.onWorker(
        [&] { EXPECT_EQ(account->registration()->localHost(), "2001:db8:64::c633:6407"); });
}

// Without a name server the account reports the error and waits. Once the name server and the
// registrar are there, it registers without another call from the test.
TEST(Registration, WaitsForNameServers) {
    if (!resip::Dnsmasq::isInstalled()) GTEST_SKIP() << "needs dnsmasq";
    if (!resip::enterEmptyNetwork()) GTEST_SKIP() << "needs a network of its own";
    TestAccount account;
    SipAccountSettings settings = TestAccount::settings(5060, SipAccountTransport_UDP);
    // No port is given, and the name server will know only an address for the name, so SIP's
    // default of 5060 applies. The registrar below has to listen there.
    settings.outboundProxy = "registrar.test";
    settings.nameServers = {"127.0.0.1"};
    account.apply(settings);
    account.onWorker([&] { account->enable(); });
    // Nobody was reached, so this 503 comes from the account's own side and not from a registrar.
    EXPECT_EQ(account.awaitStatus(Status::Status_WaitingToRegister).signalingStatusCode, 503u);
    EXPECT_EQ(account.errors(), std::vector<std::string>{"No active DNS servers"});
    // An account that does not register has no failed REGISTER to report, but must tell the same
    // error.
    TestAccount withoutRegistrar;
    settings.useRegistrar = false;
    withoutRegistrar.apply(settings);
    withoutRegistrar.onWorker([&] { withoutRegistrar->enable(); });
    EXPECT_EQ(withoutRegistrar.awaitErrors(), account.errors());
    const resip::Program dns = nameServer("registrar.test,127.0.0.1");
    ScriptedRegistrar registrar({.port = 5060});
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered).signalingStatusCode, 200u);
}

/// What the account says and does after an answer that is no success.
TEST(Registration, FollowsThePolicyForFailures) {
    // What the registrar answers, and what the account must make of it. A retryAfter of 0 means
    // that it gives up and plans no further attempt.
    struct Case {
        int code;
        const char* headers;
        int status;
        unsigned retryAfter;
    };
    // The wait is at least one second, even for a Retry-After of 0, and at most 3600. The 4294968
    // is chosen for its overflow: in milliseconds it is 4294968000, which is 704 more than 32 bits
    // hold, so a careless product would wait 704 ms. A 407 without a challenge may pass, whereas a
    // 401 or 403 at the first attempt ends the account.
    for (const auto& c : std::initializer_list<Case>{
             {503, "", Status::Status_WaitingToRegister, 1},
             {503, "Retry-After: 2\r\n", Status::Status_WaitingToRegister, 2},
             {503, "Retry-After: 0\r\n", Status::Status_WaitingToRegister, 1},
             {503, "Retry-After: 4294968\r\n", Status::Status_WaitingToRegister, 3600},
             {504, "", Status::Status_WaitingToRegister, 1},
             {407, "", Status::Status_WaitingToRegister, 1},  // without a challenge
             {401, "", Status::Status_Unregistered, 0},
             {403, "", Status::Status_Unregistered, 0},
         }) {
        SCOPED_TRACE(std::to_string(c.code) + " " + c.headers);
        ScriptedRegistrar registrar({c.code, c.headers});
        TestAccount account;
        SipAccountSettings settings =
            TestAccount::settings(registrar.port, SipAccountTransport_UDP);
        // Limits the waits that the account chooses itself to one second. A Retry-After of the
        // server may still ask for more, as the case with 2 shows.
        settings.maximumRegistrationIntervalSeconds = 1;  // for waits of our own choice
        account.apply(settings);
        // On a machine without a network the end of the account is told with another reason. The
        // test accepts whichever fits the machine it runs on.
        auto endReason = Status::Reason_Server_Response;
        account.onWorker([&] {
            if (account->networkTransport() == TransportNone) endReason = Status::Reason_No_Network;
            account->enable();
        });
        const Status event = account.awaitStatus(static_cast<Status::Status>(c.status));
        EXPECT_EQ(event.accountStatus, c.status);
        // Only the cases that give up depend on the network. Those that wait name the server's
        // answer in either case.
        EXPECT_EQ(event.reason, c.retryAfter ? Status::Reason_Server_Response : endReason);
        EXPECT_EQ(event.signalingStatusCode, static_cast<unsigned>(c.code));
        EXPECT_EQ(event.failureRetryAfterSecs, c.retryAfter);
        // The later attempt must succeed. Only the cases with one second are followed so far, for
        // the others would hold up the test for 2 or 3600 seconds.
        if (c.retryAfter == 1) {
            EXPECT_EQ(account.awaitStatus(Status::Status_Registered).signalingStatusCode, 200u);
        }
    }
}

/// A server whose database is away calls every password wrong, or every user unknown.
TEST(Registration, AsksAgainWhoHasAcceptedTheAccountBefore) {
    ScriptedRegistrar registrar;
    TestAccount account;
    SipAccountSettings settings = TestAccount::settings(registrar.port, SipAccountTransport_UDP);
    settings.maximumRegistrationIntervalSeconds = 1;
    account.apply(settings);
    account.onWorker([&] { account->enable(); });
    account.awaitStatus(Status::Status_Registered);
    // The same 401 ended the account in the table above, where it had never been registered. After
    // a success it leads to a wait.
    registrar.answer(resip::REGISTER, 401);
    account.onWorker([&] { account->requestRegistrationRefresh(0); });
    EXPECT_EQ(account.awaitStatus(Status::Status_WaitingToRegister).signalingStatusCode, 401u);
    registrar.answer(resip::REGISTER, 404);
    // No refresh is asked for here: the second attempt comes from the account's own timer, and the
    // 404 must not end it either.
    EXPECT_EQ(account.awaitStatus(Status::Status_WaitingToRegister, 2).signalingStatusCode, 404u);
    registrar.answer(resip::REGISTER, 200);
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered, 2).signalingStatusCode, 200u);
}

/// The password may have been changed elsewhere: who goes on with the old one locks the user out.
TEST(Registration, AsksEverMoreRarelyWhoRefusesThePassword) {
    ScriptedRegistrar registrar;
    TestAccount account;
    account.apply(TestAccount::settings(registrar.port, SipAccountTransport_UDP));
    account.onWorker([&] { account->enable(); });
    account.awaitStatus(Status::Status_Registered);
    registrar.answer(resip::REGISTER, 401);
    int refusals = 0;
    // The first two refusals cost 300 seconds each, and from then on the wait doubles: 600, then
    // 1200. The test does not sit the waits out, as each requested refresh goes out at once. It
    // must not set the wait back to its start.
    for (const unsigned seconds : {300u, 300u, 600u, 1200u}) {
        account.onWorker([&] { account->requestRegistrationRefresh(0); });
        // Raised before each wait, so that every round looks at its own event and not at that of
        // the round before.
        const Status event = account.awaitStatus(Status::Status_WaitingToRegister, ++refusals);
        EXPECT_EQ(event.failureRetryAfterSecs, seconds);
    }
}

/// A proxy says so itself; a registrar does not mention it.
TEST(Registration, GoesOnWithoutOutboundWhereItIsUnknown) {
    // 439 is the answer of a first hop without support for outbound, so that REGISTER has failed.
    // With 200 the REGISTER succeeds, but nothing in the answer says that outbound is in use.
    // Either way the account must register again without it.
    for (const int code : {439, 200}) {
        ScriptedRegistrar registrar({.code = code});
        TestAccount account;
        SipAccountSettings settings =
            TestAccount::settings(registrar.port, SipAccountTransport_UDP);
        settings.useOutbound = true;
        account.apply(settings);
        account.onWorker([&] { account->enable(); });
        EXPECT_EQ(account.awaitStatus(Status::Status_Registered).signalingStatusCode, 200u);
        const auto requests = registrar.requests();
        // The reg-id parameter marks a Contact that asks for outbound: the first request has to
        // try it, the last one must have dropped it.
        EXPECT_TRUE(requests.front().header(resip::h_Contacts).front().hasParam("reg-id"));
        EXPECT_FALSE(requests.back().header(resip::h_Contacts).front().hasParam("reg-id"));
    }
}

/// Behind a NAT, the binding gets the address that the registrar sees, and keeps it. The bindings
/// of an earlier session with the same address, and of an earlier network, do not count.
TEST(Registration, BindsTheAddressThatTheRegistrarSees) {
    // The listed binding has the very host and port that the registrar sees, but another
    // rinstance. An account that compared only addresses would take it for its own and bind
    // nothing.
    ScriptedRegistrar registrar(
        {.headers = "Contact: <sip:alice@192.0.2.9:40000;rinstance=former>;expires=9\r\n",
         .seenHost = "192.0.2.9",
         .seenPort = 40000});
    TestAccount account;
    SipAccountSettings settings = TestAccount::settings(registrar.port, SipAccountTransport_UDP);
    settings.useInstanceId = true;
    account.apply(settings);
    account.onWorker([&] { account->enable(); });
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered).accountBindingIpAddress,
              "sip:alice@192.0.2.9");
    account.onWorker([&] { account->requestRegistrationRefresh(0); });
    account.awaitStatus(Status::Status_Registered, 2);

    std::vector<std::string> seen;
    for (const auto& request : registrar.requests()) {
        EXPECT_TRUE(request.header(resip::h_Contacts).front().hasParam("+sip.instance"));
        const auto& uri = request.header(resip::h_Contacts).front().uri();
        seen.push_back(std::string(uri.host()) + " " +
                       std::string(request.header(resip::h_Expires).value()));
    }
    // First it binds its own address and learns from the answer that the registrar sees another.
    // It removes the wrong binding with an Expires of 0 and binds 192.0.2.9. The fourth request is
    // the refresh, which keeps that address and does not start again at 127.0.0.1.
    EXPECT_EQ(seen, (std::vector<std::string>{"127.0.0.1 3600", "127.0.0.1 0", "192.0.2.9 3600",
                                              "192.0.2.9 3600"}));

    // Two Registered events have been told so far, though four requests were sent: replacing the
    // binding is no event of its own. Zero in before means that no network change has been made
    // yet.
    int count = 2;
    int before = 0;
    // The first round keeps the port that is bound already, the second moves to another. Both are
    // a change of network to the account, and each must end in one more Registered.
    for (const int port : {40000, 40001}) {
        registrar.seePort(port);
        account.onWorker([&] { account->handleNetworkChange({TransportWiFi, {}, {}}); });
        const Status moved = account.awaitStatus(Status::Status_Registered, ++count);
        const auto contacts = registrar.requests().back().header(resip::h_Contacts);
        const auto last = contacts.front().uri();
        EXPECT_EQ(last.port(), port);
        // After the move from 40000 to 40001 the last request must also carry the Contact with
        // port 40000 and expires=0, so that the registrar forgets it.
        const bool isTidy = std::any_of(contacts.begin(), contacts.end(), [&](const auto& old) {
            return old.uri().port() == before && old.param("expires") == "0";
        });
        EXPECT_TRUE(isTidy || !before) << "servers call us everywhere we have been";
        before = port;
        // The application is told the same binding that went out in front of the last request.
        EXPECT_EQ(moved.localContactBinding.view(), last.text());
    }
}

/// A NAT that forgets gives each refresh another port.
TEST(Registration, MovesItsBindingInOneStep) {
    ScriptedRegistrar registrar({.seenHost = "192.0.2.9", .seenPort = 40000});
    TestAccount account;
    account.apply(TestAccount::settings(registrar.port, SipAccountTransport_UDP));
    account.onWorker([&] { account->enable(); });
    account.awaitStatus(Status::Status_Registered);
    // Counted after the first registration, which needed several requests itself, so that only
    // those of the refresh are measured.
    const auto before = registrar.requests().size();
    registrar.seePort(40001);
    account.onWorker([&] { account->requestRegistrationRefresh(0); });
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered, 2).accountStatus,
              Status::Status_Registered);
    const auto requests = registrar.requests();
    // One request is the refresh, whose answer shows the new port. The other one sets the binding
    // right. Removing the old binding and adding the new one separately would make it three, with
    // a moment in between when nobody can call.
    ASSERT_EQ(requests.size(), before + 2);
    // The header holds for the new Contact, which has to stay. The old one brings its own
    // expires=0, which takes precedence over the header.
    EXPECT_GT(requests.back().header(resip::h_Expires).number(), 0u);
    const auto& contacts = requests.back().header(resip::h_Contacts);
    ASSERT_EQ(contacts.size(), 2u);
    EXPECT_EQ(contacts.front().uri().port(), 40001);
    EXPECT_EQ(contacts.back().uri().port(), 40000);
    EXPECT_EQ(contacts.back().param("expires"), "0");
}

/// As after a loss of the network, of which nobody can tell the registrar.
TEST(Registration, RemovesTheBindingThatItHadToLeave) {
    ScriptedRegistrar registrar;
    TestAccount account;
    auto settings = TestAccount::settings(registrar.port, SipAccountTransport_UDP);
    account.apply(settings);
    account.onWorker([&] { account->enable(); });
    account.awaitStatus(Status::Status_Registered);
    // The registrar refuses the farewell, so the binding remains there although the account counts
    // as unregistered.
    registrar.answer(resip::REGISTER, 403);
    account.onWorker([&] { account->disable(false); });
    account.awaitStatus(Status::Status_Unregistered);
    registrar.answer(resip::REGISTER, 200);
    // Another local port gives the new session another Contact. With the former port, old and new
    // binding could not be told apart.
    settings.minSipPort = settings.maxSipPort = resip::freePort();
    account.apply(settings);
    account.onWorker([&] { account->enable(); });

    const auto former = registrar.requests().front().header(resip::h_Contacts).front().uri();
    // The request to watch for has the former port in its last Contact, with expires=0. It need
    // not be the first one after enable(), hence the wait.
    EXPECT_TRUE(account.await([&] {
        const auto last = registrar.requests().back().header(resip::h_Contacts).back();
        return last.uri().port() == former.port() && last.param("expires") == "0";
    }));
    // Taken once the removal has been seen. From here on the number must stand still, even if the
    // old binding goes on appearing in the answers.
    const auto count = registrar.requests().size();
    account.passTime(2000);
    EXPECT_EQ(registrar.requests().size(), count) << "this registrar keeps all, and is asked again";
}

/// Its server sees that first, in the answer to anything.
TEST(Registration, FollowsARouterThatHasForgottenIt) {
    ScriptedRegistrar registrar;
    TestAccount account;
    account.apply(TestAccount::settings(registrar.port, SipAccountTransport_UDP));
    account.onWorker([&] { account->enable(); });
    account.awaitStatus(Status::Status_Registered);
    const auto ask = [&] {
        // Counted before sending, so that the wait ends with this request and not with an earlier
        // one. A request that has arrived does not mean that its answer is processed, so the
        // callers wait for what follows from it.
        const auto before = registrar.requests(resip::OPTIONS).size();
        account.onWorker([&] { account->sendOptionsRequest("sip:bob@example.com"); });
        account.await([&] { return registrar.requests(resip::OPTIONS).size() > before; });
    };
    // Asked once while the port is still right, which must not lead to a new registration: the
    // Registered that is awaited below is only the second.
    ask();
    registrar.seePort(40'001);
    ask();
    const Status moved = account.awaitStatus(Status::Status_Registered, 2);
    EXPECT_EQ(resip::Uri(moved.localContactBinding.view()).port(), 40'001);
    // requests() without a method leaves the OPTIONS out, so this number grows only when the
    // account registers.
    const auto registered = registrar.requests().size();
    registrar.seePort(40'002);
    ask();
    account.passTime(1000);
    EXPECT_EQ(registrar.requests().size(), registered) << "not twice in 30 seconds";
    // The change to 40002 was seen too early and passed over. After the pause the next answer
    // shows it again, and now the account has to follow.
    account.passTime(30'000);
    ask();
    account.awaitStatus(Status::Status_Registered, 3);
    EXPECT_GT(registrar.requests().size(), registered);
}

/// Its name leads to another server now, and only the registrar there can vouch for the realm.
TEST(Registration, AsksTheRegistrarWhenItsServerHasAnotherRealm) {
    ScriptedRegistrar registrar;
    TestAccount account;
    account.apply(TestAccount::settings(registrar.port, SipAccountTransport_UDP));
    account.onWorker([&] { account->enable(); });
    account.awaitStatus(Status::Status_Registered);
    // Only OPTIONS is refused. The registrar still accepts a REGISTER, so asking it confirms the
    // account.
    registrar.answer(resip::OPTIONS, 401);
    // The first round brings the second Registered. The second round finds that event already
    // told, sends one more refused OPTIONS within the 30 seconds and gives the account time to
    // react wrongly.
    for (int i = 0; i < 2; ++i) {
        account.onWorker([&] { account->sendOptionsRequest("sip:bob@example.com"); });
        account.awaitStatus(Status::Status_Registered, 2, 2000);
        account.passTime(1000);
    }
    EXPECT_EQ(registrar.requests().size(), 2u) << "at once, but not twice in 30 seconds";
    // Now the registrar refuses the password itself, and the account is in its long wait after a
    // 401.
    registrar.answer(resip::REGISTER, 401);
    account.onWorker([&] { account->requestRegistrationRefresh(0); });
    account.awaitStatus(Status::Status_WaitingToRegister);
    const auto refused = registrar.requests().size();
    // The 30 seconds are over, so that pause alone would allow another REGISTER. The account's own
    // wait, 300 seconds after a first refusal, must still hold it back.
    account.passTime(30'000);
    account.onWorker([&] { account->sendOptionsRequest("sip:bob@example.com"); });
    account.passTime(1000);
    EXPECT_EQ(registrar.requests().size(), refused) << "each wrong password counts";
}

/// Answers each request with 200 and hangs up: at once, or when it is told to.
class HastyRegistrar {
public:
    explicit HastyRegistrar(bool isPatient = false)
        : mIsPatient(isPatient), mListener(resip::createSocketFor(mAddress)) {
        ::bind(mListener, &mAddress.getSockaddr(), mAddress.length());
        ::listen(mListener, 5);
        // Started last, when the socket already listens and every member that run() reads has its
        // value.
        mThread = std::thread([this] { run(); });
    }
    // The thread has to be gone before the listener is closed, since run() goes on polling it
    // until then.
    ~HastyRegistrar() {
        fallSilent();
        resip::closeSocket(mListener);
    }
    int port() const { return mAddress.getPort(); }
    int requests() const { return mRequests; }
    void hangUp() { mHangsUp = true; }
    /// Hangs up. Whoever connects from now on gets no answer.
    void fallSilent() {
        // Ends both loops of run(), and the thread closes its client on the way out. The listener
        // stays open, so the system still completes new connections, but nobody reads from them.
        // The check for joinable() lets the destructor come here a second time.
        mStops = true;
        if (mThread.joinable()) mThread.join();
    }

private:
    // Serves one connection at a time and reads from it once. A patient registrar therefore
    // answers the first request of a connection and leaves later ones on it without an answer
    // until it hangs up. Tests rely on that for requests that time out on a living connection.
    void run() {
        while (!mStops) {
            pollfd waiting{mListener, POLLIN, 0};
            // The short timeout lets the loop look at mStops about every 20 ms, even if nobody
            // connects.
            if (::poll(&waiting, 1, 20) <= 0) continue;
            pollfd client{::accept(mListener, nullptr, nullptr), POLLIN, 0};
            char bytes[8192];
            const auto size =
                ::poll(&client, 1, 1000) > 0 ? ::recv(client.fd, bytes, sizeof bytes, 0) : 0;
            // Leaves out silence, errors and short keep-alives, which are no SIP requests. Only a
            // real request is counted and answered.
            if (size > 100) {
                ++mRequests;
                const auto request = resip::SipMessage::fromWire({bytes, std::size_t(size)});
                const auto answer = resip::makeResponse(*request, 200)->toWire();
                ::send(client.fd, answer.data(), answer.size(), MSG_NOSIGNAL);
            }
            // exchange() uses the order up: one hangUp() cuts one connection, and the next one is
            // held again until the next order.
            while (mIsPatient && !mStops && !mHangsUp.exchange(false)) {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
            resip::closeSocket(client.fd);
        }
    }

    // The order of the members matters: the listener is created from the address, so the address
    // has to be initialised first.
    const resip::Tuple mAddress{"127.0.0.1", resip::freePort(), resip::TransportType::TCP};
    const bool mIsPatient;
    const int mListener;
    // Atomic, because the test's thread and the registrar's own use them at the same time.
    std::atomic<bool> mStops{false}, mHangsUp{false};
    std::atomic<int> mRequests{0};
    std::thread mThread;
};

// Each cut follows half a minute of silence on a connection that worked. That is a habit of the
// path and no failing server, so the account may not wait longer from one cut to the next.
TEST(Registration, ComesBackAtOnceWheneverABalancerCutsTheSilentLine) {
    HastyRegistrar registrar(true);
    TestAccount account;
    auto settings = TestAccount::settings(registrar.port(), SipAccountTransport_TCP);
    settings.autoRetryOnTransportDisconnect = true;
    account.apply(settings);
    account.onWorker([&] { account->enable(); });
    account.awaitStatus(Status::Status_Registered);
    for (int cuts = 1; cuts <= 4; ++cuts) {
        for (int i = 0; i < 3; ++i) {
            resip::Clock::skip(10'000);  // half a minute at once would be a sleep
            account.passTime(50);
        }
        registrar.hangUp();
        // After the first cut there must be a second request, after the fourth a fifth. Each has
        // to come within the same second, which growing waits would soon miss.
        EXPECT_TRUE(account.await([&] { return registrar.requests() > cuts; }, 1000)) << cuts;
    }
}

/// Whoever writes or hangs up in a dead zone loses his connection a moment before the request, or
/// after it. The request alone may be its receiver's fault.
TEST(Registration, ComesBackWhenSilenceHasCostItTheConnection) {
    // With isFirst the connection dies before the OPTIONS is written, otherwise only after the
    // request has timed out. Both orders must lead to exactly one refresh.
    for (const bool isFirst : {false, true}) {
        HastyRegistrar registrar(true);
        TestAccount account;
        account.apply(TestAccount::settings(registrar.port(), SipAccountTransport_TCP));
        account.onWorker([&] { account->enable(); });
        account.awaitStatus(Status::Status_Registered);
        // Counts how often the application was told of a refresh, which is how the test sees that
        // the account has doubted its registration.
        const auto refreshes = [&] {
            const auto told = account.statuses();
            return std::count(told.begin(), told.end(), Status::Status_Refreshing);
        };
        if (isFirst) registrar.fallSilent();
        account.passTime(500);
        account.onWorker([&] { account->sendOptionsRequest("sip:bob@example.com"); });
        // Longer than the 32 seconds after which SIP gives up on a request, 64 times the usual T1
        // of 500 ms.
        account.passTime(33'000);
        // The count is compared with a bool: 1 if the connection was lost as well, 0 if only the
        // request went without an answer.
        EXPECT_EQ(refreshes(), isFirst);
        // Cuts the connection in the second round. In the first round it is gone already and this
        // changes nothing, so the count must stay at 1.
        registrar.fallSilent();
        account.passTime(500);
        EXPECT_EQ(refreshes(), 1) << isFirst;
    }
}

TEST(Registration, IsNotRushedByItsServer) {
    {
        // This one hangs up right after each answer. An account that registers at every loss would
        // go round in a circle with it: REGISTER, 200, hang-up, REGISTER.
        HastyRegistrar registrar;
        TestAccount account;
        auto settings = TestAccount::settings(registrar.port(), SipAccountTransport_TCP);
        settings.autoRetryOnTransportDisconnect = true;
        account.apply(settings);
        account.onWorker([&] { account->enable(); });
        EXPECT_EQ(account.awaitStatus(Status::Status_Registered).signalingStatusCode, 200u);
        account.passTime(30'000);
        // The lower bound shows that the account does come back, the upper one that its waits
        // grow. One attempt each second would make about 30 in this time.
        EXPECT_GE(registrar.requests(), 4);
        EXPECT_LE(registrar.requests(), 8);
    }
    {
        HastyRegistrar registrar;
        TestAccount account;
        account.apply(TestAccount::settings(registrar.port(), SipAccountTransport_TCP));
        account.onWorker([&] { account->enable(); });
        account.awaitStatus(Status::Status_Registered);
        // Reports the silence directly. The REGISTER that follows loses its connection too, and
        // that loss must not bring on the next one.
        account.onWorker([&] { account->registration()->onSilence(); });
        account.passTime(5000);
        EXPECT_EQ(registrar.requests(), 2) << "one REGISTER for one silence";
    }
    ScriptedRegistrar registrar({.code = 423});
    // The value in the constructor serves for the first answer, this one for those that follow.
    // The registrar never gives in.
    registrar.answer(resip::REGISTER, 423);
    TestAccount account;
    account.apply(TestAccount::settings(registrar.port, SipAccountTransport_UDP));
    account.onWorker([&] { account->enable(); });
    EXPECT_EQ(account.awaitStatus(Status::Status_WaitingToRegister).signalingStatusCode, 423u);
    account.passTime(30'000);
    // Between a steady retry each second, which would be about 30 requests, and an account that
    // has given up.
    EXPECT_GE(registrar.requests().size(), 6u);
    EXPECT_LE(registrar.requests().size(), 14u);
}

TEST(Registration, BelievesARegistrarThatNamesNoContact) {
    // The 200 lists no binding at all, not even the account's own. It must count as success, and
    // the account then reports the address that it asked for.
    ScriptedRegistrar registrar({.listsContacts = false});
    TestAccount account;
    account.apply(TestAccount::settings(registrar.port, SipAccountTransport_UDP));
    account.onWorker([&] { account->enable(); });
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered).accountBindingIpAddress,
              "sip:alice@127.0.0.1");
}

/// Another device's, which the registrar took as it came.
TEST(Registration, TakesNoOffenceAtABindingThatIsMalformed) {
    // 99999 is beyond 65535, the highest port there is, so this Contact cannot be read as an
    // address. It must not spoil the answer in which the account's own binding is found.
    ScriptedRegistrar registrar({.headers = "Contact: <sip:phone@192.0.2.7:99999>\r\n"});
    TestAccount account;
    account.apply(TestAccount::settings(registrar.port, SipAccountTransport_UDP));
    account.onWorker([&] { account->enable(); });
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered).accountBindingIpAddress,
              "sip:alice@127.0.0.1");
}

TEST(Registration, CanBeRefreshedWhileItsBindingIsReplaced) {
    ScriptedRegistrar registrar({.seenHost = "192.0.2.9", .seenPort = 40000});
    TestAccount account;
    account.apply(TestAccount::settings(registrar.port, SipAccountTransport_UDP));
    account.onWorker([&] { account->enable(); });
    // Replacing the binding takes three requests: bind, remove, bind the seen address. Refreshes
    // are asked for until the third has arrived, so that some fall between these steps. The limit
    // of 1000 keeps the loop from running forever.
    for (int i = 0; i < 1000 && registrar.requests().size() < 3; ++i) {
        account.onWorker([&] { account->requestRegistrationRefresh(0); });
    }
    // Whatever the refreshes interrupted, the first Registered must already name the address that
    // the registrar sees.
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered).accountBindingIpAddress,
              "sip:alice@192.0.2.9");
}

/// The registrar fails just while the account replaces a binding that a NAT has made wrong.
TEST(Registration, ComesBackWhenItsBindingCannotBeReplaced) {
    ScriptedRegistrar registrar({.seenHost = "192.0.2.9", .seenPort = 40000});
    registrar.answer(resip::REGISTER, 503);
    TestAccount account;
    account.apply(TestAccount::settings(registrar.port, SipAccountTransport_UDP));
    account.onWorker([&] { account->enable(); });
    // The failure halfway must be told like any other and be followed by a wait. Otherwise the
    // account would stay without a binding and nobody would know.
    EXPECT_EQ(account.awaitStatus(Status::Status_WaitingToRegister).signalingStatusCode, 503u);
    registrar.answer(resip::REGISTER, 200);
    // The next attempt must still end with the seen address and not fall back to the local one.
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered).accountBindingIpAddress,
              "sip:alice@192.0.2.9");
}

/// A router that rewrites SIP hides from us that it has another address since last night.
TEST(Registration, IsConfirmedWithEachPingBehindARouterThatHidesItself) {
    // With a private address in the answers, a ping cannot show whether the public one has
    // changed, so the account has to register along with its pings. With a public address the
    // answer to a ping shows that by itself.
    const std::pair<const char*, bool> kRouters[] = {{"192.168.1.10", true}, {"192.0.2.9", false}};
    for (const auto& [seenHost, isHidden] : kRouters) {
        ScriptedRegistrar registrar({.seenHost = seenHost});
        TestAccount account;
        SipAccountSettings settings =
            TestAccount::settings(registrar.port, SipAccountTransport_UDP);
        settings.useOptionsPing = true;
        settings.optionsPingInterval = 1000;
        account.apply(settings);
        account.onWorker([&] { account->enable(); });
        account.awaitStatus(Status::Status_Registered);
        const auto sent = registrar.requests().size();
        account.passTime(3500);
        // At a ping each second, 3500 ms hold about three. At least two more REGISTERs must come
        // in the first case, and fewer than two in the second.
        EXPECT_EQ(registrar.requests().size() >= sent + 2, isHidden) << seenHost;
        const auto told = account.statuses();  // the application hears nothing of that
        EXPECT_EQ(std::count(told.begin(), told.end(), Status::Status_Refreshing), 0) << seenHost;
    }
}

TEST(Registration, ComesBackAfterSilence) {
    ScriptedRegistrar registrar({.code = 0});
    TestAccount account;
    SipAccountSettings settings = TestAccount::settings(registrar.port, SipAccountTransport_UDP);
    // Timer F ends a request without an answer. 300 ms spare the test the usual 32 seconds.
    settings.overrideMsecsTimerF = 300;
    account.apply(settings);
    account.onWorker([&] { account->enable(); });
    const Status waiting = account.awaitStatus(Status::Status_WaitingToRegister);
    // No server has sent this 408. It stands for the timeout, and the account treats it as a
    // failure that may pass, with a first wait of one second.
    EXPECT_EQ(waiting.signalingStatusCode, 408u);
    EXPECT_EQ(waiting.failureRetryAfterSecs, 1u);
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered).signalingStatusCode, 200u);
}

}  // namespace
}  // namespace SipAccount
}  // namespace Orvane
