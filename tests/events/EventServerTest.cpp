// Subscriptions and publications with a server of another make.

#include <gtest/gtest.h>
#include <orvane/SipEventPublicationManager.h>

#include "Watcher.h"
#include "account/ScriptedRegistrar.h"
#include "account/SipAccountInterface.h"
#include "base/Clock.h"
#include "events/SipEventManagerInterface.h"
#include "sip/Kamailio.h"

namespace Orvane {
namespace SipEvent {
namespace {

/// With one process the server tells of states in the order in which they came.
constexpr const char* kConfiguration = R"(
children=1
loadmodule "usrloc.so"
loadmodule "registrar.so"
loadmodule "db_text.so"
loadmodule "presence.so"
loadmodule "presence_xml.so"
modparam("presence|presence_xml", "db_url", "text://$FOLDER/tables")
modparam("presence", "server_address", "sip:127.0.0.1:$PORT")
modparam("presence_xml", "force_active", 1)

request_route {
    if (!pv_www_authenticate("example.com", "secret", "0")) {
        www_challenge("example.com", "1");
        exit;
    }
    if (is_method("REGISTER")) { save("location"); exit; }
    if (is_method("PUBLISH")) { handle_publish(); exit; }
    if (is_method("SUBSCRIBE")) { handle_subscribe(); exit; }
    sl_send_reply("405", "Method Not Allowed");
}
)";

// Puts the empty tables that come with Kamailio in place of those in the server's folder, where
// the db_url of the configurations points. The tests call it only while the server is not running,
// before start() or after stop().
void clearTables(const resip::Kamailio& server) {
    std::filesystem::remove_all(server.folder() + "/tables");
    std::filesystem::copy("/usr/share/kamailio/dbtext/kamailio", server.folder() + "/tables");
}

SipEventState presenceOf(const std::string& status) {
    SipEventState state = stateOf(
        "<?xml version=\"1.0\"?><presence xmlns=\"urn:ietf:params:xml:ns:pidf\" "
        "entity=\"sip:bob@example.com\"><tuple id=\"a\"><status><basic>" +
        status + "</basic></status></tuple></presence>");
    state.mimeType = "application";
    state.mimeSubType = "pidf+xml";
    return state;
}

/// Somebody who publishes, and keeps a log of what becomes of it.
class Publisher final : public TestPhone, public SipEventPublicationHandler {
public:
    // The handler is set before the account is enabled, so that the "ready" which follows cannot
    // be missed. The base class is complete by then, and publications has been fetched from its
    // phone.
    Publisher(const char* name, int registrar) : TestPhone(name, registrar) {
        publications->setHandler(account, "presence", this);
        enable();
    }
    SipEventPublicationHandle create(const std::string& target, bool ignoresFailures = false) {
        SipEventPublicationSettings settings;
        settings.eventPackage = "presence";
        settings.expiresSeconds = 600;
        settings.ignoreFailureResponses = ignoresFailures;
        const auto publication = publications->createPublication(account, settings);
        if (!target.empty()) publications->addTarget(publication, target);
        return publication;
    }
    // Waits until the log is exactly these words, each with a blank behind it, then empties it for
    // the next check. It is emptied after a failure too, so one wrong step does not spoil those
    // after it. A word too many that comes later fails the next call.
    bool hears(const std::string& words) {
        const bool all = until([&] { return heard == words; });
        EXPECT_EQ(std::exchange(heard, ""), words);
        return all;
    }

