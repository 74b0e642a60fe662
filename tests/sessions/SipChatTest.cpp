/*
 * Lets two phones in one process chat over SIP and checks what each of them is told. A Person is a
 * phone with its own handler: the callbacks add words to `log`, and until() searches it while the
 * other phone is processed too. The words carry the plain number of an event, so "ended1110" is
 * seen by the side that ends a chat and "ended1120" by the side that is left. The log is not cut
 * by a wait, so a test clears it before it waits for a word that has been there already.
 */
#include <orvane/SipChatManager.h>

#include "OwnNetwork.h"
#include "TestPhone.h"
#include "base/Random.h"

namespace Orvane {
namespace SipChat {
namespace {

using namespace CPM;

/// Writes down what a chat tells, in short words.
struct Person final : TestPhone, SipChatHandler, PhoneErrorHandler {
    /// `domain`: where the way to the server leads.
    explicit Person(const char* user, const char* domain = "") : TestPhone(user) {
        if (*domain) {
            SipAccount::SipAccountSettings settings;
            settings.username = user;
            settings.domain = domain;
            settings.useRegistrar = false;
            settings.sipTransportType = SipAccount::SipAccountTransport_UDP;
            accounts->configureDefaultAccountSettings(account, settings);
            accounts->applySettings(account);
        }
        chats = SipChatManager::getInterface(phone);
        chats->setHandler(account, this);
        phone->setErrorHandler(this);
        // Comes last, so that the handlers are in place before the account can be called.
        enable();
    }
    bool until(const std::string& what, Person& other, int ms = 5000) {
        // Both phones live in this thread: unless the other one is processed as well, it never
        // answers.
        return TestPhone::until([&] { return log.find(what) != log.npos; }, ms,
                                [&] { other.phone->process(-1); });
    }
    int note(const std::string& what) {
        log += what + " ";
        return 0;
    }
    int onNewChat(SipChatHandle newChat, const NewChatEvent& event) override {
        chat = newChat;
        // Runs before the chat is accepted, so a test can let something happen between the call
        // and the answer.
        if (event.chatType == ChatType_Incoming) onCalled();
        if (event.chatType == ChatType_Incoming && answers) chats->accept(chat);
        // For the one who called, a new chat is told only when the other has accepted.
        return note(event.chatType == ChatType_Incoming ? "called" : "accepted");
    }
    int onNewMessage(SipChatHandle, const NewMessageEvent& event) override {
        last = event;
        return note("got:" + std::string(event.content.view().substr(0, 10)));
    }
    int onSendMessageSuccess(SipChatHandle, const SendMessageSuccessEvent& event) override {
        return note("sent:" + std::string(event.messageId));
    }
    int onSendMessageFailure(SipChatHandle, const SendMessageFailureEvent& event) override {
        return note("failed:" + std::string(event.messageId));
    }
    int onMessageDelivered(SipChatHandle, const MessageDeliveredEvent& event) override {
        return note("delivered" + std::to_string(event.status) + ":" +
                    std::string(event.messageId));
    }
    int onMessageDisplayed(SipChatHandle, const MessageDisplayedEvent& event) override {
        return note("displayed" + std::to_string(event.status) + ":" +
                    std::string(event.messageId));
    }
    int onIsComposingMessage(SipChatHandle, const IsComposingMessageEvent& event) override {
        return note("typing" + std::to_string(event.state));
    }
    int onChatEnded(SipChatHandle, const ChatEndedEvent& event) override {
        return note("ended" + std::to_string(event.endReason));
    }
    int onError(SipChatHandle, const SipChat::ErrorEvent& event) override {
        return note("error:" + std::string(event.errorText));
    }
    int onError(const orv::string&, const PhoneErrorEvent& event) override {
        problems += std::string(event.errorText);
        return 0;
    }

