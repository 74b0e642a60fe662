// Presence documents beside libxml2, and two thousand subscriptions between two phones beside the
// same ones between two bare SIP stacks.

#include <benchmark/benchmark.h>
#include <libxml/parser.h>
#include <orvane/Phone.h>
#include <orvane/SipAccountManager.h>
#include <orvane/SipEventManager.h>
#include <orvane/SipPresenceXml.h>

#include <algorithm>
#include <fstream>
#include <sstream>
#include <vector>

#include "../tests/Program.h"
#include "BareStack.h"
#include "sip/message/PlainContents.h"
#include "sip/message/SipMessage.h"

namespace {

// Compares three kinds of presence work with a simpler counterpart. Documents are parsed and
// written by libxml2 alone and by the XmlParser and XmlEncoder of SipPresence. Then one side
// starts two thousand subscriptions to another, first between bare stacks and then between phones.
// The watched side accepts each one and sends a single state, and the watcher counts these in
// seen. That count ends the run, and between phones it also decides when the next subscription may
// start.
constexpr int kSubscriptions = 2000;
constexpr int kOfEach = 50;  // more a phone does not take from one watcher
// Between phones, the most subscriptions that may wait for their first state.
constexpr int kAtOnce = 100;

// ---- Documents

using Orvane::SipPresence::Presence;

// Read once, before main() starts. The path is relative, so the program must be started in the
// right folder. Writing an empty or unopened file's buffer to the stream makes it fail, so both
// cases end in the exception.
const std::string theDocument = [] {
    std::ifstream file("fuzz/corpus/PresenceDocument/whole.xml");
    std::stringstream text;
    if (!(text << file.rdbuf())) throw std::runtime_error("start this in the project's folder");
    return text.str();
}();

void parseByLibxml(benchmark::State& state) {
    for (auto _ : state) {
        // The tree is freed at once, so each iteration pays for building and freeing it. The
        // options keep the parser off the network and silence its errors.
        xmlFreeDoc(xmlReadMemory(theDocument.data(), static_cast<int>(theDocument.size()), "",
                                 nullptr, XML_PARSE_NONET | XML_PARSE_NOERROR));
    }
}
BENCHMARK(parseByLibxml);

void parsePresence(benchmark::State& state) {
    for (auto _ : state) {
        // Builds a libxml2 tree first, which parse() then turns into a Presence. What this takes
        // beyond parseByLibxml is mostly that second step.
        const Orvane::SipPresence::XmlRoot root(theDocument);
        Presence presence;
        Orvane::SipPresence::XmlParser().parse(root.root(), presence);
        benchmark::DoNotOptimize(presence);
    }
}
BENCHMARK(parsePresence);

void writeByLibxml(benchmark::State& state) {
    const Orvane::SipPresence::XmlRoot root(theDocument);
    for (auto _ : state) {
        xmlChar* bytes = nullptr;
        int size = 0;
        // Allocates the text anew each time, so it has to be freed in every iteration.
        xmlDocDumpMemory(root.root()->doc, &bytes, &size);
        xmlFree(bytes);
    }
}
BENCHMARK(writeByLibxml);

void writePresence(benchmark::State& state) {
    const Orvane::SipPresence::XmlRoot root(theDocument);
    // Filled once outside the loop, so that only the writing is measured.
    Presence presence;
    Orvane::SipPresence::XmlParser().parse(root.root(), presence);
    for (auto _ : state) {
        // A new stream for every iteration; in a shared one the text would grow.
        std::ostringstream out;
        Orvane::SipPresence::XmlEncoder(out).encode(presence);
        benchmark::DoNotOptimize(out.str());
    }
}
BENCHMARK(writePresence);

// ---- The stack alone

class Watcher final : public BareStack,
                      public resip::ClientSubscriptionHandler,
                      public resip::ServerSubscriptionHandler {
public:
    // Each Watcher can play both roles: alice needs the client handler for the states she gets,
    // bob the server handler for the subscriptions he accepts. SUBSCRIBE and NOTIFY have to be
    // added to the supported methods, and both handlers are tied to the event "mood", the one
    // watch() asks for.
    Watcher() {
        const auto profile = dum.getMasterProfile();
        profile->setDefaultFrom(resip::NameAddr("<sip:a@127.0.0.1>"));
        profile->addSupportedMethod(resip::SUBSCRIBE);
        profile->addSupportedMethod(resip::NOTIFY);
        profile->addAllowedEvent("mood");
        dum.addClientSubscriptionHandler("mood", this);
        dum.addServerSubscriptionHandler("mood", this);
        dum.setAppDialogSetFactory(std::make_unique<Factory>());
    }
    // makeSubscription() only builds the request; send() starts it.
    void watch(int whom) { dum.send(dum.makeSubscription(someoneAt(whom), "mood")); }

    int seen = 0;

private:
    struct Factory final : resip::AppDialogSetFactory {
        std::unique_ptr<resip::AppDialogSet> createAppDialogSet(resip::DialogUsageManager& dum,
                                                                const resip::SipMessage&) override {
            return std::make_unique<resip::AppDialogSet>(dum);
        }
    };

    void onNewSubscription(resip::ClientSubscriptionHandle, const resip::SipMessage&) override {}
    // Answers the NOTIFY; the stack leaves that to the handler. Only states of an active
    // subscription are counted, and bob sends one for each.
    void onUpdateActive(resip::ClientSubscriptionHandle subscription, const resip::SipMessage&,
                        bool) override {
        subscription->acceptUpdate();
        ++seen;
    }
    void onUpdatePending(resip::ClientSubscriptionHandle, const resip::SipMessage&, bool) override {
    }
    void onUpdateExtension(resip::ClientSubscriptionHandle, const resip::SipMessage&,
                           bool) override {}
    // -1 tells the stack not to try again, so a failed subscription ends.
    int onRequestRetry(resip::ClientSubscriptionHandle, int, const resip::SipMessage&) override {
        return -1;
    }
    void onTerminated(resip::ClientSubscriptionHandle, const resip::SipMessage*) override {}
    // The answer to the SUBSCRIBE goes first, then the state. The subscription must be made active
    // before update(), or the NOTIFY would call it pending and alice would not count it.
    void onNewSubscription(resip::ServerSubscriptionHandle subscription,
                           const resip::SipMessage&) override {
        subscription->send(subscription->accept());
        subscription->setSubscriptionState(resip::SubscriptionState::Active);
        const resip::PlainContents body("fine");
        subscription->send(subscription->update(&body));
    }
    void onTerminated(resip::ServerSubscriptionHandle) override {}
    void onReadyToSend(resip::ClientSubscriptionHandle, resip::SipMessage&) override {}
    void onReadyToSend(resip::ServerSubscriptionHandle, resip::SipMessage&) override {}
};

void betweenStacks(benchmark::State& state) {
    Watcher alice, bob;
    for (auto _ : state) {
        workBetween(
            alice, bob, kSubscriptions, kAtOnce, [&] { alice.watch(bob.port); },
            [&] { return alice.seen; });
    }
    state.SetItemsProcessed(kSubscriptions);
}
// One iteration, as seen keeps counting and is never set back.
BENCHMARK(betweenStacks)
    ->Iterations(1)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// ---- Phones

using namespace Orvane;
using namespace Orvane::SipAccount;
using namespace Orvane::SipEvent;

// A phone with one account for each port, all reporting to this object. alice has many, because a
// phone takes only kOfEach subscriptions from one watcher; bob needs a single one.
class Person final : public SipAccountHandler, public SipEventSubscriptionHandler {
public:
    explicit Person(const std::vector<int>& ports) {
        phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        auto* const manager = SipAccountManager::getInterface(phone);
        for (const int port : ports) {
            SipAccountSettings settings;
            settings.username = "a";
            settings.domain = "127.0.0.1:" + std::to_string(port);
            settings.useRegistrar = false;
            settings.sipTransportType = SipAccountTransport_UDP;
            settings.sourceAddress = "127.0.0.1";
            // Ties the account to exactly this port, which is also the one in its domain.
            settings.minSipPort = settings.maxSipPort = port;
            accounts.push_back(manager->create(settings));
            manager->setHandler(accounts.back(), this);
            // Set before enable(), as is the account's own handler, so that nothing is missed once
            // the account is up.
            events->setHandler(accounts.back(), "mood", this);
            manager->enable(accounts.back());
        }
        while (ready < ports.size()) phone->process(10);
    }
    // The phone's handlers point to this object, so the phone goes first.
    ~Person() override { Phone::release(phone); }

