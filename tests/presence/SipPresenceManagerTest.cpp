/*
 * Plays presence between real phones, first directly with each other and then through a Kamailio
 * server. Each Friend is a phone that handles its own events and appends them as short words to a
 * log, such as "asked " or "1100:in a meeting ". The tests act on one phone and wait with hears()
 * until the words turn up at the other, which also keeps the other's events moving. As hears()
 * empties the log, each wait sees only what came after the last one. Later tests take away the
 * account, the network or the server and check who is watched again.
 */
#include <gtest/gtest.h>
#include <orvane/PhoneInternal.h>
#include <orvane/SipPresenceEventManager.h>

#include "OwnNetwork.h"
#include "TestPhone.h"
#include "account/SipAccountAwareFeature.h"
#include "presence/SipPresenceManagerInterface.h"
#include "sip/Kamailio.h"
#include "sip/Peer.h"

namespace Orvane {
namespace SipPresence {
namespace {

/// As calls do, it keeps its account until it is over.
struct Busy final : SipAccount::SipAccountAwareFeature {
    void adornMasterProfile(resip::MasterProfile&) override {}
    void addHandlers(const std::shared_ptr<resip::DialogUsageManager>&,
                     const std::string&) override {}
    // Refuses to let the account be disabled and holds on to what would finish that. The flag is
    // set last, so a test that sees it true finds `held` filled.
    bool canDisable(const std::shared_ptr<SipAccount::SipAccountImplDisabler>& account) override {
        held = account;
        isHolding = true;
        return false;
    }
    void onDumBeingDestroyed() override {}
    void release() override {}

