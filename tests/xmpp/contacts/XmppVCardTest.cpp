/*
 * Checks that contact cards reach other phones through a real server and that they survive the way
 * into XML and back. CardPhone is a test phone that handles both its cards and its roster: it
 * collects what the card callbacks bring and accepts each request to see its presence. In the
 * first test alice stores a card with a new photo, and bob, who is subscribed to her, has to
 * receive it without asking for it again. The second test needs neither phone nor server and only
 * writes, reads and compares a card.
 */
#include <orvane/XmppRosterManager.h>
#include <orvane/XmppVCardStateManager.h>

#include "xmpp/TestXmppPhone.h"
#include "xmpp/contacts/VCardDocument.h"

namespace Orvane {
namespace {

using namespace XmppVCard;
using XmppVCardTest = WithProsody;

/// Lets everybody see it.
class CardPhone : public TestXmppPhone,
                  public XmppVCardHandler,
                  public XmppRoster::XmppRosterHandler {
public:
    CardPhone(const char* user, int port) : TestXmppPhone(user, port) {
        settings.publishInitialPresenceAsAvailable = true;
        create();
        // For roster and card alike the handler is set first and the object created afterwards, so
        // that even the earliest event finds its handler.
        contacts->setHandler(account, this);
        roster = contacts->createRoster(account);
        cards->setHandler(account, this);
        card = cards->create(account);
    }
    // The callbacks use the members below, so the phone is released while these still exist.
    ~CardPhone() override { release(); }

    XmppRoster::XmppRosterManager* contacts = XmppRoster::XmppRosterManager::getInterface(phone);
    XmppVCardManager* cards = XmppVCardManager::getInterface(phone);
    unsigned int roster = 0, card = 0;
    std::vector<VCardFetchedEvent> fetched;
    std::vector<VCardOperationResultEvent> results;
    std::vector<std::string> cardErrors;
    bool hasAccepted = false;

private:
    using TestXmppPhone::onError;
    int onError(XmppVCardHandle, const XmppVCard::ErrorEvent& event) override {
        cardErrors.emplace_back(event.errorText.view());
        return 0;
    }
    // Roster errors are dropped, so that cardErrors holds nothing but errors about cards.
    int onError(XmppRoster::XmppRosterHandle, const XmppRoster::ErrorEvent&) override { return 0; }
    int onVCardFetched(XmppVCardHandle, const VCardFetchedEvent& event) override {
        fetched.push_back(event);
        return 0;
    }
    int onVCardOperationResult(XmppVCardHandle, const VCardOperationResultEvent& event) override {
        results.push_back(event);
        return 0;
    }
    int onSubscriptionRequest(
        XmppRoster::XmppRosterHandle,
        const XmppRoster::XmppRosterSubscriptionRequestEvent& event) override {
        // Answers from within the callback, in one direction only: bob gets to see alice, while
        // she never subscribes to him. The flag is what the test waits for.
        contacts->acceptSubscriptionRequest(roster, event.address);
        hasAccepted = true;
        return 0;
    }
};

// The hash is the SHA-1 of the bytes "abc", by which XMPP clients recognise a photo; whoever
// changes binval has to change it too. The "&" in the name must be escaped in XML and come back
// unescaped.
XmppVCardDetail cardWithPhoto() {
    XmppVCardDetail detail;
    detail.formattedname = "Alice & Co";
    detail.photo.type = "image/png";
    detail.photo.binval = {'a', 'b', 'c'};
    detail.photo.hash = "a9993e364706816aba3e25717850c26c9cd0d89d";
    return detail;
}

TEST_F(XmppVCardTest, ANewPhotoArrivesAtContacts) {
    Xmpp::Prosody::Options options;
    options.modules = "\"vcard\";";
    Xmpp::Prosody server(options);
    CardPhone alice("alice", server.port), bob("bob", server.port);
    // Asked before bob is logged in, this must end with a failed result and not wait for a
    // connection.
    bob.cards->fetchVCard(bob.card, alice.address);
    ASSERT_TRUE(bob.until([&] { return !bob.results.empty(); }));
    EXPECT_FALSE(bob.results[0].success);
    EXPECT_EQ(bob.results[0].xmppErrorStr.view(), "Not connected");

    auto* const states = XmppVCardStateManager::getInterface(bob.cards);
    ASSERT_TRUE(alice.enable() && bob.enable()) << server.log();
    // Whoever takes the place of another handler is told of the mistake.
    XmppVCardHandler other;
    alice.cards->setHandler(alice.account, &other);
    // Puts alice back in place of the other handler. The events checked later reach her only
    // because of this.
    alice.cards->setHandler(alice.account, &alice);
    EXPECT_TRUE(alice.until([&] { return !alice.cardErrors.empty(); }));
    // A stranger's photo is nobody's business.
    bob.accounts->send(bob.account, orv::string("<presence to='" + alice.address +
                                                "'><x xmlns='vcard-temp:x:update'><photo>1</photo>"
                                                "</x></presence>"));
    bob.contacts->subscribePresence(bob.roster, alice.address, "", {}, "");
    // The flag is set in alice's callback, and waiting on bob alone would not run it. Her events
    // are therefore processed inside his condition.
    ASSERT_TRUE(bob.until([&] {
        alice.phone->process(-1);
        return alice.hasAccepted;
    }));

    alice.cards->storeVCard(alice.card, cardWithPhoto());
    // A card without a photo does not count: alice has none before she stores this one, so such a
    // card would say nothing about the new photo.
    const auto isAlices = [&](const VCardFetchedEvent& event) {
        return event.jid.view() == alice.address && !event.detail.photo.binval.empty();
    };
    ASSERT_TRUE(bob.until([&] {
        return std::any_of(bob.fetched.begin(), bob.fetched.end(), isAlices);
    })) << server.log();
    XmppVCardStatus known;
    ASSERT_EQ(states->getState(bob.card, alice.address, known), 0);
    EXPECT_EQ(known.detail.formattedname.view(), "Alice & Co");
    EXPECT_EQ(known.detail.photo.hash.view(), cardWithPhoto().photo.hash.view());
    // Had alice followed the photo in the presence that bob sent as a stranger, her fetch would
    // have left a result or a card with his address. Both loops also pass when nothing was
    // collected.
    for (const auto& result : alice.results) EXPECT_NE(result.jid.view(), bob.address);
    for (const auto& card : alice.fetched) EXPECT_NE(card.jid.view(), bob.address);

    // Who takes over the account sees nobody of those whom bob knows, not even before he logs in.
    const auto giveTo = [&](const char* user) {
        bob.settings.username = user;
        bob.accounts->configureDefaultAccountSettings(bob.account, bob.settings);
        bob.accounts->applySettings(bob.account);
        bob.onWorker([](auto&) {});
    };
    // Differs from "bob" only in case, which XMPP ignores in user names, so what he knows must be
    // kept.
    giveTo("Bob");
    EXPECT_EQ(states->getState(bob.card, alice.address, known), 0) << "he is still the same";
    giveTo("carol");
    EXPECT_TRUE(bob.until([&] { return states->getState(bob.card, alice.address, known) != 0; }));
    orv::vector<XmppRoster::RosterItem> items;
    // The roster handle stays valid after the change of user: the call succeeds, but the list is
    // empty.
    EXPECT_EQ(bob.contacts->getRosterState(bob.roster, items), 0);
    EXPECT_TRUE(items.empty());
}

TEST(VCardDocument, ComesBackAsItWasWritten) {
    XmppVCardDetail detail = cardWithPhoto();
    detail.name.given = "Alice";
    detail.logo.extval = "https://example.test/logo.png";
    detail.classification = 4;
    detail.organization.name = "Example";
    // The empty unit must survive, which is why two are expected below, unlike the empty email
    // entry, which is left out.
    detail.organization.units = {"Sales", ""};
    detail.orvtalk = "42";
    detail.orvtalk_pref = true;
    detail.emailList.push_back({"alice@example.test", true, false, true});
    detail.emailList.push_back({});  // says nothing
    XmppVCardAddress address;
    address.street = "Main Street 1";
    // A card may call an address domestic or international, not both. With both set, dom wins and
    // intl is lost on the way.
    address.dom = address.intl = true;
    detail.addressList.push_back(address);
    const Xmpp::Element written = writeVCard(detail);
    const XmppVCardDetail back = readVCard(written);
    // Compares the XML and not the details, as these differ on purpose: the empty email and intl
    // do not come back. Writing what was read must give the same document again.
    EXPECT_EQ(writeVCard(back).toXml(), written.toXml());
    EXPECT_EQ(back.photo.hash.view(), detail.photo.hash.view());
    EXPECT_EQ(back.logo.extval.view(), detail.logo.extval.view());
    EXPECT_EQ(back.organization.units.size(), 2u);
    ASSERT_EQ(back.emailList.size(), 1u);
    EXPECT_TRUE(back.emailList[0].home && back.emailList[0].internet && !back.emailList[0].work);
    ASSERT_EQ(back.addressList.size(), 1u);
    EXPECT_TRUE(back.addressList[0].dom && !back.addressList[0].intl);
    EXPECT_TRUE(back.orvtalk_pref);
    EXPECT_EQ(back.classification, 4);
}

}  // namespace
}  // namespace Orvane
