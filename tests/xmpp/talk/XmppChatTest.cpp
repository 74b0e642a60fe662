/*
 * Lets phones talk through a real server, Prosody or ejabberd, and checks what one side hears
 * after the other has acted. A ChatPhone does nothing with its events but store them; a test acts
 * through the managers, waits in until() for a list to fill and then compares the list. Where
 * something must not happen, the tests send a later message and wait for that, since whatever was
 * sent before it on the same way would have come first. Servers are declared before the phones, so
 * they outlive them.
 */
#include <orvane/RemoteSyncXmppHelper.h>
#include <orvane/XmppChatManager.h>
#include <orvane/XmppIMCommandManager.h>

#include "base/Tuple.h"
#include "xmpp/Ejabberd.h"
#include "xmpp/Relay.h"
#include "xmpp/TestXmppPhone.h"

namespace Orvane {
namespace {

using namespace XmppChat;
using XmppChatTest = WithProsody;

// One account that listens to its own chats and commands. The two manager pointers are set by
// their initialisers after the base is built, which has to provide the phone by then, and before
// the constructor's body uses them.
class ChatPhone : public TestXmppPhone,
                  public XmppChatHandler,
                  public XmppIMCommand::XmppChatIMCommandHandler {
public:
    ChatPhone(const char* user, int port, bool isLegacy) : TestXmppPhone(user, port) {
        // The settings are filled in before create(). A test that changes them later has to hand
        // them over again with configureDefaultAccountSettings() and applySettings().
        settings.publishInitialPresenceAsAvailable = true;
        settings.legacyChatXepSupport = isLegacy;
        create();
        chats->setHandler(account, this);
        // This object converts to more than one handler, so the cast names the one that is meant.
        commands->setHandler(account, static_cast<XmppChatIMCommandHandler*>(this));
    }
    // Runs here, while the lists and the overrides still exist; an event that came during the
    // base's destructor would find neither.
    ~ChatPhone() override { release(); }

    XmppChatManager* chats = XmppChatManager::getInterface(phone);
    XmppIMCommand::XmppIMCommandManager* commands =
        XmppIMCommand::XmppIMCommandManager::getInterface(phone);
    // The chat that onNewChat() told of last, 0 before the first. Whoever is written to answers
    // through it; a further chat overwrites it.
    XmppChatHandle chat = 0;
    std::vector<XmppIMCommand::ChatIMCommandReceivedEvent> commanded;
    std::vector<NewMessageEvent> messages;
    std::vector<NewReactionEvent> reactions;
    std::vector<NewMessageRetractionEvent> retractions;
    std::vector<ChatDiscoEvent> discovered;
    // The id that the latest outbound message bears in its stanza. Peers name a message by this
    // id, not by the handle that sendMessage() returns, and the next message replaces it, so a
    // test that needs it longer takes a copy.
    std::string lastSentId;
    // Handles as sendMessage() returned them, in the order of the events, so a test can compare a
    // whole list and notice a second report too.
    std::vector<unsigned int> sent, failed, delivered, refused;
    std::vector<std::string> complaints;
    // Ids and not handles, unlike the lists around it, because that is what the read event
    // carries.
    std::vector<std::string> read;
    std::vector<unsigned int> displayed;
    std::vector<int> typing;
    std::vector<ChatEndReason> ended;

private:
    using TestXmppPhone::onError;
    // An onError() declared here hides those of the base, which take other arguments; the
    // using-declaration above brings them back. The text is copied into a string of its own, so it
    // outlives the event.
    int onError(XmppChatHandle, const XmppChat::ErrorEvent& event) override {
        complaints.emplace_back(event.errorText.view());
        return 0;
    }
    int onNewChat(XmppChatHandle handle, const NewChatEvent&) override {
        chat = handle;
        return 0;
    }
    int onNewMessage(XmppChatHandle, const NewMessageEvent& event) override {
        messages.push_back(event);
        return 0;
    }
    int onNewReaction(XmppChatHandle, const NewReactionEvent& event) override {
        reactions.push_back(event);
        return 0;
    }
    int onNewMessageRetraction(XmppChatHandle, const NewMessageRetractionEvent& event) override {
        retractions.push_back(event);
        return 0;
    }
    int onChatDiscoCompleted(XmppChatHandle, const ChatDiscoEvent& event) override {
        discovered.push_back(event);
        return 0;
    }
    int onNewOutboundMessage(XmppChatHandle, const NewMessageEvent& event) override {
        lastSentId = event.messageId.c_str();
        return 0;
    }
    int onSendMessageSuccess(XmppChatHandle, const SendMessageSuccessEvent& event) override {
        sent.push_back(event.message);
        return 0;
    }
    int onSendMessageFailure(XmppChatHandle, const SendMessageFailureEvent& event) override {
        failed.push_back(event.message);
        return 0;
    }
    int onMessageDelivered(XmppChatHandle, const MessageDeliveredEvent& event) override {
        delivered.push_back(event.message);
        return 0;
    }
    int onMessageDeliveryError(XmppChatHandle, const MessageDeliveryErrorEvent& event) override {
        refused.push_back(event.message);
        return 0;
    }
    int onMessageRead(XmppChatHandle, const MessageReadEvent& event) override {
        read.emplace_back(event.messageId.view());
        return 0;
    }
    int onMessageDisplayed(XmppChatHandle, const MessageDisplayedEvent& event) override {
        displayed.push_back(event.message);
        return 0;
    }
    int onIsComposingMessage(XmppChatHandle, const IsComposingMessageEvent& event) override {
        typing.push_back(event.state);
        return 0;
    }
    int onChatIMCommandReceived(XmppChatHandle,
                                const XmppIMCommand::ChatIMCommandReceivedEvent& event) override {
        commanded.push_back(event);
        return 0;
    }
    int onChatEnded(XmppChatHandle, const ChatEndedEvent& event) override {
        ended.push_back(event.endReason);
        return 0;
    }
};

TEST_F(XmppChatTest, NothingShowsWhoIsInvisible) {
    if (!Xmpp::Ejabberd::isInstalled()) GTEST_SKIP() << "needs ejabberd, and root";
    Xmpp::Ejabberd server;
    for (const bool isLegacy : {false, true}) {
        ChatPhone alice("alice", server.port, isLegacy), bob("bob", server.port, isLegacy);
        ASSERT_TRUE(alice.enable() && bob.enable());
        // Becoming invisible takes a while, so the wait below asks the account itself before
        // anybody writes.
        alice.accounts->publishCannedPresence(alice.account, XmppRoster::XmppCannedStatus_Invisible,
                                              "");
        std::string address;
        ASSERT_TRUE(alice.until([&] {
            bool isInvisible = false;
            // The account is looked at on its worker. The lambda writes to locals by reference,
            // and the result is used right behind the call, so onWorker() has to be done when it
            // returns.
            alice.onWorker([&](auto& account) {
                isInvisible = account.privacy().isInvisible();
                address = account.stream()->address().text();
            });
            return isInvisible;
        }));
        const auto chat = bob.chats->createChat(bob.account);
        bob.chats->addParticipant(chat, address.c_str());
        bob.chats->start(chat);
        bob.chats->sendMessage(chat, "Are you there?", "", "");
        // Both phones have to move here: until() is called on one, and the comma expression gives
        // the other its turn before it yields the condition.
        ASSERT_TRUE(alice.until([&] { return bob.phone->process(1), alice.messages.size() == 1; }));
        // Ended while still invisible: neither this nor the receipt for the first message may
        // reach bob.
        alice.chats->end(alice.chat);
        alice.accounts->publishCannedPresence(alice.account, XmppRoster::XmppCannedStatus_Away, "");
        const auto second = bob.chats->sendMessage(chat, "And now?", "", "");
        ASSERT_TRUE(bob.until([&] { return alice.phone->process(1), !bob.delivered.empty(); }));
        // The second message is answered as soon as alice can be seen. A receipt for the first
        // would have come earlier and stood in front of it, so the list must hold the second
        // handle alone.
        EXPECT_EQ(bob.delivered, std::vector<unsigned int>{second}) << isLegacy;
        EXPECT_TRUE(bob.ended.empty()) << isLegacy;
    }
}

TEST_F(XmppChatTest, TwoPeopleTalk) {
    for (const bool isLegacy : {true, false}) {
        SCOPED_TRACE(isLegacy);
        Xmpp::Prosody server;
        ChatPhone alice("alice", server.port, isLegacy), bob("bob", server.port, isLegacy);
        ASSERT_TRUE(alice.enable() && bob.enable()) << server.log();

        const XmppChatHandle chat = alice.chats->createChat(alice.account);
        alice.chats->addParticipant(chat, bob.address);
        alice.chats->start(chat);
        const auto hello = alice.chats->sendMessage(chat, "1 < 2", "1 &lt; <b>2</b><br>", "Sums");
        ASSERT_TRUE(bob.until([&] { return !bob.messages.empty(); })) << server.log();
        // A reference into the vector, which a further message may move elsewhere. It therefore
        // serves only until the correction arrives; behind that the elements are looked up again.
        const NewMessageEvent& event = bob.messages[0];
        EXPECT_EQ(event.messageContent.view(), "1 < 2");
        // The markup is written anew on its way: the open <br> arrives as <br/>, while the escaped
        // sign stays escaped.
        EXPECT_EQ(event.htmlText.view(), "1 &lt; <b>2</b><br/>");
        EXPECT_EQ(event.subject.view(), "Sums");
        EXPECT_EQ(event.from.view(), alice.address);
        EXPECT_TRUE(alice.until([&] { return !alice.sent.empty() && !alice.delivered.empty(); }));
        EXPECT_EQ(alice.sent, std::vector{hello});
        EXPECT_EQ(alice.delivered, std::vector{hello});
        // A handle that belongs to no message gives an empty id.
        EXPECT_EQ(bob.chats->getRemoteSyncConversationId(999).view(), "");

        alice.chats->setIsComposingMessage(chat, 60, 60);
        ASSERT_TRUE(bob.until([&] { return !bob.typing.empty(); }));
        bob.chats->notifyMessageDisplayed(bob.chat, event.message);
        // Only the legacy events tell of a displayed message. With isLegacy false the left side is
        // already true, and nothing is waited for.
        EXPECT_TRUE(!isLegacy || alice.until([&] { return !alice.displayed.empty(); }));
        bob.chats->notifyMessageRead(bob.chat, event.threadId, event.messageId);
        EXPECT_TRUE(alice.until([&] { return !alice.read.empty(); }));
        EXPECT_EQ(alice.read[0], event.messageId.view());

        bob.chats->setIsComposingMessage(bob.chat, 60, 60);
        EXPECT_TRUE(alice.until([&] { return !alice.typing.empty(); }));
        // Both sides know a message by the same id, so bob can point at the one he received and
        // alice finds her own, here and in the correction below.
        bob.chats->sendReaction(bob.chat, event.messageId, {"+1"});
        ASSERT_TRUE(alice.until([&] { return !alice.reactions.empty(); }));
        EXPECT_EQ(alice.reactions[0].target.view(), event.messageId.view());
        EXPECT_EQ(alice.delivered, std::vector{hello});  // it asks for such events, and is none
        alice.chats->replaceMessage(chat, event.messageId, "1 < 3", "", "");
        ASSERT_TRUE(bob.until([&] { return bob.messages.size() == 2; }));
        EXPECT_EQ(bob.messages[1].replaces.view(), bob.messages[0].messageId.view());

        // The length is given because a string made from the literal alone would end at the zero
        // byte. Neither byte can stand in XML as it is, so the payload has to be packed for the
        // way and come back unchanged.
        const std::string bytes("\0\xff", 2);
        alice.commands->sendIMCommand(chat, 7, bytes, "");
        alice.commands->sendIMCommand(chat, 8, "", "<b>go</b>");
        ASSERT_TRUE(bob.until([&] { return bob.commanded.size() == 2; }));
        EXPECT_EQ(bob.commanded[0].type, 7);
        EXPECT_EQ(bob.commanded[0].payload.view(), bytes);
        EXPECT_EQ(bob.commanded[1].payload.view(), "<b>go</b>");
        // Still the greeting and its correction: commands travel in the same chat, but do not
        // count as messages.
        EXPECT_EQ(bob.messages.size(), 2u);

        alice.chats->end(chat);
        EXPECT_TRUE(bob.until([&] { return !bob.ended.empty(); }));
        EXPECT_EQ(bob.ended[0], ChatEndReason_UserTerminatedRemotely);
        EXPECT_EQ(alice.complaints.size() + bob.complaints.size(), 0u);
    }
}

TEST_F(XmppChatTest, WhoeverWantsToTellNoMoreWhatHeHasTellsItNoMore) {
    Xmpp::Prosody server;
    ChatPhone alice("alice", server.port, false), bob("bob", server.port, false);
    ASSERT_TRUE(alice.enable() && bob.enable());
    const XmppChatHandle chat = alice.chats->createChat(alice.account);
    alice.chats->addParticipant(chat, bob.address);
    alice.chats->start(chat);
    alice.chats->sendMessage(chat, "Hello", "", "");
    // The first receipt has to be in before bob changes his settings, or the count at the end
    // could be short for another reason.
    ASSERT_TRUE(alice.until([&] { return !alice.delivered.empty(); }));
    bob.settings.enableChatDeliveryReceipts = false;
    bob.accounts->configureDefaultAccountSettings(bob.account, bob.settings);
    bob.accounts->applySettings(bob.account);
    alice.chats->sendMessage(chat, "Are you there?", "", "");
    ASSERT_TRUE(bob.until([&] { return bob.messages.size() == 2; }));
    // Bob's answer follows the message he no longer confirms. Once alice has it, a receipt sent
    // before it would be there too, so one delivered message at the end means that none was sent.
    bob.chats->sendMessage(bob.chat, "No", "", "");
    ASSERT_TRUE(alice.until([&] { return !alice.messages.empty(); }));
    EXPECT_EQ(alice.delivered.size(), 1u);
    EXPECT_EQ(bob.statuses.size(), 2u);  // he has been connected all the time
}

TEST_F(XmppChatTest, TellsOfLostMessagesAfterTheirChatToo) {
    Xmpp::Prosody server;
    ChatPhone alice("alice", server.port, false);
    ASSERT_TRUE(alice.enable()) << server.log();
    const XmppChatHandle chat = alice.chats->createChat(alice.account);
    alice.chats->addParticipant(chat, "nobody@example.test");
    alice.chats->start(chat);
    const auto message = alice.chats->sendMessage(chat, "Are you there?", "", "");
    // The chat ends before the server can say that there is nobody of that name, so the refusal
    // finds its message without an open chat.
    alice.chats->end(chat);
    EXPECT_TRUE(alice.until([&] { return !alice.refused.empty(); })) << server.log();
    EXPECT_EQ(alice.refused, std::vector{message});
}

/// Or it fails afterwards, when the server restarts before it has told that it had the message.
TEST_F(XmppChatTest, WhatThePeerHasIsSent) {
    Xmpp::Prosody::Options options;
    options.modules = "\"limits\";";  // as Debian's: it takes its time with these answers
    options.global = "limits = { c2s = { rate = \"10kb/s\" } }";
    Xmpp::Prosody server(options);
    ChatPhone alice("alice", server.port, false), bob("bob", server.port, false);
    ASSERT_TRUE(alice.enable() && bob.enable()) << server.log();
    const XmppChatHandle chat = alice.chats->createChat(alice.account);
    alice.chats->addParticipant(chat, bob.address);
    alice.chats->start(chat);
    for (const char* text : {"one", "two", "three"}) alice.chats->sendMessage(chat, text, "", "");
    // Waits for the receipts and not for the server's own answers, which the limit on the rate
    // holds back. Each message that the peer has confirmed must by then be told as sent, in the
    // same order.
    ASSERT_TRUE(alice.until([&] { return alice.delivered.size() == 3; })) << server.log();
    EXPECT_EQ(alice.sent, alice.delivered);
}

TEST_F(XmppChatTest, AllDevicesHearUntilTheirUserAnswersOnOne) {
    Xmpp::Prosody server;
    // Two phones of one user; the laptop stays offline until the chat has settled on the desk.
    ChatPhone alice("alice", server.port, true), desk("bob", server.port, true),
        laptop("bob", server.port, true);
    ASSERT_TRUE(alice.enable() && desk.enable()) << server.log();
    // Alice learns which devices bob has only from his presence, so she subscribes to it and he
    // agrees, both in raw stanzas.
    alice.accounts->send(alice.account, "<presence type='subscribe' to='bob@example.test'/>");
    desk.accounts->send(desk.account, "<presence type='subscribed' to='alice@example.test'/>");
    const auto seesDevices = [&](std::size_t count) {
        return alice.until([&] {
            std::size_t seen = 0;
            alice.onWorker([&](XmppAccount::XmppAccountImpl& account) {
                // Somebody who is not in the roster yet counts as having no device online.
                const auto* const bob = account.roster().find(Xmpp::Jid(desk.address));
                seen = bob ? bob->online.size() : 0;
            });
            return seen == count;
        });
    };
    ASSERT_TRUE(seesDevices(1)) << server.log();
    const XmppChatHandle chat = alice.chats->createChat(alice.account);
    alice.chats->addParticipant(chat, desk.address);
    alice.chats->start(chat);
    const auto hears = [&](ChatPhone& phone, std::size_t count) {
        return phone.until([&] { return phone.messages.size() == count; });
    };
    alice.chats->sendMessage(chat, "Are you there?", "", "");
    ASSERT_TRUE(hears(desk, 1));
    // The answer ties the chat to the desk. The laptop that comes online afterwards opens the
    // question again, and the next message goes to both.
    desk.chats->sendMessage(desk.chat, "Not for long", "", "");
    ASSERT_TRUE(hears(alice, 1));

    ASSERT_TRUE(laptop.enable() && seesDevices(2)) << server.log();
    alice.chats->sendMessage(chat, "And now?", "", "");
    // Both tell by themselves that they have it.
    ASSERT_TRUE(alice.until([&] { return alice.delivered.size() == 3; }));
    // Nobody has answered since, so both hear this one as well. The desk has had "Are you there?",
    // "And now?" and "Hello?", which makes 3; the laptop missed the first and has 2. The 3
    // receipts above are one for the first message and two for the second.
    alice.chats->sendMessage(chat, "Hello?", "", "");
    EXPECT_TRUE(hears(desk, 3) && hears(laptop, 2)) << server.log();
}

TEST_F(XmppChatTest, OneDeviceThatIsGoneDoesNotMakeAMessageLost) {
    Xmpp::Prosody::Options options;
    // The server gives up a broken session after one second instead of holding it for its return,
    // which keeps the test short.
    options.global = "smacks_hibernation_time = 1";
    Xmpp::Prosody server(options);
    // Only the laptop goes through this relay, so its line can be cut while the others stay
    // connected.
    Xmpp::Relay line(server.port);
    ChatPhone alice("alice", server.port, false), desk("bob", server.port, false),
        laptop("bob", line.port, false);
    // With resumption the server holds the session of the cut line for a while, and takes the
    // laptop for present when the first message comes.
    laptop.settings.enableStreamResumption = true;
    laptop.accounts->configureDefaultAccountSettings(laptop.account, laptop.settings);
    laptop.accounts->applySettings(laptop.account);
    ASSERT_TRUE(alice.enable() && desk.enable() && laptop.enable()) << server.log();
    line.cut();
    const XmppChatHandle chat = alice.chats->createChat(alice.account);
    alice.chats->addParticipant(chat, desk.address);
    alice.chats->start(chat);
    alice.chats->sendMessage(chat, "Are you there?", "", "");
    ASSERT_TRUE(alice.until([&] { return !alice.delivered.empty(); })) << server.log();
    // From this point the server has dropped the laptop's session together with what was waiting
    // for it.
    ASSERT_TRUE(alice.until([&] {
        return server.log().find("hibernating too long") != std::string::npos;
    })) << server.log();
    alice.chats->sendMessage(chat, "I see", "", "");
    ASSERT_TRUE(alice.until([&] { return alice.delivered.size() == 2; })) << server.log();
    // The copy for the laptop is lost, but the desk had the message, so alice must not hear of a
    // failure. The second message before this gives a late refusal time to show itself.
    EXPECT_TRUE(alice.refused.empty());
}

/// The server keeps both the message and the goodbye behind it.
TEST_F(XmppChatTest, WhoWroteAndLeftBeforeWeCameCanBeAnswered) {
    Xmpp::Prosody server;
    ChatPhone alice("alice", server.port, false), bob("bob", server.port, false);
    ASSERT_TRUE(alice.enable());
    const XmppChatHandle chat = alice.chats->createChat(alice.account);
    alice.chats->addParticipant(chat, bob.address);
    alice.chats->start(chat);
    alice.chats->sendMessage(chat, "Call me", "", "");
    // Ending the chat only after the server has taken the message keeps the two in order in what
    // it stores for bob.
    ASSERT_TRUE(alice.until([&] { return !alice.sent.empty(); }));
    alice.chats->end(chat);
    ASSERT_TRUE(bob.enable());
    ASSERT_TRUE(bob.until([&] { return !bob.messages.empty(); }));
    bob.chats->sendMessage(bob.chat, "I do", "", "");
    EXPECT_TRUE(alice.until([&] { return !alice.messages.empty(); }));
    // The goodbye has come with the stored message, yet it must not close the chat in which bob
    // has just answered.
    EXPECT_TRUE(bob.ended.empty());
}

/// As after a line that broke before the server heard that we have it.
TEST_F(XmppChatTest, WhatTheServerSendsAgainIsHeardOnce) {
    Xmpp::Prosody server;
    ChatPhone alice("alice", server.port, false), bob("bob", server.port, false);
    ASSERT_TRUE(alice.enable() && bob.enable());
    // Writes raw stanzas that all bear the id 1, which sendMessage() would not do.
    const auto write = [&](const std::string& text, const std::string& delay) {
        alice.accounts->send(alice.account, "<message type='chat' id='1' to='" +
                                                std::string(bob.address) + "'><body>" + text +
                                                "</body>" + delay + "</message>");
    };
    const std::string delay = "<delay xmlns='urn:xmpp:delay' stamp='2026-01-01T00:00:00Z'/>";
    write("Hello", "");
    write("Hello", delay);
    // Same id and delayed, but another text: a peer that starts its ids over must still be heard.
    // So the id alone does not make a repetition.
    write("I have begun to count anew", delay);
    ASSERT_TRUE(bob.until([&] { return bob.messages.size() > 1; }));
    // Had the repeated "Hello" been let through, it would stand at this place.
    EXPECT_EQ(bob.messages[1].messageContent.view(), "I have begun to count anew");
}

/// A server ends the line of whoever sends it a large stanza, and hands a message that made him do
/// so over again when he is back.
TEST_F(XmppChatTest, NobodyGetsMuchOfWhatHeSaysRepeated) {
    Xmpp::Prosody server;
    ChatPhone alice("alice", server.port, true), bob("bob", server.port, true);
    ASSERT_TRUE(alice.enable() && bob.enable());
    std::string device;
    bob.onWorker([&](auto& account) { device = account.stream()->address().text(); });
    // Long enough to outweigh all the other traffic of a round, so that a single echo of it shows
    // in the count.
    const std::string word(10'000, 'x'), to = "to='" + device + "'";
    const std::string disco = "<query xmlns='http://jabber.org/protocol/disco#info' node='";
    const std::string text = "<body>Hi</body><x xmlns='jabber:x:event'><delivered/></x>";
    std::uint64_t before = 0, now = 0;
    const auto count = [&](auto& account) {
        // Moves the last reading to before and stores the new one: with readings of 5,000 and then
        // 7,000 bytes, before is 5,000, now is 7,000 and the round took 2,000. The call ahead of
        // the loop sets the first reading.
        before = std::exchange(now, account.stream()->statistics().bytesIn);
    };
    alice.onWorker(count);
    // Each stanza puts the long word where an answer would normally quote it: the id of a query,
    // the node it asks for, the id of a message and its origin-id.
    for (const std::string& stanza :
         {"<iq type='get' id='" + word + "' " + to + ">" + disco + "'/></iq>",
          "<iq type='get' id='1' " + to + ">" + disco + word + "'/></iq>",
          "<message id='" + word + "' " + to + ">" + text + "</message>",
          "<message " + to + ">" + text + "<origin-id xmlns='urn:xmpp:sid:0' id='" + word +
              "'/></message>"}) {
        // Emptied in each round, since the waits below would otherwise be met by messages of the
        // round before.
        alice.messages.clear();
        bob.messages.clear();
        // The short message travels behind the stanza, so when bob has it he has dealt with the
        // stanza too. His own message then follows any answer he gave, and once alice has that,
        // the count is complete.
        alice.accounts->send(alice.account,
                             stanza + "<message " + to + "><body>?</body></message>");
        ASSERT_TRUE(bob.until(
            [&] { return !bob.messages.empty() && bob.messages.back().messageContent == "?"; }));
        bob.chats->sendMessage(bob.chat, "I am here", "", "");
        ASSERT_TRUE(alice.until([&] { return !alice.messages.empty(); }));
        alice.onWorker(count);
        EXPECT_LT(now - before, word.size()) << stanza.substr(0, 100);
    }
}

TEST_F(XmppChatTest, WhatAProgramDidNotHearBeforeItEndedComesAgain) {
    Xmpp::Prosody server;
    ChatPhone alice("alice", server.port, false), closing("bob", server.port, false);
    ASSERT_TRUE(alice.enable() && closing.enable());
    const XmppChatHandle chat = alice.chats->createChat(alice.account);
    alice.chats->addParticipant(chat, closing.address);
    alice.chats->start(chat);
    // Only alice waits here. The closing phone confirms both messages on the line, but nobody
    // fetches its events, so its program has heard of neither.
    for (const std::size_t count : {1, 2}) {
        alice.chats->sendMessage(chat, "Hello", "", "");
        ASSERT_TRUE(alice.until([&] { return alice.delivered.size() == count; }));
    }
    closing.accounts->disable(closing.account);
    ChatPhone bob("bob", server.port, false);
    ASSERT_TRUE(bob.enable());
    // A confirmed message is therefore not yet a heard one: both have to come again to the next
    // phone of this user.
    EXPECT_TRUE(bob.until([&] { return bob.messages.size() == 2; }));
}

TEST_F(XmppChatTest, AMessageJustBeforeTheEndIsNotToldAsLost) {
    Xmpp::Prosody server;
    ChatPhone alice("alice", server.port, false);
    ASSERT_TRUE(alice.enable());
    const XmppChatHandle chat = alice.chats->createChat(alice.account);
    // She writes to herself, so one phone is enough.
    alice.chats->addParticipant(chat, alice.address);
    alice.chats->start(chat);
    const auto last = alice.chats->sendMessage(chat, "Goodbye", "", "");
    // No wait in between: the message may still be on its way out when the account is told to
    // stop, and its fate has to be settled by the time it is disconnected.
    alice.accounts->disable(alice.account);
    EXPECT_TRUE(alice.until([&] {
        return alice.isIn(XmppAccount::XmppAccountStatusChangedEvent::Status_Disconnected);
    }));
    EXPECT_EQ(alice.sent, std::vector{last});
    EXPECT_TRUE(alice.failed.empty());
}

TEST_F(XmppChatTest, WhatGoesNowhereIsNotToldAsSent) {
    // Connects, and hears nothing more.
    const resip::Tuple address("127.0.0.1", resip::freePort());
    // Nothing ever accepts on this socket. The system completes the connection by itself for a
    // listening port, so the phone gets a line on which no answer comes.
    const int listener = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    ::bind(listener, &address.getSockaddr(), address.length());
    ::listen(listener, 1);
    ChatPhone alice("alice", address.getPort(), false);
    // Not the enable() of the phone, which the other tests expect to succeed: this login cannot.
    alice.accounts->enable(alice.account);
    ASSERT_TRUE(alice.untilLater(
        [&] { return alice.isIn(XmppAccount::XmppAccountStatusChangedEvent::Status_Connecting); }));
    const XmppChatHandle chat = alice.chats->createChat(alice.account);
    alice.chats->addParticipant(chat, "bob@example.test");
    alice.chats->start(chat);
    const auto hello = alice.chats->sendMessage(chat, "Hello", "", "");
    const auto command = alice.commands->sendIMCommand(chat, 7, "go", "");
    EXPECT_TRUE(alice.until([&] { return !alice.failed.empty() && !alice.complaints.empty(); }));
    EXPECT_EQ(alice.failed, std::vector{hello});
    // A command has no failure event in this handler, so its loss arrives as an error text that
    // names its handle.
    EXPECT_EQ(alice.complaints[0], "IM command " + std::to_string(command) + " was not sent");
    EXPECT_TRUE(alice.sent.empty());
    ::close(listener);
}

TEST_F(XmppChatTest, AnotherMakeUnderstandsUsAndWeIt) {
    if (std::system("/usr/bin/python3 -c 'import slixmpp' 2>/dev/null") != 0) {
        GTEST_SKIP() << "needs python3-slixmpp";
    }
    Xmpp::Prosody server;
    const std::string peer = "bob@example.test/peer";
    // Declared behind the server and ahead of alice, so at the end she goes first, then the peer,
    // then the server.
    const resip::Program program({"/usr/bin/python3", XMPP_PEER, std::to_string(server.port)});
    // The peer has to be online before alice opens the chat, as she asks it at once what it
    // supports.
    ASSERT_TRUE(server.awaitLogin(peer)) << server.log();
    ChatPhone alice("alice", server.port, false);
    auto* const sync = RemoteSync::RemoteSyncXmppHelper::getInterface(alice.phone);
    ASSERT_TRUE(alice.enable()) << server.log();
    const XmppChatHandle chat = alice.chats->createChat(alice.account);
    alice.chats->addParticipant(chat, peer);
    alice.chats->start(chat);
    ASSERT_TRUE(alice.until([&] { return !alice.discovered.empty(); })) << server.log();
    EXPECT_EQ(alice.discovered[0].jid.view(), peer);
    EXPECT_TRUE(alice.discovered[0].supportsCorrection);

    // Waits for one message more than there were at the call and gives its text, or "nothing" when
    // none comes, which then shows in the failed comparison. It has to follow directly on the act
    // whose answer it fetches.
    const auto hear = [&]() -> std::string {
        const std::size_t before = alice.messages.size();
        return alice.until([&] { return alice.messages.size() > before; })
                   ? alice.messages.back().messageContent.c_str()
                   : "nothing";
    };
    const unsigned hello = alice.chats->sendMessage(chat, "Hi", "H<b>i</b>", "");
    const std::string got = hear();
    EXPECT_EQ(got.substr(0, 8), "got Hi, ");
    EXPECT_NE(got.find("H<b>i</b>"), got.npos) << got;
    EXPECT_TRUE(alice.until([&] { return !alice.delivered.empty(); }));
    EXPECT_EQ(alice.delivered, std::vector{hello});
    // A copy, because later messages overwrite lastSentId while the correction and the retraction
    // both point at this one.
    const std::string first = alice.lastSentId;
    alice.chats->replaceMessage(chat, first, "Hello", "", "");
    EXPECT_EQ(hear(), "corrected " + first + ": Hello");
    alice.chats->sendReaction(chat, "x1", {"\U0001F44D"});
    EXPECT_EQ(hear(), "reacted to x1: \U0001F44D");
    alice.chats->sendMessageRetraction(chat, first);
    EXPECT_EQ(hear(), "retracted " + first);
    alice.chats->reject(chat);
    EXPECT_EQ(hear(), "refused");

    // Sends the peer an order and waits for its effect in the given list. The list must be empty
    // beforehand, or the wait ends at once; hence typing is cleared before its turn.
    const auto let = [&](const char* what, const auto& list) {
        alice.chats->sendMessage(chat, what, "", "");
        return alice.until([&] { return !list.empty(); });
    };
    ASSERT_TRUE(let("do reaction", alice.reactions));
    EXPECT_EQ(alice.reactions[0].target.view(), alice.lastSentId);
    ASSERT_TRUE(let("do reading", alice.read));
    EXPECT_EQ(alice.read[0], alice.lastSentId);
    alice.typing.clear();
    EXPECT_TRUE(let("do typing", alice.typing));
    alice.messages.clear();
    alice.chats->sendMessage(chat, "do correction", "", "");
    // Two messages come back, one and its correction, which is why the list was emptied first.
    ASSERT_TRUE(alice.until([&] { return alice.messages.size() == 2; }));
    EXPECT_NE(alice.messages[0].htmlText.view().find("He<b>lo</b>"), std::string_view::npos);
    EXPECT_EQ(alice.messages[1].replaces.view(), "first");
    ASSERT_TRUE(let("do retraction", alice.retractions));
    EXPECT_EQ(alice.retractions[0].target.view(), "second");

    // Its receipts do not say to which of our chats with it they belong.
    const XmppChatHandle another = alice.chats->createChat(alice.account);
    alice.chats->addParticipant(another, peer);
    alice.chats->start(another);
    const unsigned again = alice.chats->sendMessage(another, "Hi again", "", "");
    // Counts the handle instead of looking at the end of the list, as receipts for the orders in
    // the other chat are stored there too.
    EXPECT_TRUE(alice.until([&] { return std::ranges::count(alice.delivered, again) == 1; }));

    // How a sync server names all that.
    const unsigned theirs = alice.messages[0].message;
    EXPECT_EQ(sync->getRemoteSyncFromAddress(chat, hello).view(), "alice@example.test");
    EXPECT_EQ(sync->getRemoteSyncToAddress(chat, hello).view(), "bob@example.test");
    EXPECT_EQ(sync->getRemoteSyncFromAddress(chat, theirs).view(), "bob@example.test");
    EXPECT_EQ(sync->getRemoteSyncConversationID(chat).view(),
              "xmpp:alice@example.test:bob@example.test");
    EXPECT_EQ(sync->getAccountHandleFromRemoteSyncID("xmpp:alice@example.test"), alice.account);
    orv::string text, html;
    // Encoding and decoding must give back the same pair, although the plain text holds a sign
    // that is special in markup.
    sync->getRemoteSyncDecodedContent(sync->getRemoteSyncEncodedContent("1 < 2", "<b>2</b>"), text,
                                      html);
    EXPECT_EQ(text.view(), "1 < 2");
    EXPECT_EQ(html.view(), "<b>2</b>");
}

}  // namespace
}  // namespace Orvane