    // The number chooses the account: 0 to 49 use the first, 50 to 99 the second, and 1999 the
    // last of 40. It must stay below kOfEach times the number of accounts. start() comes last,
    // when settings and participant are known.
    void watch(const std::string& whom, int number) {
        const auto subscription = events->createSubscription(accounts[number / kOfEach]);
        SipEventSubscriptionSettings settings;
        settings.eventPackage = "mood";
        events->applySubscriptionSettings(subscription, settings);
        events->addParticipant(subscription, whom);
        events->start(subscription);
    }

    // Must be declared before events, whose initializer uses it.
    Phone* const phone = Phone::create();
    SipEventManager* const events = SipEventManager::getInterface(phone);
    std::vector<SipAccountHandle> accounts;
    std::size_t ready = 0;
    int seen = 0;

private:
    int onAccountStatusChanged(SipAccountHandle,
                               const SipAccountStatusChangedEvent& event) override {
        // Adds 1 for a registered account and 0 for any other status. The constructor waits until
        // the sum reaches the number of ports.
        ready += event.accountStatus == SipAccountStatusChangedEvent::Status_Registered;
        return 0;
    }
    int onError(SipAccountHandle, const SipAccount::ErrorEvent&) override { return 0; }
    int onNewSubscription(SipEventSubscriptionHandle subscription,
                          const NewSubscriptionEvent& event) override {
        // alice hears of her own subscriptions here too; only those that come in are to be
        // accepted.
        if (event.subscriptionType == SipSubscriptionType_Outgoing) return 0;
        SipEventState state;
        state.mimeType = "text";
        state.mimeSubType = "plain";
        state.content = "fine";
        // The length of "fine", to be changed together with it.
        state.contentLength = 4;
        return events->accept(subscription, state);
    }
    int onIncomingEventState(SipEventSubscriptionHandle, const IncomingEventStateEvent&) override {
        return ++seen;
    }
};

void betweenPhones(benchmark::State& state) {
    const int bobsPort = resip::freePort();
    // 2000 / 50 makes 40 ports, and so 40 accounts for alice.
    std::vector<int> ports(kSubscriptions / kOfEach);
    std::generate(ports.begin(), ports.end(), resip::freePort);
    Person alice(ports), bob({bobsPort});
    const std::string target = "sip:a@127.0.0.1:" + std::to_string(bobsPort);
    for (auto _ : state) {
        // The first round starts 100 subscriptions. When 30 states have come, the next one goes on
        // to 130, and so on until all are seen. Nothing here ends a subscription, so both phones
        // carry more and more of them.
        for (int begun = 0; alice.seen < kSubscriptions;) {
            for (; begun < kSubscriptions && begun < alice.seen + kAtOnce; ++begun) {
                alice.watch(target, begun);
            }
            // bob does not wait and alice does so briefly, which gives answers time to arrive
            // without a spinning loop.
            bob.phone->process(SipAccountManager::kBlockingModeNonBlocking);
            alice.phone->process(1);
        }
    }
    state.SetItemsProcessed(kSubscriptions);
}
// A second iteration would find seen at its goal and do nothing, so there is only one. The CPU
// time is that of the whole process, with both phones and their threads.
BENCHMARK(betweenPhones)
    ->Iterations(1)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
