#include <orvane/AnalyticsManager.h>
#include <orvane/RecordingManager.h>
#include <orvane/SipInstantMessageManager.h>
#include <orvane/XmppChatManager.h>

#include "base/Xml.h"
#include "call/CallingPerson.h"
#include "services/MockService.h"
#include "services/analytics/AnalyticsManagerInterface.h"
#include "services/analytics/PhoneListeners.h"
#include "services/analytics/PushToTalkHandlerInternal.h"
#include "sip/Kamailio.h"
#include "xmpp/TestXmppPhone.h"

namespace Orvane::Analytics {
namespace {

/// What a server got, taken apart.
class Received {
public:
    explicit Received(const nlohmann::json& report)
        : address(report["address"]),
          text(report["content"]),
          mDocument(XmlDocument::parse(text)) {}

    XmlElement root() const { return mDocument.root(); }
    /// The item of an account in one of the lists: "settings_data/account", "activity_data/call".
    XmlElement item(const std::string& section, const std::string& list,
                    const std::string& account) const {
        XmlElement item = root().child(section).child(list + "_list").child(list);
        while (item && item.attribute("id") + item.attribute("accountid") != account) {
            item = item.next(list);
        }
        return item;
    }
    XmlElement call(const std::string& account) const {
        return item("activity_data", "call", account);
    }
    XmlElement activity(const std::string& account) const {
        return item("activity_data", "account", account);
    }
    static std::string value(const XmlElement& item, const std::string& name) {
        XmlElement data = item.child("data");
        while (data && data.attribute("name") != name) data = data.next("data");
        return data ? data.attribute("value") : "-";
    }
    /// "alice UDP": several values in a row.
    static std::string values(const XmlElement& item, const std::vector<std::string>& names) {
        std::string result;
        for (const auto& name : names) result += (result.empty() ? "" : " ") + value(item, name);
        return result;
    }

    const std::string address, text;

private:
    const XmlDocument mDocument;
};

/// Reports on a phone, of whatever kind.
class Reporter : public AnalyticsHandler {
public:
    explicit Reporter(Phone* phone) : manager(AnalyticsManager::getInterface(phone)) {
        manager->setHandler(this);
    }
    void open(const MockService& server) {
        AnalyticsSettings settings;
        settings.serverUrl = server.url("http", "/report");
        settings.authUserName = "bob";
        settings.authPassword = "secret";
        settings.userName = "alice & co@example.org";
        GeneralStats general;
        general.deviceUUID = "d%1";
        general.clientLaunchTime = "1234567";
        general.clientVersion = "<6.8>";
        handle = manager->open(settings, general, 0);
    }
    Received send(MockService& server, int answer = 200) {
        server.order({{"status", answer}});
        log.clear();
        manager->sendReport(handle);
        while (log.empty()) manager->process(100);
        EXPECT_EQ(log, "answered " + std::to_string(answer));
        return Received(server.await("report"));
    }

