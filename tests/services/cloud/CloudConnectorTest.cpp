#include <gtest/gtest.h>
#include <orvane/CloudConnectorManager.h>
#include <orvane/NetworkChangeManager.h>

#include "OwnNetwork.h"
#include "phone/PhoneInterface.h"
#include "services/MockService.h"
#include "services/remote/JsonProxy.h"

namespace Orvane::CloudConnector {
namespace {

using Json = MockService::Json;

const ServiceDescription kBridge{"eu", "bridge", ""};
const ServiceDescription kChat{"eu", "chat", ""};
const ServiceDescription kSync{"us", "sync", ""};

/// Something on the phone of a server.
struct ThingHandler {
    virtual ~ThingHandler() = default;
};
struct ThingManager {
    virtual ~ThingManager() = default;
    virtual int enable(unsigned thing) = 0;
};
class ThingProxy final : public JsonApi::JsonProxy<ThingManager, ThingHandler> {
public:
    explicit ThingProxy(PhoneInterface* phone)
        : JsonProxy(phone, "ThingApi", {.handle = "thing"}) {}
    int enable(unsigned thing) override { return REQUEST(thing); }
};

Json answerOf(const char* function, bool success) {
    return {{"moduleId", "JsonApiClient"},
            {"functionObject",
             {{"functionName", function},
              {"success", success},
              {"serverGeneratedHandle", 7},
              {"jsonApiUser", 5}}}};
}

/// The servers of a cloud: one for Europe, one for America, and one that knows them and the users.
struct Cloud {
    Cloud() {
        for (MockService* server : {&eu, &us}) {
            server->answer("login", {answerOf("onLoginResult", true)});
            server->answer("logout", {answerOf("onLogoutResult", true)});
        }
        web.answer("/login", R"({"json":{"token":"T"}})");
    }
    /// Tells this user where his services are.
    void offer(const std::string& user, std::initializer_list<ServiceDescription> services) {
        Json servers;
        for (const ServiceDescription& service : services) {
            servers.push_back({{"region", service.region.c_str()},
                               {"service", service.service.c_str()},
                               {"uri", (service.region == "eu" ? eu : us).url()}});
        }
        const Json function{{"functionName", "onRequestServiceResult"},
                            {"serviceMappings", servers}};
        web.answer(
            "/" + user + "/jsonApi",
            {{{"json", {{"moduleId", "OrchestrationServer"}, {"functionObject", function}}}}});
    }

    MockService web{{}, "web.py"};
    MockService eu;
    MockService us;
};

/// An application with one phone, and some users who log in.
class CloudApp {
public:
    explicit CloudApp(bool watchesNetwork = false) {
        phone->initialize(static_cast<PhoneHandler*>(nullptr), watchesNetwork);
        clouds = CloudConnectorManager::getInterface(phone);
    }
    ~CloudApp() { release(); }
    void release() {
        if (phone) Phone::release(std::exchange(phone, nullptr));
    }

    Phone* phone = Phone::create();
    CloudConnectorManager* clouds;
};

class User final : public CloudConnectorHandler {
public:
    User(CloudApp& app, Cloud& cloud, const std::string& name,
         std::initializer_list<ServiceDescription> services)
        : mApp(app), mClouds(*app.clouds), connector(mClouds.createCloudConnector()) {
        mClouds.setHandler(connector, this);
        cloud.offer(name, services);
        settings.username = name.c_str();
        settings.password = "secret";
        settings.authServerUrl = cloud.web.url("http", "/login").c_str();
        settings.orchestrationServerUrl = cloud.web.url("http", "/" + name + "/jsonApi").c_str();
        mClouds.setConnectionSettings(connector, settings);
        for (const ServiceDescription& service : services) {
            mClouds.requestService(connector, service);
        }
    }

    ~User() override {
        if (mApp.phone) mClouds.setHandler(connector, nullptr);
    }

