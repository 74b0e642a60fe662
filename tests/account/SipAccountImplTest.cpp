/*
 * Runs a whole account against a scripted registrar on the loopback address and checks what the
 * registrar, the statuses and a feature see of it. A test applies settings, enables the account
 * and waits until a status has come for the nth time, counted from the account's start. Calls into
 * the account go through onWorker(), and so do most looks at the feature, since the account calls
 * it from there. Tests that need time to go by let it pass with passTime() or skip the clock.
 */
#include <gtest/gtest.h>

#include <orvane/IpHelpers.h>
#include <future>

#include "ScriptedRegistrar.h"
#include "TestAccount.h"
#include "account/SipAccountImplDisabler.h"
#include "sip/Dnsmasq.h"
#include "sip/Peer.h"

namespace Orvane {
namespace SipAccount {
namespace {

using Status = SipAccountStatusChangedEvent;
using Statuses = std::vector<int>;

// Notes what the account tells its features, and can hold up its end. Apart from the counter of
// successes its fields have no protection of their own, so read them on the worker or after a
// status that comes later than the change.
struct Feature final : SipAccountAwareFeature {
    void adornMasterProfile(resip::MasterProfile&) override { ++profiles; }
    void addHandlers(const std::shared_ptr<resip::DialogUsageManager>& layer,
                     const std::string&) override {
        dum = layer;
    }
    void onRegistrationSuccess(const SipRegistrationSuccessEvent& event) override {
        server = event.server;
        continuity = event.continuity;
        ++successes;
    }
    void onAccountNetworkChangeInitiated(const SipNetworkChangeInitiatedEvent&) override {
        ++networkChanges;
    }
    // A busy feature refuses and keeps the disabler. The account then stays enabled until hold is
    // reset.
    bool canDisable(const std::shared_ptr<SipAccountImplDisabler>& disabler) override {
        if (isBusy) hold = disabler;
        return !isBusy;
    }
    // Gives up this share of the layer, so that the feature does not keep it alive past its end.
    void onDumBeingDestroyed() override { dum.reset(); }
    void onAccountShutdown() override { ++shutdowns; }
    void release() override { isReleased = true; }

    int profiles = 0;
    int networkChanges = 0;
    // Atomic since next() and the conditions of await() read it outside onWorker().
    std::atomic<int> successes{0};
    Continuity continuity{};
    int shutdowns = 0;
    bool isBusy = false;
    bool isReleased = false;
    std::shared_ptr<resip::DialogUsageManager> dum;
    std::shared_ptr<SipAccountImplDisabler> hold;
    std::optional<resip::Tuple> server;
};

// The order of the members matters. The settings need the registrar's port, and the account is
// destroyed first, while the feature whose address it was given and the registrar that it talks to
// still exist.
class SipAccountImplTest : public testing::Test {
protected:
    SipAccountImplTest() {
        // Comes before any enable(), so that the feature hears of the first start, too.
        account.onWorker([this] { account->registerAccountAwareFeature(&feature); });
    }
    void enable(const SipAccountSettings& settings) {
        // The settings must be there before the start that is to use them.
        account.apply(settings);
        account.onWorker([this] { account->enable(); });
    }
    /// What the features hear with the next success.
    Continuity next(const std::function<void()>& cause) {
        // Counted before the cause, or a quick success would be missed. With one success so far,
        // it waits for the second.
        const int before = feature.successes;
        account.onWorker(cause);
        EXPECT_TRUE(account.await([&] { return feature.successes > before; }));
        Continuity result{};
        // The result is read on the worker, and onWorker() must have run this before it returns,
        // since the lambda refers to a local variable.
        account.onWorker([&] { result = feature.continuity; });
        return result;
    }