    std::shared_ptr<SipAccount::SipAccountImplDisabler> held;
    // Written in the worker's thread and polled from the test's.
    std::atomic<bool> isHolding = false;
};

/// Somebody who watches contacts, shows his own state, and keeps a log of both.
class Friend final : public TestPhone,
                     public SipPresenceSubscriptionHandler,
                     public SipPresencePublicationHandler {
public:
    explicit Friend(const char* name, int registrar = 0, Busy* call = nullptr)
        : TestPhone(name, registrar) {
        auto* const module = dynamic_cast<SipAccount::SipAccountInterface*>(accounts);
        // Without a call there is nothing to register, and the null pointer turns into the
        // `isWanted` that skips the work.
        onWorker([&] { module->getAccount(account)->registerAccountAwareFeature(call); }, call);
        // The handlers are in place before the account is enabled, so that no early event is
        // missed.
        presence->setHandler(account, this);
        presence->setPublicationHandler(account, this);
        enable();
    }
    template <typename Work>
    void onWorker(Work work, bool isWanted = true) {
        auto* const module = dynamic_cast<SipPresenceManagerInterface*>(presence);
        if (isWanted) {
            // The account's inner objects belong to the SDK's own thread, so work on them is run
            // there.
            module->phone()->getSdkReactor()->execute(resip::makeStaticReadCallback(work));
        }
    }
    SipEventSubscriptionHandle watch(const orv::string& whom) {
        const auto contact = presence->createSubscription(account);
        SipPresenceSubscriptionSettings settings;
        // With no least delay, a contact that ended may be asked again at once, and the tests need
        // not wait.
        settings.minTimeBeforeResubscribeInSeconds = 0;
        settings.maxTimeBeforeResubscribeInSeconds = mostSeconds;
        presence->applySubscriptionSettings(contact, settings);
        presence->addParticipant(contact, whom);
        // Comes last, since the request needs the settings and the participant.
        presence->start(contact);
        return contact;
    }
    /// Waits for these words, while `other` gets on with his work, and forgets what he heard.
    ::testing::AssertionResult hears(const std::string& words, Friend& other) {
        // Looks for the words anywhere in the log and waits up to 20 s for them.
        const bool all = until([&] { return heard.find(words) != heard.npos; }, 20'000,
                               [&] { other.phone->process(1); });
        // Empties the log even on failure, and keeps the old text for the message of the failed
        // check.
        const std::string was = std::exchange(heard, "");
        return all ? ::testing::AssertionSuccess() : ::testing::AssertionFailure() << was;
    }

    SipPresenceManager* const presence = SipPresenceManager::getInterface(phone);
    std::string heard;
    // The last subscription from somebody else, needed to accept, refuse or notify him; zero until
    // one comes.
    SipEventSubscriptionHandle watcher = 0;
    unsigned int mostSeconds = 3600;  ///< until a contact is watched again

private:
    int note(const std::string& what) {
        // The space closes a word, so that waiting for "1100 " is not satisfied by "1100:in a
        // meeting ".
        heard += what + " ";
        return 0;
    }
    int onNewSubscription(SipEventSubscriptionHandle subscription,
                          const NewPresenceSubscriptionEvent& event) override {
        // Our own subscriptions are announced here as well, and must not replace the watcher.
        if (event.subscriptionType == SipEvent::SipSubscriptionType_Outgoing) return 0;
        watcher = subscription;
        return note("asked");
    }
    int onSubscriptionEnded(SipEventSubscriptionHandle,
                            const PresenceSubscriptionEndedEvent& event) override {
        return note("ended:" + std::to_string(event.statusCode));
    }
    int onIncomingPresenceStatus(SipEventSubscriptionHandle,
                                 const IncomingPresenceStatusEvent& event) override {
        // The status as a number, followed by each note that has text: busy with a note gives
        // "1100:in a meeting".
        std::string what = std::to_string(event.cannedStatus);
        for (const Person& person : event.presence.persons) {
            for (const Note& note : person.notes) {
                if (!note.text.empty()) what += ":" + std::string(note.text);
            }
        }
        return note(what);
    }
    int onPresenceReadyToSend(SipEventSubscriptionHandle subscription,
                              const PresenceReadyToSendEvent& event) override {
        // preparePresence() leads here with a finished document, which is altered in a copy before
        // it is sent. The word "changed" proves to the tests that this step was taken.
        Presence mine = event.presence;
        mine.persons[0].notes = {Note{"changed", {}, {}}};
        return presence->notify(subscription, mine);
    }
    int onError(SipEventSubscriptionHandle, const ErrorEvent& event) override {
        return note("error:" + std::string(event.errorText));
    }
    int onPublicationRemove(SipEventPublicationHandle,
                            const PresencePublicationRemoveEvent&) override {
        return note("removed");
    }
    int onError(SipEventPublicationHandle, const PresencePublicationErrorEvent& event) override {
        return note("error:" + std::string(event.errorText));
    }
};

using SipPresenceManagerTest = OnNetwork;

TEST_F(SipPresenceManagerTest, ContactsSeeEachOtherWithoutAServer) {
    Using<Friend> alice("alice"), bob("bob");
    auto* const queues = SipPresenceEventManager::getInterface(alice->presence);
    EventQueueRegistration queue;
    // Registered before the first subscription, and for incoming statuses only, so the queue holds
    // just the three states sent below.
    queues->registerEventQueue(queue, {EventType_IncomingPresenceStatus});

    const auto contact = alice->watch(bob->uri);
    // Only after this is the watcher known that the next calls need.
    ASSERT_TRUE(bob->hears("asked ", *alice));
    bob->presence->accept(bob->watcher, CannedStatus_Busy, {"in a meeting"});
    bob->presence->notify(bob->watcher, CannedStatus_Away);
    // Accepting already sends the first state, so two arrive: 1100 with the note, then 1200.
    EXPECT_TRUE(alice->hears("1100:in a meeting 1200 ", *bob));
    bob->presence->preparePresence(bob->watcher, CannedStatus_DND);
    EXPECT_TRUE(alice->hears("1500:changed ", *bob));

    orv::vector<SipPresenceSnapshot> snapshots;
    EXPECT_EQ(queues->getEvents(queue.queueId, 0, snapshots, -1), 0);
    ASSERT_EQ(snapshots.size(), 3u);
    EXPECT_EQ(snapshots[2].cannedStatus, CannedStatus_DND);
    EXPECT_EQ(snapshots[2].subscriptionHandle, contact);
    EXPECT_EQ(snapshots[2].remoteAddress, bob->uri);

    // Who refuses for now is asked again: when she wants it, or when he asks himself.
    bob->presence->reject(bob->watcher, 480);
    EXPECT_TRUE(alice->hears("ended:0 ", *bob));
    alice->presence->refresh(contact);
    EXPECT_TRUE(bob->hears("asked ", *alice));
    bob->presence->reject(bob->watcher, 480);
    EXPECT_TRUE(alice->hears("ended:480 ", *bob));
    // Earlier requests are wiped out, so that the "asked " below can only be a new one.
    bob->heard.clear();
    // By watching her, Bob shows that he is there, and Alice's own watch begins again without a
    // call to refresh().
    bob->watch(alice->uri);
    EXPECT_TRUE(alice->hears("asked ", *bob));
    EXPECT_TRUE(bob->hears("asked ", *alice));
    alice->presence->end(contact);
}

/// The last subscriptions that have ended are remembered, and anybody can begin some.
TEST_F(SipPresenceManagerTest, NobodyLeavesANameBehindThatIsAsLongAsAMessage) {
    Using<Friend> bob("bob");
    resip::Peer stranger;
    auto subscribe = stranger.request(
        resip::SUBSCRIBE, resip::Tuple("127.0.0.1", bob->port, resip::TransportType::UDP));
    // 50,000 letters still fit into one UDP datagram, which holds about 65,000 bytes.
    subscribe->header(resip::h_From).setDisplayName(std::string(50'000, 'x'));
    subscribe->header(resip::h_Event).setValue("presence");
    subscribe->header(resip::h_Expires).setNumber(3600);
    subscribe->header(resip::h_Contacts).push_back(resip::NameAddr("<sip:a@127.0.0.1>"));
    stranger.stack.send(std::move(subscribe), &stranger);
    resip::FdSet fds;
    stranger.stack.process(fds);
    ASSERT_TRUE(bob->until([&] { return bob->watcher != 0; }));
    bob->presence->reject(bob->watcher, 403);
    // Compares the whole log, so a second request or an error would fail here.
    ASSERT_TRUE(bob->until([&] { return bob->heard == "asked ended:0 "; }));

    auto* const queues = SipPresenceEventManager::getInterface(bob->presence);
    EventQueueRegistration queue;
    queues->registerEventQueue(queue, {EventType_SubscriptionEnded});
    orv::vector<SipPresenceSnapshot> snapshots;
    EXPECT_EQ(queues->getEvents(queue.queueId, 0, snapshots, -1), 0);
    ASSERT_EQ(snapshots.size(), 1u);
    // The overlong name is dropped altogether, not shortened.
    EXPECT_EQ(snapshots[0].remoteDisplayName, "");
}

/// The application begins them again: by themselves they would be twice as many each time.
TEST_F(SipPresenceManagerTest, ContactsOfADisabledAccountAreNotWatchedByThemselves) {
    Using<Friend> alice("alice"), bob("bob");
    // With zero, a repeat would be due at once and so fall into the 300 ms that the test listens
    // at the end.
    alice->mostSeconds = 0;
    alice->watch(bob->uri);
    ASSERT_TRUE(bob->hears("asked ", *alice));
    alice->accounts->disable(alice->account, false);
    ASSERT_TRUE(alice->hears("ended:0 ", *bob));
    alice->enable();
    EXPECT_FALSE(bob->until([&] { return !bob->heard.empty(); }, 300));
}

TEST_F(SipPresenceManagerTest, ContactsAreSeenAgainOnceThereIsANetwork) {
    const auto run = [](const char* command) { return std::system(command) == 0; };
    // Both ends of a veth pair vanish when one is deleted, as if the cable were pulled, so the
    // same command can plug it in again later.
    const char* const plugIn =
        "ip link add cable type veth peer name socket && ip link set socket up &&"
        "ip address add 192.0.2.10/24 dev cable && ip link set cable up";
    if (!resip::enterEmptyNetwork() || !run(plugIn)) GTEST_SKIP() << "needs a network of its own";
    Using<Friend> bob("bob");
    // Set after Bob has been made and before Alice is, so that only she follows the changes of the
    // network.
    TestPhone::watchesNetwork = true;
    // Declared before Alice, who keeps a pointer to it, and so destroyed after her.
    Busy call;
    Using<Friend> alice("alice", 0, &call);
    alice->watch(bob->uri);
    ASSERT_TRUE(bob->hears("asked ", *alice));
    ASSERT_TRUE(run("ip link delete cable"));
    ASSERT_TRUE(alice->until([&] { return call.isHolding.load(); }, 20'000));
    // The call ends only now, in the thread that also stored the pointer, and the account can
    // finish going down.
    alice->onWorker([&] { call.held.reset(); });
    ASSERT_TRUE(alice->hears("ended:0 ", *bob));
    ASSERT_TRUE(run(plugIn));
    // Nobody called watch() or refresh(): after a lost network the contact comes back by itself,
    // unlike after disable().
    EXPECT_TRUE(bob->hears("asked ", *alice));
}

TEST_F(SipPresenceManagerTest, AServerTellsOfContacts) {
    if (!resip::Kamailio::isInstalled("presence")) {
        GTEST_SKIP() << "needs kamailio-presence-modules";
    }
    // The server answers subscriptions itself, and force_active lets every watcher in without
    // asking the contact. That is why Bob hears no "asked " in this test.
    resip::Kamailio server{R"(
loadmodule "usrloc.so"
loadmodule "registrar.so"
loadmodule "db_text.so"
loadmodule "presence.so"
loadmodule "presence_xml.so"
modparam("presence|presence_xml", "db_url", "text://$FOLDER/tables")
modparam("presence", "server_address", "sip:127.0.0.1:$PORT")
modparam("presence_xml", "force_active", 1)

request_route {
    if (is_method("REGISTER")) { save("location"); exit; }
    if (is_method("PUBLISH")) { handle_publish(); exit; }
    if (is_method("SUBSCRIBE")) { handle_subscribe(); exit; }
}
)"};
    // The tables are plain files that outlive a run of the server, so fresh ones are copied in
    // before it starts. It must not be running then.
    const auto startEmpty = [&] {
        std::filesystem::remove_all(server.folder() + "/tables");
        std::filesystem::copy("/usr/share/kamailio/dbtext/kamailio", server.folder() + "/tables");
        server.start();
    };
    startEmpty();
    Using<Friend> alice("alice", server.port), bob("bob", server.port);
    const auto contact = alice->watch(bob->uri);
    const auto mine = bob->presence->createPublication(bob->account, {});
    bob->presence->publish(mine, CannedStatus_Busy, {"in a meeting"});
    EXPECT_TRUE(alice->hears("1100:in a meeting ", *bob));
    for (const CannedStatus status :
         {CannedStatus_Available, CannedStatus_Away, CannedStatus_OnThePhone,
          CannedStatus_NotAvailable, CannedStatus_DND, CannedStatus_Idle, CannedStatus_Other,
          CannedStatus_AppearOffline}) {
        bob->presence->publish(mine, status);
        EXPECT_TRUE(alice->hears(std::to_string(status) + " ", *bob));
    }
    // Shown as available once more, so that the 1600 below has to come from signing off and not
    // from the last status of the loop.
    bob->presence->publish(mine, CannedStatus_Available);
    EXPECT_TRUE(alice->hears("1000 ", *bob));
    bob->presence->endPublish(mine);
    EXPECT_TRUE(alice->hears("1600 ", *bob)) << "signed off";
    EXPECT_TRUE(bob->hears("removed ", *alice));

    const auto last = bob->presence->createPublication(bob->account, {});
    bob->presence->publish(last, CannedStatus_Away);
    EXPECT_TRUE(alice->hears("1200 ", *bob));
    // Keeps the SDK's thread busy for 50 ms, so that both requests below are waiting before either
    // is begun. The plus turns the lambda into a plain function pointer.
    dynamic_cast<PhoneInternal&>(*bob->phone).runOnSdkThread(+[] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    });
    bob->presence->endPublish(last);
    bob->accounts->disable(bob->account, true);  // asked for before the first has begun
    EXPECT_TRUE(alice->hears("1600 ", *bob)) << "left at once";

    // He starts anew without having signed off.
    for (const CannedStatus status : {CannedStatus_Away, CannedStatus_Busy}) {
        Using<Friend> again("bob", server.port);
        again->presence->publish(again->presence->createPublication(again->account, {}), status);
        EXPECT_TRUE(alice->hears(std::to_string(status) + " ", *again));
        std::this_thread::sleep_for(
            std::chrono::milliseconds(1100));  // the server dates by seconds
    }

    // The server forgets him, and has nothing to tell when it is asked again.
    server.stop();
    startEmpty();
    alice->presence->refresh(contact);
    EXPECT_TRUE(alice->hears("1600 ", *bob));
}

}  // namespace
}  // namespace SipPresence
}  // namespace Orvane
