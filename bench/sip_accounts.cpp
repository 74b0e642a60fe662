// A crowd of accounts on one phone, at a kamailio on this host.

#include <benchmark/benchmark.h>
#include <orvane/Phone.h>
#include <orvane/SipAccountEventManager.h>

#include <chrono>
#include <fstream>

#include "sip/Kamailio.h"

namespace Orvane {
namespace SipAccount {
namespace {

constexpr int kAccounts = 100;

constexpr const char* kRegistrar = R"(
loadmodule "usrloc.so"
loadmodule "registrar.so"

request_route {
    force_rport();
    if (!pv_www_authenticate("example.com", "secret", "0")) {
        www_challenge("example.com", "1");
        exit;
    }
    if (!save("location")) sl_reply_error();
    exit;
}
)";

/// The number behind `field` in a file of the system; the last one when there are several lines.
double numberIn(const char* file, const std::string& field, int column) {
    std::ifstream lines(file);
    double number = 0;
    for (std::string line; std::getline(lines, line);) {
        if (!line.starts_with(field + ":")) continue;
        std::istringstream words(line);
        std::string word;
        for (int i = 0; i <= column; ++i) words >> word;
        number = std::strtod(word.c_str(), nullptr);
    }
    return number;
}
double residentKiB() {
    return numberIn("/proc/self/status", "VmRSS", 1);
}
double datagramsOfThisHost() {
    return numberIn("/proc/net/snmp", "Udp", 4);
}

/// One phone with its accounts, enabled as fast as the application can.
class Crowd {
public:
    Crowd(const resip::Kamailio& registrar, int size) {
        mPhone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        auto* const accounts = SipAccountManager::getInterface(mPhone);
        mEvents = SipAccountEventManager::getInterface(accounts);
        mEvents->registerEventQueue(mQueue, {EventType_StatusChanged});

        SipAccountSettings settings;
        settings.domain = "example.com";
        settings.password = "secret";
        settings.sipTransportType = SipAccountTransport_UDP;
        settings.sourceAddress = "127.0.0.1";
        settings.outboundProxy = "127.0.0.1:" + std::to_string(registrar.port);
        for (int i = 0; i < size; ++i) {
            settings.username = "user" + std::to_string(i);
            accounts->enable(accounts->create(settings));
        }
    }
    ~Crowd() { Phone::release(mPhone); }

    /// Gives back how many have registered, when these are `enough` or nothing happens any more.
    int awaitRegistered(int enough) {
        int registered = 0;
        for (AccountSnapshot snapshot; registered < enough;) {
            if (mEvents->getEvent(mQueue.queueId, snapshot.eventId, snapshot, 5000)) break;
            registered += snapshot.accountStatus == SipAccountStatusChangedEvent::Status_Registered;
        }
        return registered;
    }

private:
    Phone* const mPhone = Phone::create();
    SipAccountEventManager* mEvents;
    EventQueueRegistration mQueue;
};

void register100AccountsAtKamailio(benchmark::State& state) {
    if (!resip::Kamailio::isInstalled()) return state.SkipWithError("kamailio is not installed");
    resip::Kamailio registrar(kRegistrar);
    registrar.start();
    Crowd(registrar, 1).awaitRegistered(1);  // by then it has started

    for (auto _ : state) {
        const double memory = residentKiB();
        const double datagrams = datagramsOfThisHost();
        const auto begin = std::chrono::steady_clock::now();
        Crowd crowd(registrar, kAccounts);
        state.counters["registered"] = crowd.awaitRegistered(kAccounts);
        state.SetIterationTime(
            std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
        // Two requests and their answers, if none had to be repeated.
        state.counters["datagrams/account"] = (datagramsOfThisHost() - datagrams) / kAccounts;
        state.counters["KiB/account"] = (residentKiB() - memory) / kAccounts;
    }
}
BENCHMARK(register100AccountsAtKamailio)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace SipAccount
}  // namespace Orvane
