// Ten thousand messages between two phones, one by one and in a chat, beside the same requests
// between two bare SIP stacks.

#include <benchmark/benchmark.h>
#include <orvane/Phone.h>
#include <orvane/SipAccountManager.h>
#include <orvane/SipChatManager.h>
#include <orvane/SipInstantMessageManager.h>

#include "../tests/Program.h"
#include "BareStack.h"
#include "sip/message/PlainContents.h"
#include "sip/message/SipMessage.h"

namespace {

// Measures how fast one side can send short messages to another in the same process, first with
// two bare stacks and then with two phones. The receiver accepts each message in its handler, and
// the sender's success handler counts the answer in delivered. That count ends the run, and
// between phones it also decides when the next message may go. A failed message throws, because
// the count would otherwise stay short of its goal.
constexpr int kMessages = 10'000;
// Between phones, the most messages that may wait for their answer: with 350 delivered, sending
// goes on until 550 are sent.
constexpr int kAtOnce = 200;

// ---- The stack alone

class Talker final : public BareStack,
                     public resip::ServerPagerMessageHandler,
                     public resip::ClientPagerMessageHandler {
public:
    // Both roles are set up in each Talker, though alice only sends and bob only accepts. MESSAGE
    // has to be added to the supported methods, or the stack would refuse it on arrival.
    Talker() {
        dum.getMasterProfile()->addSupportedMethod(resip::MESSAGE);
        dum.setServerPagerMessageHandler(this);
        dum.setClientPagerMessageHandler(this);
    }
    void send(int to) {
        dum.makePagerMessage(someoneAt(to))->page(std::make_unique<resip::PlainContents>("hello"));
    }

    int delivered = 0;

private:
    void onMessageArrived(resip::ServerPagerMessageHandle message,
                          const resip::SipMessage&) override {
        // accept() only builds the answer; send() puts it on its way.
        message->send(message->accept());
    }
    void onSuccess(resip::ClientPagerMessageHandle message, const resip::SipMessage&) override {
        ++delivered;
        // Each send() makes a pager usage of its own, which lasts until it is ended. Without this,
        // ten thousand of them would pile up.
        message->end();
    }
    void onFailure(resip::ClientPagerMessageHandle, const resip::SipMessage& response,
                   std::unique_ptr<resip::Contents>) override {
        throw std::runtime_error(response.brief().toString());
    }
};

void betweenStacks(benchmark::State& state) {
    Talker alice, bob;
    for (auto _ : state) {
        // Gets one function that starts a single message and one that tells how many have been
        // answered.
        workBetween(
            alice, bob, kMessages, kAtOnce, [&] { alice.send(bob.port); },
            [&] { return alice.delivered; });
    }
    state.SetItemsProcessed(kMessages);
}
BENCHMARK(betweenStacks)
    ->Iterations(1)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// ---- Phones

using namespace Orvane;
using namespace Orvane::SipAccount;
using namespace Orvane::SipInstantMessage;

class Person final : public SipAccountHandler,
                     public SipInstantMessageHandler,
                     public SipChat::SipChatHandler {
public:
    explicit Person(int port) {
        phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        auto* const accounts = SipAccountManager::getInterface(phone);
        SipAccountSettings settings;
        settings.username = "a";
        settings.domain = "127.0.0.1:" + std::to_string(port);
        settings.useRegistrar = false;
        settings.sipTransportType = SipAccountTransport_UDP;
        settings.sourceAddress = "127.0.0.1";
        // A range of a single port, since the other side's target names exactly this one.
        settings.minSipPort = settings.maxSipPort = port;
        account = accounts->create(settings);
        // The handlers are set before enable(), so that the status the loop below waits for cannot
        // be missed.
        accounts->setHandler(account, this);
        messages->setHandler(account, this);
        chats->setHandler(account, this);
        accounts->enable(account);
        while (!isReady) phone->process(10);
    }
    // The phone has this object as its handler, so it is released while the object still exists.
    ~Person() override { Phone::release(phone); }

    // Declared before messages and chats, whose initializers need it.
    Phone* const phone = Phone::create();
    SipInstantMessageManager* const messages = SipInstantMessageManager::getInterface(phone);
    SipChat::SipChatManager* const chats = SipChat::SipChatManager::getInterface(phone);
    SipAccountHandle account;
    bool isReady = false;
    bool isChatting = false;
    // Counts successes of both kinds, plain messages and those in a chat, and is never set back.
    int delivered = 0;

private:
    int onAccountStatusChanged(SipAccountHandle,
                               const SipAccountStatusChangedEvent& event) override {
        isReady = event.accountStatus == SipAccountStatusChangedEvent::Status_Registered;
        return 0;
    }
    int onIncomingInstantMessage(SipAccountHandle,
                                 const SipIncomingInstantMessageEvent& event) override {
        return messages->acceptIncoming(event.messageHandle);
    }
    int onOutgoingInstantMessageSuccess(SipAccountHandle,
                                        const SipOutgoingInstantMessageEvent&) override {
        return ++delivered;
    }
    int onOutgoingInstantMessageFailure(SipAccountHandle,
                                        const SipOutgoingInstantMessageEvent& event) override {
        throw std::runtime_error(event.signalingResponseText.c_str());
    }
    int onError(SipAccountHandle, const SipAccount::ErrorEvent&) override { return 0; }

    int onNewChat(SipChat::SipChatHandle chat, const SipChat::NewChatEvent&) override {
        // Accepts whichever chat is reported, without asking who began it. alice waits for this
        // flag before her first message in the chat.
        isChatting = true;
        return chats->accept(chat);
    }
    int onSendMessageSuccess(SipChat::SipChatHandle,
                             const SipChat::SendMessageSuccessEvent&) override {
        return ++delivered;
    }
    int onError(SipChat::SipChatHandle, const SipChat::ErrorEvent& event) override {
        throw std::runtime_error(event.errorText.c_str());
    }
};

void betweenPhones(benchmark::State& state) {
    const bool inChat = state.range(0) != 0;
    const int bobsPort = resip::freePort();
    Person alice(resip::freePort()), bob(bobsPort);
    const std::string target = "sip:a@127.0.0.1:" + std::to_string(bobsPort);
    // Drives both phones from this one thread. bob never waits; alice waits briefly, which keeps
    // the loops around it from spinning.
    const auto process = [&] {
        bob.phone->process(SipAccountManager::kBlockingModeNonBlocking);
        alice.phone->process(1);
    };
    const SipChat::SipChatHandle chat = alice.chats->createChat(alice.account);
    // The chat is set up ahead of the timed loop, so only its messages are measured.
    if (inChat) {
        alice.chats->addParticipant(chat, target);
        alice.chats->start(chat);
        while (!alice.isChatting) process();
    }
    for (auto _ : state) {
        // Fills the window, then lets both phones work. The first round sends 200; if 3 successes
        // come in, the next one sends 3 more.
        for (int sent = 0; alice.delivered < kMessages;) {
            for (; sent < kMessages && sent < alice.delivered + kAtOnce; ++sent) {
                if (inChat) {
                    alice.chats->sendMessage(chat, "hello", CPM::MimeType_TextPlain, nullptr, {});
                } else {
                    // The 5 is the length of "hello".
                    alice.messages->sendMessage(alice.account, target, "hello", 5,
                                                SipInstantMessageManager::MimeType_TextPlain, "");
                }
            }
            process();
        }
    }
    state.SetItemsProcessed(kMessages);
}
// Runs as chat:0 for single messages and chat:1 for the chat. One iteration only: delivered keeps
// its value, so a second would find nothing left to do.
BENCHMARK(betweenPhones)
    ->ArgName("chat")
    ->DenseRange(0, 1)
    ->Iterations(1)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