    ScriptedRegistrar registrar;
    SipAccountSettings settings = TestAccount::settings(registrar.port, SipAccountTransport_UDP);
    Feature feature;
    TestAccount account;
};

// Without a registrar the account still goes through all four statuses, and features still learn
// the server, here from the settings alone.
TEST_F(SipAccountImplTest, IsReadyAtOnceWithoutARegistrar) {
    settings.useRegistrar = false;
    enable(settings);
    account.awaitStatus(Status::Status_Registered);
    account.onWorker([this] {
        EXPECT_EQ(feature.server,
                  resip::Tuple("127.0.0.1", registrar.port, resip::TransportType::UDP));
        account->disable(false);
    });
    account.awaitStatus(Status::Status_Unregistered);
    EXPECT_EQ(account.statuses(),
              (Statuses{Status::Status_Registering, Status::Status_Registered,
                        Status::Status_Unregistering, Status::Status_Unregistered}));

    // Forgets the former server. An empty optional would differ from the empty tuple expected
    // below, so the test shows that the feature was told again, and told that there is no address.
    feature.server.reset();
    settings.outboundProxy = "sips:example.com";  // out of reach over UDP
    enable(settings);
    account.awaitStatus(Status::Status_Registered, 2);
    account.onWorker([this] { EXPECT_EQ(feature.server, resip::Tuple()); });
}

// The failure must be reported once and in these words. The settings that the account then shows
// differ from those applied: UDP instead of TCP, and no registrar.
TEST_F(SipAccountImplTest, SaysThatItHasNoTunnel) {
    settings.sipTransportType = SipAccountTransport_TCP;
    settings.tunnelConfig.useTunnel = true;
    settings.tunnelConfig.tunnelType = TunnelType_MarvoltTunnel;
    enable(settings);
    account.awaitStatus(Status::Status_Failure);
    EXPECT_EQ(account.errors(), std::vector<std::string>{"there is no transport for tunnels"});
    account.onWorker([this] {
        EXPECT_EQ(account->getSettings().sipTransportType, SipAccountTransport_UDP);
        EXPECT_FALSE(account->getSettings().useRegistrar);
    });
}

TEST_F(SipAccountImplTest, NamesTheSettingThatIsWrong) {
    // Occupies a port for the whole test. The last mistake sets both ends of the port range to it,
    // which leaves the account no other port to try.
    const resip::Peer neighbour;
    const std::string taken = std::to_string(neighbour.transport->port());
    // Each entry has the exact error and the change that causes it. The order counts, since the
    // end of the test picks the entry with index 3, the bad capability.
    const std::pair<std::string, std::function<void(SipAccountSettings&)>> mistakes[] = {
        {"userAgent has a line break", [](auto& wrong) { wrong.userAgent = "My app 1.0\n"; }},
        {"displayName has a line break",
         [](auto& wrong) { wrong.displayName = "Alice\r\nRoute: <sip:x>"; }},
        {"displayName is longer than 16000 bytes",
         [](auto& wrong) { wrong.displayName = std::string(70'000, 'a'); }},
        {"capabilities has a parameter that cannot be called \"a b\"",
         [](auto& wrong) {
             wrong.capabilities.push_back({"a b", "c"});
         }},
        {"outboundProxy is no SIP address: \" 127.0.0.1\"",
         [](auto& wrong) { wrong.outboundProxy = " 127.0.0.1"; }},
        {"domain is no SIP address: \"::1\"", [](auto& wrong) { wrong.domain = "::1"; }},
        {"Error creating UDP transports: ipVersion 7 is none",
         [](auto& wrong) { wrong.ipVersion = static_cast<IpVersion>(7); }},
        {"Error creating UDP transports: minSipPort and maxSipPort leave the ports from " + taken +
             " to " + taken + ", and none can be had: cannot bind 127.0.0.1:" + taken +
             ": Address already in use",
         [&](auto& wrong) { wrong.minSipPort = wrong.maxSipPort = neighbour.transport->port(); }},
    };
    int failures = 0;
    for (const auto& [error, spoil] : mistakes) {
        // A fresh copy each time, so that a message cannot stem from the mistake before.
        SipAccountSettings wrong = settings;
        spoil(wrong);
        enable(wrong);
        // Failures add up over the test: the first mistake waits for one, the eighth for eight.
        account.awaitStatus(Status::Status_Failure, ++failures);
        EXPECT_EQ(account.errors().back(), error);
    }
    // None of the mistakes may get as far as a request. This has to be checked before the good
    // settings register.
    EXPECT_TRUE(registrar.requests().empty());
    enable(settings);
    account.awaitStatus(Status::Status_Registered);

    // Another network may have other settings.
    mistakes[3].second(settings);
    account.apply(settings);
    account.onWorker([this] { account->handleNetworkChange({TransportWiFi, {}, {}}); });
    // The ninth failure. It shows that the settings are checked again on a network change, not
    // just by enable().
    account.awaitStatus(Status::Status_Failure, ++failures);
    EXPECT_EQ(account.errors().back(), mistakes[3].first);
}

// A new keep-alive mode alone must not restart a registered account, while a new display name
// must. Had both done so, there would be ten statuses instead of six, and three profiles instead
// of two.
TEST_F(SipAccountImplTest, StartsAnewForNewSettingsThatNeedIt) {
    enable(settings);
    account.awaitStatus(Status::Status_Registered);
    settings.keepAliveMode = KeepAliveMode_NoKeepAlives;
    account.apply(settings);  // serves the next start
    settings.displayName = "Alice";
    account.apply(settings);
    account.awaitStatus(Status::Status_Registered, 2);
    EXPECT_EQ(account.statuses(),
              (Statuses{Status::Status_Registering, Status::Status_Registered,
                        Status::Status_Unregistering, Status::Status_Unregistered,
                        Status::Status_Registering, Status::Status_Registered}));
    EXPECT_EQ(registrar.requests().back().header(resip::h_From).displayName(), "Alice");
    EXPECT_EQ(feature.profiles, 2);
    EXPECT_EQ(feature.shutdowns, 1);
}

/// Whatever was wrong may be right now, also what others keep until their next start.
TEST_F(SipAccountImplTest, TriesNewSettingsSoonWhileItIsNotRegistered) {
    const std::pair<int, Status::Status> answers[] = {{403, Status::Status_Unregistered},
                                                      {503, Status::Status_WaitingToRegister},
                                                      {0, Status::Status_Registering}};
    // The registrar gives its code to the first request and 200 to later ones. Thus 403 leaves the
    // account unregistered, 503 waiting, and 0, which is no answer at all, still registering.
    // Repeats of an unanswered request stay unanswered, so for 0 it takes a new transaction to
    // succeed.
    for (const auto& [code, status] : answers) {
        ScriptedRegistrar strict({.code = code});
        TestAccount newcomer;
        settings = TestAccount::settings(strict.port, SipAccountTransport_UDP);
        // Far longer than the wait below, so a success there comes from the new settings and not
        // from an ordinary retry.
        settings.minimumRegistrationIntervalSeconds = 60;
        newcomer.apply(settings);
        newcomer.onWorker([&] { newcomer->enable(); });
        newcomer.awaitStatus(status);
        // Registering may be reported before the request arrives. Without this wait the new
        // settings might send the first request and get the code meant for the old ones.
        EXPECT_TRUE(newcomer.await([&] { return !strict.requests().empty(); }));
        // Turned over rather than set, so that it is a change whatever the default is.
        settings.useInstanceId = !settings.useInstanceId;
        newcomer.apply(settings);
        const Status registered = newcomer.awaitStatus(Status::Status_Registered, 1, 4000);
        EXPECT_EQ(registered.signalingStatusCode, 200u) << code;
    }
}

// An interval of 0 must not be sent as it is, since a REGISTER that expires after 0 seconds
// removes the binding. The account asks for 3600 instead.
TEST_F(SipAccountImplTest, RegistersForSomeTimeAlsoWithoutAnInterval) {
    settings.registrationIntervalSeconds = 0;
    enable(settings);
    account.awaitStatus(Status::Status_Registered);
    EXPECT_EQ(registrar.requests().back().header(resip::h_Expires).number(), 3600u);
}

/// Feature tags keep their quotes, without which others do not take them.
TEST_F(SipAccountImplTest, ShowsItsCapabilities) {
    settings.answerModeSupported = true;
    settings.capabilities = {
        {"audio", ""}, {"extensions", "\"foo\""}, {"+g.3gpp.icsi-ref", "\"urn%3Amtas\""}};
    enable(settings);
    account.awaitStatus(Status::Status_Registered);
    const auto request = registrar.requests().front();
    const std::string contact(request.header(resip::h_Contacts).front().text());
    // The account's own tag joins the list that the user gave: "foo" becomes "foo,answermode"
    // within one pair of quotes, and that tag moves to the front. A capability with an empty
    // value, such as audio, appears without an equals sign. Just the end is compared, as the port
    // before it varies.
    EXPECT_TRUE(
        contact.ends_with(">;extensions=\"foo,answermode\";audio;"
                          "+g.3gpp.icsi-ref=\"urn%3Amtas\""))
        << contact;
}

TEST_F(SipAccountImplTest, WaitsForAFeatureBeforeItGoes) {
    enable(settings);
    account.awaitStatus(Status::Status_Registered);
    account.onWorker([this] {
        feature.isBusy = true;
        // The busy feature takes the disabler during this call, hence the account is still enabled
        // right after it. Letting go of the disabler completes the disabling at once, on the same
        // thread.
        account->addRestriction(Restriction::UserDisabledRestriction, false);
        EXPECT_TRUE(account->isEnabled());
        feature.hold.reset();
        EXPECT_FALSE(account->isEnabled());
    });
    account.awaitStatus(Status::Status_Unregistered);
    account.onWorker([this] {
        // As long as the restriction stands, enable() returns an error. Removing it with true
        // starts the account again, without another enable().
        EXPECT_NE(account->enable(), 0) << "restricted";
        account->removeRestriction(Restriction::UserDisabledRestriction, true);
    });
    account.awaitStatus(Status::Status_Registered, 2);
    account.onWorker([this] {
        // The feature is still busy and so holds this end up as well. It does not let go, yet
        // destroy(true) must finish and release it.
        account->addRestriction(Restriction::UserDisabledRestriction, false);
        account->destroy(true);
    });
    ASSERT_TRUE(account.await([this] { return account.isGone(); }));
    EXPECT_TRUE(feature.isReleased);
    account.onWorker([this] { feature.hold.reset(); });  // with nobody to disable
}

/// It ends while it waits for a silent name server, and a call keeps its stack alive.
TEST_F(SipAccountImplTest, DoesNotRegisterOnceItEnds) {
    if (!IpHelpers::isAvailableIpAddress("::1")) GTEST_SKIP() << "needs IPv6";
    const resip::Tuple silent("127.0.0.1", resip::freePort(), resip::TransportType::UDP);
    // A bound socket that nobody reads. Queries to it vanish without an answer or an error, so the
    // look-up stays open while the account is disabled. With a closed port the system could report
    // a failure at once.
    const int nameServer = resip::createSocketFor(silent);
    ASSERT_EQ(::bind(nameServer, &silent.getSockaddr(), silent.length()), 0);
    resip::DnsStub::setDefaultNameServers({silent});
    // An answer remembered from an earlier test would spare the account the look-up that this test
    // needs.
    resip::resetDns64PrefixCache();
    settings.sourceAddress = "";
    settings.ipVersion = IpVersion_Auto;
    settings.useRegistrar = false;
    enable(settings);
    account.onWorker([this] {
        // Nobody listens on that port, so the call remains open and holds the stack while the
        // account is disabled.
        feature.dum->send(feature.dum->makeInviteSession(
            resip::NameAddr("<sip:bob@127.0.0.1:" + std::to_string(resip::freePort()) + ">"),
            nullptr));
        account->disable(false);
    });
    // The condition never holds, so this simply waits. A late end of the look-up has time to show
    // itself as a Registered status, which must not appear in the list.
    account.await([] { return false; }, 2500);
    EXPECT_EQ(account.statuses(),
              (Statuses{Status::Status_Registering, Status::Status_Unregistering,
                        Status::Status_Unregistered}));
    // The default name servers are shared by the whole process, so they are cleared for the tests
    // that follow.
    resip::DnsStub::setDefaultNameServers({});
    resip::closeSocket(nameServer);
}

TEST_F(SipAccountImplTest, RecoversFromAPortThatWasTaken) {
    // The registrar has already bound this port on the same address, and a range of one port
    // leaves no way round it.
    settings.minSipPort = settings.maxSipPort = registrar.port;
    enable(settings);
    EXPECT_EQ(account.awaitStatus(Status::Status_Failure).accountStatus, Status::Status_Failure);
    ASSERT_EQ(account.errors().size(), 1u);
    EXPECT_NE(account.errors()[0].find("Address already in use"), std::string::npos);
    // Zero for both lifts the limit. The account must start from its failed state without being
    // disabled first.
    settings.minSipPort = settings.maxSipPort = 0;
    enable(settings);
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered).signalingStatusCode, 200u);
}

TEST_F(SipAccountImplTest, FollowsTheNetwork) {
    enable(settings);
    account.awaitStatus(Status::Status_Registered);
    struct Case {
        const char* up;
        NetworkTransport before;
        bool isIgnored;
    };
    account.onWorker([this] {
        // Another IPv6 address on the same kind of network is ignored. An IPv4 address is not, nor
        // is the same IPv6 address when there was no network before.
        for (const auto& c : std::initializer_list<Case>{
                 {"2001:db8::1", TransportWiFi, true},
                 {"192.0.2.1", TransportWiFi, false},
                 {"2001:db8::1", TransportNone, false},
             }) {
            NetworkChangeEvent before, event;
            before.networkTransport = c.before;
            event.networkTransport = TransportWiFi;
            event.interfacesUp.push_back(c.up);
            EXPECT_EQ(account->shouldIgnoreNetworkChange(&before, event), c.isIgnored) << c.up;
        }
        NetworkChangeEvent event;
        event.networkTransport = TransportWiFi;
        EXPECT_EQ(account->handleNetworkChange(event), 0);
    });
    account.awaitStatus(Status::Status_Registered, 2);
    EXPECT_EQ(account.awaitStatus(Status::Status_Refreshing).reason, Status::Reason_New_Network);
    const auto requests = registrar.requests();
    // A different Call-ID shows that the account registered anew on the new network, instead of
    // refreshing the old registration.
    EXPECT_NE(requests.front().header(resip::h_CallID).value(),
              requests.back().header(resip::h_CallID).value());
}

/// Who calls somebody in a lift goes on trying where he was.
TEST_F(SipAccountImplTest, ComesBackToItsPortWithTheNetwork) {
    // Reads the port from the Contact of the latest REGISTER, that is, where the registrar would
    // send calls.
    const auto port = [this] {
        return registrar.requests().back().header(resip::h_Contacts).front().uri().port();
    };
    enable(settings);
    account.awaitStatus(Status::Status_Registered);
    const int former = port();
    account.onWorker([this] { account->addRestriction(Restriction::NetworkRestriction, false); });
    account.awaitStatus(Status::Status_Unregistered);
    account.onWorker([this] { account->removeRestriction(Restriction::NetworkRestriction, true); });
    account.awaitStatus(Status::Status_Registered, 2);
    // The account was stopped and started in between, but its Contact must still name the same
    // port.
    EXPECT_EQ(port(), former);

    account.onWorker([this] { account->disable(false); });
    // The port has to be free before the test can take it, so wait for the end first. The account
    // must then settle for another port rather than fail.
    account.awaitStatus(Status::Status_Unregistered, 2);
    const resip::Tuple taken("127.0.0.1", former, resip::TransportType::UDP);
    const int other = resip::createSocketFor(taken);
    ASSERT_EQ(::bind(other, &taken.getSockaddr(), taken.length()), 0);
    account.onWorker([this] { account->enable(); });
    account.awaitStatus(Status::Status_Registered, 3);
    EXPECT_NE(port(), former) << "another program has it";
    resip::closeSocket(other);
}

TEST_F(SipAccountImplTest, TellsFeaturesWhetherItHasMoved) {
    settings.sourceAddress = "";
    enable(settings);
    // Makes a job that reports a network change in which this address went down, or none if the
    // string is empty. The job copies the event, which is gone when this lambda returns.
    const auto change = [this](const char* down) {
        NetworkChangeEvent event{TransportWiFi, {}, {}};
        if (*down) event.interfacesDown.push_back(down);
        return [=, this] { account->handleNetworkChange(event); };
    };
    // Waits for the feature, not for the status, as its continuity is looked at next.
    ASSERT_TRUE(account.await([this] { return feature.successes > 0; }));
    account.onWorker([this] { EXPECT_EQ(feature.continuity, Continuity::Unbroken); });
    EXPECT_EQ(next([this] { account->requestRegistrationRefresh(0); }), Continuity::Unbroken);
    EXPECT_EQ(next(change("192.0.2.7")), Continuity::Unbroken) << "somebody else's address";
    // This is the account's own address, so it was unreachable for a while, though it comes back
    // to the same place. A change that names no address counts the same.
    EXPECT_EQ(next(change("127.0.0.1")), Continuity::WasAway);
    EXPECT_EQ(next(change("")), Continuity::WasAway);
    // The registrar now reports another port in rport, as after a new mapping in a router. That
    // counts as a move once. The refresh after it sees port 40000 again and is unbroken.
    registrar.seePort(40'000);
    EXPECT_EQ(next(change("")), Continuity::HasMoved);
    EXPECT_EQ(next([this] { account->requestRegistrationRefresh(0); }), Continuity::Unbroken);
}

/// A router that rewrites SIP hides that it has another address since last night. Only what the
/// registrar lists still tells of it.
TEST_F(SipAccountImplTest, HasMovedWithARouterThatHidesItself) {
    registrar.seeHost("192.168.1.10");
    enable(settings);
    ASSERT_TRUE(account.await([this] { return feature.successes > 0; }));
    resip::Uri listed = registrar.requests().back().header(resip::h_Contacts).front().uri();
    // This parameter tells the account's own binding from those of other phones, even where a
    // router has rewritten the host.
    const resip::Data ours = listed.param("rinstance");
    const struct {
        const char* seenHost;
        const char* listedHost;
        resip::Data rinstance;
        Continuity result;
    } kAnswers[] = {
        {"192.168.1.10", "203.0.113.20", "another phone", Continuity::Unbroken},
        {"192.168.1.10", "203.0.113.21", ours, Continuity::HasMoved},
        {"192.168.1.10", "203.0.113.21", ours, Continuity::Unbroken},
        {"192.168.1.10", "203.0.113.22", ours, Continuity::HasMoved},
        {"192.0.2.9", "203.0.113.22", ours, Continuity::HasMoved},  // this router hides nothing
        {"192.0.2.9", "203.0.113.23", ours, Continuity::Unbroken},
    };
    for (const auto& answer : kAnswers) {
        registrar.seeHost(answer.seenHost);
        listed.setHost(answer.listedHost);
        listed.setParam("rinstance", answer.rinstance);
        registrar.list(resip::NameAddr(listed));
        EXPECT_EQ(next([this] { account->requestRegistrationRefresh(0); }), answer.result)
            << answer.seenHost << ' ' << answer.listedHost;
    }
}

/// A call has failed while the account is registered.
TEST_F(SipAccountImplTest, RegistersAnewWhenTheSettingsWantItAfterACall) {
    // Names the method and the code that together cause a new registration.
    settings.reRegisterOnResponseTypes = {{"INVITE", 503}};
    enable(settings);
    account.awaitStatus(Status::Status_Registered);
    account.onWorker([this] {
        auto invite = resip::SipMessage::fromWire(
            "INVITE sip:bob@example.com SIP/2.0\r\n"
            "Via: SIP/2.0/UDP 127.0.0.1;branch=z9hG4bK1\r\nFrom: <sip:alice@example.com>;tag=1\r\n"
            "To: <sip:bob@example.com>\r\nCall-ID: 1\r\nCSeq: 1 INVITE\r\n\r\n");
        // Written out and parsed again, so that the account gets it like a response from the
        // network.
        const std::string answer = resip::makeResponse(*invite, 503)->toWire();
        EXPECT_TRUE(account->handle5xx(*resip::SipMessage::fromWire(answer)));
    });
    account.awaitStatus(Status::Status_Registered, 2);
    // There is no Unregistering here: the account goes back to registering without a full stop,
    // and the feature hears of a network change instead.
    EXPECT_EQ(account.statuses(),
              (Statuses{Status::Status_Registering, Status::Status_Registered,
                        Status::Status_WaitingToRegister, Status::Status_Registering,
                        Status::Status_Registered}));
    EXPECT_EQ(feature.networkChanges, 1);
}

/// Nobody removes the bindings on networks that are gone.
TEST_F(SipAccountImplTest, RegistersForAMinuteWhereNetworksComeAndGo) {
    enable(settings);
    account.awaitStatus(Status::Status_Registered);
    for (int change = 1; change <= 6; ++change) {
        account.onWorker([this] { account->handleNetworkChange({TransportWiFi, {}, {}}); });
        // The first registration was number 1, so the six changes bring numbers 2 to 7, and the
        // refresh below number 8.
        account.awaitStatus(Status::Status_Registered, 1 + change);
    }
    account.onWorker([this] { account->requestRegistrationRefresh(0); });
    account.awaitStatus(Status::Status_Registered, 8);
    std::vector<std::uint32_t> asked;
    for (const auto& request : registrar.requests()) {
        asked.push_back(request.header(resip::h_Expires).number());
    }
    // The first registration and five changes still ask for 3600 seconds. The sixth change brings
    // the minute, and the refresh keeps to it. No request asks for 0, so none of the old bindings
    // was removed.
    EXPECT_EQ(asked, (std::vector<std::uint32_t>{3600, 3600, 3600, 3600, 3600, 3600, 60, 60}));
}

TEST_F(SipAccountImplTest, FollowsTheRegistrarElsewhere) {
    // Answers the first REGISTER with a redirect to the other registrar. The status must then name
    // the port of the one that accepted, not that of the proxy in the settings.
    ScriptedRegistrar old(
        {302, "Contact: <sip:127.0.0.1:" + std::to_string(registrar.port) + ">\r\n"});
    settings.outboundProxy = "127.0.0.1:" + std::to_string(old.port);
    enable(settings);
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered).serverPort,
              static_cast<unsigned>(registrar.port));
}

TEST_F(SipAccountImplTest, AnswersWhatServersAskUnbidden) {
    enable(settings);
    const Status registered = account.awaitStatus(Status::Status_Registered);
    // The port comes from the status, since the system may choose it. Requests go there from a
    // peer that the account has never contacted.
    const resip::Tuple address("127.0.0.1", static_cast<int>(registered.localPort),
                               resip::TransportType::UDP);
    account.onWorker([this] {
        account->setMessageSummaryHandler(
            [](resip::ServerOutOfDialogReqHandle request, const resip::SipMessage&) {
                // The code 202 shows that this handler answered, as the account itself says 200 to
                // a keep-alive and 489 to an event that it does not know.
                request->send(request->accept(202));
                return true;
            });
    });
    resip::Peer server;
    for (const auto& [event, code] : std::initializer_list<std::pair<const char*, int>>{
             {"Keep-Alive", 200}, {"presence", 489}, {"message-summary", 202}}) {
        auto notify = server.request(resip::NOTIFY, address);
        // A Call-ID of its own for each event keeps the three requests apart.
        notify->header(resip::h_CallID).setValue(event);
        notify->header(resip::h_Event).setValue(event);
        server.stack.send(std::move(notify), &server);
        EXPECT_EQ(resip::status(resip::await(server, server)), code) << event;
    }
    server.stack.send(server.request(resip::OPTIONS, address), &server);
    EXPECT_EQ(resip::status(resip::await(server, server)), 200);  // are you there?
}

TEST_F(SipAccountImplTest, RunsWhatIsPostedToAnIdleAccountAtOnce) {
    struct Command final : resip::DumCommand {
        explicit Command(std::promise<void>& ran) : ran(ran) {}
        void executeCommand() override { ran.set_value(); }
        std::ostream& encodeBrief(std::ostream& out) const override { return out; }
        std::promise<void>& ran;
    };
    enable(settings);
    account.awaitStatus(Status::Status_Registered);
    std::shared_ptr<resip::DialogUsageManager> dum;
    account.onWorker([&] { dum = account->stack()->dum(); });
    // Lets the worker go to sleep, so that the command has to wake it. Without a wake-up it would
    // run at some later timer and miss the second allowed below.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));  // nothing is left to do
    std::promise<void> ran;
    dum->post(std::make_unique<Command>(ran));
    EXPECT_EQ(ran.get_future().wait_for(std::chrono::seconds(1)), std::future_status::ready);
}

TEST_F(SipAccountImplTest, RegistersAnewWhenAPingFails) {
    settings.useOptionsPing = true;
    settings.optionsPingInterval = 30;  // whoever thinks that it means seconds
    enable(settings);
    account.awaitStatus(Status::Status_Registered);
    account.passTime(2900);
    const auto sentInThreeSeconds = registrar.requests(resip::OPTIONS).size();
    // Taken as milliseconds, 30 would mean more than 90 pings in this time. Two to four show that
    // the account keeps to about one a second.
    EXPECT_GE(sentInThreeSeconds, 2u);
    EXPECT_LE(sentInThreeSeconds, 4u);
    // Pings that are answered must not cause another registration.
    EXPECT_EQ(registrar.requests().size(), 1u);
    const auto pings = registrar.requests(resip::OPTIONS);
    EXPECT_EQ(pings[0].header(resip::h_RequestLine).uri().port(), registrar.port);
    // The next ping fails, and the account must register again although nobody has touched the
    // registration.
    registrar.answer(resip::OPTIONS, 503);
    account.passTime(1000);
    account.awaitStatus(Status::Status_Registered, 2);
    EXPECT_GE(registrar.requests().size(), 2u);

    settings.useOptionsPing = false;  // which needs no restart
    account.apply(settings);
    // Counted after the pings were turned off. While they are off one more may arrive, and once
    // they are on again at least two must have come since this count.
    const auto sent = registrar.requests(resip::OPTIONS).size();
    account.passTime(2500);
    EXPECT_LE(registrar.requests(resip::OPTIONS).size(), sent + 1);  // one may be on its way
    settings.useOptionsPing = true;
    account.apply(settings);
    account.passTime(2500);
    EXPECT_GE(registrar.requests(resip::OPTIONS).size(), sent + 2);
}

TEST_F(SipAccountImplTest, RegistersAnewWhenTheServerWasAwayDuringAPing) {
    settings.useOptionsPing = true;
    settings.optionsPingInterval = 30'000;
    enable(settings);
    account.awaitStatus(Status::Status_Registered);
    // Set before the first ping is due, so that this ping meets silence.
    registrar.answer(resip::OPTIONS, 0);
    for (int s = 0; s < 30 && registrar.requests(resip::OPTIONS).empty(); ++s) {
        account.passTime(1000);
    }
    account.passTime(4000);
    // Four seconds of silence are not yet a failure, so there is still just the first REGISTER.
    EXPECT_EQ(registrar.requests().size(), 1u);
    // This also frees the ping that still waits, since it is the latest request: its next repeat
    // gets 200. An answer that comes so late tells the account that the server was away, and it
    // registers again.
    registrar.answer(resip::OPTIONS, 200);  // to the next repeat
    account.passTime(5000);
    account.awaitStatus(Status::Status_Registered, 2);
    EXPECT_EQ(registrar.requests().size(), 2u);
}

TEST_F(SipAccountImplTest, RegistersAnewWhenTheClocksDisagreeAfterAPause) {
    settings.useOptionsPing = true;
    settings.optionsPingInterval = 30'000;
    enable(settings);
    account.awaitStatus(Status::Status_Registered);
    // The account's clock jumps two minutes while the system's does not. This difference is the
    // sign of a pause, after which the binding may be stale.
    resip::Clock::skip(120'000);  // and the system's time stays behind
    // An empty job, which gives the worker a reason to wake up and compare the clocks.
    account.onWorker([] {});
    account.awaitStatus(Status::Status_Registered, 2);
    EXPECT_EQ(registrar.requests().size(), 2u);
}

TEST_F(SipAccountImplTest, RegistersAnewWhenTheServerLeavesACallUnanswered) {
    enable(settings);
    account.awaitStatus(Status::Status_Registered);
    registrar.answer(resip::INVITE, 0);
    account.onWorker([this] {
        const auto& dum = account->stack()->dum();
        dum->send(dum->makeInviteSession(resip::NameAddr("sip:bob@example.com"), nullptr));
    });
    // The call must be on its way before time passes, or its timeout would not have started yet.
    EXPECT_TRUE(account.await([this] { return !registrar.requests(resip::INVITE).empty(); }));
    // Just over the 32 seconds after which SIP gives up an INVITE with the usual timers.
    account.passTime(33'000);
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered, 2).signalingStatusCode, 200u);
}

TEST_F(SipAccountImplTest, GoesBackToTheBestServer) {
    if (!resip::Dnsmasq::isInstalled()) GTEST_SKIP() << "needs dnsmasq";
    const int bestPort = resip::freePort();
    // In the records below, 1 and 2 are the priorities, and the lower one is preferred. Nobody
    // listens on the best port at first, so the account ends up at the registrar.
    const std::string srv = "--srv-host=_sip._udp.pair.test,here.test,";
    resip::Dnsmasq dns({"--host-record=here.test,127.0.0.1",
                        srv + std::to_string(bestPort) + ",1,0",
                        srv + std::to_string(registrar.port) + ",2,0"});
    resip::DnsStub::setDefaultNameServers({dns.address()});
    settings.outboundProxy = "pair.test";
    settings.registrationIntervalSeconds = 6;
    settings.maximumRegistrationIntervalSeconds = 1;
    // A silent server is given up after half a second instead of the usual 32 seconds, which lets
    // the account move on to the second one quickly.
    settings.overrideMsecsTimerF = 500;
    settings.enableDNSResetOnRegistrationRefresh = settings.enableAuthResetUponDNSReset = true;
    enable(settings);
    EXPECT_EQ(account.awaitStatus(Status::Status_Registered).serverPort,
              static_cast<unsigned>(registrar.port));
    // The next look-up leaves out the best one, since it was silent.
    account.onWorker([this] { account->requestRegistrationRefresh(0); });
    account.awaitStatus(Status::Status_Registered, 2);
    // The other one fails, too, at the time when the best one is asked.
    registrar.answer(resip::REGISTER, 500);
    account.onWorker([this] { account->requestRegistrationRefresh(0); });
    account.passTime(4500);
    // Accepts again after a time in which neither server would do, so that the account has a
    // registration to leave once the best server is there.
    registrar.answer(resip::REGISTER, 200);
    account.awaitStatus(Status::Status_Registered, 3);
    // Now something answers on the preferred port. The account has to find this out by itself,
    // within 200 steps of 100 milliseconds.
    ScriptedRegistrar best({.port = bestPort});
    for (int i = 0; i < 200 && best.requests().empty(); ++i) account.passTime(100);
    EXPECT_FALSE(best.requests().empty());
    // Not waited for: by the time the REGISTER is seen, the best server must have had an OPTIONS,
    // too, although pings are not turned on in this test.
    EXPECT_FALSE(best.requests(resip::OPTIONS).empty());
    resip::DnsStub::setDefaultNameServers({});
}

}  // namespace
}  // namespace SipAccount
}  // namespace Orvane
