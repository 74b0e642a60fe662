// Subscriptions and publications with a presence server of another make.

#include <gtest/gtest.h>

#include "sip/Kamailio.h"
#include "sip/UserAgent.h"
#include "sip/message/PlainContents.h"

namespace resip {
namespace {

// A request has to pass the digest check first; one without valid credentials gets a challenge and
// goes no further, so the client must repeat it with an answer. After that PUBLISH and SUBSCRIBE
// go to the presence module, and other methods are refused with 405.
constexpr const char* kConfiguration = R"(
loadmodule "db_text.so"
loadmodule "presence.so"
loadmodule "presence_xml.so"
modparam("presence|presence_xml", "db_url", "text://$FOLDER/tables")
modparam("presence", "server_address", "sip:127.0.0.1:$PORT")
modparam("presence", "min_expires", 60)
modparam("presence", "min_expires_action", 1)
modparam("presence_xml", "force_active", 1)

request_route {
    if (!pv_www_authenticate("example.com", "secret", "0")) {
        www_challenge("example.com", "1");
        exit;
    }
    if (is_method("PUBLISH")) { handle_publish(); exit; }
    if (is_method("SUBSCRIBE")) { handle_subscribe(); exit; }
    sl_send_reply("405", "Method Not Allowed");
}
)";

// The status is put between the basic tags unescaped, so it must be plain text. Watcher cuts the
// same word out again.
PlainContents presenceOf(const std::string& status) {
    return PlainContents(
        "<?xml version=\"1.0\"?><presence xmlns=\"urn:ietf:params:xml:ns:pidf\" "
        "entity=\"sip:bob@example.com\"><tuple id=\"a\"><status><basic>" +
            status + "</basic></status></tuple></presence>",
        Mime("application", "pidf+xml"));
}

class Watcher final : public ClientSubscriptionHandler {
public:
    void onNewSubscription(ClientSubscriptionHandle h, const SipMessage&) override { handle = h; }
    // The notification is accepted before its body is read. In "<basic>open</basic>" the tag is
    // found at 0, so start is 7, the next '<' is at 11, and the four characters "open" are noted.
    // With an empty body the position is meaningless, but then it is not used and "nothing " is
    // noted.
    void onUpdateActive(ClientSubscriptionHandle h, const SipMessage& notify, bool) override {
        h->acceptUpdate();
        const std::string body(notify.rawBody());
        const auto start = body.find("<basic>") + 7;
        seen += body.empty() ? "nothing " : body.substr(start, body.find('<', start) - start) + " ";
    }
    // Pending and extension states are noted like active ones, so the log shows the document
    // whatever state the server gives the subscription.
    void onUpdatePending(ClientSubscriptionHandle h, const SipMessage& m, bool o) override {
        onUpdateActive(h, m, o);
    }
    void onUpdateExtension(ClientSubscriptionHandle h, const SipMessage& m, bool o) override {
        onUpdateActive(h, m, o);
    }
    int onRequestRetry(ClientSubscriptionHandle, int, const SipMessage&) override { return 1; }
    // A subscription that ends properly does so with a NOTIFY, which is a request. A response, or
    // no message at all, counts as a failure.
    void onTerminated(ClientSubscriptionHandle, const SipMessage* message) override {
        seen += message && message->isRequest() ? "end " : "failure ";
    }

    ClientSubscriptionHandle handle;
    std::string seen;
};

class Publisher final : public ClientPublicationHandler {
public:
    void onSuccess(ClientPublicationHandle h, const SipMessage&) override {
        handle = h;
        ++successes;
    }
    void onRemove(ClientPublicationHandle, const SipMessage&) override { ++removals; }
    void onFailure(ClientPublicationHandle, const SipMessage&) override { ++failures; }
    int onRequestRetry(ClientPublicationHandle, int, const SipMessage&) override { return 1; }

    ClientPublicationHandle handle;
    int successes = 0, removals = 0, failures = 0;
};

TEST(PresenceServerTest, AWatcherSeesWhatIsPublished) {
    if (!Kamailio::isInstalled("presence")) GTEST_SKIP() << "needs kamailio-presence-modules";
    Kamailio server{kConfiguration};
    std::filesystem::copy("/usr/share/kamailio/dbtext/kamailio", server.folder() + "/tables");
    server.start();

    UserAgent alice, bob;
    for (UserAgent* agent : {&alice, &bob}) {
        // The domain of the addresses is not looked up: requests go to the local server through
        // the outbound proxy.
        agent->profile->setOutboundProxy(Uri("sip:127.0.0.1:" + std::to_string(server.port)));
        agent->profile->setDigestCredential("example.com", "alice", "secret");
    }
    Watcher watcher;
    Publisher publisher;
    alice.dum->addClientSubscriptionHandler("presence", &watcher);
    bob.dum->addClientPublicationHandler("presence", &publisher);
    const NameAddr target("<sip:bob@example.com>");
    // The log is emptied after the comparison, so the next call sees just the notifications that
    // came later. A wrong or surplus one shows up as a difference in the text.
    const auto sees = [&](const std::string& what) {
        drive(
            {&alice, &bob}, [&] { return watcher.seen == what; }, 10'000);
        EXPECT_EQ(std::exchange(watcher.seen, {}), what);
    };

    alice.dum->send(alice.dum->makeSubscription(target, "presence", 10));  // 60 at least
    sees("nothing ");
    bob.dum->send(bob.dum->makePublication(target, presenceOf("open"), "presence", 600));
    sees("open ");
    publisher.handle->update(presenceOf("busy"));
    sees("busy ");
    // Nothing has changed here, yet a refreshed subscription is told the current state once more.
    watcher.handle->requestRefresh();
    sees("busy ");
    // With the publication gone the server reports "closed", a word that neither of the documents
    // contained.
    publisher.handle->end();
    EXPECT_TRUE(drive({&alice, &bob}, [&] { return publisher.removals == 1; }));
    sees("closed ");
    watcher.handle->end();
    sees("end ");
    // The first publication and its update count as successes; the removal is counted apart.
    EXPECT_EQ(publisher.successes, 2);
    EXPECT_EQ(publisher.failures, 0);
}

}  // namespace
}  // namespace resip