    SipEventPublicationManager* const publications =
        SipEventPublicationManager::getInterface(phone);
    std::string heard;

private:
    int note(const std::string& what) {
        heard += what + " ";
        return 0;
    }
    int onPublicationSuccess(SipEventPublicationHandle, const PublicationSuccessEvent&) override {
        return note("taken");
    }
    int onPublicationFailure(SipEventPublicationHandle,
                             const PublicationFailureEvent& event) override {
        return note("refused:" + std::to_string(event.reason));
    }
    int onPublicationRemove(SipEventPublicationHandle, const PublicationRemoveEvent&) override {
        return note("removed");
    }
    int onError(SipEventPublicationHandle, const PublicationErrorEvent& event) override {
        return note("error:" + std::string(event.errorText));
    }
    int onReady(SipAccountHandle, const PublicationManagerReadyEvent&) override {
        return note("ready");
    }
};

/// The network comes back, with the address that it had.
void comeBack(TestPhone& person) {
    auto* const accounts = dynamic_cast<SipAccount::SipAccountInterface*>(person.accounts);
    // The change is reported from within the phone's reactor and not from the thread of the test.
    // The callback captures the local pointer by reference, so it has to have run before this
    // function returns.
    accounts->phone()->getSdkReactor()->execute(resip::makeStaticReadCallback([&] {
        static_cast<NetworkChangeHandler*>(accounts)->onNetworkChange({TransportWiFi, {}, {}});
    }));
}

class EventServerTest : public OnNetwork {
protected:
    void SetUp() override {
        OnNetwork::SetUp();
        if (!resip::Kamailio::isInstalled("presence")) {
            GTEST_SKIP() << "needs kamailio-presence-modules";
        }
    }
};

TEST_F(EventServerTest, StatesOutliveRegistrationsAndServers) {
    resip::Kamailio server{kConfiguration};
    clearTables(server);
    server.start();
    Using<Watcher> alice("alice", "presence", server.port);
    Using<Publisher> bob("bob", server.port);
    // Waiting on alice alone would leave bob's phone standing still, so it is processed in
    // between. The whole log is searched, so an earlier state counts as well unless the log was
    // cleared.
    const auto sees = [&](const std::string& status) {
        return alice->until(
            [&] { return alice->heard.find("<basic>" + status) != std::string::npos; }, 10'000,
            [&] { bob->phone->process(1); });
    };
    const auto subscription = alice->watch(bob->uri);
    EXPECT_TRUE(alice->until([&] { return alice->heard.starts_with("answered active "); }));

    EXPECT_TRUE(bob->hears("ready "));
    const auto publication = bob->create(bob->uri);
    // Three states in a row, but only two are taken: "open" goes out first, and "shy" gives way to
    // "busy" before its turn comes.
    for (const char* status : {"open", "shy", "busy"}) {
        bob->publications->publish(publication, presenceOf(status));
    }
    EXPECT_TRUE(sees("busy")) << alice->heard;
    EXPECT_TRUE(bob->hears("taken taken ")) << "what was overtaken is not sent";

    // What has been registered again as it was needs nothing new.
    alice->heard.clear();
    for (int i = 0; i < 3; ++i) {
        alice->accounts->requestRegistrationRefresh(alice->account, 100'000);
        bob->accounts->requestRegistrationRefresh(bob->account, 100'000);
        // The condition never holds; this only gives the refreshes 200 ms in which they could do
        // harm.
        alice->until([] { return false; }, 200);
    }
    EXPECT_EQ(alice->heard, "");

    // A server that has forgotten everything is told again.
    server.stop();
    clearTables(server);
    server.start();
    // The restarted server has no state of bob, so this refresh has to bring the whole state
    // again. alice's log was empty until now, so the "busy" she sees below was sent after the
    // restart.
    bob->publications->refresh(publication);
    EXPECT_TRUE(bob->hears("taken "));
    alice->events->refresh(subscription);
    EXPECT_TRUE(sees("busy")) << alice->heard;

    // Meanwhile it may have given up on those whom it did not reach.
    alice->heard.clear();
    server.stop();
    clearTables(server);
    server.start();
    bob->publications->refresh(publication);
    EXPECT_TRUE(bob->hears("taken "));
    // Here nobody refreshes the subscription by hand: the change of network alone must make bob
    // publish and alice subscribe again.
    comeBack(*bob);
    EXPECT_TRUE(bob->hears("taken "));
    comeBack(*alice);
    EXPECT_TRUE(sees("busy")) << alice->heard;

    // What an account left there when it was disabled is gone with what came after it.
    bob->accounts->disable(bob->account, false);
    EXPECT_TRUE(bob->hears("refused:1100 "));
    EXPECT_TRUE(bob->until([&] { return !bob->isEnabled; }));
    bob->enable();
    // Published before the account is registered again, and so it has to wait: "ready" comes
    // first, then "taken".
    const auto next = bob->create(bob->uri);
    bob->publications->publish(next, presenceOf("open"));
    EXPECT_TRUE(bob->hears("ready taken "));
    bob->publications->end(next);
    EXPECT_TRUE(bob->hears("removed "));
    // No state published in this test says "closed", so it can only come from the end of the
    // publication.
    EXPECT_TRUE(sees("closed")) << alice->heard;
    alice->heard.clear();
    alice->events->refresh(subscription);
    EXPECT_TRUE(alice->until([&] { return alice->heard.starts_with("got::"); })) << alice->heard;
    bob->accounts->disable(bob->account, false);
    EXPECT_TRUE(bob->until([&] { return !bob->isEnabled; }));
    // This time the publication was ended before the account was disabled, so there is nothing
    // left to refuse, unlike the first time.
    EXPECT_EQ(bob->heard, "");
}

/// Servers shut out whoever sends many requests in a moment.
TEST_F(EventServerTest, SubscriptionsReturnOneAfterTheOther) {
    SipAccount::ScriptedRegistrar server;
    Using<Watcher> alice("alice", "presence", server.port);
    constexpr std::size_t kContacts = 6;
    for (std::size_t i = 0; i < kContacts; ++i) {
        alice->watch("sip:" + std::to_string(i) + "@127.0.0.1:" + std::to_string(server.port));
    }
    const auto haveBegun = [&](std::size_t count) {
        return alice->until([&] { return server.requests(resip::SUBSCRIBE).size() >= count; });
    };
    ASSERT_TRUE(haveBegun(kContacts));
    const auto backMs = resip::Clock::monoMs();
    comeBack(*alice);
    EXPECT_TRUE(haveBegun(2 * kContacts));
    // Turns are counted from 0, so the last of six contacts has turn 5 and its SUBSCRIBE may not
    // arrive sooner than that. The condition above needs 12 requests in all, six from the start
    // and six from the return.
    EXPECT_GE(resip::Clock::monoMs(), backMs + turnMs(kContacts - 1));
}

TEST_F(EventServerTest, OneSubscriptionWatchesAList) {
    // rls_handle_subscribe() returns the to_presence_code, 5, when a SUBSCRIBE is for no list, and
    // handle_subscribe() then takes it. That is needed here because the server sends its own
    // subscriptions for the members of the list to itself, through the outbound_proxy. Their
    // NOTIFYs come back to rls_handle_notify().
    resip::Kamailio server{R"(
loadmodule "usrloc.so"
loadmodule "registrar.so"
loadmodule "db_text.so"
loadmodule "presence.so"
loadmodule "presence_xml.so"
loadmodule "pua.so"
loadmodule "rls.so"
modparam("presence|presence_xml|pua|rls", "db_url", "text://$FOLDER/tables")
modparam("presence|rls", "server_address", "sip:127.0.0.1:$PORT")
modparam("presence_xml", "force_active", 1)
modparam("pua", "outbound_proxy", "sip:127.0.0.1:$PORT")
modparam("rls", "outbound_proxy", "sip:127.0.0.1:$PORT")
modparam("rls", "xcap_db_url", "text://$FOLDER/tables")
modparam("rls", "integrated_xcap_server", 1)
modparam("rls", "db_mode", 2)
modparam("rls", "waitn_time", 1)
modparam("rls", "to_presence_code", 5)

request_route {
    if (is_method("REGISTER")) { save("location"); exit; }
    if (is_method("PUBLISH")) { handle_publish(); exit; }
    if (is_method("NOTIFY")) { rls_handle_notify(); exit; }
    if (is_method("SUBSCRIBE")) {
        $var(ret) = rls_handle_subscribe();
        if ($var(ret) == 5) handle_subscribe();
        exit;
    }
}
)"};
    clearTables(server);
    // The list belongs to the watcher; a backslash stands before each colon of a text.
    std::string list =
        "<rls-services xmlns='urn:ietf:params:xml:ns:rls-services'><service "
        "uri='sip:friends@example.com'><list xmlns='urn:ietf:params:xml:ns:resource-lists'>"
        "<entry uri='sip:bob@example.com'/><entry uri='sip:carol@example.com'/></list>"
        "<packages><package>presence</package></packages></service></rls-services>";
    // The insertion moves the colon to at + 1, so the search goes on at at + 2. One step less
    // would find the same colon again for ever.
    for (auto at = list.find(':'); at != list.npos; at = list.find(':', at + 2)) {
        list.insert(at, "\\");
    }
    // A row of the table has its fields between colons, which is why those inside the list had to
    // be escaped. It is written before the server starts.
    std::ofstream(server.folder() + "/tables/xcap", std::ios::app)
        << "1:alice:example.com:" << list << ":8:etag:0:index:0\n";
    server.start();
    Using<Watcher> alice("alice", "presence", server.port);
    Using<Publisher> bob("bob", server.port);
    const auto publication = bob->create(bob->uri);
    bob->publications->publish(publication, presenceOf("open"));
    EXPECT_TRUE(bob->hears("ready taken "));
    const auto subscription = alice->watchList("sip:friends@example.com");
    EXPECT_TRUE(alice->until(
        [&] { return alice->heard.find("sip:bob@example.com=<?xml") != alice->heard.npos; },
        15'000))
        << alice->heard;
    EXPECT_NE(alice->heard.find("sip:carol@example.com="), alice->heard.npos);
    alice->events->end(subscription);
}

TEST_F(EventServerTest, FailuresAreToldOnce) {
    // Takes registrations and refuses everything else, so each PUBLISH gets a 489.
    resip::Kamailio server{R"(
loadmodule "usrloc.so"
loadmodule "registrar.so"
request_route {
    if (is_method("REGISTER")) { save("location"); exit; }
    sl_send_reply("489", "Bad Event");
}
)"};
    server.start();
    Using<Publisher> bob("bob", server.port);
    EXPECT_TRUE(bob->hears("ready "));
    // Returns without waiting for an answer, so a caller can still act on the publication while
    // its request is on the way.
    const auto publish = [&](const std::string& target, bool ignoresFailures) {
        const auto publication = bob->create(target, ignoresFailures);
        bob->publications->publish(publication, presenceOf("open"));
        return publication;
    };
    publish(bob->uri, false);
    EXPECT_TRUE(bob->hears("refused:1120 "));
    publish("", false);
    EXPECT_TRUE(bob->hears("error:Cannot publish. No targets have been added "));
    // Two errors from one attempt: the target is rejected when it is added, and the publication
    // then has none when it is to be sent.
    publish("<<", false);
    EXPECT_TRUE(
        bob->hears("error:Failed to parse target URI '<<' "
                   "error:Cannot publish. No targets have been added "));
    // The server refuses this one as well, but with ignoreFailureResponses the handler hears
    // "taken" and the publication lives on.
    publish(bob->uri, true);
    EXPECT_TRUE(bob->hears("taken "));
    publish(bob->uri, false);
    EXPECT_TRUE(bob->hears("refused:1120 "));
    // Ended while its request is open, it is told of once: the refusal comes, and no "removed"
    // after it.
    bob->publications->end(publish(bob->uri, false));  // before any answer
    EXPECT_TRUE(bob->hears("refused:1120 "));

    publish(bob->uri, true);
    EXPECT_TRUE(bob->hears("taken "));
    bob->accounts->disable(bob->account, false);
    // Four of the publications are still there: the two without a valid target and the two that
    // ignore failures. The three that were refused with 1120 are over and must not be told again.
    EXPECT_TRUE(bob->hears("refused:1100 refused:1100 refused:1100 refused:1100 "))
        << "those that never began as well";
}

}  // namespace
}  // namespace SipEvent
}  // namespace Orvane
