/*
 * Runs roster and presence handling against two kinds of server: a real Prosody, and a scripted
 * socket that gives exact control over what arrives and when. RosterPhone is a test phone and its
 * own roster handler; callbacks store what they hear in vectors, and a test waits with until() for
 * a condition on these or on the state read by item(). ScriptedServer answers on its own thread
 * and spends one prepared text on each presence it hears, so the order of the texts has to match
 * the order in which the phone sends presences. The tests declare the server before the phones,
 * which therefore go first at the end.
 */
#include <orvane/XmppRosterManager.h>
#include <sys/socket.h>

#include <deque>
#include <thread>

#include "base/Tuple.h"
#include "xmpp/TestXmppPhone.h"

namespace Orvane {
namespace {

using namespace XmppRoster;
using XmppRosterTest = WithProsody;

class RosterPhone : public TestXmppPhone, public XmppRosterHandler {
public:
    RosterPhone(const char* user, int port, SipAccount::SSLVersion tls = SipAccount::TLS_DEFAULT)
        : TestXmppPhone(user, port) {
        // The settings are filled in before create(), and the handler is set before the roster
        // exists, so that no roster event can come without somebody to hear it.
        settings.sslVersion = tls;
        settings.publishInitialPresenceAsAvailable = true;
        create();
        contacts->setHandler(account, this);
        roster = contacts->createRoster(account);
    }
    // Released here and not in the base: after this body the vectors below are destroyed, and a
    // late callback would write into them.
    ~RosterPhone() override { release(); }

    /// The contact as the manager knows it now.
    RosterItem item(const orv::string& contact) {
        // Takes the whole roster and searches it. If nobody matches, or the roster cannot be read,
        // the result is a default item, which callers recognise by its empty address.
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
    // Overloads onError() for rosters; the using declaration below keeps the overloads of the base
    // visible, which this one would otherwise hide.
    int onError(XmppRosterHandle, const XmppRoster::ErrorEvent& event) override {
        rosterErrors.emplace_back(event.errorText.view());
        return 0;
    }
    using TestXmppPhone::onError;
};

// Follows one contact through its whole life: request, acceptance, presence, withdrawal, removal,
// and at last the end of the account. Each step starts from the state that the one before has
// reached.
TEST_F(XmppRosterTest, TwoPeopleSeeEachOther) {
    Xmpp::Prosody server;
    RosterPhone alice("alice", server.port), bob("bob", server.port);
    ASSERT_TRUE(alice.enable() && bob.enable()) << server.log();

    alice.contacts->subscribePresence(alice.roster, bob.address, "Bob", {"Friends"}, "It's me");
    ASSERT_TRUE(bob.until([&] { return !bob.requests.empty(); })) << server.log();
    EXPECT_EQ(bob.requests[0], "alice@example.test: It's me");
    bob.contacts->acceptSubscriptionRequest(bob.roster, alice.address);
    // Accepting lets alice see bob, but not bob alice. Presence subscriptions have a direction, so
    // he has to ask for his own.
    bob.contacts->subscribePresence(bob.roster, alice.address, "", {}, "");
    ASSERT_TRUE(alice.until([&] { return !alice.requests.empty(); }));
    alice.contacts->acceptSubscriptionRequest(alice.roster, bob.address);

    // Waits for the roster entry and the presence together, as they arrive separately. Exactly one
    // resource is expected because each user is logged in once, and the steps below rely on it
    // when they read resources[0].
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
    // Both presences say the same except for the priority, and the node matches the one set above.
    // Only the one with 127, the highest that XMPP allows, may count as rich and get the text
    // "Away"; 126 must leave the text empty. The differing number also tells the wait which of the
    // two has arrived.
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

    // Copied now, because the resources are gone once alice unsubscribes. The full address is
    // needed below: an iq to the bare address would be handled by the server and never reach bob's
    // phone.
    const std::string resource(alice.item(bob.address).resources[0].resource.view());
    alice.contacts->unsubscribePresence(alice.roster, bob.address);
    EXPECT_TRUE(alice.until([&] { return alice.item(bob.address).subscription == 6; }));
    EXPECT_TRUE(alice.item(bob.address).resources.empty());

    // A stranger's change of the roster does not count; what comes behind it does.
    alice.accounts->send(alice.account, "<iq type='set' id='x' to='bob@example.test/" + resource +
                                            "'><query xmlns='jabber:iq:roster'><item "
                                            "jid='mallory@example.test'/></query></iq>");
    // Goes over the same connection after the forged iq. When bob sees the effect of this removal,
    // the forged change has been delivered before it, so that the missing mallory below proves
    // something.
    alice.contacts->removeRosterItem(alice.roster, bob.address);
    EXPECT_TRUE(alice.until([&] { return !alice.removed.empty(); }));
    EXPECT_TRUE(bob.until([&] { return bob.item(alice.address).subscription == 0; }));
    EXPECT_TRUE(bob.item("mallory@example.test").address.empty());

    // A second roster for the same account has to be reported as an error to the handler;
    // alice.roster remains the first one.
    alice.contacts->createRoster(alice.account);
    EXPECT_TRUE(alice.until([&] { return !alice.rosterErrors.empty(); }));
    alice.accounts->disable(alice.account);
    alice.accounts->destroy(alice.account);
    ASSERT_TRUE(alice.until([&] { return alice.isIn(TestXmppPhone::Status::Status_Destroyed); }));
    orv::vector<RosterItem> items;
    // The handle outlives its account. Asking for it then must return an error code, not an old or
    // empty list with success.
    EXPECT_NE(alice.contacts->getRosterState(alice.roster, items), 0);
}

/// Lets one user in, who has one contact, and answers his first presence with the first text, the
/// next one with the next. After `requests` it hangs: the second one asks for the contacts.
class ScriptedServer {
public:
    explicit ScriptedServer(std::deque<std::string> answers, int requests = 1000)
        : mAnswers(std::move(answers)), mRequests(requests) {
        const resip::Tuple own("127.0.0.1", port, resip::TransportType::TCP);
        // The timeout set below also limits accept() on Linux. If nobody ever connects, the thread
        // ends after 30 seconds and the destructor does not wait forever.
        mListener = ::socket(AF_INET, SOCK_STREAM, 0);
        constexpr timeval kPatience{30, 0};
        ::setsockopt(mListener, SOL_SOCKET, SO_RCVTIMEO, &kPatience, sizeof kPatience);
        ::bind(mListener, &own.getSockaddr(), own.length());
        ::listen(mListener, 1);
        // Started last, as serve() uses the listener. The socket is listening already, so a phone
        // may connect as soon as the constructor is done.
        mThread = std::thread([this] { serve(); });
    }
    ~ScriptedServer() {
        // Waits until serve() has seen the connection close or time out. The listener may be
        // closed only afterwards, since the thread may still be in accept().
        mThread.join();
        ::close(mListener);
    }

