// What media cost on their way, each beside a yardstick of the same run.

#include <benchmark/benchmark.h>
#include <srtp2/srtp.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <cstdio>

#include "media/transport/Coturn.h"
#include "media/transport/Introduction.h"

namespace flowmanager {
namespace {

const SrtpKey kKey{AesCm128Tag80, std::string(30, 'k')};
constexpr std::size_t kPacket = 172;  // 20 ms of G.711

std::vector<std::uint8_t> rtp() {
    std::vector<std::uint8_t> packet(kPacket);
    packet[0] = 0x80;
    return packet;
}

void count(std::vector<std::uint8_t>& packet) {
    if (++packet[3] == 0) ++packet[2];
}

// ---- The way out

/// Takes what is sent, and never reads it.
struct Sink {
    Sink() {
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof address;
        ::bind(fd, reinterpret_cast<sockaddr*>(&address), length);
        ::getsockname(fd, reinterpret_cast<sockaddr*>(&address), &length);
    }
    ~Sink() { ::close(fd); }
    std::uint16_t port() const { return ntohs(address.sin_port); }

    const int fd = ::socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in address{};
};

void protectAndSend(benchmark::State& state) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    const Sink sink;
    TestStream stream(manager);
    stream.stream->createOutboundSRTPSession(kKey);
    const auto flow = stream.stream->rtpFlow();
    flow->setActiveDestination("127.0.0.1", sink.port(), {}, {}, false);
    const auto sender = flow->sender();
    while (!sender->isReadyToSend()) std::this_thread::yield();
    auto packet = rtp();
    for (auto _ : state) {
        count(packet);
        sender->send(packet, false);
    }
}
BENCHMARK(protectAndSend);

void protectAndSendBare(benchmark::State& state) {
    srtp_policy_t policy{};
    srtp_crypto_policy_set_rtp_default(&policy.rtp);
    srtp_crypto_policy_set_rtcp_default(&policy.rtcp);
    policy.ssrc.type = ssrc_any_outbound;
    policy.window_size = 1024;
    std::string key = kKey.key.toString();
    policy.key = reinterpret_cast<unsigned char*>(key.data());
    srtp_t session = nullptr;
    srtp_init();
    srtp_create(&session, &policy);
    const Sink sink;
    const int fd = ::socket(AF_INET, SOCK_DGRAM, 0);
    auto packet = rtp();
    for (auto _ : state) {
        count(packet);
        alignas(8) std::uint8_t buffer[kPacket + SRTP_MAX_TRAILER_LEN];
        std::copy(packet.begin(), packet.end(), buffer);
        int size = kPacket;
        srtp_protect(session, buffer, &size);
        ::sendto(fd, buffer, static_cast<std::size_t>(size), 0,
                 reinterpret_cast<const sockaddr*>(&sink.address), sizeof sink.address);
    }
    ::close(fd);
    srtp_dealloc(session);
}
BENCHMARK(protectAndSendBare);

// ---- The way in

struct Counter final : FlowHandler {
    void onReceiveSuccess(Flow&, const resip::Tuple&, std::span<const std::uint8_t>,
                          bool) override {
        ++received;
    }
    void onReceiveFailure(Flow&, const reTurn::asio_error_code&) override {}
    void onFlowDestroyed(Flow&) override {}

