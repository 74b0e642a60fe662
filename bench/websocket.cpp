// A command to a service and its answer, and the memory of a line that is up. Beside it the same
// over a bare Beast stream.

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <openssl/ssl.h>
#include <orvane/DovrinAccountManager.h>
#include <orvane/Phone.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl/stream.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>

#include "base/json/Parse.h"
#include "security/Certificate.h"
#include "services/MockService.h"
#include "services/websocket/WebSocketStateMachine.h"

namespace Orvane::WebSocket {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;

// Lines that are held open together; the memory they take is divided by this number.
constexpr int kLines = 100;

struct Question {
    std::string text = "How is the weather in the mountains today?";
};
// Makes the text a named field, so that RecordCommand can write it out.
RECORD(Question) {
    FIELDS(text);
}

// Made once and kept. The server presents this certificate and the clients accept only its key, so
// both have to get the same pair; a second one would have another key.
const resip::TestAuthority::Pair& identity() {
    static const auto pair = resip::TestAuthority().issue({"DNS:localhost"});
    return pair;
}

/// Over TLS, in a process of its own.
MockService& server() {
    // Started by the first call and shared by all benchmarks of the process.
    static MockService service(identity());
    // A static is initialised once, so the answer is registered with the first call and not with
    // each later one.
    static const bool isReady = [] {
        service.answer("ASK",
                       R"({"cmd":"ANSWER","text":"Sunny, with a light wind from the west."})");
        return true;
    }();
    (void)isReady;
    return service;
}

/// Whoever has them checks the certificate, and knows the key.
WebSocketSettings lineSettings() {
    WebSocketSettings settings;
    settings.webSocketURL = server().url().c_str();
    // Only the certificate is loaded, to take its public key from it. That key becomes the one
    // entry in the list of accepted keys.
    const auto own = resip::TlsIdentity::fromPem(identity().certificate, "", "");
    settings.acceptedCertPublicKeys = {
        orv::string(resip::Certificate::publicKey(*own.certificate).c_str())};
    settings.tlsVersion = TLSVersion_NonDeprecated;
    settings.cipherSuite = kDefaultCipherList;
    return settings;
}

// What malloc counts as in use, in KB. The service has a process of its own, so its side of the
// lines does not show.
double memory() {
    return static_cast<double>(mallinfo2().uordblks) / 1024;
}

// ---- Beast alone

/// Writes and reads as a service's line does: on one context, with a read that always waits.
class Bare {
public:
    // Goes up layer by layer, as each needs the one below: TCP, then TLS, then the WebSocket
    // handshake. All of it blocks, so the line is up when the constructor returns.
    explicit Bare(asio::io_context& context) : mContext(context), mStream(context, tls()) {
        // The first next_layer() is TLS, the second the TCP socket.
        auto& tcpLayer = mStream.next_layer().next_layer();
        tcpLayer.connect(
            {asio::ip::address_v4::loopback(), static_cast<std::uint16_t>(server().port)});
        // Otherwise Nagle's algorithm could hold back a small command until earlier data is
        // acknowledged, and that wait would be in the result.
        tcpLayer.set_option(tcp::no_delay(true));
        mStream.next_layer().handshake(asio::ssl::stream_base::client);
        mStream.handshake("localhost", "/");
        read();
    }
    void ask() {
        // The command is built and written as JSON each time, so that this work is part of the
        // comparison with the service's line.
        RecordCommand command("ASK", Question());
        // clear() keeps the capacity, so later commands of the same size need no new memory.
        mOut.clear();
        mOut.reserve(command.getSizeHint(1));
        command.serialize(1, mOut);
        // The buffer only points at mOut, which is why the text is a member and not a local: it
        // has to stay in place until the write is done.
        mStream.async_write(asio::buffer(mOut), [](const auto&, std::size_t) {});
        // Runs one handler at a time, those of the write as well, until read() has counted another
        // answer.
        for (const int before = mAnswers; mAnswers == before;) mContext.run_one();
    }

private:
    static asio::ssl::context& tls() {
        // Shared by all lines, so its memory is not paid again for each of them.
        static asio::ssl::context context(asio::ssl::context::tls_client);
        return context;
    }
    // Each completed read starts the next one, so an answer always finds a read waiting. An error
    // ends the chain.
    void read() {
        mStream.async_read(mIn, [this](const auto& error, std::size_t) {
            if (error) return;
            rapidjson::Document answer;
            // A flat_buffer keeps its bytes in one piece, so one pointer and a size cover the
            // message. It is parsed before consume() gives the bytes up.
            Json::parse({static_cast<const char*>(mIn.data().data()), mIn.size()}, answer);
            mIn.consume(mIn.size());
            ++mAnswers;
            read();
        });
    }