    /// Waits until it has heard `text`, and forgets all up to there.
    ::testing::AssertionResult hears(const std::string& text, int ms = 15'000) {
        const auto end = resip::Clock::monoMs() + static_cast<std::uint64_t>(ms);
        while (heard.find(text) == std::string::npos) {
            if (resip::Clock::monoMs() > end) {
                return ::testing::AssertionFailure() << "heard only: " << heard;
            }
            mClouds.process(5);
        }
        heard.erase(0, heard.find(text) + text.size());
        return ::testing::AssertionSuccess();
    }
    PhoneInterface* phoneOf(const ServiceDescription& service) {
        return PhoneInterface::from(mClouds.getPhone(connector, service));
    }

private:
    int onServiceConnectionStatusChanged(CloudConnectorHandle,
                                         const ServiceConnectionStatusEvent& event) override {
        constexpr const char* kNames[] = {"disconnecting",  "disconnected", "connecting",
                                          "authenticating", "connected",    "connfailure",
                                          "authfailure",    "destroyed"};
        heard += kNames[event.status];
        for (const ServiceDescription& service : event.services) {
            heard += std::string(":") + service.service.c_str();
        }
        heard += ' ';
        // A phone is there from the first to the last event of its service, and alive.
        for (const ServiceDescription& service : event.services) {
            PhoneInterface* const there = phoneOf(service);
            if (event.status == ServiceConnectionStatus_Connected) {
                EXPECT_NE(there, nullptr);
            }
            if (there) there->getDeviceUuid();
        }
        return 0;
    }
    int onAddUserResponse(CloudConnectorHandle, const AddUserResponse& response) override {
        heard += (response.success ? "added " : "not added: ") + std::string(response.errorDetails);
        return 0;
    }
    int onLogout(CloudConnectorHandle, const LogoutResult& result) override {
        heard += result.success ? "logout " : "no logout ";
        return 0;
    }

