// Accounts as an application uses them: through the managers alone, with its own thread.

#include <gmock/gmock.h>
#include <orvane/Phone.h>
#include <orvane/SipAccountEventManager.h>

#include <chrono>

#include "OwnNetwork.h"
#include "ScriptedRegistrar.h"
#include "account/SipAccountInterface.h"

namespace Orvane {
namespace SipAccount {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Status = SipAccountStatusChangedEvent;

SipAccountSettings settingsFor(const ScriptedRegistrar& registrar) {
    SipAccountSettings settings;
    settings.username = "alice";
    settings.domain = "example.com";
    settings.sipTransportType = SipAccountTransport_UDP;
    settings.sourceAddress = "127.0.0.1";
    settings.outboundProxy = "127.0.0.1:" + std::to_string(registrar.port);
    return settings;
}

/// Writes down what it hears, "512 Registered".
class Application final : public PhoneHandler, public SipAccountHandler {
public:
    explicit Application(bool initialize = true) {
        if (initialize) phone->initialize(static_cast<PhoneHandler*>(this), false);
    }
    ~Application() override { release(); }

    void release() {
        if (phone) Phone::release(std::exchange(phone, nullptr));
    }
    SipAccountHandle createEnabled(const SipAccountSettings& settings) {
        const SipAccountHandle account = accounts->create(settings);
        accounts->setHandler(account, this);
        accounts->enable(account);
        return account;
    }
    /// False if the journal has too few such lines after ten seconds.
    bool await(const std::string& line, int count = 1) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
        while (std::count(journal.begin(), journal.end(), line) < count) {
            if (std::chrono::steady_clock::now() > end) return false;
            phone->process(20);
        }
        return true;
    }
    /// Lets the network change as the accounts see it.
    void changeNetwork(const NetworkChangeEvent& event) {
        auto* const module = dynamic_cast<SipAccountInterface*>(accounts);
        module->phone()->getSdkReactor()->execute(resip::makeStaticReadCallback(
            [&] { static_cast<NetworkChangeHandler*>(module)->onNetworkChange(event); }));
    }

    Phone* phone = Phone::create();
    SipAccountManager* const accounts = SipAccountManager::getInterface(phone);
    std::vector<std::string> journal;

private:
    int note(SipAccountHandle account, const auto& what) {
        std::ostringstream line;
        if (account) line << account << " ";
        line << what;
        journal.push_back(line.str());
        return 0;
    }
    int onAccountStatusChanged(SipAccountHandle account, const Status& event) override {
        return note(account, event.accountStatus);
    }
    int onError(SipAccountHandle account, const ErrorEvent& event) override {
        return note(account, event.errorText);
    }
    int onError(const orv::string& module, const PhoneErrorEvent& event) override {
        return note(0, module + ": " + event.errorText);
    }
};

class SipAccountApi : public testing::Test {
    void SetUp() override {
        if (NetworkChangeManagerImpl::getLocalIPs().empty()) {
            GTEST_SKIP() << "accounts stay disabled on a host without network";
        }
    }
};

TEST_F(SipAccountApi, CarriesAnAccountFromCreationToItsEnd) {
    ScriptedRegistrar registrar({200});
    Application app;
    const SipAccountHandle account = app.createEnabled(settingsFor(registrar));
    EXPECT_EQ(account, 512u);
    ASSERT_TRUE(app.await("512 Registered"));
    app.accounts->destroy(account);
    EXPECT_TRUE(app.await("512 Unregistered"));
    app.accounts->setHandler(account, nullptr);
    EXPECT_THAT(app.journal, ElementsAre("512 Registering", "512 Registered", "512 Unregistering",
                                         "512 Unregistered"));
    EXPECT_EQ(registrar.requests().back().header(resip::h_Expires).number(), 0u);
    EXPECT_EQ(app.accounts->create(settingsFor(registrar)), 768u);
}

/// When the application asks for it, and when the network changes: it may have brought the address.
TEST_F(SipAccountApi, EnablesWhatCouldNotStartBefore) {
    for (const bool networkChanges : {false, true}) {
        SCOPED_TRACE(networkChanges);
        auto holder = std::make_unique<ScriptedRegistrar>();
        ScriptedRegistrar registrar({200});
        Application app;
        SipAccountSettings settings = settingsFor(registrar);
        settings.minSipPort = settings.maxSipPort = holder->port;
        const SipAccountHandle account = app.createEnabled(settings);
        ASSERT_TRUE(app.await("512 Failure"));
        holder.reset();
        if (networkChanges) {
            app.changeNetwork({TransportWiFi, {"192.0.2.1"}, {}});
        } else {
            app.accounts->enable(account);
        }
        EXPECT_TRUE(app.await("512 Registered"));
    }
}

/// Many homes reach IPv4 through a NAT of the provider, which forgets them when their router
/// connects anew. All that a phone sees of it are other IPv6 addresses.
TEST_F(SipAccountApi, AsksTheServerAgainWhenOnlyIpv6IsNew) {
    ScriptedRegistrar registrar({200});
    Application app;
    app.createEnabled(settingsFor(registrar));
    ASSERT_TRUE(app.await("512 Registered"));
    app.changeNetwork({TransportWiFi, {"2001:db8:2::1"}, {}});
    EXPECT_TRUE(app.await("512 Registered", 2));
    app.changeNetwork({TransportWiFi, {}, {"2001:db8:1::1"}});  // the former one, an hour later
    const auto requests = registrar.requests();
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(requests[0].header(resip::h_CallID).value(),
              requests[1].header(resip::h_CallID).value());
}

TEST_F(SipAccountApi, ReportsWhatCannotBeDone) {
    Application app(false);
    app.phone->setErrorHandler(nullptr);
    dynamic_cast<PhoneInterface*>(app.phone)->setHandler(&app);
    SipAccountManager& accounts = *app.accounts;
    EXPECT_EQ(accounts.create({}), 512u);
    accounts.enable(512);
    accounts.disable(512, true);
    accounts.applySettings(512);
    accounts.configureDefaultAccountSettings(512, {});
    accounts.configureTransportAccountSettings(512, {}, TransportWiFi);
    accounts.requestRegistrationRefresh(512, 0);
    EXPECT_EQ(accounts.setNetworkRestriction(512, TransportNone, true),
              static_cast<int>(0x80000001));
    accounts.setNetworkRestriction(512, TransportWWAN, true);
    accounts.destroy(512);
    const std::string invalid = "SipAccountInterface: Invalid account handle for ";
    EXPECT_TRUE(app.await(invalid + "setNetworkRestriction"));
    EXPECT_THAT(
        app.journal,
        ElementsAre(
            "SipAccountInterface: Phone was not initialized. Account 512 was not created.",
            "SipAccountInterface: Phone was not initialized. Account 512 could not be enabled.",
            invalid + "disable", invalid + "applySettings",
            invalid + "configureDefaultAccountSettings",
            invalid + "configureTransportAccountSettings", invalid + "requestRegistrationRefresh",
            invalid + "setNetworkRestriction"));
}

/// Whether it is registered or just leaving: the registrar hears of it before the phone has gone.
TEST_F(SipAccountApi, UnregistersWhenThePhoneIsReleased) {
    for (const bool isLeaving : {false, true}) {
        SCOPED_TRACE(isLeaving);
        ScriptedRegistrar registrar({200});
        Application app;
        const SipAccountHandle account = app.createEnabled(settingsFor(registrar));
        ASSERT_TRUE(app.await("512 Registered"));
        if (isLeaving) app.accounts->disable(account, false);
        app.release();
        EXPECT_EQ(registrar.requests().back().header(resip::h_Expires).number(), 0u);
    }
}

TEST_F(SipAccountApi, FollowsTheNetworkWithEveryAccount) {
    ScriptedRegistrar registrar({200});
    Application app;
    SipAccountSettings settings = settingsFor(registrar);
    settings.sourceAddress = "";
    for (int i = 0; i < 2; ++i) app.createEnabled(settings);
    EXPECT_TRUE(app.await("512 Registered") && app.await("768 Registered"));

    app.changeNetwork({TransportNone, {}, {"192.0.2.1"}});
    EXPECT_TRUE(app.await("512 Unregistered") && app.await("768 Unregistered"));
    // Neither may ignore this, though it concerns another IP version than theirs.
    app.changeNetwork({TransportWiFi, {"2001:db8::1"}, {}});
    EXPECT_TRUE(app.await("512 Registered", 2) && app.await("768 Registered", 2));

    app.accounts->setNetworkRestriction(768, TransportWiFi, true);
    EXPECT_TRUE(app.await("768 Unregistered", 2));
    app.accounts->setNetworkRestriction(768, TransportWiFi, false);
    EXPECT_TRUE(app.await("768 Registered", 3));
    EXPECT_EQ(std::count(app.journal.begin(), app.journal.end(), "512 Unregistered"), 1);
}

/// As tests do in a container that has nothing but 127.0.0.1.
TEST(SipAccountApiWithoutNetwork, StaysOnThisMachine) {
    if (!resip::enterEmptyNetwork()) GTEST_SKIP() << "no network of its own";
    ScriptedRegistrar registrar({200});
    Application app;
    SipAccountSettings settings = settingsFor(registrar);
    app.createEnabled(settings);
    EXPECT_TRUE(app.await("512 Registered"));

    settings.sourceAddress = "";
    const SipAccountHandle account = app.createEnabled(settings);
    EXPECT_TRUE(app.await("768 Unregistered"));
    settings.sourceAddress = "127.0.0.1";
    app.accounts->configureDefaultAccountSettings(account, settings);
    app.accounts->applySettings(account);
    EXPECT_TRUE(app.await("768 Registered"));
}

class Adorner final : public SipAccountAdornmentHandler {
public:
    Adorner(SipAccountManager* accounts, const char* name) : mAccounts(accounts), mName(name) {}

private:
    int onAdornMessage(SipAccountHandle account, const SipAccountAdornmentEvent& event) override {
        EXPECT_EQ(event.method, "REGISTER");
        EXPECT_THAT(event.message.c_str(), HasSubstr("REGISTER sip:example.com"));
        EXPECT_NE(mAccounts->adornMessage(account, event.messageId + 1, {{"X-By", "nobody"}}), 0);
        EXPECT_EQ(mAccounts->adornMessage(account, event.messageId, {{"X-By", mName}}), 0);
        throw std::runtime_error("no reason to stay unregistered");
    }