    AnalyticsManager* const manager;
    AnalyticsHandle handle = 0;
    std::string log;

private:
    int onReportResponse(const AnalyticsHandle& report,
                         const OnReportResponseEvent& event) override {
        EXPECT_EQ(report, handle);
        log += "answered " + std::to_string(event.status);
        return 0;
    }
    int onConnectionFailed(const AnalyticsHandle&, const OnConnectionFailedEvent&) override {
        log += "failed";
        return 0;
    }
};

class Person final : public SipConversation::CallingPerson,
                     public SipInstantMessage::SipInstantMessageHandler {
public:
    explicit Person(const char* user, int registrar = 0)
        : CallingPerson(user, 1000, registrar),
          messages(SipInstantMessage::SipInstantMessageManager::getInterface(phone)) {
        messages->setHandler(account, this);
    }
    std::string name() const { return "SIP." + std::to_string(account); }

    SipInstantMessage::SipInstantMessageManager* const messages;
    int sent = 0;

private:
    int onIncomingInstantMessage(
        unsigned, const SipInstantMessage::SipIncomingInstantMessageEvent& event) override {
        return messages->acceptIncoming(event.messageHandle);
    }
    int onOutgoingInstantMessageSuccess(
        unsigned, const SipInstantMessage::SipOutgoingInstantMessageEvent&) override {
        return ++sent;
    }
};

struct AnalyticsManagerTest : OnNetwork {
    static bool both(Person& one, Person& other, const std::function<bool()>& done) {
        return one.until(done, 10'000, [&] { other.phone->process(-1); });
    }
    MockService server{{}, "reports.py"};
};

TEST_F(AnalyticsManagerTest, AReportTellsWhatNoServerHasTakenYet) {
    Using<Person> alice("alice"), bob("bob");  // the account is there first
    Reporter reporter(alice->phone);
    reporter.open(server);
    alice->enable();
    bob->enable();
    const auto write = [&](Person& from, Person& to) {
        const int before = from.sent;
        from.messages->sendMessage(from.account, to.uri.c_str(), "Hello", 5, "text/plain", "");
        ASSERT_TRUE(both(from, to, [&] { return from.sent > before; }));
    };
    write(*alice, *bob);
    write(*bob, *alice);
    reporter.manager->setStabilityStats(reporter.handle, {3});
    reporter.manager->setSettingsStats(reporter.handle,
                                       {{"runInBackground", "true"}, {"account_list", "1"}});

    const Received refused = reporter.send(server, 500);
    EXPECT_EQ(refused.address, "/report?user=alice+%26+co%40example.org&device=d%251");
    const XmlElement general = refused.root().child("general");
    EXPECT_EQ(Received::values(general, {"clientVersion", "installationDate", "osType"}),
              "<6.8> 1234567 -");
    EXPECT_EQ(Received::value(refused.root().child("settings_data"), "runInBackground"), "true");
    const XmlElement settings = refused.item("settings_data", "account", alice->name());
    EXPECT_EQ(Received::values(settings, {"username", "protocol", "enabled", "signalingTransport"}),
              "alice SIP true UDP");

    write(*alice, *bob);
    const std::vector<std::string> counts{"outgoingIms", "incomingIms", "failedRegistrations"};
    EXPECT_EQ(Received::values(refused.activity(alice->name()), counts), "1 1 0") << refused.text;
    const Received accepted = reporter.send(server);
    EXPECT_EQ(Received::values(accepted.activity(alice->name()), counts), "2 1 0");
    EXPECT_EQ(accepted.root().attribute("start"), refused.root().attribute("start"));

    // What a deleted account has done is told once more; then nothing of it.
    write(*bob, *alice);
    alice->accounts->destroy(alice->account);
    alice->until([&] { return !alice->isEnabled; });
    const Received next = reporter.send(server);
    EXPECT_EQ(next.root().attribute("start"), accepted.root().attribute("end"));
    EXPECT_EQ(Received::values(next.activity(alice->name()), counts), "- 1 -") << next.text;
    EXPECT_EQ(Received::value(next.root().child("activity_data").child("stability"), "numCrashes"),
              "-");
    const Received last = reporter.send(server);
    EXPECT_FALSE(last.activity(alice->name())) << last.text;
    EXPECT_FALSE(last.item("settings_data", "account", alice->name())) << last.text;
}

TEST_F(AnalyticsManagerTest, EachAccountHasItsLastCall) {
    Using<Person> alice("alice"), bob("bob");
    Reporter reporter(alice->phone);
    reporter.open(server);
    alice->enable();
    bob->enable();
    const auto hear = [&](Person& one, Person& other, const std::string& word, std::size_t times) {
        ASSERT_TRUE(both(one, other, [&] { return one.count(word) >= times; }))
            << word << ": " << one.heard;
    };
    bob->on["called"] = [&](auto call) { bob->calls->reject(call, 486); };
    alice->call(bob->uri);
    hear(*alice, *bob, "ended", 1);
    const std::vector<std::string> fate{"callSuccessful", "failedDialedCallReason", "callDuration",
                                        "oneWayAudio", "incoming"};
    const Received busy = reporter.send(server);
    EXPECT_EQ(Received::values(busy.call(alice->name()), fate), "false 486 0 - false") << busy.text;

    bob->on["called"] = [&](auto call) { bob->calls->accept(call); };
    bob->on["offer"] = [&](auto call) { bob->calls->accept(call); };
    const auto call = alice->call(bob->uri);
    hear(*alice, *bob, "connected", 1);
    alice->calls->hold(call);
    hear(*alice, *bob, "holds", 1);
    alice->calls->unhold(call);
    hear(*alice, *bob, "media", 2);
    auto* const recorders = Recording::RecordingManager::getInterface(alice->phone);
    const auto recorder = recorders->createRecorder((alice->folder / "call.wav").c_str(), false);
    recorders->addConversationToRecorder(recorder, call);
    both(*alice, *bob,
         [end = resip::Clock::monoMs() + 2000] { return resip::Clock::monoMs() > end; });

    // It is up during one report, and over in the next, with its true beginning.
    const Received during = reporter.send(server);
    EXPECT_EQ(Received::values(during.call(alice->name()), fate), "true - - - -");
    alice->calls->end(call);
    hear(*alice, *bob, "ended", 2);
    const Received after = reporter.send(server);
    const XmlElement item = after.call(alice->name());
    EXPECT_EQ(Received::value(item, "callStart"),
              Received::value(during.call(alice->name()), "callStart"));
    EXPECT_NEAR(std::stod(Received::value(item, "callStart")),
                static_cast<double>(std::time(nullptr)), 60);
    EXPECT_GE(std::stoi("0" + Received::value(item, "callDuration")), 2) << after.text;
    EXPECT_EQ(Received::values(item, {"callSuccessful", "callHoldUsed", "oneWayAudio",
                                      "recordedCall", "localConference", "numDigitsDialed"}),
              "true true false true - 0")
        << after.text;
    EXPECT_NE(Received::value(item, "audioInCodec").find('/'), std::string::npos);
    EXPECT_EQ(Received::value(item, "callOrigin"), alice->uri);
    EXPECT_FALSE(reporter.send(server).call(alice->name()));

    // Somebody joins them who calls himself what no XML can carry.
    Using<Person> stranger("%01");
    stranger->enable();
    alice->on["called"] = [&](auto call) { alice->calls->accept(call); };
    alice->call(bob->uri);
    hear(*alice, *bob, "connected", 2);
    stranger->call(alice->uri);
    hear(*stranger, *alice, "connected", 1);
    hear(*alice, *stranger, "media", 4);
    stranger->calls->end(stranger->latest);
    hear(*alice, *stranger, "ended", 3);
    const Received joined = reporter.send(server);
    EXPECT_EQ(Received::values(joined.call(alice->name()),
                               {"incoming", "localConference", "maxConferenceParticipants",
                                "callHoldUsed", "recordedCall"}),
              "true true 3 false false")
        << joined.text;
}

TEST_F(AnalyticsManagerTest, RefusedLoginsAreCounted) {
    if (!resip::Kamailio::isInstalled()) GTEST_SKIP() << "needs kamailio";
    resip::Kamailio registrar("request_route { sl_send_reply(\"503\", \"No\"); }");
    registrar.start();
    Using<Person> alice("alice", registrar.port);
    Reporter reporter(alice->phone);
    reporter.open(server);
    alice->accounts->enable(alice->account);
    const auto end = resip::Clock::monoMs() + 10'000;
    std::string failures;
    while (failures != "1" && resip::Clock::monoMs() < end) {
        const Received report = reporter.send(server, 500);
        failures = Received::value(report.activity(alice->name()), "failedRegistrations");
    }
    EXPECT_EQ(failures, "1");
}

struct XmppPerson final : TestXmppPhone, XmppChat::XmppChatHandler {
    XmppPerson(const char* user, int port) : TestXmppPhone(user, port), reporter(phone) {
        settings.publishInitialPresenceAsAvailable = true;
        create();
        chats->setHandler(account, this);
    }
    ~XmppPerson() override { release(); }
    int onNewMessage(unsigned, const XmppChat::NewMessageEvent&) override { return ++messages; }