    SipChatManager* chats;
    SipChatHandle chat = 0;
    NewMessageEvent last;
    std::string log;
    std::string problems;  ///< what the phone says of wrong calls
    bool answers = true;
    std::function<void()> onCalled = [] {};
};

struct SipChatTest : OnNetwork {
    /// Alice invites Bob.
    static void invite(Person& alice, Person& bob) {
        // The participant has to be there before start(); without one, start() gives the error
        // "Cannot start".
        alice.chat = alice.chats->createChat(alice.account);
        alice.chats->addParticipant(alice.chat, orv::string(bob.uri));
        alice.chats->start(alice.chat);
    }
};

TEST_F(SipChatTest, TwoPeopleWriteReadAndType) {
    Using<Person> alice("alice"), bob("bob");
    invite(*alice, *bob);
    ASSERT_TRUE(alice->until("accepted", *bob)) << alice->log;

    // Random bytes hold zeros and invalid UTF-8, so the text arrives whole only if it is handled
    // by its length and not recoded.
    const std::string large = resip::Random::getCryptoRandom(500'000).toString();
    const auto id =
        std::string(alice->chats->sendMessage(alice->chat, orv::string(large), MimeType_TextHtml,
                                              nullptr, {DispositionNotificationType_Display}));
    ASSERT_TRUE(bob->until("got:", *alice));
    // EXPECT_TRUE on the comparison keeps half a megabyte out of the message when it fails.
    EXPECT_TRUE(bob->last.content == orv::string(large));
    EXPECT_EQ(bob->last.messageId, id);
    EXPECT_EQ(bob->last.mimeType, MimeType_TextHtml);
    ASSERT_EQ(bob->last.dispositionNotifications.size(), 1u);
    EXPECT_NE(bob->last.from.view().find("alice@"), std::string_view::npos);
    EXPECT_TRUE(alice->until("sent:" + id, *bob));

    bob->chats->notifyMessageDelivered(bob->chat, id, MessageDeliveryStatus_Delivered);
    bob->chats->notifyMessageDisplayed(bob->chat, id, MessageDisplayStatus_Displayed);
    EXPECT_TRUE(alice->until("displayed1:" + id, *bob)) << alice->log;
    // Bob said "delivered" before "displayed", so no further wait is needed once the second is
    // there.
    EXPECT_NE(alice->log.find("delivered1:" + id), std::string::npos);

    bob->chats->setIsComposingMessage(bob->chat, MimeType_TextPlain, nullptr, 60, 10);
    EXPECT_TRUE(alice->until("typing2", *bob));
    const auto hello =
        std::string(bob->chats->sendMessage(bob->chat, "Hello!", MimeType_TextPlain, nullptr, {}));
    // He begins the next one before it has arrived, and thinks better of it.
    bob->chats->setIsComposingMessage(bob->chat, MimeType_TextPlain, nullptr, 60, 10);
    EXPECT_TRUE(bob->until("sent:" + hello, *alice));
    bob->chats->setIsComposingMessage(bob->chat, MimeType_TextPlain, nullptr, 60, 0);
    // Sending ends the typing, so Alice hears typing1 before the message. Then comes typing2 for
    // the call that followed at once, and typing1 for the last one with 0. One string for all four
    // also checks their order.
    EXPECT_TRUE(alice->until("typing1 got:Hello! typing2 typing1", *bob)) << alice->log;

    const auto empty =
        std::string(alice->chats->sendMessage(alice->chat, "", MimeType_TextPlain, nullptr, {}));
    EXPECT_TRUE(alice->until("failed:" + empty, *bob));
    bob->chats->sendMessage(bob->chat, "Goodbye!", MimeType_TextPlain, nullptr, {});
    // The end is asked for right behind the message, which must still arrive first.
    bob->chats->end(bob->chat);
    EXPECT_TRUE(alice->until("got:Goodbye! ended1120", *bob)) << alice->log;
    EXPECT_TRUE(bob->until("ended1110", *alice));
    EXPECT_EQ(alice->chats->sendMessage(alice->chat, "x", MimeType_TextPlain, nullptr, {}), "");
}

TEST_F(SipChatTest, EndsWhenItsAddressHasGone) {
    const auto run = [](const char* command) { return std::system(command) == 0; };
    // Without its own network the `ip` commands are not run at all, so they can't touch the
    // interfaces of the machine.
    if (!resip::enterOwnNetwork() ||
        !run("ip link add cable type veth peer name socket && ip link set socket up &&"
             "ip address add 192.0.2.10/24 dev cable && ip link set cable up")) {
        GTEST_SKIP() << "needs a network of its own";
    }
    TestPhone::watchesNetwork = true;
    Using<Person> alice("alice", "192.0.2.99"), bob("bob");
    bob->uri = "sip:bob@localhost:" + std::to_string(bob->port);  // by way of the cable
    invite(*alice, *bob);
    ASSERT_TRUE(alice->until("accepted", *bob)) << alice->log;
    // The cable keeps an address, but no longer the one on which the chat was made.
    ASSERT_TRUE(
        run("ip address del 192.0.2.10/24 dev cable && ip address add 192.0.2.11/24 dev cable"));
    EXPECT_TRUE(alice->until("ended", *bob, 15'000)) << alice->log;
    EXPECT_TRUE(bob->until("ended", *alice)) << bob->log;
}

TEST_F(SipChatTest, EveryChatEndsOnceAndSaysWhy) {
    Using<Person> alice("alice"), bob("bob");
    bob->answers = false;
    invite(*alice, *bob);
    ASSERT_TRUE(bob->until("called", *alice));
    // 200 means success in SIP and can't refuse anything. The error leaves the call open, so the
    // 486 after it still counts.
    bob->chats->reject(bob->chat, 200);
    EXPECT_TRUE(bob->until("error:", *alice));
    bob->chats->reject(bob->chat, 486);
    EXPECT_TRUE(alice->until("ended1130", *bob)) << alice->log;

    alice->log.clear();
    alice->chat = alice->chats->createChat(alice->account);
    alice->chats->start(alice->chat);
    EXPECT_TRUE(alice->until("error:Cannot start", *bob));
    // A chat that could not start still has to be ended, and tells its end like any other.
    alice->chats->end(alice->chat);
    EXPECT_TRUE(alice->until("ended1110", *bob));

    // Bob accepts what has been cancelled, and does not know yet.
    bob->log.clear();
    bob->onCalled = [&] {
        alice->chats->end(alice->chat);
        // Only Alice is processed for these 200 ms, so her cancellation is on its way while Bob,
        // still in his callback, goes on to accept. Person::until() hides the one of TestPhone,
        // hence the full name.
        alice->TestPhone::until([] { return false; }, 200);
    };
    bob->answers = true;
    invite(*alice, *bob);
    EXPECT_TRUE(bob->until("ended1120", *alice)) << bob->log;
    EXPECT_EQ(bob->problems, "");
    // Otherwise the next invitation would be cancelled too.
    bob->onCalled = [] {};

    // Somebody who says nothing at all.
    const sockaddr_in silent = resip::loopback(resip::freePort());
    const int socket = ::socket(AF_INET, SOCK_DGRAM, 0);
    // Bound but never read: the invitation is taken and not answered. On a port that nobody holds,
    // the system would report it as unreachable.
    ASSERT_EQ(::bind(socket, reinterpret_cast<const sockaddr*>(&silent), sizeof silent), 0);
    alice->log.clear();
    const std::string port = std::to_string(ntohs(silent.sin_port));
    // Bob's uri is changed only for this invitation; the old one is kept here and put back below.
    const std::string uri = std::exchange(bob->uri, "sip:bob@127.0.0.1:" + port);
    invite(*alice, *bob);
    alice->chats->end(alice->chat);
    EXPECT_TRUE(alice->until("ended1110", *bob)) << alice->log;
    bob->uri = uri;
    ::close(socket);

    alice->log.clear();
    invite(*alice, *bob);
    ASSERT_TRUE(alice->until("accepted", *bob));
    const auto open = std::string(alice->chats->sendMessage(
        alice->chat, orv::string(std::string(9'000'000, 'x')), MimeType_TextPlain, nullptr, {}));
    // 9 MB are still on the way when the account goes. The message must be told as failed before
    // the chat ends, with nothing between the two.
    alice->accounts->disable(alice->account, false);
    EXPECT_TRUE(alice->until("failed:" + open + " ended1110", *bob)) << alice->log;
    EXPECT_TRUE(bob->until("ended1120", *alice)) << bob->log;
}

}  // namespace
}  // namespace SipChat
}  // namespace Orvane
