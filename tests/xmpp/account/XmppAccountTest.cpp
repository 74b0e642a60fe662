/*
 * Logs phones in to real servers on this host and checks the states they report when passwords,
 * certificates, networks or the line itself change. Some tests put a relay between phone and
 * server to break or mute the line, and two small socket classes play a redirecting server and a
 * foreign one. Phone events arrive only while a test runs `until`, `untilLater` or `process`,
 * whereas `onWorker` reaches into the account on the phone's own thread. Use `untilLater` for
 * whatever the phone itself waits for, since it moves the clock on; `until` shows that no such
 * wait is involved.
 */
#include <gmock/gmock.h>
#include <openssl/evp.h>

#include <future>

#include "OwnNetwork.h"
#include "xmpp/Ejabberd.h"
#include "xmpp/Relay.h"
#include "xmpp/TestXmppPhone.h"
#include "xmpp/stream/XmlReader.h"

namespace Orvane {
namespace {

using Xmpp::Prosody;
using Xmpp::Relay;
using XmppAccount::XmppAccountErrorCode;
using Status = XmppAccount::XmppAccountStatusChangedEvent;

using XmppAccountTest = WithProsody;

/// One that is repeated, since an attempt failed, counts once.
std::vector<int> statusesOf(const TestXmppPhone& phone) {
    std::vector<int> result;
    for (const Status& event : phone.statuses) result.push_back(event.accountStatus);
    // Only neighbours collapse: 4, 4, 1 becomes 4, 1, while 7, 8, 7 stays as it is. Returning to
    // an earlier state therefore remains visible.
    result.erase(std::unique(result.begin(), result.end()), result.end());
    return result;
}

TEST_F(XmppAccountTest, LogsInAndOut) {
    Prosody server;
    TestXmppPhone alice("alice", server.port);
    ASSERT_TRUE(alice.enable()) << server.log();
    EXPECT_EQ(alice.statuses.back().remote.view(), "127.0.0.1:" + std::to_string(server.port));
    // Destroying a connected account is refused with an error event and leaves the account as it
    // was. That is why the same call works further down, after `disable`.
    alice.accounts->destroy(alice.account);
    EXPECT_TRUE(alice.until([&] { return !alice.errors.empty(); }));
    EXPECT_EQ(alice.errors.back().errorCode, XmppAccount::NotDisconnected);

    alice.accounts->disable(alice.account);
    alice.accounts->destroy(alice.account);
    EXPECT_TRUE(alice.until([&] { return alice.isIn(Status::Status_Destroyed); }));
    EXPECT_THAT(statusesOf(alice), testing::ElementsAre(4, 1, 5, 3, 6));
}

TEST_F(XmppAccountTest, WhichCertificatesDo) {
    struct Case {
        const char* what;
        Prosody::Options server;
        std::function<void(XmppAccount::XmppAccountSettings&)> set;
        bool accepted;
        int status;
    };
    const auto nothing = [](auto&) {};
    const auto ignore = [](auto& settings) { settings.ignoreCertVerification = true; };
    // Verification is switched off here as well, to show that a required key is enforced even
    // then. The inner lambda copies `key`, because it is called long after the outer one has
    // returned.
    const auto require = [](const char* key) {
        return [=](auto& settings) {
            settings.ignoreCertVerification = true;
            settings.requiredCertPublicKeys.push_back(key);
        };
    };
    const Prosody::Options good;
    Prosody::Options other, expired;
    other.names = "DNS:other.test";
    expired.daysLeft = -1;
    for (const Case& c : std::initializer_list<Case>{
             {"good", good, nothing, true, 0},
             {"of another host", other, nothing, false, 32},
             {"of another host that will do", other,
              [](auto& settings) { settings.additionalCertPeerNames.push_back("other.test"); },
              true, 0},
             {"expired", expired, nothing, false, 8},
             {"expired, of a host that will do", expired,
              [](auto& settings) { settings.additionalCertPeerNames.push_back("example.test"); },
              false, 8},
             {"expired, and nobody cares", expired, ignore, true, 8},
             {"with another key than the required one", good, require("another"), false, 128},
         }) {
        Prosody server(c.server);
        TestXmppPhone alice("alice", server.port);
        // `create` hands the settings to the account, so the change has to come before it.
        c.set(alice.settings);
        alice.create();
        alice.accounts->enable(alice.account);
        // Waits for either outcome, so that a refusal ends the wait at once and not after the full
        // time limit. The checks below tell which of the two it was.
        alice.untilLater([&] {
            return alice.isIn(Status::Status_Connected) || alice.isIn(Status::Status_Failure);
        });
        ASSERT_FALSE(alice.statuses.empty());
        const Status& status = alice.statuses.back();
        EXPECT_EQ(status.accountStatus == Status::Status_Connected, c.accepted) << c.what;
        // The certificate status says what was found, not what was decided: an expired certificate
        // that is ignored is accepted and still reports 8. An additional name helps against a
        // wrong host, but not against expiry.
        EXPECT_EQ(status.tlsInfo.certificateStatus, c.status) << c.what;
        EXPECT_EQ(status.errorCode, c.accepted ? XmppAccount::None : XmppAccount::TlsFailed);
    }
}

TEST_F(XmppAccountTest, ComesBackByItself) {
    Prosody::Options options;
    options.modules = "\"csi_simple\";";
    Prosody server(options);
    Relay relay(server.port);
    TestXmppPhone alice("alice", relay.port);
    alice.settings.enableStreamResumption = true;
    ASSERT_TRUE(alice.enable());
    alice.accounts->setInactive(alice.account, true);
    // Searches only behind the last `event` in the log, so an `<inactive` from an earlier session
    // does not count. While the event is missing, `rfind` gives npos, the search from there finds
    // nothing, and the wait goes on.
    const auto isInactiveSince = [&](const char* event) {
        return alice.until([&] {
            const std::string log = server.log();
            return log.find("<inactive", log.rfind(event)) != log.npos;
        });
    };
    EXPECT_TRUE(isInactiveSince("Resource bound"));
    relay.cut();
    EXPECT_TRUE(alice.untilLater([&] { return alice.isIn(Status::Status_Resumed); }));
    EXPECT_TRUE(isInactiveSince("session resumed"));
    // Unlike after `cut`, the socket stays open and no end is signalled, so the phone has to
    // notice by itself that nothing comes back. The relay mutes only the lines it has at this
    // moment, and the next attempt gets through.
    relay.silence();
    EXPECT_TRUE(alice.untilLater([&] { return alice.isIn(Status::Status_Resuming); }));
    EXPECT_TRUE(alice.untilLater([&] { return alice.isIn(Status::Status_Resumed); }));
    // Now the server forgets the session.
    server.stop();
    server.start();
    EXPECT_TRUE(alice.untilLater([&] { return alice.isIn(Status::Status_Connected); }));
    // Both disturbances of the line give 7, 8. After the restart the third 7 leads to 2 and then
    // to 4, 1, the same login as at the beginning, since there is no session left to resume.
    EXPECT_THAT(statusesOf(alice), testing::ElementsAre(4, 1, 7, 8, 7, 8, 7, 2, 4, 1));
    // A new session starts out active on the server, so the phone has to declare itself inactive
    // once more.
    EXPECT_TRUE(isInactiveSince("Resource bound"));
}

/// Sends everybody elsewhere, as a server does that is about to end.
class Redirecting {
public:
    // The socket listens before the thread starts, so a phone may connect as soon as the
    // constructor returns; the connection waits in the queue until `accept`.
    explicit Redirecting(const std::string& elsewhere) {
        const resip::Tuple own("127.0.0.1", port, resip::TransportType::TCP);
        const int listener = ::socket(AF_INET, SOCK_STREAM, 0);
        ::bind(listener, &own.getSockaddr(), own.length());
        ::listen(listener, 1);
        // Captures by value: `elsewhere` may be a temporary of the caller that is gone while the
        // thread still runs, so the thread needs its own copy of the text.
        mThread = std::thread([=] {
            const int client = ::accept(listener, nullptr, nullptr);
            const std::string answer =
                "<stream:stream xmlns='jabber:client' version='1.0' "
                "xmlns:stream='http://etherx.jabber.org/streams'><stream:error><see-other-host "
                "xmlns='urn:ietf:params:xml:ns:xmpp-streams'>" +
                elsewhere + "</see-other-host></stream:error></stream:stream>";
            ::send(client, answer.data(), answer.size(), MSG_NOSIGNAL);
            char rest[1000];
            // Reads on until the client hangs up. Closing with unread input could reset the
            // connection and take the answer with it before the client has seen it.
            while (::recv(client, rest, sizeof rest, 0) > 0) {
            }
            ::close(client);
            ::close(listener);
        });
    }
    // Waits for the thread, which ends only after one client has come and gone. So one must have
    // connected, and the phone has to be destroyed first, which declaring it after this object
    // ensures.
    ~Redirecting() { mThread.join(); }

