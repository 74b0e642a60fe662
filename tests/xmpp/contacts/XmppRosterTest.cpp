#include <orvane/XmppRosterManager.h>

#include "xmpp/TestXmppPhone.h"

namespace Orvane {
namespace {

using namespace XmppRoster;
using XmppRosterTest = WithProsody;

class RosterPhone : public TestXmppPhone, public XmppRosterHandler {
public:
    RosterPhone(const char* user, int port) : TestXmppPhone(user, port) {
        settings.publishInitialPresenceAsAvailable = true;
        create();
        contacts->setHandler(account, this);
        roster = contacts->createRoster(account);
    }
    ~RosterPhone() override { release(); }

    /// The contact as the manager knows it now.
    RosterItem item(const orv::string& contact) {
        orv::vector<RosterItem> items;
        contacts->getRosterState(roster, items);
        for (const RosterItem& item : items) {
            if (item.address.view() == contact.view()) return item;
        }
        return {};
    }

    XmppRosterManager* contacts = XmppRosterManager::getInterface(phone);
    XmppRosterHandle roster = 0;
    std::vector<std::string> requests, removed, rosterErrors;

private:
    int onSubscriptionRequest(XmppRosterHandle,
                              const XmppRosterSubscriptionRequestEvent& event) override {
        requests.push_back(std::string(event.address.view()) + ": " +
                           std::string(event.msg.view()));
        return 0;
    }
    int onRosterUpdate(XmppRosterHandle, const XmppRosterUpdateEvent& event) override {
        for (const auto& address : event.removed) removed.emplace_back(address.view());
        return 0;
    }
    int onError(XmppRosterHandle, const XmppRoster::ErrorEvent& event) override {
        rosterErrors.emplace_back(event.errorText.view());
        return 0;
    }
    using TestXmppPhone::onError;
};

TEST_F(XmppRosterTest, TwoPeopleSeeEachOther) {
    Xmpp::Prosody server;
    RosterPhone alice("alice", server.port), bob("bob", server.port);
    ASSERT_TRUE(alice.enable() && bob.enable()) << server.log();

    alice.contacts->subscribePresence(alice.roster, bob.address, "Bob", {"Friends"}, "It's me");
    ASSERT_TRUE(bob.until([&] { return !bob.requests.empty(); })) << server.log();
    EXPECT_EQ(bob.requests[0], "alice@example.test: It's me");
    bob.contacts->acceptSubscriptionRequest(bob.roster, alice.address);
    bob.contacts->subscribePresence(bob.roster, alice.address, "", {}, "");
    ASSERT_TRUE(alice.until([&] { return !alice.requests.empty(); }));
    alice.contacts->acceptSubscriptionRequest(alice.roster, bob.address);

    const auto sees = [](RosterPhone& one, RosterPhone& other) {
        return one.until([&] {
            const RosterItem item = one.item(other.address);
            return item.subscription == 8 && item.resources.size() == 1;
        });
    };
    EXPECT_TRUE(sees(alice, bob));
    EXPECT_TRUE(sees(bob, alice));
    EXPECT_EQ(alice.item(bob.address).displayName.view(), "Bob");
    ASSERT_EQ(alice.item(bob.address).groups.size(), 1u);

    // Some clients say more of their users.
    XmppRosterManagerInternal::getInternalInterface(alice.phone)->setRichPresenceNode("rich");
    for (const int priority : {126, 127}) {
        bob.accounts->send(bob.account, "<presence><show>away</show><priority>" +
                                            std::to_string(priority) +
                                            "</priority><c xmlns='http://jabber.org/protocol/caps' "
                                            "node='rich'/></presence>");
        EXPECT_TRUE(
            alice.until([&] { return alice.item(bob.address).resources[0].priority == priority; }));
        const ResourceItem resource = alice.item(bob.address).resources[0];
        EXPECT_EQ(resource.isCiscoRichPresence, priority == 127);
        EXPECT_EQ(resource.presenceStatusText.view(), priority == 127 ? "Away" : "");
    }

    // A stranger's change of the roster does not count; what comes behind it does.
    const std::string resource(alice.item(bob.address).resources[0].resource.view());
    alice.accounts->send(alice.account, "<iq type='set' id='x' to='bob@example.test/" + resource +
                                            "'><query xmlns='jabber:iq:roster'><item "
                                            "jid='mallory@example.test'/></query></iq>");
    alice.contacts->removeRosterItem(alice.roster, bob.address);
    EXPECT_TRUE(alice.until([&] { return !alice.removed.empty(); }));
    EXPECT_TRUE(bob.until([&] { return bob.item(alice.address).subscription == 0; }));
    EXPECT_TRUE(bob.item("mallory@example.test").address.empty());

    alice.contacts->createRoster(alice.account);
    EXPECT_TRUE(alice.until([&] { return !alice.rosterErrors.empty(); }));
    alice.accounts->disable(alice.account);
    alice.accounts->destroy(alice.account);
    ASSERT_TRUE(alice.until([&] { return alice.isIn(TestXmppPhone::Status::Status_Destroyed); }));
    orv::vector<RosterItem> items;
    EXPECT_NE(alice.contacts->getRosterState(alice.roster, items), 0);
}

}  // namespace
}  // namespace Orvane
