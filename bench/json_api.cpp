// An event of a call, from its text as the server sends it to the handler, beside rapidjson, which
// only parses the same text.

#include <benchmark/benchmark.h>
#include <orvane/Phone.h>

#include "base/json/Parse.h"
#include "services/proxies/SipConversationJsonRecords.h"
#include "services/remote/JsonApiClientInterface.h"

namespace {

using namespace Orvane;
using namespace Orvane::SipConversation;

constexpr int kEvents = 100;

std::string newCall() {
    NewConversationEvent event;
    event.account = 1;
    event.localAddress = "sip:alice@example.org";
    event.remoteAddress = "sip:bob@example.org";
    event.remoteDisplayName = "Bob";
    event.sessionId = "0a1b2c3d4e5f60718293a4b5c6d7e8f9";
    event.sipMessage = std::string(900, 'x').c_str();
    event.sessionDescription.sdpString = std::string(600, 'x').c_str();
    event.localMediaInfo.push_back({});
    event.remoteMediaInfo.push_back({});
    std::string text = R"({"moduleId":"SipConversationManagerJsonProxy","functionObject":)"
                       R"({"functionName":"onNewConversation","conversation":2,"args":)";
    Json::CommandWriter writer(text);
    Json::Write(writer, event);
    return text + "}}";
}

void parsed(benchmark::State& state) {
    const std::string text = newCall();
    for (auto _ : state) {
        for (int i = 0; i < kEvents; ++i) {
            rapidjson::Document document;
            document.Parse(text.data(), text.size());
            if (document.HasParseError()) return state.SkipWithError("no JSON");
        }
    }
    state.SetItemsProcessed(state.iterations() * kEvents);
}
BENCHMARK(parsed)->MeasureProcessCPUTime()->Unit(benchmark::kMicrosecond);

void heard(benchmark::State& state) {
    struct App : SipConversationHandlerAdaptor {
        int onNewConversation(SipConversationHandle, const NewConversationEvent&) override {
            return ++count;
        }
        int count = 0;
    } app;
    const std::string text = newCall();
    Phone* const phone = Phone::create();
    phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
    auto* const calls = SipConversationManagerJsonProxy::getInterface(phone);
    calls->setHandler(1, &app);
    auto& client = dynamic_cast<JsonApi::JsonApiClientWebSocket::Owner&>(
        *JsonApi::JsonApiClient::getInterface(phone));
    resip::Reactor* const worker = PhoneInterface::from(phone)->getSdkReactor();
    worker->flush();  // the phone has begun
    for (auto _ : state) {
        worker->execute(resip::makeStaticReadCallback([&] {
            for (int i = 0; i < kEvents; ++i) {
                rapidjson::Document document;
                Json::parse(text, document);
                client.onMessage(document);
            }
        }));
        calls->process(-1);
    }
    if (app.count != state.iterations() * kEvents) state.SkipWithError("events are missing");
    state.SetItemsProcessed(state.iterations() * kEvents);
    Phone::release(phone);
}
BENCHMARK(heard)->MeasureProcessCPUTime()->Unit(benchmark::kMicrosecond);

}  // namespace