    using Executor = asio::io_context::executor_type;
    using Tls = asio::ssl::stream<asio::basic_stream_socket<tcp, Executor>>;

    asio::io_context& mContext;
    // The false leaves out support for compressed messages at compile time.
    boost::beast::websocket::stream<Tls, false> mStream;
    boost::beast::flat_buffer mIn;
    std::string mOut;
    int mAnswers = 0;
};

void bareBeast(benchmark::State& state) {
    asio::io_context context;
    // Connected before the loop, so the time is that of a command and its answer alone.
    Bare line(context);
    for (auto _ : state) line.ask();
}
BENCHMARK(bareBeast)->Unit(benchmark::kMicrosecond);

void memoryOfBareBeast(benchmark::State& state) {
    for (auto _ : state) {
        // Made before the first reading, so that the context is not charged to the lines.
        asio::io_context context;
        const double before = memory();
        // The read handler holds the address of its Bare, so the objects must not move. A list
        // builds them in place and leaves them there.
        std::list<Bare> lines;
        for (int i = 0; i < kLines; ++i) lines.emplace_back(context);
        state.counters["KB"] = (memory() - before) / kLines;
    }
}
BENCHMARK(memoryOfBareBeast)->Iterations(1);

// ---- A service's line

class Line final : public WebSocketStateMachineListener {
public:
    // The listener is added before the state changes, so that it hears of everything from the
    // first step on. Entering Connecting is what sets the line going.
    explicit Line(asio::io_context& context)
        : mMachine(LogSubsystem::PVX, context, settings(), "") {
        mMachine.addListener(this);
        mMachine.setCurrentState(WebSocketStateId::Connecting);
    }
    bool isUp() const { return mMachine.getCurrentStateId() == WebSocketStateId::Connected; }
    // Only sends. The answer arrives in onMessage() while the caller runs the context.
    void ask() {
        RecordCommand command("ASK", Question());
        std::string error;
        mMachine.sendCommand(1, command, error);
    }
    int answers = 0;

private:
    static WebSocketSettings settings() {
        WebSocketSettings settings = lineSettings();
        // No login is asked for, since onLogin() here sends none.
        settings.isLoginRequired = false;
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
    // Both counts are totals over the whole run. The loop goes on once they are equal, so there is
    // one command on the way at a time, as with the bare stream.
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
        // Each line is brought up before the next is begun, and all stay in the list, so the
        // reading below is of lines at rest.
        for (int i = 0; i < kLines; ++i) {
            lines.emplace_back(context);
            while (!lines.back().isUp()) context.run_one();
        }
        state.counters["KB"] = (memory() - before) / kLines;
    }
}
BENCHMARK(memoryOfServiceLines)->Iterations(1);

// ---- A conferencing account, as applications have it

struct Arrivals final : DOVRIN::Account::DovrinAccountHandler {
    int onAccountStateChanged(
        DOVRIN::Account::DovrinAccountHandle,
        const DOVRIN::Account::DovrinAccountStateChangedEvent& event) override {
        // The comparison adds 1 for Connected and 0 for other states, so this is a running total
        // of arrivals.
        return connected += event.newState == DOVRIN::Account::DovrinAccountState_Connected;
    }
    int connected = 0;
};

void memoryOfAccounts(benchmark::State& state) {
    // These accounts keep the default for login, unlike Line, so the service is given an answer to
    // LOGIN before the first one connects.
    server().answer("LOGIN", R"({"cmd":"STATUS_RESPONSE","command":"LOGIN","errorCode":"OK"})");
    Phone* const phone = Phone::create();
    phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
    auto* const accounts = DOVRIN::Account::DovrinAccountManager::getInterface(phone);
    DOVRIN::Account::DovrinAccountSettings settings;
    settings.wsSettings = lineSettings();
    settings.userName = "alice";
    settings.password = "secret";
    Arrivals app;
    // Adds accounts one after another, each connected before the next is created. The goal builds
    // on the total: with one connected, connect(100) goes on until there are 101.
    const auto connect = [&](int count) {
        for (const int goal = app.connected + count; app.connected < goal;) {
            const auto account = accounts->create();
            accounts->configureDefaultAccountSettings(account, settings);
            accounts->setHandler(account, &app);
            accounts->enable(account);
            for (const int before = app.connected; app.connected == before;) accounts->process(10);
        }
    };
    // The first account also pays for what is set up once and shared, so it is connected outside
    // the measurement.
    connect(1);
    for (auto _ : state) {
        const double before = memory();
        connect(kLines);
        state.counters["KB"] = (memory() - before) / kLines;
    }
    // The accounts hold a pointer to app, so the phone goes while app still exists.
    Phone::release(phone);
}
BENCHMARK(memoryOfAccounts)->Iterations(1);

}  // namespace
}  // namespace Orvane::WebSocket
