/*
 * Tests message waiting indications on a real phone object, first against SIP peers driven by
 * hand, then against a Kamailio presence server. Person turns the handler's callbacks into words
 * in one string, and the tests wait for exact words. The first test sends summaries nobody
 * subscribed to and checks whose are taken. The second subscribes, publishes a summary to the same
 * account, and follows it through the handler and the event queue.
 */
#include <gtest/gtest.h>
#include <orvane/SipEventPublicationManager.h>
#include <orvane/SipMessageWaitingIndicationEventManager.h>

#include "TestPhone.h"
#include "sip/Kamailio.h"
#include "sip/Peer.h"
#include "sip/message/GenericContents.h"
#include "sip/message/Responses.h"

namespace Orvane {
namespace SipMessageWaitingIndication {
namespace {

// Two new and three old voice messages, one of the new ones urgent. Person logs it as 2/3, without
// the urgent counts.
constexpr const char* kSummary = "Messages-Waiting: yes\r\nVoice-Message: 2/3 (1/0)\r\n";

/// Somebody who keeps a log of what waits for him.
class Person final : public TestPhone, public SipMessageWaitingIndicationHandler {
public:
    explicit Person(int registrar) : TestPhone("bob", registrar) {
        waiting->setHandler(account, this);
    }

    // Initialised after the TestPhone base, which supplies the phone, and before the constructor's
    // body, which sets the handler through it.
    SipMessageWaitingIndicationManager* const waiting =
        SipMessageWaitingIndicationManager::getInterface(phone);
    std::string heard;

private:
    int note(const std::string& what) {
        heard += what + " ";
        return 0;
    }
    int onNewSubscription(SipEventSubscriptionHandle, const NewMWISubscriptionEvent&) override {
        return note("answered");
    }
    int onSubscriptionEnded(SipEventSubscriptionHandle, const MWISubscriptionEndedEvent&) override {
        return note("ended");
    }
    int onIncomingMWIStatus(SipEventSubscriptionHandle subscription,
                            const IncomingMWIStatusEvent& event) override {
        // A summary that belongs to no subscription comes with handle 0 and is logged as
        // "unasked".
        std::string what = subscription ? "told" : "unasked";
        for (const MessageWaitingItem& item : event.messages) {
            what += ":" + std::to_string(item.newMessageCount) + "/" +
                    std::to_string(item.oldMessageCount);
        }
        return note(what);
    }
};

using MessageWaitingTest = OnNetwork;

TEST_F(MessageWaitingTest, OnlyTheServerIsBelievedUnasked) {
    resip::TransportOptions elsewhere;
    elsewhere.interfaceText = "127.0.0.2";
    resip::Peer server, node, stranger({}, resip::TransportType::UDP, elsewhere);
    Using<Person> bob(server.transport->port());
    // Gives each peer one turn without blocking, since wait(0) returns at once. It is called again
    // and again while Bob's phone is waited for, because the peers have no thread of their own.
    const auto turn = [&] {
        resip::FdSet fds;
        for (resip::Peer* peer : {&server, &node, &stranger}) peer->stack.buildFdSet(fds);
        fds.wait(0);
        for (resip::Peer* peer : {&server, &node, &stranger}) peer->stack.process(fds);
    };
    bob->accounts->enable(bob->account);
    // Plays the registrar: it grants a REGISTER for 600 seconds and repeats the contacts that were
    // asked for. Any other request that reaches the server here is taken and dropped.
    const auto registers = [&] {
        turn();
        const auto request = server.next();
        if (!request || request->method() != resip::REGISTER) return;
        auto response = resip::makeResponse(*request, 200);
        response->header(resip::h_Contacts) = request->header(resip::h_Contacts);
        response->header(resip::h_Expires).setNumber(600);
        server.stack.send(std::move(response), &server);
    };
    ASSERT_TRUE(bob->until([&] { return bob->isEnabled; }, 5000, registers));

    const auto ask = [&](resip::Peer& peer, resip::MethodTypes method) {
        auto request =
            peer.request(method, resip::Tuple("127.0.0.1", bob->port, resip::TransportType::UDP));
        // Made of the method and the sender's port, so no two of the four requests below share a
        // Call-ID.
        request->header(resip::h_CallID)
            .setValue("call" + std::to_string(method) + "@" +
                      std::to_string(peer.transport->port()));
        request->header(resip::h_Event).setValue("message-summary");
        request->header(resip::h_Contacts).push_back(resip::NameAddr("<sip:a@127.0.0.1>"));
        if (method == resip::NOTIFY) {
            request->header(resip::h_SubscriptionState).setValue("active");
            request->setContents(std::make_unique<resip::GenericContents>(
                resip::Data(kSummary), resip::Mime("application", "simple-message-summary")));
        } else {
            request->header(resip::h_Expires).setNumber(600);
        }
        peer.stack.send(std::move(request), &peer);
        std::unique_ptr<resip::SipMessage> response;
        // The condition itself fetches the response, and turn keeps the peers moving meanwhile.
        // Without turn neither the request nor the answer would get through.
        bob->until([&] { return (response = peer.next()) != nullptr; }, 5000, turn);
        return resip::status(response);
    };
    // The stranger's summary is refused with 481. The server and the node, both at the registrar's
    // address, get 200. A subscription to Bob himself is refused with 489.
    EXPECT_EQ(ask(stranger, resip::NOTIFY), 481);
    EXPECT_EQ(ask(stranger, resip::SUBSCRIBE), 489);
    EXPECT_EQ(ask(server, resip::NOTIFY), 200);
    EXPECT_EQ(ask(node, resip::NOTIFY), 200);  // beside it, on a port of its own
    // Exactly two entries: the stranger's summary did not reach the handler either.
    EXPECT_TRUE(bob->until([&] { return bob->heard == "unasked:2/3 unasked:2/3 "; })) << bob->heard;
    bob->accounts->disable(bob->account, false);
    // Leaving takes another REGISTER, so the registrar has to go on answering until the phone is
    // no longer enabled.
    bob->until([&] { return !bob->isEnabled; }, 5000, registers);
}

TEST_F(MessageWaitingTest, AServerTellsWhenItIsAsked) {
    if (!resip::Kamailio::isInstalled("presence_mwi")) {
        GTEST_SKIP() << "needs kamailio-presence-modules";
    }
    resip::Kamailio server{R"(
loadmodule "usrloc.so"
loadmodule "registrar.so"
loadmodule "db_text.so"
loadmodule "presence.so"
loadmodule "presence_mwi.so"
modparam("presence", "db_url", "text://$FOLDER/tables")
modparam("presence", "server_address", "sip:127.0.0.1:$PORT")

request_route {
    if (is_method("REGISTER")) { save("location"); exit; }
    if (is_method("PUBLISH")) { handle_publish(); exit; }
    if (is_method("SUBSCRIBE")) { handle_subscribe(); exit; }
}
)"};
    // The presence module is configured to use these tables, so they have to be in place before
    // the server starts.
    std::filesystem::copy("/usr/share/kamailio/dbtext/kamailio", server.folder() + "/tables");
    server.start();
    Using<Person> bob(server.port);
    auto* const publications = SipEvent::SipEventPublicationManager::getInterface(bob->phone);
    SipEvent::SipEventPublicationHandler nobody;
    publications->setHandler(bob->account, "message-summary", &nobody);
    bob->enable();
    // Waits until the log is exactly these words, then empties it, so each call sees only what
    // came since the one before. If the wait runs out, the comparison shows what was heard
    // instead.
    const auto hears = [&](const std::string& words) {
        bob->until([&] { return bob->heard == words; });
        EXPECT_EQ(std::exchange(bob->heard, ""), words);
    };

    auto* const queues = SipMessageWaitingIndicationEventManager::getInterface(bob->waiting);
    EventQueueRegistration queue;
    // Only summaries go into this queue, so the first event taken from it further down is the
    // status and not the answer to the subscription.
    queues->registerEventQueue(queue, {EventType_IncomingMWIStatus});

    const auto subscription = bob->waiting->createSubscription(bob->account);
    bob->waiting->applySubscriptionSettings(subscription, {});
    bob->waiting->start(subscription);
    hears("answered ");

    SipEvent::SipEventPublicationSettings settings;
    settings.eventPackage = "message-summary";
    const auto publication = publications->createPublication(bob->account, settings);
    // Bob publishes to his own address, the one he watches, so the server sends the summary back
    // to his subscription.
    publications->addTarget(publication, bob->uri);
    SipEvent::SipEventState state;
    state.mimeType = "application";
    state.mimeSubType = "simple-message-summary";
    state.content = kSummary;
    state.contentLength = static_cast<int>(state.content.size());
    publications->publish(publication, state);
    // "told", not "unasked": this time the callback came with a subscription's handle.
    hears("told:2/3 ");
    MWISubscriptionSnapshot snapshot;
    EXPECT_EQ(queues->getEvent(queue.queueId, 0, snapshot, -1), 0);
    EXPECT_EQ(snapshot.subscriptionHandle, subscription);
    ASSERT_EQ(snapshot.messages.size(), 1u);
    EXPECT_EQ(snapshot.messages[0].newUrgentMessageCount, 1u);
    bob->waiting->end(subscription);
    hears("ended ");
    // The handler object is a local that is destroyed before bob, so it is taken out while it
    // still exists.
    publications->setHandler(bob->account, "message-summary", nullptr);
}

}  // namespace
}  // namespace SipMessageWaitingIndication
}  // namespace Orvane
