// How fast a phone answers an OPTIONS while its directory and the server of its reports keep
// silent.

#include <benchmark/benchmark.h>
#include <orvane/AnalyticsManager.h>
#include <orvane/LdapManager.h>
#include <orvane/Phone.h>
#include <orvane/SipAccountManager.h>

#include "../tests/Program.h"

namespace {

using namespace Orvane;

// Times a phone's answers to OPTIONS over UDP on the loopback address, first with nothing else to
// do and then with an LDAP client and a usage report that both point at a mute TCP server. A
// Callee sets up the phone and returns when its account is ready; ask() then sends one request at
// a time and waits for its answer. Nobody calls process() on the phone during the questions, so
// the answers must come without the application's help. Both cases ask equally often, so their
// times can be compared directly.
sockaddr_in addressOf(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

/// Takes connections, and never says a word.
class Silence {
public:
    Silence() {
        // The member initialisers have already chosen the port and opened the socket. After
        // listen() the system completes connections by itself; as accept() is never called, a
        // client gets its connection and then waits for an answer.
        const auto address = addressOf(port);
        ::bind(mSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
        ::listen(mSocket, 10);
    }
    ~Silence() { ::close(mSocket); }
    std::string url() const { return "127.0.0.1:" + std::to_string(port); }
    const int port = resip::freePort();

private:
    const int mSocket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
};

// A phone with one account on a free UDP port. It needs no registrar, and the constructor returns
// only when the account has reported itself as registered.
class Callee final : public SipAccount::SipAccountHandler {
public:
    Callee() {
        phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        auto* const accounts = SipAccount::SipAccountManager::getInterface(phone);
        SipAccount::SipAccountSettings settings;
        settings.username = "a";
        settings.domain = "127.0.0.1:" + std::to_string(port);
        settings.useRegistrar = false;
        settings.sipTransportType = SipAccount::SipAccountTransport_UDP;
        settings.sourceAddress = "127.0.0.1";
        // Both ends of the range are the same, so the account has to use the very port that ask()
        // sends to.
        settings.minSipPort = settings.maxSipPort = port;
        const auto account = accounts->create(settings);
        // Set before enable(), so that the status change which ends the loop below cannot be
        // missed.
        accounts->setHandler(account, this);
        accounts->enable(account);
        while (!mIsReady) phone->process(10);
    }
    ~Callee() override { Phone::release(phone); }

    Phone* const phone = Phone::create();
    const int port = resip::freePort();

private:
    int onAccountStatusChanged(SipAccount::SipAccountHandle,
                               const SipAccount::SipAccountStatusChangedEvent& event) override {
        mIsReady = event.accountStatus == event.Status_Registered;
        return 0;
    }
    int onError(SipAccount::SipAccountHandle, const SipAccount::ErrorEvent&) override { return 0; }

    bool mIsReady = false;
};

/// One question after the other.
void ask(benchmark::State& state, const Callee& callee) {
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    // Connecting a UDP socket sends nothing; it fixes the peer for send() and recv() and binds a
    // local port, which getsockname() then gives for Via and Contact.
    const auto there = addressOf(callee.port);
    ::connect(socket, reinterpret_cast<const sockaddr*>(&there), sizeof there);
    sockaddr_in here{};
    socklen_t length = sizeof here;
    ::getsockname(socket, reinterpret_cast<sockaddr*>(&here), &length);
    const std::string from = "127.0.0.1:" + std::to_string(ntohs(here.sin_port));
    int number = 0;
    for (auto _ : state) {
        // A new number gives each request its own branch, tag and Call-ID. With a repeated branch
        // the phone could take it for a retransmission and merely repeat its earlier answer.
        const std::string id = std::to_string(++number);
        const std::string options = "OPTIONS sip:a@127.0.0.1:" + std::to_string(callee.port) +
                                    " SIP/2.0\r\nVia: SIP/2.0/UDP " + from + ";branch=z9hG4bK" +
                                    id + "\r\nFrom: <sip:b@127.0.0.1>;tag=" + id +
                                    "\r\nTo: <sip:a@127.0.0.1>\r\nCall-ID: " + id + from +
                                    "\r\nCSeq: 1 OPTIONS\r\nMax-Forwards: 70\r\n"
                                    "Contact: <sip:b@" +
                                    from + ">\r\nContent-Length: 0\r\n\r\n";
        ::send(socket, options.data(), options.size(), 0);
        char answer[4096];
        // "SIP/2.0 " takes 8 characters, so answer[8] is the first digit of the status: '2' for
        // "SIP/2.0 200 OK". The check for 12 bytes also catches the -1 of a failed recv().
        if (::recv(socket, answer, sizeof answer, 0) < 12 || answer[8] != '2') {
            state.SkipWithError("no 200");
            break;
        }
    }
    ::close(socket);
}

void nobodyIsAsked(benchmark::State& state) {
    const Callee callee;
    ask(state, callee);
}
// The asking thread mostly sleeps in recv(), so its own processor time would say little; real time
// is what counts.
BENCHMARK(nobodyIsAsked)->Iterations(5000)->UseRealTime()->Unit(benchmark::kMicrosecond);

void serversAreSilent(benchmark::State& state) {
    // Declared before the phone and so destroyed after it: the server stays mute, but there, as
    // long as the phone lives.
    const Silence silence;
    const Callee callee;
    auto* const directory = OpenLdap::LdapManager::getInterface(callee.phone);
    const auto client = directory->createClient();
    OpenLdap::LdapClientSettings settings;
    settings.serverUrl = silence.url();
    settings.connectionTimeout = 60;
    directory->applySettings(client, settings);
    directory->connect(client);
    auto* const usage = Analytics::AnalyticsManager::getInterface(callee.phone);
    const auto report = usage->open({"http://" + silence.url() + "/", "", "", "a"}, {}, 0);
    usage->sendReport(report);
    ask(state, callee);
}
BENCHMARK(serversAreSilent)->Iterations(5000)->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace
