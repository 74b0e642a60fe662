// What an event costs on its way to an application, and what a phone costs in a crowd.

#include <benchmark/benchmark.h>
#include <orvane/Audio.h>
#include <orvane/MediaManager.h>
#include <orvane/PhoneInternal.h>

#include <fstream>

#include "Allocations.h"
#include "phone/events/EventSource2.h"

namespace Orvane {
namespace {

// Measures what it takes to bring one event from an EventSource2 to its handler, in time and in
// allocations, and then what each of a hundred phones adds in memory and threads. For the event,
// fireEvent() and process() run in turn on the same thread, with a phone that does nothing. For
// the crowd, the figures of the process are read before and after the phones are made.
struct Event {
    orv::string remoteAddress = "sip:alice@example.org";
    int state = 1;
    friend std::ostream& operator<<(std::ostream& out, const Event&) { return out; }
};

struct Handler {
    virtual ~Handler() = default;
    virtual int onEvent(unsigned handle, const Event& event) = 0;
};
struct App : Handler {
    int onEvent(unsigned, const Event& event) override { return heard += event.state; }
    int heard = 0;
};

// Does nothing when a callback is queued: nobody has to be woken, since the benchmark calls
// process() itself.
struct QuietPhone : EventSourcePhone {
    resip::Reactor* getSdkReactor() override { return nullptr; }
    void onCallbackQueued() override {}
};

void fireToOneHandler(benchmark::State& state) {
    QuietPhone phone;
    resip::Reactor reactor("bench");
    EventSource2<EventHandler<Handler>> source(
        &reactor, std::make_shared<CallbackFifoHolder2>(&phone), true, LogSubsystem::PHONE);
    App app;
    source.addAppHandler(&app, 1);
    const Event event;
    // Read after the set-up, so only the loop counts: 3000 allocations in 1000 iterations are
    // shown as 3.
    const auto before = allocations.load();
    for (auto _ : state) {
        source.fireEvent({}, "Handler::onEvent", &Handler::onEvent, 1u, 1u, event);
        source.process(-1);
    }
    state.SetItemsProcessed(state.iterations());
    state.counters["allocations"] = benchmark::Counter(static_cast<double>(allocations - before) /
                                                       static_cast<double>(state.iterations()));
}
BENCHMARK(fireToOneHandler);

// The colon makes sure that the whole name matches. stoul skips the blanks and stops at the unit,
// so "VmRSS:  5120 kB" gives 5120. A field that is not there gives 0.
std::size_t statusOfProcess(const std::string& field) {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);) {
        if (line.starts_with(field + ":")) return std::stoul(line.substr(field.size() + 1));
    }
    return 0;
}

void hundredPhonesOnEightSlots(benchmark::State& state) {
    constexpr int kPhones = 100;
    for (auto _ : state) {
        Phone::release(PhoneInternal::create(7));  // the slots themselves
        const auto memory = statusOfProcess("VmRSS");
        const auto threads = statusOfProcess("Threads");
        std::vector<PhoneInternal*> phones;
        for (int i = 0; i < kPhones; ++i) {
            // Spreads the phones evenly: slots 0 to 3 get 13 each, slots 4 to 7 get 12.
            phones.push_back(PhoneInternal::create(i % 8));
            phones.back()->initialize(static_cast<PhoneHandler*>(nullptr), false);
            if (state.range(0)) {
                Media::Audio::getInterface(Media::MediaManager::getInterface(phones.back()));
            }
        }
        state.counters["KiB/phone"] =
            static_cast<double>(statusOfProcess("VmRSS") - memory) / kPhones;
        state.counters["threads/phone"] =
            static_cast<double>(statusOfProcess("Threads") - threads) / kPhones;
        state.PauseTiming();
        std::vector<std::thread> releases;
        // Releases all phones at once, each on a thread of its own, and joins these before the
        // next iteration takes its figures.
        for (auto* phone : phones) releases.emplace_back([phone] { Phone::release(phone); });
        for (auto& release : releases) release.join();
        state.ResumeTiming();
    }
}
BENCHMARK(hundredPhonesOnEightSlots)
    ->ArgName("audio")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace Orvane
