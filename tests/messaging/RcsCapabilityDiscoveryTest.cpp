/*
 * Lets two phones, and then a phone and a bare SIP peer, ask each other what they can do. A Person
 * is phone and handler in one: the changes that the discovery manager reports gather as text in
 * one string, which hear() waits for and empties. Both phones are processed during that wait, so a
 * test can follow the exchange step by step.
 */
#include <gtest/gtest.h>
#include <orvane/RcsCapabilityDiscoveryManager.h>

#include "TestPhone.h"
#include "sip/Peer.h"
#include "sip/message/Responses.h"

namespace Orvane {
namespace RcsCapabilityDiscovery {
namespace {

class Person final : public TestPhone, public RcsCapabilityDiscoveryHandler {
public:
    Person(const char* name, const std::vector<unsigned int>& able) : TestPhone(name) {
        // Handler and capabilities are set before enable(), so the account has both from the
        // start.
        discovery->setHandler(account, this);
        orv::vector<RcsCapability> mine;
        for (const unsigned int id : able) {
            RcsCapability capability;
            RcsCapability::getById(id, capability);
            mine.push_back(capability);
        }
        discovery->setMyCapabilities(account, mine);
        enable();
    }
    /// Waits for the next change, and gives it as its code and the numbers of the capabilities.
    std::string hear(Person& other, int ms = 5000) {
        // The other phone is processed in the same wait, so that its side of the exchange can go
        // on. When the time runs out the result is "", which a test can expect as silence.
        until([&] { return !heard.empty(); }, ms, [&] { other.phone->process(1); });
        return std::exchange(heard, "");
    }

    RcsCapabilityDiscoveryManager* const discovery =
        RcsCapabilityDiscoveryManager::getInterface(phone);

private:
    int onContactCapabilityStatusChanged(
        SipAccountHandle, const RcsOnContactCapabilityStatusChangedEvent& event) override {
        // Changes are joined without a separator: two before one hear() would read "200: 5 14200:
        // 5 14". A contact that can do nothing gives "200:".
        heard += std::to_string(event.sipResponseCode) + ":";
        for (const auto& capability : event.status.capabilities) {
            heard += " " + std::to_string(capability.id);
        }
        return 0;
    }
    std::string heard;
};

using RcsCapabilityDiscoveryTest = OnNetwork;

TEST_F(RcsCapabilityDiscoveryTest, ContactsTellEachOther) {
    using Able = std::vector<unsigned int>;
    Using<Person> alice("alice", Able{3, 12, 13}), bob("bob", Able{5, 14});
    RcsCapabilityStatus status;
    orv::vector<orv::string> friends;
    friends.push_back(bob->uri);
    EXPECT_EQ(alice->discovery->addContacts(alice->account, friends), 0);
    EXPECT_EQ(alice->hear(*bob), "200: 5 14");
    EXPECT_EQ(alice->discovery->getContactCapabilityStatus(alice->account, bob->uri, status),
              RcsCapabilityDiscoveryManager::kCompletedSynchronously);
    EXPECT_TRUE(status.isRcsCapable);
    EXPECT_EQ(alice->hear(*bob, 200), "") << "what is fresh is not asked again";

    // Bob hears when alice has learned something: she tells while she asks.
    friends[0] = alice->uri;
    bob->discovery->addContacts(bob->account, friends);
    EXPECT_EQ(bob->hear(*alice), "200: 3 12 13");
    alice->discovery->setMyCapabilities(alice->account, {});
    EXPECT_EQ(bob->hear(*alice), "200:");

    EXPECT_EQ(bob->discovery->setContacts(bob->account, {}), 0);
    // The empty list has removed alice, and the status of somebody who is no contact is a negative
    // result.
    EXPECT_LT(bob->discovery->getContactCapabilityStatus(bob->account, alice->uri, status), 0);
    EXPECT_LT(bob->discovery->addContacts(1, friends), 0);

    // An account can have contacts at once.
    const auto another = bob->accounts->create();
    bob->discovery->setHandler(another, &*bob);
    // The new account is not enabled here, yet its list can be filled and read.
    EXPECT_EQ(bob->discovery->addContacts(another, friends), 0);
    orv::vector<RcsCapabilityStatus> all;
    EXPECT_EQ(bob->discovery->getAllContactCapabilityStatus(another, all), 0);
    ASSERT_EQ(all.size(), 1u);
    EXPECT_EQ(all[0].targetAddress, alice->uri);
}

/// A contact whose turn came late gets as much time as any other.
TEST_F(RcsCapabilityDiscoveryTest, WaitsForContactsThatAreSlow) {
    Using<Person> alice("alice", std::vector<unsigned int>{3});
    resip::Peer bob;
    RcsCapabilityStatus known;
    known.targetAddress = "sip:bob@127.0.0.1:" + std::to_string(bob.transport->port());
    // A minute old, so that a newer time at the end is clearly told from this one, which counts
    // whole seconds.
    known.lastUpdated = std::time(nullptr) - 60;
    orv::vector<RcsCapabilityStatus> contacts;
    contacts.push_back(known);
    alice->discovery->addContactsWithStatus(alice->account, contacts);
    RcsCapabilityDiscoverySettings settings;
    settings.overrideDefaults = 1;
    settings.refreshInterval = 5000;
    alice->discovery->updateSettings(alice->account, settings);

    std::unique_ptr<resip::SipMessage> query;
    const auto turn = [&] {
        resip::FdSet fds;
        bob.stack.buildFdSet(fds);
        fds.wait(0);
        bob.stack.process(fds);
    };
    // Once there is a query, next() is not called again, so the first one is kept for the answer
    // below.
    ASSERT_TRUE(alice->until([&] { return query || (query = bob.next()); }, 3000, turn));
    // The condition is never true, so this runs for the full 1200 ms while bob stays silent. His
    // 480 after that must still count as his answer.
    alice->until([] { return false; }, 1200, turn);
    bob.stack.send(resip::makeResponse(*query, 480), &bob);
    // Bob is a bare peer and no Person here, so alice fills the place of the other phone as well.
    EXPECT_EQ(alice->hear(*alice), "480:");
    alice->discovery->getAllContactCapabilityStatus(alice->account, contacts);
    EXPECT_GT(contacts[0].lastUpdated, known.lastUpdated) << "he has been asked just now";
}

}  // namespace
}  // namespace RcsCapabilityDiscovery
}  // namespace Orvane
