// XMPP accounts at a prosody on this host, beside libstrophe, which parses, encrypts and logs in,
// and does nothing else. All times are of this process alone.

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <strophe.h>
#include <sys/resource.h>

#include "xmpp/TestXmppPhone.h"

namespace Orvane {
namespace {

constexpr int kAccounts = 50;
constexpr int kMessages = 20'000;
constexpr int kUnderWay = 20;  ///< messages at a time
constexpr const char* kBody = "Hello Bob, how are you?";

double cpuSeconds() {
    rusage usage{};
    ::getrusage(RUSAGE_SELF, &usage);
    const auto seconds = [](const timeval& time) {
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
    };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

/// Accounts of libstrophe, all in one loop.
class StropheCrowd {
public:
    StropheCrowd(int port, int size) {
        xmpp_initialize();
        for (int i = 0; i < size; ++i) {
            xmpp_conn_t* const connection = xmpp_conn_new(mContext);
            xmpp_conn_set_flags(connection, XMPP_CONN_FLAG_TRUST_TLS);
            xmpp_conn_set_jid(connection, "alice@example.test");
            xmpp_conn_set_pass(connection, "secret");
            xmpp_connect_client(connection, "127.0.0.1", static_cast<unsigned short>(port),
                                &onConnection, this);
            mConnections.push_back(connection);
        }
        while (mReady < size) xmpp_run_once(mContext, 100);
    }
    ~StropheCrowd() {
        for (xmpp_conn_t* connection : mConnections) xmpp_conn_release(connection);
        xmpp_ctx_free(mContext);
    }

    void talk() {
        xmpp_handler_add(mConnections[0], &onMessage, nullptr, "message", nullptr, this);
        for (int i = 0; i < kUnderWay; ++i) send();
        while (mHeard < kMessages) xmpp_run_once(mContext, 100);
    }

private:
    static void onConnection(xmpp_conn_t*, xmpp_conn_event_t event, int, xmpp_stream_error_t*,
                             void* self) {
        if (event == XMPP_CONN_CONNECT) ++static_cast<StropheCrowd*>(self)->mReady;
    }
    static int onMessage(xmpp_conn_t*, xmpp_stanza_t*, void* self) {
        auto& crowd = *static_cast<StropheCrowd*>(self);
        if (++crowd.mHeard + kUnderWay <= kMessages) crowd.send();
        return 1;
    }
    void send() {
        char* const id = xmpp_uuid_gen(mContext);
        xmpp_stanza_t* const message =
            xmpp_message_new(mContext, "chat", xmpp_conn_get_bound_jid(mConnections[0]), id);
        xmpp_message_set_body(message, kBody);
        xmpp_send(mConnections[0], message);
        xmpp_stanza_release(message);
        xmpp_free(mContext, id);
    }

    xmpp_ctx_t* const mContext = xmpp_ctx_new(nullptr, nullptr);
    std::vector<xmpp_conn_t*> mConnections;
    int mReady = 0;
    int mHeard = 0;
};

/// The accounts of one phone.
class PhoneCrowd : public TestXmppPhone {
public:
    PhoneCrowd(int port, int size) : TestXmppPhone("alice", port) {
        settings.publishInitialPresenceAsAvailable = false;  // each would hear of all the others
        for (int i = 0; i < size; ++i) {
            create();
            accounts->enable(account);
        }
        phone->process(100);
        resip::Clock::skip(2000);
        XmppAccount::XmppAccountInterface::of(phone)->interruptProcess();
        while (mReady < size) phone->process(100);
    }

    void talk() {
        std::atomic<bool> isOver{false};
        Xmpp::Subscription messages;
        onWorker([&](XmppAccount::XmppAccountImpl& account) {
            Xmpp::Stream& stream = *account.stream();
            const auto send = [&stream] {
                stream.send(Xmpp::Element("message")
                                .set("type", "chat")
                                .set("to", stream.address().text())
                                .set("id", Xmpp::Stream::newId())
                                .add(Xmpp::Element("body").setText(kBody)));
            };
            messages =
                stream.onMessage(Xmpp::Stream::Order::Chats, [=, this, &isOver](const auto&) {
                    if (++mHeard + kUnderWay <= kMessages) send();
                    isOver = mHeard == kMessages;
                    return true;
                });
            for (int i = 0; i < kUnderWay; ++i) send();
        });
        while (!isOver) std::this_thread::sleep_for(std::chrono::milliseconds(20));
        onWorker([&](auto&) { messages.reset(); });
    }

private:
    int onAccountStatusChanged(XmppAccount::XmppAccountHandle, const Status& event) override {
        mReady += event.accountStatus == Status::Status_Connected;
        return 0;
    }

    int mReady = 0;
    int mHeard = 0;
};

template <typename Crowd>
void xmpp(benchmark::State& state) {
    Xmpp::Prosody::trust();
    const Xmpp::Prosody server;
    for (auto _ : state) {
        const Crowd warm(server.port, 1);  // what a process does once
        const double before = cpuSeconds();
        const auto memory = mallinfo2().uordblks;
        Crowd crowd(server.port, kAccounts);
        state.counters["login_ms"] = (cpuSeconds() - before) * 1e3 / kAccounts;
        state.counters["account_KiB"] =
            static_cast<double>(mallinfo2().uordblks - memory) / 1024 / kAccounts;
        const double quiet = cpuSeconds();
        crowd.talk();
        state.counters["message_us"] = (cpuSeconds() - quiet) * 1e6 / kMessages;
    }
}
BENCHMARK(xmpp<StropheCrowd>)->Name("xmpp/libstrophe")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(xmpp<PhoneCrowd>)->Name("xmpp/accounts")->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace Orvane
