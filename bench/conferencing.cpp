// Who speaks in a conference, from the server's text to the application's handler: it comes several
// times a second for each conference. Beside it, reading the same text into a JSON document.

#include <benchmark/benchmark.h>
#include <orvane/Phone.h>

#include "base/json/Parse.h"
#include "services/conferencing/DovrinAccountManagerInterface.h"

namespace Orvane::DOVRIN {
namespace {

constexpr std::string_view kText =
    R"({"cmd":"VOICE_ACTIVITY","conferenceID":4711,"participantNumber":12,"talking":true,)"
    R"("floor":false,"energy":57})";

void parse(benchmark::State& state) {
    for (auto _ : state) {
        rapidjson::Document document;
        benchmark::DoNotOptimize(Json::parse(kText, document));
    }
}
BENCHMARK(parse);

struct Listener final : EventSyncHandler<Conference::DovrinConferenceHandler> {
    int onVoiceActivity(Conference::ConferenceHandle,
                        const Conference::VoiceActivityEvent& event) override {
        return energy += event.energy;
    }
    int energy = 0;
};

void hear(benchmark::State& state) {
    Phone* const phone = Phone::create();
    {
        Account::DovrinAccountManagerImpl account(
            dynamic_cast<Account::DovrinAccountManagerInterface&>(
                *Account::DovrinAccountManager::getInterface(phone)),
            1);
        Listener listener;
        account.conferences().setHandler(&listener);
        for (auto _ : state) {
            rapidjson::Document document;
            Json::parse(kText, document);
            account.conferences().onMessage(document);
        }
        benchmark::DoNotOptimize(listener.energy);
    }
    Phone::release(phone);
}
BENCHMARK(hear);

}  // namespace
}  // namespace Orvane::DOVRIN
