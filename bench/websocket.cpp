// A command to a service and its answer, and the memory of a line that is up. Beside it the same
// over a bare Beast stream.

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <openssl/ssl.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl/stream.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>

#include "base/json/Parse.h"
#include "services/MockService.h"
#include "services/websocket/WebSocketStateMachine.h"

namespace Orvane::WebSocket {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;

constexpr int kLines = 100;

struct Question {
    std::string text = "How is the weather in the mountains today?";
};
RECORD(Question) {
    FIELDS(text);
}

/// Over TLS, in a process of its own.
MockService& server() {
    static MockService service(resip::TestAuthority().issue({"DNS:localhost"}));
    static const bool isReady = [] {
        service.answer("ASK",
                       R"({"cmd":"ANSWER","text":"Sunny, with a light wind from the west."})");
        return true;
    }();
    (void)isReady;
    return service;
}

double memory() {
    return static_cast<double>(mallinfo2().uordblks) / 1024;
}

// ---- Beast alone

class Bare {
public:
    Bare() {
        auto& tcpLayer = mStream.next_layer().next_layer();
        tcpLayer.connect(
            {asio::ip::address_v4::loopback(), static_cast<std::uint16_t>(server().port)});
        tcpLayer.set_option(tcp::no_delay(true));
        mStream.next_layer().handshake(asio::ssl::stream_base::client);
        mStream.handshake("localhost", "/");
    }
    void ask() {
        RecordCommand command("ASK", Question());
        std::string text;
        command.serialize(1, text);
        mStream.write(asio::buffer(text));
        mStream.read(mIn);
        rapidjson::Document answer;
        Json::parse({static_cast<const char*>(mIn.data().data()), mIn.size()}, answer);
        mIn.consume(mIn.size());
    }

private:
    static asio::ssl::context& tls() {
        static asio::ssl::context context(asio::ssl::context::tls_client);
        return context;
    }
    asio::io_context mContext;
    boost::beast::websocket::stream<asio::ssl::stream<tcp::socket>> mStream{mContext, tls()};
    boost::beast::flat_buffer mIn;
};

void bareBeast(benchmark::State& state) {
    Bare line;
    for (auto _ : state) line.ask();
}
BENCHMARK(bareBeast)->Unit(benchmark::kMicrosecond);

void memoryOfBareBeast(benchmark::State& state) {
    for (auto _ : state) {
        const double before = memory();
        std::list<Bare> lines(kLines);
        state.counters["KB"] = (memory() - before) / kLines;
    }
}
BENCHMARK(memoryOfBareBeast)->Iterations(1);

// ---- A service's line

class Line final : public WebSocketStateMachineListener {
public:
    explicit Line(asio::io_context& context)
        : mMachine(LogSubsystem::PVX, context, settings(), "") {
        mMachine.addListener(this);
        mMachine.setCurrentState(WebSocketStateId::Connecting);
    }
    bool isUp() const { return mMachine.getCurrentStateId() == WebSocketStateId::Connected; }
    void ask() {
        RecordCommand command("ASK", Question());
        std::string error;
        mMachine.sendCommand(1, command, error);
    }
    int answers = 0;

private:
    static WebSocketSettings settings() {
        WebSocketSettings settings;
        settings.webSocketURL = server().url().c_str();
        settings.certMode = CertMode_None;
        settings.isLoginRequired = false;
        settings.tlsVersion = TLSVersion_NonDeprecated;
        settings.cipherSuite = kDefaultCipherList;
        return settings;
    }
    void onStateTransition(WebSocketStateId, WebSocketStateId, int) override {}
    void onLogin() override {}
    void onLoginResponse(const WebSocketMessage&) override {}
    void onMessage(const WebSocketMessage&) override { ++answers; }
    void onPing() override {}
    bool isRetryAllowed(std::uint16_t) override { return true; }

    WebSocketStateMachine mMachine;
};

void serviceLine(benchmark::State& state) {
    asio::io_context context;
    Line line(context);
    while (!line.isUp()) context.run_one();
    int asked = 0;
    for (auto _ : state) {
        line.ask();
        for (++asked; line.answers < asked;) context.run_one();
    }
}
BENCHMARK(serviceLine)->Unit(benchmark::kMicrosecond);

void memoryOfServiceLines(benchmark::State& state) {
    for (auto _ : state) {
        asio::io_context context;
        const double before = memory();
        std::list<Line> lines;
        for (int i = 0; i < kLines; ++i) {
            lines.emplace_back(context);
            while (!lines.back().isUp()) context.run_one();
        }
        state.counters["KB"] = (memory() - before) / kLines;
    }
}
BENCHMARK(memoryOfServiceLines)->Iterations(1);

}  // namespace
}  // namespace Orvane::WebSocket