    // Declared before the other members and thus set before the constructor body binds to it.
    const int port = resip::freePort();

private:
    void serve() {
        mClient = ::accept(mListener, nullptr, nullptr);
        // Sent at once, without waiting for the phone's own stream header. Neither TLS nor SASL is
        // offered, only the login by iq, hence the phones here use SSL_NONE.
        say("<stream:stream xmlns='jabber:client' version='1.0' id='s' "
            "xmlns:stream='http://etherx.jabber.org/streams'><stream:features>"
            "<auth xmlns='http://jabber.org/features/iq-auth'/></stream:features>");
        std::string heard;
        char buffer[4096];
        // Cuts the input after each '>', as a tag may come in pieces or several in one read. From
        // "<iq id='a'><query/>" answer() gets "<iq id='a'" and then "<query/"; an unfinished rest
        // stays in heard for the next read.
        for (ssize_t size; (size = ::recv(mClient, buffer, sizeof buffer, 0)) > 0;) {
            heard.append(buffer, static_cast<std::size_t>(size));
            for (auto end = heard.find('>'); end != heard.npos; end = heard.find('>')) {
                answer(heard.substr(0, end));
                heard.erase(0, end + 1);
            }
        }
        ::close(mClient);
    }
    void answer(const std::string& tag) {
        // An empty text says nothing but still uses up a turn. The end tag starts with
        // "</presence" and is not counted.
        if (tag.starts_with("<presence") && !mAnswers.empty()) {
            say(mAnswers.front());
            mAnswers.pop_front();
        }
        const auto id = tag.find(" id='");
        // The counter is reached only by an iq with an id, thanks to the order of the conditions.
        // With mRequests at 1 the first iq is answered and the second is not, while the connection
        // stays open.
        if (!tag.starts_with("<iq") || id == tag.npos || mRequests-- <= 0) return;
        // Copies the id attribute with its quotes: " id='" has five characters, so the search for
        // the closing quote starts at id + 5. For "<iq id='7'" id is 3, the quote is at 9, and the
        // seven characters " id='7'" are taken. Login and roster request get the same answer.
        say("<iq type='result'" + tag.substr(id, tag.find('\'', id + 5) + 1 - id) +
            "><query xmlns='jabber:iq:roster'><item jid='bob@example.test' "
            "subscription='both'/></query></iq>");
    }
    // Without MSG_NOSIGNAL, writing to a phone that has hung up would raise SIGPIPE and end the
    // whole test program.
    void say(const std::string& text) { ::send(mClient, text.data(), text.size(), MSG_NOSIGNAL); }