    SipAccountManager* const mAccounts;
    const char* const mName;
};

TEST_F(SipAccountApi, LetsTheFirstHandlerAddHeaders) {
    ScriptedRegistrar registrar({200});
    Application app;
    Adorner first(app.accounts, "first"), second(app.accounts, "second");
    const SipAccountHandle account = app.accounts->create(settingsFor(registrar));
    app.accounts->setHandler(account, &app);
    app.accounts->setAdornmentHandler(account, &first);
    app.accounts->setAdornmentHandler(account, &second);
    app.accounts->enable(account);
    EXPECT_TRUE(app.await("512 Registered"));
    PhoneInterface::from(app.phone)->getSdkReactor()->execute(resip::makeStaticReadCallback(
        [&] { EXPECT_NE(app.accounts->adornMessage(account, 1, {}), 0) << "too late"; }));
    app.accounts->setAdornmentHandler(account, nullptr);
    app.accounts->setAdornmentHandler(account, &second);
    app.accounts->disable(account, false);
    app.accounts->enable(account);
    EXPECT_TRUE(app.await("512 Registered", 2));

    std::vector<std::string> seen;
    for (const auto& request : registrar.requests()) {
        const std::string text = request.toWire();
        const auto at = text.find("X-By: ");
        seen.push_back(at == text.npos ? "" : text.substr(at + 6, text.find('\r', at) - at - 6));
    }
    EXPECT_THAT(seen, ElementsAre("first", "first", "second"));
}

TEST_F(SipAccountApi, ReadsProvisioningDocuments) {
    Application app;
    orv::vector<SipAccountSettings> accounts;
    const auto decode = [&](const char* document) {
        return app.accounts->decodeProvisioningResponse(document, accounts);
    };
    for (const char* document : {"", "{", "[]", "{}", R"({"sipAccount": {}})"}) {
        EXPECT_EQ(decode(document), static_cast<int>(0x80000001)) << document;
    }
    EXPECT_EQ(accounts.size(), 0u);

    EXPECT_EQ(decode(R"({"sipAccount": [
        {"sipAccountSettings": {}}, {"other": 1}, {"sipAccountSettings": 3}, 4,
        {"sipAccountSettings": {
            "username": "alice", "sipTransportType": 2, "ipVersion": 9, "useRport": 0,
            "defaultSipPort": 5070.0, "registrationIntervalSeconds": -1,
            "nameServers": ["192.0.2.1", 5], "reRegisterOnResponseTypes": [],
            "capabilities": [{"name": "audio"}, 7], "additionalCertPeerNames": "none",
            "tunnelConfig": {"useTunnel": true, "tunnelType": 0}}}]})"),
              0);
    ASSERT_EQ(accounts.size(), 2u);
    EXPECT_EQ(accounts[0].reRegisterOnResponseTypes.size(), 5u);
    const SipAccountSettings& read = accounts[1];
    EXPECT_EQ(read.username, "alice");
    EXPECT_EQ(read.sipTransportType, SipAccountTransport_UDP);
    EXPECT_EQ(read.ipVersion, 9);
    EXPECT_TRUE(read.useRport);
    EXPECT_EQ(read.defaultSipPort, 5060);
    EXPECT_EQ(read.registrationIntervalSeconds, 3600u);
    EXPECT_THAT(std::vector(read.nameServers.begin(), read.nameServers.end()),
                ElementsAre("192.0.2.1", ""));
    EXPECT_TRUE(read.reRegisterOnResponseTypes.empty());
    ASSERT_EQ(read.capabilities.size(), 2u);
    EXPECT_EQ(read.capabilities[0].name, "audio");
    EXPECT_TRUE(read.tunnelConfig.useTunnel && read.tunnelConfig.logMarvoltTunnelTransportTraces);
    EXPECT_EQ(read.tunnelConfig.tunnelType, TunnelType_TSCF);
}

