/*
 * Plays group chats with TestXmppPhone against a Prosody or ejabberd server started by the test.
 * RoomPhone turns the callbacks of the chat managers into short text lines in heard and keeps the
 * latest message, form and bookmarks in fields of their own. A test acts through one phone and
 * waits with hears(), which also drops what came before the match, so the order of the checks is
 * the order of events they demand. Two long stories, liveInOneRoom() and then talkWithoutVoice(),
 * are shared by both servers; the first enables the phones for the second. The other tests run
 * Prosody alone, some with a small Lua plugin or an altered clock, for one awkward case at a time.
 */
#include <orvane/XmppChatManager.h>
#include <orvane/XmppIMCommandManager.h>
#include <orvane/XmppMultiUserChatStateManager.h>

#include <algorithm>
#include <set>

#include "xmpp/Ejabberd.h"
#include "xmpp/TestXmppPhone.h"

namespace Orvane {
namespace {

using namespace XmppMultiUserChat;
using XmppMultiUserChatTest = WithProsody;

/// Notes what it hears as short lines.
class RoomPhone : public TestXmppPhone,
                  public XmppMultiUserChatHandler,
                  public XmppIMCommand::XmppMultiUserChatIMCommandHandler {
public:
    // The settings are filled in before create(), and the handlers are set after it. The managers
    // can be used here because their initialisers below run after the base constructor and before
    // this body.
    RoomPhone(const char* user, int port) : TestXmppPhone(user, port) {
        settings.publishInitialPresenceAsAvailable = true;
        settings.enableGroupChatReadReceipts = true;
        create();
        rooms->setHandler(account, this);
        // The cast picks the base meant for commands out of the several that this class has.
        commands->setHandler(account, static_cast<XmppMultiUserChatIMCommandHandler*>(this));
    }
    // Released here, while heard and the other members that the callbacks write to still exist;
    // they are destroyed before the base class destructor runs.
    ~RoomPhone() override { release(); }

    /// Whether this comes; what came before it is forgotten.
    bool hears(const std::string& line) {
        // The search starts afresh on each try, because a callback that appends to heard may
        // invalidate an older iterator.
        auto found = heard.end();
        const bool came = until([&] {
            found = std::find(heard.begin(), heard.end(), line);
            return found != heard.end();
        });
        if (came) {
            // The match goes together with what stood before it, and later lines stay. With "a",
            // "b", "c" in heard, hears("b") leaves "c", and a following hears("a") waits for a new
            // "a". Two calls in a row therefore demand their lines in that order.
            heard.erase(heard.begin(), found + 1);
        } else {
            // On failure heard stays as it is and each line in it becomes a test failure. If
            // nothing was heard there is no line to report and only the result tells, so callers
            // have to check it.
            for (const auto& other : heard) ADD_FAILURE() << "instead of " << line << ": " << other;
        }
        return came;
    }
    // Makes a new handle each time and puts it in room, so whoever was put out or refused can
    // simply join again. With these flags a room that does not exist is opened, but it waits for
    // its form: whoever opens it must call configure() before "ready" can come. Compare {false,
    // false} in liveInOneRoom(), which opens nothing, and {true, true} in a later test, which
    // needs no form.
    void join(const char* nickname, const char* history = "",
              const orv::vector<XmppMultiUserChatHistoryItem>& historyToAdd = {}) {
        room = rooms->create(account, orv::string(name));
        rooms->join(room, {false, true}, nickname, "", history, historyToAdd);
    }

    // Declared in the derived class, so phone from the base is already there when these two are
    // initialised.
    XmppMultiUserChatManager* rooms = XmppMultiUserChatManager::getInterface(phone);
    XmppIMCommand::XmppIMCommandManager* commands =
        XmppIMCommand::XmppIMCommandManager::getInterface(phone);
    // The handle used last. An invitation overwrites it as join() does, so a test that still needs
    // the earlier one must copy it first.
    XmppMultiUserChatHandle room = 0;
    std::string name = "kitchen";  ///< of the room to join
    // Lines that no hears() has consumed yet, oldest first.
    std::vector<std::string> heard;
    // By nickname. Entries stay when somebody goes, so a role found here may be from an earlier
    // stay or another room.
    std::map<std::string, int> roles;  ///< of the others
    // The form received last. configure() changes it in place, so it can be altered and sent again
    // later.
    XmppAccount::XmppDataForm form;
    // The message received last, whatever line hears() has just matched. Look at it before
    // provoking another one, and copy what is needed for longer.
    MultiUserChatNewMessageEvent message;
    std::vector<RoomBookmark> bookmarks;

private:
    // Joins the texts with a fold over <<, so note("role ", 3) adds "role 3". Enumerations appear
    // as their numbers, which is why the tests wait for lines such as "error 7".
    template <typename... Texts>
    void note(const Texts&... texts) {
        std::ostringstream line;
        (line << ... << texts);
        heard.push_back(line.str());
    }
    void onMultiUserChatReady(XmppMultiUserChatHandle, const MultiUserChatReadyEvent& e) override {
        note("ready: ", e.room, e.isNewRoom ? ", new" : "");
    }
    void onRoomListRetrieved(unsigned, const RoomListRetrievedEvent& e) override {
        // One line for each room, so nothing is noted for an empty list; the list is then asked
        // for again until a room turns up.
        for (const auto& one : e.rooms) note("there is ", one.jid);
        // ejabberd leaves out rooms that do not answer it within a tenth of a second.
        if (e.rooms.empty()) rooms->getRoomList(account);
    }
    void onParticipantAdded(unsigned, const ParticipantAddedEvent& e) override {
        const bool isAway = e.state.presence == XmppRoster::PresenceType_Away;
        // The affiliation is a number: in these tests 3 for the one who opened the room and 0 for
        // a guest. A changed nickname is heard by the others through this line too, under the new
        // name.
        note(e.nickname, " comes as ", e.state.affiliation, isAway ? ", away" : "");
        roles[std::string(e.nickname)] = e.state.role;
    }
    void onParticipantUpdated(unsigned, const ParticipantUpdatedEvent& e) override {
        // Adds no line, so a change of somebody else's role has to be awaited through roles with
        // until(), not with hears().
        roles[std::string(e.nickname)] = e.state.role;
    }
    void onParticipantRemoved(unsigned, const ParticipantRemovedEvent& e) override {
        note(e.nickname, " goes");
    }
    void onParticipantSelfUpdated(unsigned, const ParticipantSelfUpdatedEvent& e) override {
        // One event can give several lines, with the role before the reason for being put out. The
        // phone's own change of presence also ends up here, which lets a test wait until the room
        // has taken it.
        note("role ", e.state.role);
        if (e.state.isBanned) note("banned: ", e.reason);
        if (e.state.isKicked) note("kicked: ", e.reason);
    }
    void onMultiUserChatSubjectChanged(unsigned,
                                       const MultiUserChatSubjectChangedEvent& e) override {
        note("subject: ", e.subject);
    }
    void onMultiUserChatNewMessage(unsigned, const MultiUserChatNewMessageEvent& e) override {
        // "said" marks a message delivered late, such as history, and "says" a live one. The tests
        // rely on this one word to see whether a date was believed.
        note(e.nickname, e.isDelayedDelivery ? " said " : " says ", e.plain);
        message = e;
    }
    void onMultiUserChatNewReaction(unsigned, const MultiUserChatNewReactionEvent& e) override {
        // Only the first reaction is noted, so the event must carry at least one.
        note(e.nickname, " finds ", e.target, ' ', e.reactions[0]);
    }
    void onMultiUserChatNewMessageRetraction(
        unsigned, const MultiUserChatNewMessageRetractionEvent& e) override {
        note(e.nickname, " takes back ", e.target);
    }
    void onSendMessageSuccess(unsigned,
                              const XmppMultiUserChat::SendMessageSuccessEvent& e) override {
        // The number is the one sendMessage() returned, so a test can tell its own messages apart.
        note("sent ", e.message);
    }
    void onSendMessageFailure(unsigned,
                              const XmppMultiUserChat::SendMessageFailureEvent& e) override {
        note("not sent ", e.message);
    }
    void onParticipantChatStateReceived(unsigned, const ParticipantChatStateEvent& e) override {
        note(e.nickname, e.state == IsComposing::IsComposingState_Active ? " types" : " rests");
    }
    void onMultiUserChatInvitationReceived(unsigned muc,
                                           const MultiUserChatInvitationReceivedEvent& e) override {
        // Each invitation brings a handle of its own; accept() and decline() need this one.
        room = muc;
        note("invited to ", e.room, ": ", e.reason);
    }
    void onMultiUserChatInvitationDeclined(unsigned,
                                           const MultiUserChatInvitationDeclinedEvent& e) override {
        note("declined: ", e.reason);
    }
    void onMultiUserChatError(unsigned, const MultiUserChatErrorEvent& e) override {
        note("error ", e.type,
             e.type == XmppMultiUserChatError_Other ? ": " + std::string(e.error) : "");
    }
    int onMultiUserChatIMCommandReceived(
        unsigned, const XmppIMCommand::MultiUserChatIMCommandReceivedEvent& e) override {
        note(e.nickname, " commands ", e.type, ' ', e.payload);
        return 0;
    }
    int onMessageRead(unsigned, const MessageReadEvent& e) override {
        note("read ", e.messageId);
        return 0;
    }
    void onLocalUserLeft(unsigned, const LocalUserLeftEvent&) override { note("left"); }
    void onMultiUserChatConfigurationRequested(
        unsigned, const MultiUserChatConfigurationRequestedEvent& e) override {
        // Stored before the line is noted, so whoever has heard "form" finds the new form here.
        form = e.dataform;
        note("form");
    }
    void onMultiUserChatListRequested(unsigned, const MultiUserChatListRequestedEvent& e) override {
        for (const auto& item : e.items) note("listed: ", item.jid);
    }
    void onRoomBookmarksReceived(unsigned, const RoomBookmarksReceivedEvent& e) override {
        bookmarks.assign(e.bookmarks.begin(), e.bookmarks.end());
        note("bookmarks");
    }
};

// Waits for the form, changes three fields if the server offers them and sends the whole form
// back, which opens the room. It returns without waiting for "ready". A failed ASSERT_TRUE leaves
// only this function and not the test that called it.
void configure(RoomPhone& owner, bool isModerated) {
    ASSERT_TRUE(owner.hears("form"));
    for (auto& field : owner.form.fields) {
        const std::string_view name = field.name.view();
        if (name == "muc#roomconfig_persistentroom") field.values = {"1"};
        if (name == "muc#roomconfig_publicroom") field.values = {"1"};
        if (name == "muc#roomconfig_moderatedroom") field.values = {isModerated ? "1" : "0"};
    }
    owner.rooms->setConfigurations(owner.room, owner.form);
}

// Expects phones that are already enabled, as liveInOneRoom() leaves them, and uses another room,
// since the kitchen has been destroyed by then. Both phones are still in the hall at the end, and
// the ejabberd test reads Bob's state of it afterwards.
void talkWithoutVoice(RoomPhone& alice, RoomPhone& bob) {
    alice.name = bob.name = "hall";
    alice.join("Alice");
    configure(alice, true);
    ASSERT_TRUE(alice.hears("ready: hall, new"));
    bob.join("Bob");
    ASSERT_TRUE(bob.hears("ready: hall") && alice.hears("Bob comes as 0"));
    alice.rooms->changeRole(alice.room, "Bob", XmppMultiUserChatRole_Visitor, "");
    // Watched through roles, because an update of somebody else notes no line.
    EXPECT_TRUE(alice.until([&] { return alice.roles["Bob"] == XmppMultiUserChatRole_Visitor; }));
    const auto refused = bob.rooms->sendMessage(bob.room, "hush", "");
    // The failure of the message must come before the error of the room, or the first hears()
    // would drop the line the second waits for.
    EXPECT_TRUE(bob.hears("not sent " + std::to_string(refused)) && bob.hears("error 2"));
    alice.rooms->changeRole(alice.room, "Bob", XmppMultiUserChatRole_Participant, "");
    ASSERT_TRUE(bob.hears("role 2"));  // he has been there all the time
    bob.rooms->sendMessage(bob.room, "hello", "");
    EXPECT_TRUE(alice.hears("Bob says hello"));
    bob.rooms->publishPresence(bob.room, XmppRoster::PresenceType_Away, "");
    // The same line again, this time as the room's echo of his being away. Waiting for it makes
    // sure that the room knows of it before the name changes, so that Alice sees Rob come in away.
    ASSERT_TRUE(bob.hears("role 2"));
    bob.rooms->changeNickname(bob.room, "Rob");
    EXPECT_TRUE(alice.hears("Rob comes as 0, away"));
}

// One long story in which later steps need what earlier ones left behind. It expects a server with
// rooms at rooms.example.test, phones not yet enabled, and a state manager already made for Bob.
// It ends with the kitchen destroyed and both phones enabled.
void liveInOneRoom(RoomPhone& alice, RoomPhone& bob) {
    ASSERT_TRUE(alice.enable() && bob.enable());

    alice.room = alice.rooms->create(alice.account, "cellar");
    // Not done with join(), whose second flag would open the missing room instead of reporting it.
    alice.rooms->join(alice.room, {false, false}, "Alice", "", "", {});
    EXPECT_TRUE(alice.hears("error 3") && alice.hears("left"));  // there is none

    // A new room waits for its configuration.
    alice.join("Alice", "", {{"carol@example.test", "zero", "", 1'000'000'000, 0}});
    configure(alice, false);
    ASSERT_TRUE(alice.hears("ready: kitchen, new"));
    // Heard as "said", for the line handed to join() carries a time of its own. The nickname is
    // still Alice's, since she sends it, but address and time are those of the item.
    EXPECT_TRUE(alice.hears("Alice said zero"));  // and owners are believed
    EXPECT_EQ(alice.message.jid.view(), "carol@example.test");
    EXPECT_EQ(alice.message.timestamp, 1'000'000'000u);
    alice.rooms->getRoomList(alice.account);
    EXPECT_TRUE(alice.hears("there is kitchen@rooms.example.test"));
    for (const char* text : {"one", "two", "three"}) {
        const auto sent = alice.rooms->sendMessage(alice.room, text, "");
        // The message is reported as sent before its echo is noted as said by herself. These texts
        // are also the history that Bob gets later.
        EXPECT_TRUE(alice.hears("sent " + std::to_string(sent)));
        EXPECT_TRUE(alice.hears("Alice says " + std::string(text)));
    }

    // A guest, invited past the room as well, who first takes somebody else's name.
    alice.accounts->send(alice.account,
                         "<message to='" + bob.address +
                             "'><x xmlns='jabber:x:conference' jid='kitchen@rooms.example.test' "
                             "reason='hurry'/></message>");
    EXPECT_TRUE(bob.hears("invited to kitchen: hurry"));
    // The message above went straight to Bob, while this invitation goes through the room. It
    // replaces bob.room, so accept() below answers this second one.
    alice.rooms->invite(alice.room, bob.address, "tea");
    ASSERT_TRUE(bob.hears("invited to kitchen: tea"));
    bob.rooms->accept(bob.room, "Alice", "", {});
    // A taken name on the way in ends the attempt, so he needs a new handle, which join() makes.
    EXPECT_TRUE(bob.hears("error 7") && bob.hears("left"));
    // Of the four texts so far, zero, one, two and three, the limit leaves him the last two. The
    // checks demand that those present come first, then the history, then "ready".
    bob.join("Bob", "message:2");
    EXPECT_TRUE(bob.hears("Alice comes as 3"));
    EXPECT_TRUE(bob.hears("Alice said two") && bob.hears("Alice said three"));
    ASSERT_TRUE(bob.hears("ready: kitchen"));
    ASSERT_TRUE(alice.hears("Bob comes as 0"));
    bob.rooms->changeNickname(bob.room, "Alice");
    // The same error as before, but now he is already inside and keeps his place and his old name,
    // as the next steps show.
    EXPECT_TRUE(bob.hears("error 7"));

    // Still in, he talks; a date, an author and a room's id of his own making are not believed.
    bob.rooms->setIsComposingMessage(bob.room, 60, 60);
    EXPECT_TRUE(alice.hears("Bob types"));
    bob.rooms->sendMessage(bob.room, "four", "<b>4</b>");
    EXPECT_TRUE(alice.hears("Bob says four"));
    EXPECT_EQ(alice.message.html.view(), "<b>4</b>");
    // Copied, because message is overwritten by each later text. The reaction, the correction and
    // the retraction below all refer to this one.
    const orv::string id = alice.message.messageId;
    // Written by hand to carry the false claims: one delay names another author, the other names
    // the room itself, and the stanza id names Bob's address as its source instead of the room.
    bob.accounts->send(
        bob.account,
        "<message type='groupchat' to='kitchen@rooms.example.test' id='1'>"
        "<body>fired</body><delay xmlns='urn:xmpp:delay' from='boss@example.test' "
        "stamp='2001-01-01T00:00:00Z'/><delay xmlns='urn:xmpp:delay' "
        "from='kitchen@rooms.example.test' stamp='2001-01-01T00:00:00Z'/>"
        "<stanza-id xmlns='urn:xmpp:sid:0' by='bob@example.test' id='of three'/></message>");
    // The word "says" is the check on the dates: had either delay been believed, the line would be
    // "Bob said fired".
    EXPECT_TRUE(alice.hears("Bob says fired"));
    EXPECT_NE(alice.message.stanzaId.view(), "of three");
    EXPECT_EQ(alice.message.messageId.view(), "1@kitchen@rooms.example.test/Bob");
    EXPECT_EQ(alice.message.jid.view(), bob.address);
    alice.rooms->notifyMessageRead(alice.room, alice.message.messageId);
    // The receipt names the id as Bob wrote it, without the address that was added on Alice's
    // side.
    EXPECT_TRUE(bob.hears("read 1"));
    // Bob's server dates in his name what it has kept for him. He has not written it.
    alice.accounts->send(alice.account,
                         "<message type='groupchat' to='kitchen@rooms.example.test' id='2'>"
                         "<body>late</body><delay xmlns='urn:xmpp:delay' from='" +
                             bob.address + "' stamp='2001-01-01T00:00:00Z'/></message>");
    // Here the delay names Bob's own address and is believed as a date, hence "said". The address
    // in it must still not be taken for the author's.
    EXPECT_TRUE(bob.hears("Alice said late"));
    EXPECT_NE(bob.message.jid.view(), bob.address);
    alice.rooms->sendReaction(alice.room, id, {"good"});
    EXPECT_TRUE(bob.hears("Alice finds " + std::string(id) + " good"));
    bob.rooms->replaceMessage(bob.room, id, "five", "");
    EXPECT_TRUE(alice.hears("Bob says five"));
    EXPECT_EQ(alice.message.replaces.view(), id.view());
    // He may not change the subject, and tells one of them that he has.
    bob.accounts->send(bob.account,
                       "<message type='chat' to='kitchen@rooms.example.test/Alice'>"
                       "<subject>Party</subject></message>");
    // Also serves as a marker: it is sent on the same stream after the false subject, so once
    // Alice has it, the subject would have reached her as well.
    bob.rooms->sendMessageRetraction(bob.room, id);
    const std::string last = "Bob takes back " + std::string(id);
    // Awaited with until(), since hears() would drop the lines before it, and the next check
    // searches those for the false subject.
    EXPECT_TRUE(alice.until([&] { return !alice.heard.empty() && alice.heard.back() == last; }));
    EXPECT_EQ(std::count(alice.heard.begin(), alice.heard.end(), "subject: Party"), 0);
    alice.rooms->changeSubject(alice.room, "Dinner");
    EXPECT_TRUE(bob.hears("subject: Dinner"));

    alice.commands->sendIMCommand(alice.room, 7, "go");
    EXPECT_TRUE(bob.hears("Alice commands 7 go"));

    XmppMultiUserChatState state;
    auto* const states = XmppMultiUserChatStateManager::getInterface(bob.rooms);
    // The result is 0 for a room he is in; after the kick below the same call gives something
    // else.
    EXPECT_EQ(states->getState(bob.room, state), 0);
    EXPECT_EQ(state.room.subject.view(), "Dinner");
    // Bob himself is not counted, so only Alice is listed.
    ASSERT_EQ(state.participants.size(), 1u);
    EXPECT_EQ(state.participants[0].nickname.view(), "Alice");
    EXPECT_EQ(state.services.size(), 1u);
    // The form is still the one configure() filled in, so persistence and the other choices are
    // sent again along with the new name.
    for (auto& field : alice.form.fields) {
        if (field.name.view() == "muc#roomconfig_roomname") field.values = {"Pantry"};
    }
    alice.rooms->setConfigurations(alice.room, alice.form);
    // No line is noted when a room's name changes, so the state is read again until it shows.
    EXPECT_TRUE(bob.until([&] {
        states->getState(bob.room, state);
        return state.room.name.view() == "Pantry";
    }));

    // Out, and out for good.
    alice.rooms->kick(alice.room, "Bob", "noise");
    EXPECT_TRUE(bob.hears("kicked: noise") && bob.hears("left"));
    EXPECT_NE(states->getState(bob.room, state), 0);
    EXPECT_TRUE(alice.hears("Bob goes"));
    alice.rooms->invite(alice.room, bob.address, "sorry");
    // This invitation puts a new handle in bob.room, and decline() uses it, not the one from which
    // he was kicked.
    EXPECT_TRUE(bob.hears("invited to kitchen: sorry"));
    bob.rooms->decline(bob.room, "no");
    EXPECT_TRUE(alice.hears("declined: no"));
    bob.rooms->leave(bob.room, "");
    bob.join("Bob");
    ASSERT_TRUE(alice.hears("Bob comes as 0"));
    alice.rooms->ban(alice.room, "Bob", "more noise");
    EXPECT_TRUE(bob.hears("banned: more noise") && bob.hears("left"));
    bob.join("Bob");
    // A ban outlasts the stay: the attempt to return is refused with an error and then ends.
    EXPECT_TRUE(bob.hears("error 2") && bob.hears("left"));
    alice.rooms->requestList(alice.room, XmppMultiUserChatListType_Ban);
    EXPECT_TRUE(alice.hears("listed: " + bob.address));
    // Bob is given with a resource, "/desk", but is expected back as the plain address. This also
    // turns the banned Bob into a member.
    alice.rooms->setList(alice.room, XmppMultiUserChatListType_Member,
                         {{"bob@example.test/desk", "", XmppMultiUserChatAffiliation_Member},
                          {"carol@example.test", "", XmppMultiUserChatAffiliation_Member}});
    for (const char* member : {"bob@example.test", "carol@example.test"}) {
        // Asked once for each member, because the order of the list is open: if Carol came first,
        // waiting for Bob would drop her line.
        alice.rooms->requestList(alice.room, XmppMultiUserChatListType_Member);
        EXPECT_TRUE(alice.hears("listed: " + std::string(member)));
    }
    alice.rooms->destroyRoom(alice.room, "", "", "");
    EXPECT_TRUE(alice.hears("left"));
}

TEST_F(XmppMultiUserChatTest, PeopleMeetInARoomOfProsody) {
    Xmpp::Prosody::Options options;
    options.end = "Component \"rooms.example.test\" \"muc\"\nmodules_enabled = { \"muc_mam\" }\n";
    Xmpp::Prosody server(options);
    RoomPhone alice("alice", server.port), bob("bob", server.port);
    // The result is not needed. The call makes sure that the state manager is there before Bob
    // enters his first room, since liveInOneRoom() reads his state from it.
    XmppMultiUserChatStateManager::getInterface(bob.rooms);
    liveInOneRoom(alice, bob);
    talkWithoutVoice(alice, bob);
    // The last message Alice got is "hello" in the hall; with the archive module enabled above, it
    // must carry an id given by the server.
    EXPECT_FALSE(alice.message.stanzaId.empty());
}

TEST_F(XmppMultiUserChatTest, PeopleMeetInARoomOfEjabberd) {
    if (!Xmpp::Ejabberd::isInstalled()) GTEST_SKIP() << "needs ejabberd, and root";
    const Xmpp::TestFolder records;
    // Open to all users, as the server may run under another one than the test and has to write
    // its logs here.
    std::filesystem::permissions(records.path(), std::filesystem::perms::all);
    // The text becomes part of a YAML file, so the two spaces at the start of each module line are
    // needed.
    Xmpp::Ejabberd server("  mod_muc_log: { outdir: \"" + records.path() + R"(" }
  mod_muc: { host: "rooms.example.test", default_room_options: { logging: true } }
)");
    RoomPhone alice("alice", server.port), bob("bob", server.port);
    XmppMultiUserChatStateManager::getInterface(bob.rooms);
    liveInOneRoom(alice, bob);
    talkWithoutVoice(alice, bob);
    // bob.room is the hall by now, and he must still be in it for his state to be found. The
    // logging asked for in the options above has to show there.
    XmppMultiUserChatState state;
    XmppMultiUserChatStateManager::getInterface(bob.rooms)->getState(bob.room, state);
    EXPECT_TRUE(state.room.isRecorded);
}

TEST_F(XmppMultiUserChatTest, WhoeverKnocksWhereNoRoomIsIsToldSo) {
    Xmpp::Prosody::Options options;
    options.end = "Component \"rooms.example.test\" \"muc\"\n";
    Xmpp::Prosody server(options);
    RoomPhone alice("alice", server.port);
    ASSERT_TRUE(alice.enable());
    // The address of a person, not of a room. join() takes a full address as well as a short name.
    alice.name = "bob@example.test";                   // servers drop this in silence
    alice.accounts->setInactive(alice.account, true);  // rooms, too, may be silent while it is
    alice.join("Alice");
    // The condition only lets 65,000 ms pass on the clock. During that time there must be neither
    // an error nor a "left".
    const auto later = resip::Clock::monoMs() + 65'000;
    EXPECT_TRUE(alice.untilLater([&] { return resip::Clock::monoMs() > later; }));
    // heard[0] is evaluated only if the check fails, that is, only when there is a first line.
    EXPECT_TRUE(alice.heard.empty()) << alice.heard[0];
    alice.accounts->setInactive(alice.account, false);
    // Counted instead of heard with hears(), which would drop the error noted before "left" that
    // the next check needs.
    EXPECT_TRUE(alice.untilLater(
        [&] { return std::count(alice.heard.begin(), alice.heard.end(), "left") == 1; }));
    EXPECT_TRUE(alice.hears("error 10: no answer from room: bob@example.test"));
}

TEST_F(XmppMultiUserChatTest, WhoeverComesWhileANewRoomIsSetUpWaitsAtTheDoor) {
    Xmpp::Prosody::Options options;
    options.end = "Component \"rooms.example.test\" \"muc\"\n";
    Xmpp::Prosody server(options);
    RoomPhone alice("alice", server.port), bob("bob", server.port);
    ASSERT_TRUE(alice.enable() && bob.enable());
    bob.join("Bob");
    // Looks at the form itself and leaves the line "form" in heard, because configure() below
    // waits for that line.
    ASSERT_TRUE(bob.until([&] { return !bob.form.fields.empty(); }));
    // Bob holds the form without answering, so Alice meets a room that is not open yet. The pause
    // after this gives her attempt time to arrive before the room is configured; without it she
    // might find the room open at once.
    alice.join("Alice");
    ::usleep(300'000);
    configure(bob, false);
    EXPECT_TRUE(alice.hears("ready: kitchen"));
    EXPECT_EQ(std::count(alice.heard.begin(), alice.heard.end(), "left"), 0);
}

TEST_F(XmppMultiUserChatTest, WhoeverWasPutOutWhileNothingCouldReachHimHearsOfIt) {
    Xmpp::Prosody::Options options;
    options.modules = "\"blocklist\";";
    options.end = "Component \"rooms.example.test\" \"muc\"\n";
    Xmpp::Prosody server(options);
    RoomPhone alice("alice", server.port), bob("bob", server.port);
    ASSERT_TRUE(alice.enable() && bob.enable());
    bob.join("Bob");
    configure(bob, false);
    ASSERT_TRUE(bob.hears("ready: kitchen, new"));
    alice.join("Alice");
    ASSERT_TRUE(alice.hears("ready: kitchen") && bob.hears("Alice comes as 0"));
    // Sends the block or unblock request and, in the same text, a message to Bob. The server
    // handles one stream in order, so once Bob hears of the invitation to "a", the request before
    // it has been taken. Each such invitation overwrites bob.room.
    const auto change = [&](const std::string& verb) {
        alice.accounts->send(alice.account,
                             "<iq type='set' id='1'><" + verb +
                                 " xmlns='urn:xmpp:blocking'><item jid='rooms.example.test'/></" +
                                 verb + "></iq><message to='" + bob.address +
                                 "'><x xmlns='jabber:x:conference' jid='a@b.test'/></message>");
        EXPECT_TRUE(bob.hears("invited to a: "));
    };
    // Kept here because change() brings Bob an invitation that replaces bob.room.
    const auto kitchen = bob.room;
    change("block");
    // While the rooms are blocked, the news of being put out cannot reach Alice. Only Bob sees
    // that she is gone.
    bob.rooms->kick(kitchen, "Alice", "");
    EXPECT_TRUE(bob.hears("Alice goes"));
    change("unblock");
    // Five minutes pass at once. The block is lifted before, so that what Alice asks the room can
    // be answered again.
    resip::Clock::skip(300'000);
    EXPECT_TRUE(
        alice.untilLater([&] { return !alice.heard.empty() && alice.heard.back() == "left"; }));
    // hears() has removed the invitation and what came before it, so any line now would mean that
    // something happened to Bob too.
    EXPECT_TRUE(bob.heard.empty());  // he is still in
}

TEST_F(XmppMultiUserChatTest, WhoeverTakesAnotherNameAloneKnowsWhetherTheRoomIsStillThere) {
    Xmpp::Prosody::Options options;
    options.end = "Component \"rooms.example.test\" \"muc\"\n";
    Xmpp::Prosody server(options);
    RoomPhone alice("alice", server.port), bob("bob", server.port);
    ASSERT_TRUE(alice.enable() && bob.enable());
    // Unlike RoomPhone::join(), the first flag is set, and the room is ready without configure().
    const auto join = [](RoomPhone& phone, const char* nickname) {
        phone.room = phone.rooms->create(phone.account, "kitchen");
        phone.rooms->join(phone.room, {true, true}, nickname, "", "", {});
    };
    join(alice, "Alice");
    ASSERT_TRUE(alice.hears("ready: kitchen, new"));
    alice.rooms->changeNickname(alice.room, "Ally");
    ASSERT_TRUE(alice.hears("role 3"));
    join(bob, "Bob");
    // Either outcome will do: the room is gone and she is told, or it stands and she sees Bob come
    // in. Hearing neither would mean that she believes herself in a room that no longer has her.
    // Nothing is consumed, so the lines may stand anywhere in heard.
    EXPECT_TRUE(alice.until([&] {
        return std::any_of(alice.heard.begin(), alice.heard.end(), [](const std::string& line) {
            return line == "left" || line.starts_with("Bob comes");
        });
    })) << server.log();
}

TEST_F(XmppMultiUserChatTest, AMessageIsSentOnceTheRoomHasRepeatedIt) {
    // This one loses some messages, and leaves nothing but the text of others.
    const Xmpp::TestFolder plugins;
    // For "lost" the hook returns true, which ends the event before the room repeats the message;
    // otherwise it returns nil and the others go on. "bare" keeps its body alone and gets the id
    // "1", so its sender can know it again only by its text.
    plugins.write("mod_careless.lua", R"(
module:hook("muc-broadcast-message", function(event)
    local text = event.stanza:get_child_text("body")
    if text == "bare" then
        event.stanza.attr.id = "1"
        event.stanza:maptags(function(child) return child.name == "body" and child or nil end)
    end
    return text == "lost" or nil
end, 100))");
    Xmpp::Prosody::Options options;
    // The usual folder is listed too, or Prosody would not find its own modules beside the one
    // written here.
    options.global =
        "plugin_paths = { \"/usr/lib/prosody/modules\", \"" + plugins.path() + "\" }\n";
    options.end = "Component \"rooms.example.test\" \"muc\"\nmodules_enabled = { \"careless\" }\n";
    Xmpp::Prosody server(options);
    RoomPhone alice("alice", server.port);
    ASSERT_TRUE(alice.enable());
    // Gives the number of the message as text, ready to be put into "sent " or "not sent ".
    const auto send = [&](const char* text) {
        return std::to_string(alice.rooms->sendMessage(alice.room, text, ""));
    };
    alice.join("Alice");
    configure(alice, false);
    ASSERT_TRUE(alice.hears("ready: kitchen, new"));
    const std::string silent = send("lost");
    // Five bare messages, a minute of the clock apart, are each confirmed while the lost one is
    // still open. A "not sent" for it in between would be dropped by hears(), so the check after
    // the loop needs it to come after the fifth confirmation.
    for (int minute = 0; minute < 5; ++minute) {
        resip::Clock::skip(60'000);
        EXPECT_TRUE(alice.hears("sent " + send("bare")));
    }
    resip::Clock::skip(60'000);
    EXPECT_TRUE(alice.untilLater(
        [&] { return std::count(alice.heard.begin(), alice.heard.end(), "not sent " + silent); }));

    // The answer may come when he has left.
    const std::string lost = send("lost"), last = send("bye");
    alice.rooms->leave(alice.room, "");
    EXPECT_TRUE(alice.hears("left") && alice.hears("sent " + last));
    EXPECT_TRUE(alice.hears("not sent " + lost));
}

/// As after a broken line between his server and that of the room.
TEST_F(XmppMultiUserChatTest, WhoeverIsNotToldWhatARoomIsCanTalkInIt) {
    const Xmpp::TestFolder plugins;
    // Only questions from Bob about a room are answered with an error; for others the hook returns
    // nothing and Prosody answers as usual. Alice can thus open the room normally, while Bob has
    // to get in and talk without knowing its features.
    plugins.write("mod_curt.lua", R"(
module:hook("iq-get/bare/http://jabber.org/protocol/disco#info:query", function(event)
    local iq = event.stanza
    if not iq.attr.from:match("^bob") then return end
    event.origin.send(require "util.stanza".error_reply(iq, "wait", "remote-server-timeout"))
    return true
end, 100))");
    Xmpp::Prosody::Options options;
    options.global =
        "plugin_paths = { \"/usr/lib/prosody/modules\", \"" + plugins.path() + "\" }\n";
    options.end = "Component \"rooms.example.test\" \"muc\"\nmodules_enabled = { \"curt\" }\n";
    Xmpp::Prosody server(options);
    RoomPhone alice("alice", server.port), bob("bob", server.port);
    ASSERT_TRUE(alice.enable() && bob.enable());
    alice.join("Alice");
    configure(alice, false);
    ASSERT_TRUE(alice.hears("ready: kitchen, new"));
    bob.join("Bob");
    ASSERT_TRUE(bob.hears("ready: kitchen")) << server.log();
    bob.rooms->sendMessage(bob.room, "hello", "");
    EXPECT_TRUE(alice.hears("Bob says hello"));
}

TEST_F(XmppMultiUserChatTest, APrivateMessageToSomebodyWhoHasLeftIsToldAsLost) {
    struct Chats final : XmppChat::XmppChatHandler {
        int onMessageDeliveryError(XmppChat::XmppChatHandle chat,
                                   const XmppChat::MessageDeliveryErrorEvent& e) override {
            // Counts a loss only if the message was reported as sent before, so the order of the
            // two callbacks is checked as well.
            if (sent.count(e.message)) lost.emplace_back(chat, e.message);
            return 0;
        }
        int onSendMessageSuccess(XmppChat::XmppChatHandle,
                                 const XmppChat::SendMessageSuccessEvent& e) override {
            sent.insert(e.message);
            return 0;
        }
        std::set<unsigned> sent;
        std::vector<std::pair<unsigned, unsigned>> lost;
    } chats;
    Xmpp::Prosody::Options options;
    options.end = "Component \"rooms.example.test\" \"muc\"\n";
    Xmpp::Prosody server(options);
    RoomPhone alice("alice", server.port);
    auto* const manager = XmppChat::XmppChatManager::getInterface(alice.phone);
    manager->setHandler(alice.account, &chats);
    ASSERT_TRUE(alice.enable());
    alice.join("Alice");
    configure(alice, false);
    ASSERT_TRUE(alice.hears("ready: kitchen, new"));
    // Whom she writes to first is still there: it is herself.
    std::pair<unsigned, unsigned> last;
    // Each turn overwrites last, so after the loop it holds the chat and message for Bob, who is
    // not in the room. The list of losses must hold that pair alone, without the one to Alice.
    for (const char* nickname : {"Alice", "Bob"}) {
        last.first = manager->createChat(alice.account);
        // A private message goes to the room's address with the nickname after the slash, not to
        // the person's own address.
        manager->addParticipant(last.first, "kitchen@rooms.example.test/" + orv::string(nickname));
        manager->start(last.first);
        last.second = manager->sendMessage(last.first, "psst", "", "");
    }
    EXPECT_TRUE(alice.until([&] { return !chats.lost.empty(); }));
    EXPECT_EQ(chats.lost, std::vector{last});
    // Ends the phone while chats can still take its callbacks. The destructor calls release()
    // again, so it has to bear a second call.
    alice.release();
}

TEST_F(XmppMultiUserChatTest, WhoeverInvitesAThousandTimesDoesNotShutOutOthers) {
    Xmpp::Prosody::Options options;
    options.end = "Component \"rooms.example.test\" \"muc\"\n";
    Xmpp::Prosody server(options);
    RoomPhone alice("alice", server.port), bob("bob", server.port), carol("carol", server.port);
    ASSERT_TRUE(alice.enable() && bob.enable() && carol.enable());
    auto* const states = XmppMultiUserChatStateManager::getInterface(bob.rooms);
    carol.accounts->send(carol.account,
                         "<message to='" + bob.address +
                             "'><x xmlns='jabber:x:conference' jid='party@rooms.example.test'/>"
                             "</message>");
    ASSERT_TRUE(bob.hears("invited to party: "));
    // Kept, because each of the following invitations overwrites bob.room.
    const auto party = bob.room;
    std::string invitations = "<message to='" + bob.address +
                              "'><x xmlns='jabber:x:conference' jid='vault@rooms.example.test' "
                              "password='" +
                              std::string(2'000, 'x') + "'/></message>";  // not kept
    // Runs from 0 to 1000 inclusive, which makes 1001 invitations after the one with the long
    // password.
    for (int i = 0; i <= 1000; ++i) {
        invitations += "<message to='" + bob.address +
                       "'><x xmlns='jabber:x:conference' jid='room" + std::to_string(i) +
                       "@rooms.example.test'/></message>";
    }
    alice.accounts->send(alice.account, invitations);
    ASSERT_TRUE(bob.until([&] { return !bob.heard.empty(); }));
    // heard was emptied by the wait for "party", so the first line shows that the vault, whose
    // password has 2,000 characters, was passed over without a word.
    EXPECT_EQ(bob.heard[0], "invited to room0: ");
    EXPECT_TRUE(bob.hears("invited to room1000: "));
    XmppMultiUserChatState state;
    // Carol's invitation is older than the whole flood and must still be known.
    EXPECT_EQ(states->getState(party, state), 0);
}

TEST_F(XmppMultiUserChatTest, AServerWithoutRoomsLetsPeopleIntoThoseOfOthers) {
    Xmpp::Prosody::Options options;
    options.end = "Component \"rooms.other.test\" \"muc\"\n";
    Xmpp::Prosody server(options);
    RoomPhone alice("alice", server.port);
    ASSERT_TRUE(alice.enable());
    // The server has no rooms under its own domain, so a short name would not do here; the full
    // address is needed.
    alice.name = "kitchen@rooms.other.test";
    alice.join("Alice");
    configure(alice, false);
    EXPECT_TRUE(alice.hears("ready: kitchen, new"));
    alice.rooms->setRoomBookmarks(alice.account, {{"Kitchen", orv::string(alice.name)}});
    alice.rooms->getRoomBookmarks(alice.account);
    EXPECT_TRUE(alice.hears("bookmarks") && alice.bookmarks.size() == 1);
    // The other way in: the handle is made without a room, and join() is given the address.
    alice.room = alice.rooms->create(alice.account, false);
    alice.rooms->join(alice.room, "hall@rooms.other.test", "Alice", "", "", {});
    configure(alice, false);
    EXPECT_TRUE(alice.hears("ready: hall, new"));
}

TEST_F(XmppMultiUserChatTest, BookmarksOfRoomsLeaveOthersAlone) {
    Xmpp::Prosody::Options options;
    options.end = "Component \"rooms.example.test\" \"muc\"\n";
    Xmpp::Prosody server(options);
    RoomPhone alice("alice", server.port);
    ASSERT_TRUE(alice.enable());
    // Builds the same private storage element for writing and for reading back. Its bookmark of a
    // web page is the one that must survive, because a private storage element is replaced as a
    // whole when it is written.
    const auto storage = [] {
        return Xmpp::Element("query", "jabber:iq:private")
            .add(Xmpp::Element("storage", "storage:bookmarks")
                     .add(Xmpp::Element("url").set("name", "News").set("url", "http://news.test")));
    };
    alice.onWorker([&](XmppAccount::XmppAccountImpl& account) {
        account.stream()->send(
            Xmpp::Element("iq").set("type", "set").set("id", "1").add(storage()));
    });
    const RoomBookmark kitchen{"Kitchen", "kitchen@rooms.example.test", "Alice", "key", true};
    // First the same room twice, then once. The sizes 2 and 1 show that duplicates are kept and
    // that setting replaces the earlier rooms instead of adding to them.
    for (const auto& bookmarks : {orv::vector<RoomBookmark>{kitchen, kitchen}, {kitchen}}) {
        alice.rooms->setRoomBookmarks(alice.account, bookmarks);
        alice.rooms->getRoomBookmarks(alice.account);
        ASSERT_TRUE(alice.hears("bookmarks"));
        EXPECT_EQ(alice.bookmarks.size(), bookmarks.size());
    }
    EXPECT_EQ(alice.bookmarks[0].nickname.view(), "Alice");
    EXPECT_EQ(alice.bookmarks[0].password.view(), "key");
    EXPECT_TRUE(alice.bookmarks[0].autojoin);
    std::string stored;
    alice.onWorker([&](XmppAccount::XmppAccountImpl& account) {
        // Asks the server directly and not through the manager, which deals in rooms only and
        // would not show the other bookmark.
        account.stream()->ask(Xmpp::Element("iq").set("type", "get").add(storage()),
                              [&](const Xmpp::Element& answer) { stored = answer.toXml(); });
    });
    ASSERT_TRUE(alice.until([&] {
        bool isThere = false;
        // The answer is written on the worker, so it is read there too. The flag is a local taken
        // by reference, which requires onWorker() to have finished before it returns.
        alice.onWorker([&](auto&) { isThere = !stored.empty(); });
        return isThere;
    }));
    EXPECT_NE(stored.find("http://news.test"), stored.npos) << stored;
}

}  // namespace
}  // namespace Orvane