    std::deque<std::string> mAnswers;
    int mRequests;
    int mListener = -1, mClient = -1;
    std::thread mThread;
};

// One contact announces 1000 devices in a single answer; 50 of them may be kept.
TEST_F(XmppRosterTest, NoContactHasMoreDevicesThanCanBeTold) {
    std::string presences;
    const auto tell = [&](int device, const std::string& what) {
        presences += "<presence from='bob@example.test/" + std::to_string(device) + "'>" + what +
                     "</presence>";
    };
    tell(0, "<show>dnd</show><status>" + std::string(100'000, 'x') + "</status>");
    for (int device = 1; device < 1000; ++device) tell(device, "");
    // Marks the end of the flood. Device 1 is among those kept, so its update must get through
    // although the list is full, and once its priority is 7 all presences before it have been
    // handled.
    tell(1, "<priority>7</priority>");
    ScriptedServer server({presences});
    RosterPhone alice("alice", server.port, SipAccount::SSL_NONE);
    ASSERT_TRUE(alice.enable());
    RosterItem bob;
    EXPECT_TRUE(alice.until([&] {
        bob = alice.item("bob@example.test");
        return bob.resources.size() > 1 && bob.resources[1].priority == 7;
    }));
    // The first device stays with its type, but its status of 100,000 characters is dropped and
    // not shortened.
    EXPECT_EQ(bob.resources.size(), 50u);
    EXPECT_EQ(bob.resources[0].presenceType, PresenceType_DoNotDisturb);
    EXPECT_EQ(bob.resources[0].presenceStatusText.view(), "");
}

/// Some end the session of a broken line when the next one has begun, and tell of it only then.
TEST_F(XmppRosterTest, WhoeverIsDeclaredGoneShowsHimselfAgain) {
    // The first presence is answered with the news that alice's own phone is unavailable. The
    // second text goes out only if the phone then sends its presence again by itself, since the
    // test publishes none.
    ScriptedServer server({"<presence type='unavailable' from='alice@example.test/phone'/>",
                           "<presence from='bob@example.test/sees-her'/>"});
    RosterPhone alice("alice", server.port, SipAccount::SSL_NONE);
    // Has to equal the resource in the first text, or the news would be about another device of
    // hers. The account exists already, so the change must be applied to it before it logs in.
    alice.settings.resource = "phone";
    alice.accounts->configureDefaultAccountSettings(alice.account, alice.settings);
    alice.accounts->applySettings(alice.account);
    ASSERT_TRUE(alice.enable());
    EXPECT_TRUE(alice.until([&] { return alice.item("bob@example.test").resources.size() == 1; }));
}

/// Whoever is unavailable hears of nobody, and some servers tell only who is there when he is back.
TEST_F(XmppRosterTest, WhoeverLeftWhileWeWereUnavailableHasGone) {
    // One text for each presence: the first at login, the empty one for going unavailable, the
    // third for coming back.
    ScriptedServer server({"<presence from='bob@example.test/left'/>", "",
                           "<presence from='bob@example.test/still-there'/>"});
    RosterPhone alice("alice", server.port, SipAccount::SSL_NONE);
    ASSERT_TRUE(alice.enable());
    // Asks for exactly one device of that name. If "left" were still kept beside "still-there",
    // the size would be 2 and the wait would fail.
    const auto sees = [&](const char* device) {
        return alice.until([&] {
            const auto devices = alice.item("bob@example.test").resources;
            return devices.size() == 1 && devices[0].resource == orv::string(device);
        });
    };
    EXPECT_TRUE(sees("left"));
    for (const auto status :
         {XmppRoster::XmppCannedStatus_Unavailable, XmppRoster::XmppCannedStatus_Available}) {
        alice.accounts->publishCannedPresence(alice.account, status, "");
    }
    EXPECT_TRUE(sees("still-there"));
}

TEST_F(XmppRosterTest, WhoseServerCannotBeReachedHasGoneUntilItCan) {
    // The error comes from bob's bare address, so it concerns all his devices and not just one.
    ScriptedServer server(
        {"<presence from='bob@example.test/desk'/>",
         "<presence from='bob@example.test' type='error'><error type='cancel'>"
         "<remote-server-not-found xmlns='urn:ietf:params:xml:ns:xmpp-stanzas'/></error>"
         "</presence>",
         "<presence from='bob@example.test/desk'/>"});
    RosterPhone alice("alice", server.port, SipAccount::SSL_NONE);
    ASSERT_TRUE(alice.enable());
    const auto devices = [&] { return alice.item("bob@example.test").resources.size(); };
    EXPECT_TRUE(alice.until([&] { return devices() == 1; }));
    // Any presence would do here; it only draws the second text from the server.
    alice.accounts->publishCannedPresence(alice.account, XmppRoster::XmppCannedStatus_Away, "");
    EXPECT_TRUE(alice.until([&] { return devices() == 0; }));
    // Nothing is published before this wait. The third text needs a third presence, which the
    // phone has to send on its own to learn whether bob can be reached again.
    EXPECT_TRUE(alice.until([&] { return devices() == 1; }));
}

TEST_F(XmppRosterTest, AServerThatHangsBeforeItTellsTheContactsIsLeft) {
    // One request is the login; the roster request stays unanswered on an open line. The phone has
    // to give up by itself, as no closed connection tells it.
    ScriptedServer server({}, 1);
    RosterPhone alice("alice", server.port, SipAccount::SSL_NONE);
    alice.accounts->enable(alice.account);
    EXPECT_TRUE(alice.untilLater([&] { return alice.isIn(RosterPhone::Status::Status_Failure); }));
}

}  // namespace
}  // namespace Orvane