    std::atomic<std::size_t> received{0};
};

/// Batches to all flows of one reactor in turn.
void receiveAndUnprotect(benchmark::State& state) {
    constexpr std::size_t kBatch = 64;
    TestReactors reactors(1);
    FlowManager manager(*reactors.pool);
    const auto counter = std::make_shared<Counter>();
    std::vector<std::unique_ptr<TestStream>> from, to;
    for (int i = 0; i < state.range(0); ++i) {
        from.push_back(std::make_unique<TestStream>(manager));
        to.push_back(std::make_unique<TestStream>(manager));
        from.back()->stream->createOutboundSRTPSession(kKey);
        to.back()->stream->createInboundSRTPSession(kKey);
        to.back()->stream->rtpFlow()->setHandler(counter);
        from.back()->sendTo(to.back()->rtpAddress());
        while (!from.back()->stream->rtpFlow()->sender()->isReadyToSend()) {
            std::this_thread::yield();
        }
    }
    std::vector<std::shared_ptr<FlowSender>> senders;
    for (const auto& one : from) senders.push_back(one->stream->rtpFlow()->sender());
    std::vector<std::vector<std::uint8_t>> packets(senders.size(), rtp());
    std::size_t next = 0;
    for (auto _ : state) {
        const std::size_t wanted = counter->received + kBatch;
        for (std::size_t i = 0; i < kBatch; ++i) {
            const std::size_t flow = next++ % senders.size();
            count(packets[flow]);
            senders[flow]->send(packets[flow], false);
        }
        while (counter->received < wanted) std::this_thread::yield();
    }
    state.SetItemsProcessed(static_cast<std::int64_t>(state.iterations() * kBatch));
}
BENCHMARK(receiveAndUnprotect)->ArgName("flows")->Arg(2)->Arg(400)->UseRealTime();

// ---- From the peer's description to media that pass

void iceAndDtls(benchmark::State& state) {
    const TestReactors reactors;
    FlowManager first(*reactors.pool), second(*reactors.pool);
    first.initializeDtlsFactory("a@example.org", 1001, "", "");
    second.initializeDtlsFactory("b@example.org", 1001, "", "");
    const resip::Data ours = first.getMyCertFingerprint(), theirs = second.getMyCertFingerprint();
    for (auto _ : state) {
        TestStream a(first, {.mode = MediaStream::Ice}), b(second, {.mode = MediaStream::Ice});
        a.log.waitFor("ready");
        b.log.waitFor("ready");
        const auto begin = std::chrono::steady_clock::now();
        secure(a, theirs, true);
        secure(b, ours, false);
        introduce(a, b, "1");
        if (!a.log.waitFor("dtls") || !b.log.waitFor("dtls")) state.SkipWithError("no path");
        state.SetIterationTime(
            std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
    }
}
BENCHMARK(iceAndDtls)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(50);

void iceAndDtlsOfAiortc(benchmark::State& state) {
    std::FILE* const peers = ::popen(
        "unshare --net sh -c 'ip link set lo up; ip address add 10.9.9.1/32 dev lo; "
        "exec /usr/bin/python3 " AIORTC_HANDSHAKES "'",
        "r");
    for (auto _ : state) {
        double seconds = 0;
        if (std::fscanf(peers, "%lf", &seconds) != 1) return state.SkipWithError("needs aiortc");
        state.SetIterationTime(seconds);
    }
    ::pclose(peers);
}
BENCHMARK(iceAndDtlsOfAiortc)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(10);

// ---- Through a relay

double cpuSeconds(int who) {
    rusage used{};
    ::getrusage(who, &used);
    const auto seconds = [](const timeval& time) {
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
    };
    return seconds(used.ru_utime) + seconds(used.ru_stime);
}

constexpr int kRelayed = 20'000;

struct Relay {
    const int port = resip::freePort();
    const resip::Coturn server{port, {"--listening-ip=127.0.0.1", "--relay-ip=127.0.0.1"}};
};

/// Protected packets, each sent by one flow and received by another, both through relays.
void relayed(benchmark::State& state) {
    const Relay relay;
    const TestReactors reactors(1);
    FlowManager manager(*reactors.pool);
    const TestStreamOptions options{.mode = MediaStream::TurnAllocation,
                                    .server = "127.0.0.1",
                                    .serverPort = static_cast<std::uint16_t>(relay.port),
                                    .user = resip::Coturn::kUser,
                                    .password = resip::Coturn::kPassword};
    TestStream a(manager, options), b(manager, options);
    if (!a.log.waitFor("ready") || !b.log.waitFor("ready")) return state.SkipWithError("no relay");
    const auto counter = std::make_shared<Counter>();
    a.stream->createOutboundSRTPSession(kKey);
    b.stream->createInboundSRTPSession(kKey);
    b.stream->rtpFlow()->setHandler(counter);
    a.sendTo(b.tuples.relayRtp);
    b.sendTo(a.tuples.relayRtp);
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    const auto sender = a.stream->rtpFlow()->sender();
    auto packet = rtp();
    for (auto _ : state) {
        const double before = cpuSeconds(RUSAGE_SELF);
        for (int i = 0; i < kRelayed; ++i) {
            count(packet);
            sender->send(packet, false);
            if (i % 20 == 0) std::this_thread::sleep_for(std::chrono::microseconds(500));
        }
        state.SetIterationTime((cpuSeconds(RUSAGE_SELF) - before) / (2.0 * kRelayed));
    }
    state.counters["lost"] = static_cast<double>(kRelayed) - static_cast<double>(counter->received);
}
BENCHMARK(relayed)->UseManualTime()->Iterations(1);

/// The same by coturn's own client, without protection.
void relayedByCoturn(benchmark::State& state) {
    const Relay relay;
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    for (auto _ : state) {
        const double before = cpuSeconds(RUSAGE_CHILDREN);
        resip::Program client({"turnutils_uclient", "-u", resip::Coturn::kUser, "-w",
                               resip::Coturn::kPassword, "-p", std::to_string(relay.port), "-y",
                               "-c", "-m", "20", "-n", std::to_string(kRelayed / 20), "-z", "1",
                               "-l", std::to_string(kPacket), "127.0.0.1"});
        if (client.wait() != 0) return state.SkipWithError("needs coturn");
        state.SetIterationTime((cpuSeconds(RUSAGE_CHILDREN) - before) / (2.0 * kRelayed));
    }
}
BENCHMARK(relayedByCoturn)->UseManualTime()->Iterations(1);

}  // namespace
}  // namespace flowmanager