TEST_F(SipAccountApi, QueuesTheWholeStateOfAnAccount) {
    ScriptedRegistrar registrar({200});
    Application app;
    auto* const events = SipAccountEventManager::getInterface(app.accounts);
    EventQueueRegistration all, errors;
    events->registerEventQueue(all, {});
    events->registerEventQueue(errors, {EventType_Error});

    const SipAccountHandle account = app.accounts->create();
    app.accounts->applySettings(account);
    app.accounts->configureDefaultAccountSettings(account, settingsFor(registrar));
    app.accounts->applySettings(account);
    app.accounts->enable(account);
    AccountSnapshot snapshot;
    while (snapshot.accountStatus != Status::Status_Registered) {
        ASSERT_EQ(events->getEvent(all.queueId, snapshot.eventId, snapshot, 10'000), 0);
    }
    EXPECT_EQ(snapshot.triggerEvent, EventType_StatusChanged);
    EXPECT_EQ(snapshot.eventId, 3u);
    EXPECT_EQ(snapshot.handle, account);
    EXPECT_EQ(snapshot.serverPort, static_cast<unsigned>(registrar.port));
    const orv::string error =
        "you must call configureDefaultAccountSettings() before applySettings()";
    EXPECT_TRUE(snapshot.hasError);
    EXPECT_EQ(snapshot.errorText, error);

    events->refreshEventQueue(all.queueId);
    events->injectCancellationEvent(all.queueId);
    ASSERT_EQ(events->getEvent(all.queueId, 3, snapshot, 10'000), 0);
    EXPECT_EQ(snapshot.triggerEvent, EventType_RefreshRequested);
    EXPECT_EQ(snapshot.accountStatus, Status::Status_Registered);
    ASSERT_EQ(events->getEvent(all.queueId, 4, snapshot, 10'000), 0);
    EXPECT_EQ(snapshot.triggerEvent, EventType_Cancelled);
    EXPECT_EQ(snapshot.handle, 0u);

    orv::vector<AccountSnapshot> snapshots;
    EXPECT_EQ(events->getEvents(errors.queueId, 0, snapshots, -1), 0);
    ASSERT_EQ(snapshots.size(), 1u);
    EXPECT_EQ(snapshots[0].errorText, error);
}

}  // namespace
}  // namespace SipAccount
}  // namespace Orvane
