// What synchronised items cost on their way to an application, and what a server in the cloud does.

#include <benchmark/benchmark.h>
#include <orvane/Phone.h>

#include <fstream>

#include "base/json/Parse.h"
#include "phone/PhoneInterface.h"
#include "services/sync/SyncManagerInterface.h"

namespace Orvane {
namespace {

using namespace RemoteSync;

// Builds the text of a server's answer with a thousand equal items. The object is left open for
// the writer, which appends the array to the same string, and the last brace closes it.
std::string thousandItems() {
    RemoteSyncItem item(1'000'000, "client", "xmpp:alice@example.org",
                        RemoteSyncItem::Source_Original, "alice@example.org", "bob@example.org",
                        "text/plain", "See you at eight in front of the station.",
                        "xmpp:bob@example.org", "0f5f6a4e-7a5c-4f0e-9f1b-1f0f5b8a3c11", "original",
                        "stable", true, true, false, false, false,
                        {{1'700'000'000'000, 5, "bob@example.org", 1'000'000, "+1"}},
                        RemoteSyncItem::DeliveryStatus_Read, 1'700'000'000'000, 1'700'000'001'000,
                        1'700'000'002'000);
    orv::vector<RemoteSyncItem> items;
    for (int i = 0; i < 1000; ++i) items.push_back(item);
    std::string text = R"({"cmd":"FETCH_RESPONSE","requestID":1,"items":)";
    Json::CommandWriter writer(text);
    Json::Write(writer, items);
    return text + "}";
}

// The lower bound for fromTextToEvent: the same text, parsed into a document and nothing more.
void parsedByRapidjson(benchmark::State& state) {
    const std::string text = thousandItems();
    for (auto _ : state) {
        rapidjson::Document document;
        document.Parse(text.data(), text.size());
        benchmark::DoNotOptimize(document);
    }
}
BENCHMARK(parsedByRapidjson)->Unit(benchmark::kMicrosecond);

void fromTextToEvent(benchmark::State& state) {
    // Adds up the items of the events, so that the benchmark can tell whether all of them arrived.
    struct App : RemoteSyncHandler, EventSyncHandlerBase {
        int onFetchRangeComplete(const SessionHandle&,
                                 const FetchRangeCompleteEvent& event) override {
            return heard += static_cast<int>(event.items.size());
        }
        int heard = 0;
    } app;
    Phone* const phone = Phone::create();
    auto& module = dynamic_cast<SyncManagerInterface&>(*RemoteSyncManager::getInterface(phone));
    SyncManagerImpl session(module, 1);
    session.handler = &app;
    const std::string text = thousandItems();
    for (auto _ : state) {
        // A new document each time, as the session is given shared ownership of the message.
        const auto message = std::make_shared<rapidjson::Document>();
        Json::parse(text, *message);
        session.onMessage(message);
    }
    // Nothing processes events in between, so this holds just if onMessage has called the handler
    // by the time it returns.
    if (app.heard != 1000 * state.iterations()) state.SkipWithError("items are missing");
    Phone::release(phone);
}
BENCHMARK(fromTextToEvent)->Unit(benchmark::kMicrosecond);

std::size_t statusOfProcess(const std::string& field) {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);) {
        // The colon keeps a longer name with the same beginning from matching. From "VmRSS:   5120
        // kB" stoul skips the blanks, stops at the unit and gives 5120. A field that is not there
        // gives 0.
        if (line.starts_with(field + ":")) return std::stoul(line.substr(field.size() + 1));
    }
    return 0;
}

/// Phones inside a phone, as each server has one, and phones that share a worker.
void phones(benchmark::State& state) {
    constexpr int kPhones = 200;
    for (auto _ : state) {
        auto* const outer = static_cast<PhoneInterface*>(Phone::create());
        outer->initialize(static_cast<PhoneHandler*>(nullptr), false);
        const auto make = [&]() -> Phone* {
            PhoneInternal* const phone =
                state.range(0) ? PhoneInterface::createInner(outer) : PhoneInternal::create(outer);
            phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
            return phone;
        };
        // One phone is made before the first reading, so that what is set up just once does not
        // count. The differences then belong to the 200 phones that follow.
        std::vector<Phone*> phones{make()};
        const auto memory = statusOfProcess("VmRSS");
        const auto threads = statusOfProcess("Threads");
        for (int i = 0; i < kPhones; ++i) phones.push_back(make());
        state.counters["KiB/phone"] =
            static_cast<double>(statusOfProcess("VmRSS") - memory) / kPhones;
        state.counters["threads/phone"] =
            static_cast<double>(statusOfProcess("Threads") - threads) / kPhones;
        // Taking the phones down is not part of the time.
        state.PauseTiming();
        std::vector<std::thread> releases;
        // Each phone is released in a thread of its own, so the releases can overlap. All are
        // joined before the outer phone goes, because the others were created from it.
        for (Phone* phone : phones) releases.emplace_back([phone] { Phone::release(phone); });
        for (std::thread& release : releases) release.join();
        Phone::release(outer);
        state.ResumeTiming();
    }
}
// With 0 the phones come from PhoneInternal::create, with 1 from createInner; the counters for
// memory and threads show the difference.
BENCHMARK(phones)->ArgName("inner")->Arg(0)->Arg(1)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace Orvane