    const int port = resip::freePort();

private:
    std::thread mThread;
};

TEST_F(XmppAccountTest, GoesWhereItIsSentAndWhereItMay) {
    Prosody server;
    // The first of these answers nobody.
    Redirecting redirecting("127.0.0.1:" + std::to_string(resip::freePort()) +
                            ";127.0.0.1:" + std::to_string(server.port));
    TestXmppPhone alice("alice", redirecting.port);
    alice.settings.enableSeeOtherHost = true;
    ASSERT_TRUE(alice.enable());
    EXPECT_EQ(alice.statuses.back().remote.view(), "127.0.0.1:" + std::to_string(server.port));

    // `Redirecting` serves a single client, so the account must go straight to the server when it
    // connects again below.
    alice.settings.port = static_cast<unsigned>(server.port);
    alice.accounts->configureDefaultAccountSettings(alice.account, alice.settings);
    alice.accounts->applySettings(alice.account);
    // Forbidding the transport ends the connection, and allowing it again brings the account back
    // without another `enable`.
    alice.accounts->setNetworkRestriction(alice.account, TransportWiFi, true);
    EXPECT_TRUE(alice.until([&] { return alice.isIn(Status::Status_Disconnected); }));
    alice.accounts->setNetworkRestriction(alice.account, TransportWiFi, false);
    EXPECT_TRUE(alice.untilLater([&] { return alice.isIn(Status::Status_Connected); }));
}

TEST_F(XmppAccountTest, AnotherNetworkMayGiveTheSameAddress) {
    Prosody server;
    Relay relay(server.port);
    TestXmppPhone alice("alice", relay.port);
    ASSERT_TRUE(alice.enable());
    // Reports a network with this address, on the phone's own thread. The statuses are cleared
    // first, so that whatever is found afterwards was caused by the change.
    const auto change = [&](const char* address) {
        alice.statuses.clear();
        NetworkChangeHandler& module = *XmppAccount::XmppAccountInterface::of(alice.phone);
        alice.onWorker([&](auto&) {
            module.onNetworkChange({TransportWiFi, {address}, {address}});
        });
        alice.phone->process(100);
    };
    change("192.0.2.1");
    EXPECT_TRUE(alice.statuses.empty());
    // This is the line's own address, now said to belong to a new network. The old line may lead
    // nowhere then, so the phone has to connect anew; the cleared statuses make sure that an old
    // Connected does not pass for it.
    change("127.0.0.1");
    EXPECT_TRUE(alice.untilLater([&] { return alice.isIn(Status::Status_Connected); }));
    // A router may have forgotten the line of a program that was asleep.
    relay.silence();
    change("192.0.2.1");
    // Taken from `resip::Clock`, which `untilLater` pushes forward by 50 ms a round. The limit of
    // 20 seconds is thus the phone's time, and the test itself takes far less.
    const auto wokenMs = resip::Clock::monoMs();
    EXPECT_TRUE(alice.untilLater([&] { return alice.isIn(Status::Status_Connected); }));
    EXPECT_LT(resip::Clock::monoMs() - wokenMs, 20'000u);
}

/// As from a WiFi with IPv4 to a mobile network with IPv6 alone.
TEST_F(XmppAccountTest, LeavesALineThatNoWayLeadsTo) {
    // Comes before the server and the phone, because they and the `ip` commands below must all
    // deal with the same network.
    if (!resip::enterOwnNetwork()) GTEST_SKIP() << "needs a network of its own";
    Prosody server;
    TestXmppPhone alice("alice", server.port);
    ASSERT_TRUE(alice.enable());
    ASSERT_EQ(std::system("ip address del 127.0.0.1/8 dev lo"), 0);
    NetworkChangeHandler& module = *XmppAccount::XmppAccountInterface::of(alice.phone);
    alice.onWorker([&](auto&) { module.onNetworkChange({TransportWiFi, {}, {"127.0.0.1"}}); });
    // `until` leaves the clock alone: the phone has to give up the line because its address is
    // gone, not because some timeout has passed.
    EXPECT_TRUE(alice.until([&] { return alice.isIn(Status::Status_Disconnected); }));
    std::system("ip address add 127.0.0.1/8 dev lo");  // for the tests behind this one
}

TEST_F(XmppAccountTest, GivesUpOnAWrongPassword) {
    Prosody server;
    TestXmppPhone alice("alice", server.port);
    alice.settings.password = "wrong";
    alice.create();
    // Not `TestXmppPhone::enable`, which waits for Connected and would use up its whole time limit
    // here.
    alice.accounts->enable(alice.account);
    EXPECT_TRUE(alice.untilLater([&] { return alice.isIn(Status::Status_Failure); }));
    EXPECT_EQ(alice.statuses.back().errorCode, XmppAccount::AuthenticationFailed);
    alice.settings.password = "secret";
    alice.accounts->configureDefaultAccountSettings(alice.account, alice.settings);
    // New settings are enough to start another attempt after a failure; the account is still
    // enabled.
    alice.accounts->applySettings(alice.account);
    EXPECT_TRUE(alice.untilLater([&] { return alice.isIn(Status::Status_Connected); }));
}

/// It has been connected: a certificate that ran out, or a database that is away, is mended there.
TEST_F(XmppAccountTest, ReturnsOnceTheServerIsInOrder) {
    Prosody server;
    TestXmppPhone alice("alice", server.port);
    ASSERT_TRUE(alice.enable());
    // Restarts the server with a certificate of so many days and a password for alice, then waits
    // until the latest status carries `code`. Both are set each time, so the second call has a
    // valid certificate again and can fail only over the password.
    const auto meets = [&](int daysLeft, const char* password,
                           XmppAccount::XmppAccountErrorCode code) {
        server.stop();
        Prosody::Options certificate;
        certificate.daysLeft = daysLeft;
        server.certify(certificate);
        server.setPassword("alice", password);
        server.start();
        return alice.untilLater([&] { return alice.statuses.back().errorCode == code; });
    };
    EXPECT_TRUE(meets(-1, "secret", XmppAccount::TlsFailed));
    EXPECT_TRUE(meets(1, "another", XmppAccount::AuthenticationFailed));
    server.setPassword("alice", "secret");
    // Jumps over the pause before the next attempt, which has grown out of the failures so far.
    // Nothing is applied or enabled here, unlike after a wrong password at the first login.
    resip::Clock::skip(200'000);
    EXPECT_TRUE(alice.untilLater([&] { return alice.isIn(Status::Status_Connected); }));
}

// Collects the answers to queries. The handlers run inside `process`, on the thread of the test,
// so the vectors need no lock.
class Asking : public TestXmppPhone {
public:
    using TestXmppPhone::TestXmppPhone;
    std::vector<XmppAccount::EntityTimeEvent> times;
    std::vector<XmppAccount::PrivateStorageDataEvent> stored;

private:
    int onEntityTime(unsigned, const XmppAccount::EntityTimeEvent& event) override {
        times.push_back(event);
        return 0;
    }
    int onPrivateStorageData(unsigned, const XmppAccount::PrivateStorageDataEvent& event) override {
        stored.push_back(event);
        return 0;
    }
};

TEST_F(XmppAccountTest, WhatPeopleTypeIntoTheWrongField) {
    Prosody server;
    // The port stays 0 because the proxy below carries it. Only the user name is corrected later,
    // so the final login also shows that a proxy written as host:port will do.
    TestXmppPhone alice("alice@example.test", 0);
    alice.settings.proxy = "127.0.0.1:" + std::to_string(server.port);
    alice.create();
    alice.accounts->enable(alice.account);
    EXPECT_TRUE(alice.untilLater([&] { return alice.isIn(Status::Status_Failure); }));
    ASSERT_FALSE(alice.errors.empty());
    // The domain is appended to whatever was typed, which gives two @ signs here. The text shows
    // the user the address as it was put together.
    EXPECT_EQ(alice.errors.back().errorText.view(),
              "\"alice@example.test@example.test\" is no XMPP address");

    alice.settings.username = "alice";
    alice.accounts->configureDefaultAccountSettings(alice.account, alice.settings);
    alice.accounts->applySettings(alice.account);
    EXPECT_TRUE(alice.untilLater([&] { return alice.isIn(Status::Status_Connected); }));
}

TEST_F(XmppAccountTest, TimeAndStorageOfTheServer) {
    Prosody server;
    Asking alice("alice", server.port);
    ASSERT_TRUE(alice.enable());
    alice.accounts->getEntityTime(alice.account, "");
    alice.accounts->getEntityTime(alice.account, "nobody@example.test/x");
    alice.accounts->setPrivateStorageData(alice.account, {{"colour", "<blue>"}, {"", "nameless"}});
    alice.accounts->getPrivateStorageData(alice.account);
    // A query that fails gives an event too, so two times are awaited although one of them is an
    // error. The checks below rely on the answers coming in the order of the questions.
    EXPECT_TRUE(alice.until([&] { return alice.times.size() == 2 && !alice.stored.empty(); }));
    EXPECT_EQ(alice.times[0].errorCode, 0);
    EXPECT_NEAR(static_cast<double>(alice.times[0].timestamp), std::time(nullptr), 5);
    EXPECT_NE(alice.times[1].errorCode, 0);
    // Two entries were sent and one comes back: the nameless one is not stored. The value of the
    // other has angle brackets, so it survives only if it is escaped on the way.
    ASSERT_EQ(alice.stored[0].data.size(), 1u);
    EXPECT_EQ(alice.stored[0].data[0].value.view(), "<blue>");

    // The element is never closed. Written to the stream as it is, it would make the server end
    // the connection; it is reported as an error instead, and the account stays connected.
    alice.accounts->send(alice.account, "<message to='bob@example.test'>");
    EXPECT_TRUE(alice.until([&] { return !alice.errors.empty(); }));
    EXPECT_TRUE(alice.isIn(Status::Status_Connected));
}

/// It answers behind what it has not read yet.
TEST_F(XmppAccountTest, AServerThatReadsSlowlyIsNotDead) {
    Prosody server(
        {.modules = "\"limits\";", .global = "limits = { c2s = { rate = \"30kb/s\" } }"});
    Asking alice("alice", server.port);
    alice.settings.keepAliveTime = 5;
    ASSERT_TRUE(alice.enable());
    // At the permitted rate the server needs several seconds for this body. Stanzas are handled in
    // order, so everything sent after it has to wait that long for an answer.
    alice.accounts->send(alice.account, "<message to='bob@example.test'><body>" +
                                            std::string(220'000, 'x') + "</body></message>");
    NetworkChangeHandler& module = *XmppAccount::XmppAccountInterface::of(alice.phone);
    // A change of network makes the phone doubt its line, as with the muted relay above. Here the
    // line is only slow, and the history 4, 1 at the end proves that it was not given up.
    alice.onWorker([&](auto&) { module.onNetworkChange({TransportWiFi, {"192.0.2.1"}, {}}); });
    alice.accounts->getEntityTime(alice.account, "");
    EXPECT_TRUE(alice.untilLater([&] { return !alice.times.empty(); }));
    EXPECT_THAT(statusesOf(alice), testing::ElementsAre(4, 1));
}

TEST_F(XmppAccountTest, PushIsWhereverItIsAnnounced) {
    if (!Xmpp::Ejabberd::isInstalled()) GTEST_SKIP() << "needs ejabberd, and root";
    Xmpp::Ejabberd server("  mod_push: {}");
    TestXmppPhone alice("alice", server.port);
    ASSERT_TRUE(alice.enable());
    alice.accounts->enableNotification(alice.account, "node", {});
    // Success is read from the server's log; on the phone's side it shows only in the absence of
    // errors.
    EXPECT_TRUE(alice.until([&] {
        return server.log().find("Enabling push notifications for alice") != std::string::npos;
    })) << server.log();
    EXPECT_TRUE(alice.errors.empty());
}

/// Hears who comes and goes.
class Watching : public TestXmppPhone, public XmppAccount::RosterObserver {
public:
    using TestXmppPhone::TestXmppPhone;
    // Attaches the observer between `create` and the login, so that requests which arrive right
    // after the login are heard. The base method finds the account made and does not create a
    // second one. It is not virtual, so call it on a `Watching`.
    bool enable() {
        create();
        onWorker([this](auto& account) { account.roster().addObserver(this); });
        return TestXmppPhone::enable();
    }
    void subscribe(const TestXmppPhone& other) { sendPresence("subscribe", other.address); }
    // Looks at the roster on the phone's own thread, and relies on `onWorker` returning only once
    // the work is done, since `result` is read straight after. A contact that is not in the roster
    // counts as not seen.
    bool sees(const TestXmppPhone& other) {
        bool result = false;
        onWorker([&](auto& account) {
            const auto* item = account.roster().find(Xmpp::Jid(other.address));
            result = item && !item->online.empty();
        });
        return result;
    }

private:
    // Accepts every request, so a single `subscribe` is enough. It works one way: whoever asked
    // sees the other, not the reverse.
    void onSubscriptionRequest(const Xmpp::Jid& from, const std::string&) override {
        sendPresence("subscribed", from.text());
    }
    void sendPresence(const std::string& type, const std::string& to) {
        accounts->send(account, "<presence type='" + type + "' to='" + to + "'/>");
    }
};

TEST_F(XmppAccountTest, InvisibleAndBackWithTheUsersOwnListUntouched) {
    if (!Xmpp::Ejabberd::isInstalled()) GTEST_SKIP() << "needs ejabberd, and root";
    Xmpp::Ejabberd server;
    Watching alice("alice", server.port), bob("bob", server.port);
    ASSERT_TRUE(alice.enable() && bob.enable());
    bob.subscribe(alice);
    // The comma runs alice's callbacks for a moment before bob is asked, because `bob.until`
    // processes only bob's phone.
    const auto isSeen = [&] { return alice.phone->process(1), bob.sees(alice); };
    ASSERT_TRUE(bob.until(isSeen)) << server.log();

    // Whom she has blocked stays blocked, whatever she does.
    const std::string list =
        "<list name='mine'><item type='jid' value='carol@example.test' action='deny' order='1'/>"
        "<item action='allow' order='2'/></list>";
    // Sends a privacy query and blocks until the answer is there, without a time limit. That works
    // without `process` because the promise is fulfilled on the phone's thread. The callback
    // shares ownership of the promise, so it stays valid for as long as either side needs it.
    const auto ask = [&](const std::string& type, const std::string& payload) {
        const auto answer = std::make_shared<std::promise<std::string>>();
        alice.onWorker([&](auto& account) {
            const std::string query = "<iq type='" + type + "'><query xmlns='jabber:iq:privacy'>" +
                                      payload + "</query></iq>";
            account.stream()->ask(Xmpp::XmlReader::parse(query)->front(),
                                  [=](const Xmpp::Element& iq) { answer->set_value(iq.toXml()); });
        });
        return answer->get_future().get();
    };
    ask("set", list);
    ask("set", "<default name='mine'/>");
    const std::string before = ask("get", "<list name='mine'/>");

    alice.accounts->publishCannedPresence(alice.account, XmppRoster::XmppCannedStatus_Invisible,
                                          "");
    EXPECT_TRUE(bob.until([&] { return !isSeen(); }));
    EXPECT_TRUE(alice.until(
        [&] { return ask("get", "").find("<active name='invisible'/>") != std::string::npos; }));
    // The list that hides her has to take over the denials of her own list, because only one list
    // is active in a session and carol would otherwise be let through.
    EXPECT_THAT(ask("get", "<list name='invisible'/>"), testing::HasSubstr("carol@example.test"));
    EXPECT_FALSE(isSeen());
    // So does whom she blocks only now.
    ask("set",
        "<list name='mine'><item type='jid' value='dave@example.test' action='deny' "
        "order='1'/></list>");
    EXPECT_TRUE(alice.until([&] {
        return ask("get", "<list name='invisible'/>").find("dave@example") != std::string::npos;
    }));
    // Puts her own list back, or the comparison with `before` further down would fail.
    ask("set", list);

    alice.accounts->publishCannedPresence(alice.account, XmppRoster::XmppCannedStatus_Away, "");
    EXPECT_TRUE(bob.until(isSeen));
    EXPECT_THAT(ask("get", ""), testing::Not(testing::HasSubstr("<active name")));
    // Faster than the server answers.
    for (const auto status :
         {XmppRoster::XmppCannedStatus_Invisible, XmppRoster::XmppCannedStatus_Available}) {
        alice.accounts->publishCannedPresence(alice.account, status, "");
    }
    EXPECT_TRUE(bob.until(isSeen));
    EXPECT_THAT(ask("get", ""), testing::Not(testing::HasSubstr("<active name")));

    // Nor does it matter that she does not want to see others.
    const auto obeys = [&](const char* list) {
        return alice.until([&] {
            return ask("get", "").find("<active name='" + std::string(list) + "'/>") !=
                   std::string::npos;
        });
    };
    // This is done with an active list too, and there can be only one. Invisibility therefore
    // replaces `deny-presence-in` for a while, and the block must return when she is visible
    // again.
    alice.accounts->blockIncomingPresence(alice.account, true);
    EXPECT_TRUE(obeys("deny-presence-in"));
    alice.accounts->publishCannedPresence(alice.account, XmppRoster::XmppCannedStatus_Invisible,
                                          "");
    EXPECT_TRUE(obeys("invisible"));
    EXPECT_TRUE(bob.until([&] { return !isSeen(); }));
    alice.accounts->publishCannedPresence(alice.account, XmppRoster::XmppCannedStatus_Away, "");
    EXPECT_TRUE(bob.until(isSeen));
    EXPECT_TRUE(obeys("deny-presence-in"));
    // Two answers differ in the attributes of the iq, so only the part from `<query` on is
    // compared. An answer without a query makes `substr` throw.
    const auto withoutId = [](std::string xml) { return xml.substr(xml.find("<query")); };
    EXPECT_EQ(withoutId(ask("get", "<list name='mine'/>")), withoutId(before));

    // Who is invisible from the start is not heard at all, not even by a goodbye.
    int heard = 0;
    Xmpp::Subscription listening;
    bob.onWorker([&](auto& account) {
        // Counts on bob's own thread what comes from the tablet. The count is also read there,
        // after the subscription has been reset, so no lock is needed.
        listening = account.stream()->onPresence(
            Xmpp::Stream::Order::Everybody, [&](const Xmpp::Element& presence) {
                heard += presence.attribute("from") == "alice@example.test/tablet";
                return false;
            });
    });
    Watching tablet("alice", server.port);
    tablet.settings.resource = "tablet";
    tablet.settings.publishInitialPresenceAsAvailable = false;
    ASSERT_TRUE(tablet.enable());
    tablet.accounts->publishCannedPresence(tablet.account, XmppRoster::XmppCannedStatus_Invisible,
                                           "");
    // Waits until the tablet appears in her own roster. The server has handled its presence by
    // then, so it is not too early to ask what bob has heard.
    EXPECT_TRUE(tablet.until([&] {
        bool isOnline = false;
        tablet.onWorker(
            [&](auto& account) { isOnline = account.roster().self().online.contains("tablet"); });
        return isOnline;
    }));
    bob.onWorker([&](auto&) {
        listening.reset();
        EXPECT_EQ(heard, 0);
    });
}

/// Another server, elsewhere.test, which may write whatever it likes (XEP-0114).
class Elsewhere {
public:
    // Does the whole handshake, so that `write` may be used for stanzas as soon as the object
    // exists. The proof is the SHA-1, in hex, of the stream's id followed by the secret: with id
    // 'abc' it is taken of "abcsecret".
    explicit Elsewhere(int port) {
        const resip::Tuple address("127.0.0.1", port);
        ::connect(mSocket, &address.getSockaddr(), address.length());
        write(
            "<stream:stream xmlns='jabber:component:accept' to='elsewhere.test' "
            "xmlns:stream='http://etherx.jabber.org/streams'>");
        const std::string header = readUntil(">", "id='");
        const auto id = header.find("id='") + 4;
        const std::string proof = header.substr(id, header.find('\'', id) - id) + "secret";
        char digest[20];
        EVP_Q_digest(nullptr, "SHA1", nullptr, proof.data(), proof.size(),
                     reinterpret_cast<unsigned char*>(digest), nullptr);
        write("<handshake>" + resip::Data(digest, sizeof digest).hex().toString() + "</handshake>");
        readUntil("<handshake/>");
    }
    ~Elsewhere() { ::close(mSocket); }

    void write(const std::string& text) const {
        ::send(mSocket, text.data(), text.size(), MSG_NOSIGNAL);
    }
    /// What comes until there is all of this in it.
    std::string readUntil(const std::string& first, const std::string& second = "") const {
        // Both strings may stand anywhere and in either order. If the connection ends or fails,
        // what has come so far is returned. Anything received behind the match is part of the
        // result too, and a later call will not see it.
        std::string text;
        char more[4096];
        while (text.find(first) == text.npos || text.find(second) == text.npos) {
            const auto size = ::recv(mSocket, more, sizeof more, 0);
            if (size <= 0) break;
            text.append(more, static_cast<std::size_t>(size));
        }
        return text;
    }

private:
    const int mSocket = ::socket(AF_INET, SOCK_STREAM, 0);
};

TEST_F(XmppAccountTest, StrangersAreNotBelieved) {
    const int port = resip::freePort();
    Prosody::Options options;
    options.global = "component_ports = { " + std::to_string(port) + " }";
    options.end = "Component \"elsewhere.test\"\ncomponent_secret = \"secret\"\n";
    Prosody server(options);
    Watching alice("alice", server.port);
    TestXmppPhone bob("bob", server.port);
    ASSERT_TRUE(alice.enable() && bob.enable());
    std::string to;
    std::promise<std::string> answerer;
    alice.onWorker([&](auto& account) {
        to = account.stream()->address().text();
        Xmpp::Element iq("iq");
        // The id is fixed so that bob can use the same one below; what remains to tell the answers
        // apart is the sender.
        iq.set("type", "get").set("id", "known").set("to", "nobody@example.test/slow");
        account.stream()->ask(
            std::move(iq.add(Xmpp::Element("ping", "urn:xmpp:ping"))),
            [&](const Xmpp::Element& iq) { answerer.set_value(iq.attribute("from")); });
    });
    bob.accounts->send(
        bob.account, orv::string("<iq type='result' id='known' to='" + to +
                                 "'/><iq type='set' id='push' to='" + to +
                                 "'><query xmlns='jabber:iq:roster'><item jid='evil@example.test' "
                                 "subscription='both'/></query></iq><message to='" +
                                 to + "'/>"));
    // The server puts the true sender on what bob sends, so had his forged result been taken, his
    // address would stand here.
    EXPECT_EQ(answerer.get_future().get(), "nobody@example.test/slow");
    const Elsewhere elsewhere(port);
    // Unlike bob, a component writes its own `from`, so here a roster push arrives under an
    // address that the sender chose.
    elsewhere.write("<iq type='set' id='push' from='mallory@elsewhere.test/\U0001F600' to='" + to +
                    "'><query xmlns='jabber:iq:roster'><item jid='evil@example.test' "
                    "subscription='both'/></query></iq><iq type='get' id='last' "
                    "from='elsewhere.test' to='" +
                    to + "'><ping xmlns='urn:xmpp:ping'/></iq>");
    // The ping was sent behind the push, and stanzas are handled in order. Its answer shows that
    // alice's phone has dealt with the push, and only then does an empty roster prove anything.
    elsewhere.readUntil("id='last'");
    alice.onWorker([](auto& account) { EXPECT_TRUE(account.roster().items().empty()); });
}

}  // namespace
}  // namespace Orvane