    CloudApp& mApp;
    CloudConnectorManager& mClouds;

public:
    const CloudConnectorHandle connector;
    CloudConnectorSettings settings;
    std::string heard;
};

class CloudConnectorTest : public testing::Test {
protected:
    void SetUp() override {
        if (!resip::enterOwnNetwork()) GTEST_SKIP() << "needs a network of its own";
    }
};

TEST_F(CloudConnectorTest, EveryUserHasHisOwnPhones) {
    Cloud cloud;
    CloudApp app;
    User alice(app, cloud, "alice", {kBridge, kChat, kSync});
    User bob(app, cloud, "bob", {kBridge});
    EXPECT_EQ(alice.phoneOf(kBridge), nullptr);

    // A password that is refused, a server that refuses the token, and then neither.
    cloud.web.answer("/login", {{{"status", 403}}, {{"json", {{"token", "A"}}}}});
    cloud.eu.answer("login", {answerOf("onLoginResult", false)});
    app.clouds->connectToServices(alice.connector);
    EXPECT_TRUE(alice.hears("authfailure:bridge:chat:sync "));
    app.clouds->connectToServices(alice.connector);
    EXPECT_TRUE(alice.hears("authfailure:bridge:chat "));
    EXPECT_EQ(cloud.eu.next("login")["functionObject"],
              Json({{"functionName", "login"},
                    {"authToken", "A"},
                    {"realm", cloud.web.url("http", "/alice")}}));
    cloud.eu.answer("login", {answerOf("onLoginResult", true)});
    app.clouds->connectToServices(alice.connector);
    EXPECT_TRUE(alice.hears("authenticating:bridge:chat "));
    EXPECT_TRUE(alice.hears("connected:bridge:chat "));

    cloud.web.answer("/login", R"({"json":{"token":"B"}})");
    app.clouds->connectToServices(bob.connector);
    EXPECT_TRUE(bob.hears("connecting:bridge authenticating:bridge connected:bridge "));
    EXPECT_NE(alice.phoneOf(kBridge), nullptr);
    EXPECT_EQ(alice.phoneOf(kBridge), alice.phoneOf(kChat));
    EXPECT_NE(alice.phoneOf(kBridge), alice.phoneOf(kSync));
    EXPECT_NE(alice.phoneOf(kBridge), bob.phoneOf(kBridge));
    PhoneInterface::getOrCreateModule<ThingProxy>(bob.phoneOf(kBridge), "Thing")->enable(4);
    EXPECT_EQ(cloud.eu.next("enable")["functionObject"]["thing"], 4);

    // Asked again, lines that stand say so.
    app.clouds->connectToServices(bob.connector);
    EXPECT_TRUE(bob.hears("connected:bridge "));
    // A line that breaks comes back, and logs in.
    cloud.eu.cut();
    EXPECT_TRUE(bob.hears("connfailure:bridge authenticating:bridge connected:bridge "));
    EXPECT_TRUE(alice.hears("connected:bridge:chat "));

    // A server's line goes with its last service.
    alice.heard.clear();
    app.clouds->disconnectService(alice.connector, kChat);
    app.clouds->disconnectService(alice.connector, kSync);
    app.clouds->disconnectService(alice.connector, kSync);
    EXPECT_TRUE(alice.hears("disconnecting:sync connfailure:sync disconnected:sync "));
    for (int i = 0; i < 100 && alice.phoneOf(kSync); ++i) app.clouds->process(10);
    EXPECT_EQ(alice.phoneOf(kSync), nullptr);
    EXPECT_EQ(alice.phoneOf(kChat), nullptr);
    EXPECT_NE(alice.phoneOf(kBridge), nullptr);

    // It stays away, though the cloud still offers it.
    cloud.us.forget();
    alice.heard.clear();
    app.clouds->connectToServices(alice.connector);
    EXPECT_TRUE(alice.hears("connected:bridge "));
    EXPECT_TRUE(cloud.us.isSilent("login", 200));

    // A phone that somebody has released is made anew.
    Phone::release(bob.phoneOf(kBridge));
    EXPECT_TRUE(bob.hears("disconnected:bridge "));
    for (int i = 0; i < 100 && bob.phoneOf(kBridge); ++i) app.clouds->process(10);
    EXPECT_EQ(bob.phoneOf(kBridge), nullptr);
    app.clouds->connectToServices(bob.connector);
    EXPECT_TRUE(bob.hears("connected:bridge "));
    EXPECT_NE(bob.phoneOf(kBridge), nullptr);

    app.clouds->destroy(bob.connector);
    EXPECT_TRUE(bob.hears("destroyed:bridge "));
    app.clouds->process(100);
    EXPECT_EQ(bob.phoneOf(kBridge), nullptr);
}

TEST_F(CloudConnectorTest, FollowsTheNetworkUntilTheLogout) {
    Cloud cloud;
    CloudApp app(true);
    User alice(app, cloud, "alice", {kBridge});
    User idle(app, cloud, "idle", {kBridge});
    app.clouds->connectToServices(alice.connector);
    EXPECT_TRUE(alice.hears("connected:bridge "));

    // As phones that lend their connection do.
    const NetworkChangeEvent sameAddress{TransportWiFi, {"10.9.9.1"}, {"10.9.9.1"}};
    PhoneInterface::from(app.phone)->getSdkReactor()->execute(resip::makeStaticReadCallback(
        [&] { dynamic_cast<NetworkChangeHandler&>(*app.clouds).onNetworkChange(sameAddress); }));
    EXPECT_TRUE(alice.hears("disconnecting:bridge "));
    EXPECT_TRUE(alice.hears("authenticating:bridge connected:bridge "));

    const auto ip = [](const std::string& change) {
        EXPECT_EQ(std::system(("ip address " + change + " dev lo").c_str()), 0);
    };
    ip("del 10.9.9.1/32");
    EXPECT_TRUE(alice.hears("disconnecting:bridge connfailure:bridge "));
    app.clouds->connectToServices(alice.connector);
    EXPECT_TRUE(alice.hears("connfailure:bridge connfailure:bridge "));
    // There is an address, but no way to the servers yet.
    cloud.web.answer("/login", {{{"status", 503}}, {{"json", {{"token", "T"}}}}});
    ip("add 10.9.9.2/32");
    EXPECT_TRUE(alice.hears("connfailure:bridge "));
    EXPECT_TRUE(alice.hears("connecting:bridge authenticating:bridge connected:bridge "));

    app.clouds->logout(alice.connector);
    EXPECT_TRUE(alice.hears("logout disconnecting:bridge disconnected:bridge "));
    cloud.eu.forget();
    app.clouds->logout(alice.connector);
    EXPECT_TRUE(alice.hears("logout "));
    ip("add 10.9.9.3/32");
    EXPECT_TRUE(cloud.eu.isSilent("login", 8000));
    app.clouds->process(-1);
    EXPECT_EQ(alice.heard + idle.heard, "");

    app.clouds->connectToServices(alice.connector);
    EXPECT_TRUE(alice.hears("connected:bridge "));
    cloud.eu.answer("logout", std::vector<Json>{});
    app.clouds->logout(alice.connector);
    cloud.eu.next("logout");
    cloud.eu.cut();
    EXPECT_TRUE(alice.hears("no logout "));
}

TEST_F(CloudConnectorTest, MovesWithTheWayToTheInternet) {
    Cloud cloud;
    CloudApp app;
    User alice(app, cloud, "alice", {kBridge});
    app.clouds->connectToServices(alice.connector);
    EXPECT_TRUE(alice.hears("connected:bridge "));

    // The first address stays.
    ASSERT_EQ(std::system("ip link add cable type veth peer router && ip link set router up &&"
                          "ip address add 10.1.0.2/24 dev cable && ip link set cable up &&"
                          "ip route add default via 10.1.0.1"),
              0);
    const NetworkChangeEvent change{TransportWiFi, {"10.1.0.2"}, {}};
    PhoneInterface::from(app.phone)->getSdkReactor()->execute(resip::makeStaticReadCallback(
        [&] { dynamic_cast<NetworkChangeHandler&>(*app.clouds).onNetworkChange(change); }));
    EXPECT_TRUE(alice.hears("disconnecting:bridge "));
}

TEST_F(CloudConnectorTest, ComesBackWhenItsTokenHasExpired) {
    Cloud cloud;
    CloudApp app;
    User alice(app, cloud, "alice", {kBridge});
    app.clouds->connectToServices(alice.connector);
    EXPECT_TRUE(alice.hears("connected:bridge "));
    cloud.eu.forget();

    cloud.web.answer("/login", R"({"after":1,"json":{"token":"new"}})");
    cloud.eu.answer("login", {answerOf("onLoginResult", false)});
    cloud.eu.cut();
    EXPECT_EQ(cloud.eu.next("login")["functionObject"]["authToken"], "T");
    cloud.eu.answer("login", {answerOf("onLoginResult", true)});
    EXPECT_TRUE(
        alice.hears("connfailure:bridge authenticating:bridge authenticating:bridge "
                    "connected:bridge "));
    EXPECT_EQ(cloud.eu.next("login")["functionObject"]["authToken"], "new");
}

TEST_F(CloudConnectorTest, SilentServersAreReported) {
    Cloud cloud;
    CloudApp app;
    struct Errors final : PhoneErrorHandler {
        int onError(const orv::string&, const PhoneErrorEvent& event) override {
            heard += event.errorText;
            return 0;
        }
        std::string heard;
    } errors;
    app.phone->setErrorHandler(&errors);
    cloud.eu.refuse(503);
    User bob(app, cloud, "bob", {kBridge});
    app.clouds->connectToServices(bob.connector);
    EXPECT_TRUE(bob.hears("connfailure:bridge "));
    for (int i = 0; i < 100 && errors.heard.empty(); ++i) app.phone->process(100);
    EXPECT_NE(errors.heard.find("declined"), std::string::npos) << errors.heard;

    User alice(app, cloud, "alice", {kBridge});
    alice.settings.orchestrationTimeoutSeconds = 1;
    app.clouds->setConnectionSettings(alice.connector, alice.settings);
    cloud.web.answer("/alice/jsonApi", R"({"after":60})");
    app.clouds->connectToServices(alice.connector);
    EXPECT_TRUE(alice.hears("connfailure:bridge "));
    // Others get their turn meanwhile.
    app.clouds->addUser(alice.connector, {"bob", "secret", "http://127.0.0.1:1", "no key"});
    EXPECT_TRUE(alice.hears("not added: -1: failed to encrypt add user request body"));

    alice.settings.authServerUrl = "http://127.0.0.1:1/";
    app.clouds->setConnectionSettings(alice.connector, alice.settings);
    app.clouds->connectToServices(alice.connector);
    EXPECT_TRUE(alice.hears("connfailure:bridge "));  // nobody has refused a password
}

/// Whatever is under way, the worker answers at once and the phone ends.
TEST_F(CloudConnectorTest, EndsAtAnyTime) {
    Cloud cloud;
    MockService silent({}, "web.py");
    silent.answer("/", R"({"after":60})");
    enum Moment { New, AtLogin, AtOrchestration, AtServer, Connected };
    for (const Moment moment : {New, AtLogin, AtOrchestration, AtServer, Connected}) {
        CloudApp app;
        User alice(app, cloud, "alice", {kBridge, kSync});
        User bob(app, cloud, "bob", {kBridge});
        cloud.eu.answer("login", moment == AtServer
                                     ? std::vector<Json>{}
                                     : std::vector<Json>{answerOf("onLoginResult", true)});
        for (User* user : {&alice, &bob}) {
            user->settings.authenticationTimeoutSeconds = 0;
            if (moment == AtLogin) user->settings.authServerUrl = silent.url("http").c_str();
            if (moment == AtOrchestration) {
                user->settings.orchestrationServerUrl = silent.url("http").c_str();
            }
            app.clouds->setConnectionSettings(user->connector, user->settings);
            if (moment != New) app.clouds->connectToServices(user->connector);
            if (moment == AtLogin || moment == AtOrchestration) silent.await("message");
            if (moment == AtServer || moment == Connected) {
                EXPECT_TRUE(
                    user->hears(moment == AtServer ? "authenticating:bridge" : "connected:bridge"));
            }
        }
        const auto start = resip::Clock::monoMs();
        app.clouds->destroy(alice.connector);
        EXPECT_TRUE(alice.hears("destroyed"));
        EXPECT_LT(resip::Clock::monoMs() - start, 300u) << moment;
        app.release();
        EXPECT_LT(resip::Clock::monoMs() - start, 4000u) << moment;
    }
}

}  // namespace
}  // namespace Orvane::CloudConnector