    Reporter reporter;
    XmppChat::XmppChatManager* const chats = XmppChat::XmppChatManager::getInterface(phone);
    int messages = 0;
};

using XmppAnalytics = WithProsody;

TEST_F(XmppAnalytics, MessagesAndRefusedLoginsAreCounted) {
    MockService server{{}, "reports.py"};
    Xmpp::Prosody prosody;
    XmppPerson alice("alice", prosody.port), bob("bob", prosody.port);
    alice.reporter.open(server);
    bob.reporter.open(server);
    ASSERT_TRUE(alice.enable() && bob.enable()) << prosody.log();
    const auto chat = alice.chats->createChat(alice.account);
    alice.chats->addParticipant(chat, bob.address);
    alice.chats->start(chat);
    alice.chats->sendMessage(chat, "Hello", "", "");
    ASSERT_TRUE(bob.until([&] { return bob.messages > 0; }));

    alice.accounts->disable(alice.account);
    ASSERT_TRUE(
        alice.until([&] { return alice.isIn(TestXmppPhone::Status::Status_Disconnected); }));
    alice.settings.password = "wrong";
    alice.accounts->configureDefaultAccountSettings(alice.account, alice.settings);
    alice.accounts->applySettings(alice.account);
    alice.accounts->enable(alice.account);
    ASSERT_TRUE(alice.until([&] { return alice.isIn(TestXmppPhone::Status::Status_Failure); }));

    const std::vector<std::string> counts{"outgoingIms", "incomingIms", "failedRegistrations"};
    const auto countsOf = [&](XmppPerson& person) {
        const Received report = person.reporter.send(server);
        return Received::values(report.activity("XMPP." + std::to_string(person.account)), counts);
    };
    EXPECT_EQ(countsOf(alice), "1 - 1");
    EXPECT_EQ(countsOf(bob), "- 1 0");
}

TEST_F(AnalyticsManagerTest, EachTalkOfAPushToTalkServiceIsACall) {
    Using<Person> alice("alice");
    Reporter reporter(alice->phone);
    reporter.open(server);
    auto& module = dynamic_cast<AnalyticsManagerInterface&>(*reporter.manager);
    module.post([](AnalyticsManagerImpl& reports) { reports.configureAccount("PTT.5", {}); });
    PushToTalk::PushToTalkHandlerInternal& talks = module.listeners().pushToTalk();
    talks.onPttServiceStatusChanged(5, {PushToTalk::PttServiceStatusChangedEvent::kReady});
    for (const unsigned service : {5, 6}) {  // nobody knows the other
        talks.onPttSessionStateChanged(service * 10, {service, 1});
        talks.onPttSessionStateChanged(service * 10, {service, 0});
        talks.onPttSessionStateChanged(service * 10 + 1, {service, 1});
    }
    const Received both = reporter.send(server);
    const XmlElement first = both.call("PTT.5");
    EXPECT_NE(Received::value(first, "callStart"), "-") << both.text;
    EXPECT_EQ(first.next("call").attribute("accountid"), "PTT.5") << both.text;
    EXPECT_FALSE(first.next("call").next("call")) << both.text;
    EXPECT_EQ(Received::value(both.item("settings_data", "account", "PTT.5"), "enabled"), "true");
    const Received one = reporter.send(server);  // goes on
    EXPECT_TRUE(one.call("PTT.5"));
    EXPECT_FALSE(one.call("PTT.5").next("call")) << one.text;
}

TEST_F(AnalyticsManagerTest, AReportThatGoesNowhereIsToldOf) {
    Using<Person> alice("alice");
    Reporter reporter(alice->phone);
    AnalyticsSettings settings;
    for (const auto& [url, outcome] :
         {std::pair(std::string(), "answered 404"),
          {"http://127.0.0.1:" + std::to_string(resip::freePort()), "failed"}}) {
        settings.serverUrl = url;
        reporter.handle = reporter.manager->open(settings, {}, 0);
        reporter.log.clear();
        reporter.manager->sendReport(reporter.handle);
        while (reporter.log.empty()) reporter.manager->process(100);
        EXPECT_EQ(reporter.log, outcome);
        reporter.manager->close(reporter.handle);
    }
}

TEST_F(AnalyticsManagerTest, ASilentServerHoldsUpNobody) {
    Using<Person> alice("alice");
    Reporter reporter(alice->phone);
    reporter.open(server);
    server.order({{"status", 0}});
    reporter.manager->sendReport(reporter.handle);
    server.await("report");
    reporter.manager->sendReport(reporter.handle);
    const auto start = resip::Clock::monoMs();
    alice->enable();
    reporter.manager->setHandler(nullptr);
    EXPECT_LT(resip::Clock::monoMs() - start, 1000u);
}

}  // namespace
}  // namespace Orvane::Analytics
