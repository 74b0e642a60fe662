// Calls without sound between two phones, beside the same messages between two bare SIP stacks.

#include <benchmark/benchmark.h>
#include <orvane/AnalyticsManager.h>
#include <orvane/MediaManager.h>
#include <orvane/Phone.h>
#include <orvane/SipAccountManager.h>
#include <orvane/SipConversationManager.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include "../tests/Program.h"
#include "BareStack.h"
#include "sip/dialog/InviteSession.h"
#include "sip/message/SdpContents.h"
#include "sip/message/SipMessage.h"

namespace {

// Calls in one batch. It is also the number of items reported, which is right as long as a
// benchmark runs a single iteration.
constexpr int kCalls = 500;
constexpr int kAtOnce = 50;  ///< as on a busy phone

/// Somebody who is called and says nothing.
class Silence {
public:
    Silence() {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(static_cast<std::uint16_t>(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        // Without the port hears would find nothing, and the loops that wait for it would not end.
        if (::bind(mSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
            throw std::runtime_error("no port");
        }
    }
    ~Silence() { ::close(mSocket); }
    /// Whether an INVITE has come that was not there before.
    bool hears(std::string& callId) {
        char bytes[4096];
        // Takes one datagram at most and does not wait, so callers ask again in a loop.
        const auto size = ::recv(mSocket, bytes, sizeof bytes, MSG_DONTWAIT);
        if (size <= 0) return false;
        const std::string message(bytes, static_cast<std::size_t>(size));
        const auto id = message.find("Call-ID:");
        const std::string found = message.substr(id, message.find('\r', id) - id);
        // An INVITE that nobody answers is sent again over UDP with the same Call-ID. The set
        // tells such a repetition from a new call: insert reports true just for an id it did not
        // hold. Other requests leave callId as it was.
        return message.starts_with("INVITE") && mKnown.insert(callId = found).second;
    }

    // Chosen before the constructor's body binds the socket to it; callers use it as their target.
    const int port = resip::freePort();

private:
    const int mSocket = ::socket(AF_INET, SOCK_DGRAM, 0);
    std::set<std::string> mKnown;
};

// ---- The stack alone

class Talker final : public BareStack, public resip::InviteSessionHandler {
public:
    Talker() { dum.setInviteSessionHandler(this); }
    void call(int to) { dum.send(dum.makeInviteSession(someoneAt(to), &mMedia)); }

    int ended = 0;

private:
    using InviteSessionHandler::onConnected;
    // The caller puts its media into the INVITE, so an offer arrives at the called end, and the
    // session is a ServerInviteSession there. It is answered and accepted at once.
    void onOffer(resip::InviteSessionHandle call, const resip::SipMessage&,
                 const resip::SdpContents&) override {
        call->provideAnswer(mMedia);
        static_cast<resip::ServerInviteSession&>(*call).accept();
    }
    // Just the calling end has a client session, so the caller is the one that hangs up, as soon
    // as the call is up.
    void onConnected(resip::ClientInviteSessionHandle call, const resip::SipMessage&) override {
        call->end();
    }
    void onTerminated(resip::InviteSessionHandle, TerminatedReason,
                      const resip::SipMessage*) override {
        // Counted at both ends, whichever of them hung up.
        ++ended;
    }

    const resip::SdpContents mMedia{
        resip::Data("v=0\r\no=- 1 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\n"
                    "m=audio 5000 RTP/AVP 0\r\na=inactive\r\n")};
};

void betweenStacks(benchmark::State& state) {
    Talker alice, bob;
    for (auto _ : state) {
        // A call is done when both ends have seen it end, hence the smaller count. The counts are
        // not set back, so a second iteration would find 500 already reached and do nothing; the
        // benchmark is registered with one.
        workBetween(
            alice, bob, kCalls, kAtOnce, [&] { alice.call(bob.port); },
            [&] { return std::min(alice.ended, bob.ended); });
    }
    state.SetItemsProcessed(kCalls);
}
void invitationOfTheStack(benchmark::State& state) {
    Talker alice;
    Silence nobody;
    std::string callId;
    for (auto _ : state) {
        alice.call(nobody.port);
        // The stack works in this same thread, so it has to be driven until the INVITE is out.
        // Waiting 0 ms keeps idle time out of the measurement.
        while (!nobody.hears(callId)) {
            resip::FdSet fds;
            alice.stack.buildFdSet(fds);
            fds.wait(0);
            alice.process(fds);
        }
    }
}
// The calls are not answered and stay with the stack, so the fixed count also limits how many pile
// up.
BENCHMARK(invitationOfTheStack)->Iterations(100)->UseRealTime()->Unit(benchmark::kMicrosecond);

BENCHMARK(betweenStacks)
    ->Iterations(1)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// ---- Phones

using namespace Orvane;
using namespace Orvane::SipAccount;
using namespace Orvane::SipConversation;

// A phone with one account that needs no registrar. It accepts what comes in, and hangs up once
// connected if hangsUp is set. Its events arrive while someone calls process on the phone.
class Person final : public SipAccountHandler, public SipConversationHandlerAdaptor {
public:
    explicit Person(int port) {
        phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        Media::MediaStackSettings media;
        media.audioLayer = Media::AudioLayers_Dummy;
        Media::MediaManager::getInterface(phone)->initializeMediaStack(media);
        auto* const accounts = SipAccountManager::getInterface(phone);
        SipAccountSettings settings;
        settings.username = "a";
        settings.domain = "127.0.0.1:" + std::to_string(port);
        settings.useRegistrar = false;
        settings.sipTransportType = SipAccountTransport_UDP;
        settings.sourceAddress = "127.0.0.1";
        // The same number at both ends of the range pins the port, so that the other person can be
        // called there.
        settings.minSipPort = settings.maxSipPort = port;
        account = accounts->create(settings);
        // Both handlers are set before the account is enabled, because the loop below waits for an
        // event that arrives through them.
        accounts->setHandler(account, this);
        calls->setHandler(account, this);
        accounts->enable(account);
        while (!isReady) phone->process(10);
    }
    ~Person() override { Phone::release(phone); }

    void call(const std::string& whom) {
        MediaInfo inactive;
        inactive.mediaDirection = MediaDirection_Inactive;
        const auto call = calls->createConversation(account);
        calls->addParticipant(call, whom);
        // Set before start, so that the call is offered without active media from the beginning.
        calls->configureMedia(call, inactive);
        calls->start(call);
    }

    Phone* const phone = Phone::create();
    SipConversationManager* const calls = SipConversationManager::getInterface(phone);
    SipAccountHandle account;
    bool isReady = false;
    bool hangsUp = true;
    int connected = 0;
    int ended = 0;

private:
    int onAccountStatusChanged(SipAccountHandle,
                               const SipAccountStatusChangedEvent& event) override {
        // The status is Registered even without a registrar; the constructor returns on it.
        isReady = event.accountStatus == SipAccountStatusChangedEvent::Status_Registered;
        return 0;
    }
    int onError(SipAccountHandle, const SipAccount::ErrorEvent&) override { return 0; }
    // The person's own outgoing calls are announced here too; just incoming ones are accepted.
    int onNewConversation(SipConversationHandle call, const NewConversationEvent& event) override {
        return event.conversationType == ConversationType_Incoming ? calls->accept(call) : 0;
    }
    int onConversationStateChanged(SipConversationHandle call,
                                   const ConversationStateChangedEvent& event) override {
        if (event.conversationState != ConversationState_Connected) return 0;
        ++connected;
        return hangsUp ? calls->end(call) : 0;
    }
    int onConversationEnded(SipConversationHandle, const ConversationEndedEvent&) override {
        return ++ended;
    }
};

/// What the workers of all phones have done, in milliseconds.
double workersWork() {
    double nanoseconds = 0;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        std::string name;
        double worked = 0;
        std::ifstream(thread.path() / "comm") >> name;
        std::ifstream(thread.path() / "schedstat") >> worked;
        // The kernel keeps 15 characters of a thread's name, and this prefix of 14 fits. The first
        // number in schedstat is the time on a processor in nanoseconds. Threads that have ended
        // are missing from the sum.
        if (name.starts_with("PhoneInterface")) nanoseconds += worked;
    }
    return nanoseconds / 1e6;
}

/// While some other calls are up.
void makeCalls(benchmark::State& state, int others, bool isReported) {
    const int bobsPort = resip::freePort();
    Person alice(resip::freePort()), bob(bobsPort);
    if (isReported) Analytics::AnalyticsManager::getInterface(alice.phone)->open({}, {}, 0);
    const std::string target = "sip:a@127.0.0.1:" + std::to_string(bobsPort);
    // Drives both phones from this thread until done holds. Just alice's phone may wait, for up to
    // 1 ms, so the loop neither spins without pause nor holds bob up for long.
    const auto until = [&](const auto& done) {
        while (!done()) {
            bob.phone->process(SipAccountManager::kBlockingModeNonBlocking);
            alice.phone->process(1);
        }
    };
    // With neither side hanging up, these calls stay connected for the whole measurement. They are
    // made one at a time, each waiting until both sides are connected.
    bob.hangsUp = alice.hangsUp = false;
    for (int made = 1; made <= others; ++made) {
        alice.call(target);
        until([&] { return alice.connected == made && bob.connected == made; });
    }
    // Bob keeps hangsUp false, so each of the following calls is ended by one side.
    alice.hangsUp = true;
    // Counts anew: the standing calls have not ended, so alice.ended is still 0 and the two
    // numbers can be compared.
    int made = 0;
    const auto makeAll = [&] {
        const int last = made + kCalls;
        until([&] {
            // Keeps at most 50 calls open. In the second batch made starts at 500 and last is
            // 1000; with 500 ended it goes up to 550, and three more endings allow three more
            // calls.
            for (; made < last && made < alice.ended + kAtOnce; ++made) alice.call(target);
            return alice.ended == last && bob.ended == last;
        });
    };
    // A first batch outside the measurement, so that what phones do once is not counted.
    makeAll();
    // Meanwhile the phones make the keys of their certificates, once.
    std::this_thread::sleep_for(std::chrono::seconds(2));
    // Taken after the pause, so the difference holds the work of the measured batch and not that
    // of the first one.
    const double before = workersWork();
    for (auto _ : state) makeAll();
    state.counters["workers_ms"] = workersWork() - before;
    state.SetItemsProcessed(kCalls);
}
void betweenPhones(benchmark::State& state) {
    makeCalls(state, static_cast<int>(state.range(0)), false);
}
/// The caller's phone writes a report of its use.
void reported(benchmark::State& state) {
    makeCalls(state, static_cast<int>(state.range(0)), true);
}
// The phones work in threads of their own, so the processor time of the whole process is measured,
// not just that of this thread. The argument is the number of calls that stay up meanwhile.
BENCHMARK(betweenPhones)
    ->Arg(10)
    ->Arg(1000)
    ->Iterations(1)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(reported)->Arg(10)->Iterations(1)->MeasureProcessCPUTime()->UseRealTime()->Unit(
    benchmark::kMillisecond);

/// From `start` until the INVITE is on the wire.
void invitationOfAPhone(benchmark::State& state) {
    Person alice(resip::freePort());
    Silence nobody;
    std::string callId;
    // Does not call process on the phone: the INVITE has to leave through the phone's own thread
    // while this one polls the socket.
    const auto invite = [&] {
        alice.call("sip:a@127.0.0.1:" + std::to_string(nobody.port));
        while (!nobody.hears(callId)) {
        }
    };
    // The first ones wait for a processor: the phone makes the key of its certificate.
    for (int i = 0; i < kCalls; ++i) invite();
    for (auto _ : state) invite();
}
BENCHMARK(invitationOfAPhone)->Iterations(100)->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace
