// What the streams of a phone cost beside the bare voice engine, whether they hold up the worker,
// and how soon a sound is heard.

#include <benchmark/benchmark.h>
#include <orvane/Audio.h>
#include <orvane/MediaManager.h>
#include <orvane/Phone.h>
#include <sys/resource.h>

#include <chrono>
#include <thread>

#include "Allocations.h"
#include "SoundServer.h"
#include "media/engine/TestFolder.h"
#include "media/engine/Transport.h"
#include "media/engine/VoEBase.h"
#include "media/engine/VoECodec.h"
#include "media/engine/VoENetwork.h"
#include "media/sdp/SdpCodec.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"
#include "media/stack/WireFlow.h"
#include "media/transport/ReactorFactory.h"
#include "reactor/DeadlineTimer.h"

namespace webrtc_recon {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

struct Worker {
    Worker() { reactor->start(); }
    ~Worker() { reactor->release(); }
    template <typename Work>
    void run(Work work) {
        reactor->execute(resip::makeStaticReadCallback(std::move(work)));
    }
    resip::Reactor* const reactor = new resip::Reactor("bench");
};

struct NoReactors final : resip::ReactorFactory {
    resip::Reactor* getReactor() override { return nullptr; }
    std::shared_ptr<resip::Resolver> getResolver(resip::Reactor*) override { return nullptr; }
    void addRef() override {}
    void release() override {}
};

double cpuSeconds() {
    rusage usage{};
    ::getrusage(RUSAGE_SELF, &usage);
    const auto seconds = [](const timeval& time) {
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
    };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

/// Lets calls go on for a while and counts what a channel costs.
void measure(benchmark::State& state, int channels) {
    std::this_thread::sleep_for(1s);
    constexpr int kSeconds = 5;
    for (auto _ : state) {
        const auto before = allocations.load();
        const double cpu = cpuSeconds();
        std::this_thread::sleep_for(std::chrono::seconds(kSeconds));
        state.counters["% of a core"] = (cpuSeconds() - cpu) / kSeconds * 100;
        state.counters["allocations/packet"] =
            static_cast<double>(allocations - before) / (channels * 50.0 * kSeconds);
    }
}

/// 50 streams in 25 calls of a phone with itself, in Opus.
void fiftyStreams(benchmark::State& state) {
    constexpr int kStreams = 50;
    Worker worker;
    NoReactors transports;
    const webrtc::TestFolder folder;
    std::unique_ptr<MediaStackImpl> stack;
    std::vector<std::shared_ptr<recon::RtpStream>> streams;
    worker.run([&] {
        stack = std::make_unique<MediaStackImpl>(*worker.reactor, transports);
        stack->config().audioLayer = webrtc::AudioLayer::File;
        stack->setAudioDeviceFile(folder.tone(1000), "");
        stack->initialize();
        recon::SdpCodecs all, opus;
        stack->getCodecFactory()->getSdpCodecs(true, false, false, all);
        for (const auto& codec : all) {
            if (codec.mimeSubtype.equalsNoCase("opus")) opus.push_back(codec);
        }
        for (int i = 0; i < kStreams; i += 2) {
            const auto a = std::make_shared<WireFlow>(), b = std::make_shared<WireFlow>();
            WireFlow::connect(a, b);
            for (const auto& flow : {a, b}) {
                streams.push_back(stack->createRtpStream(-1, 0, flow, nullptr));
                streams.back()->startRtpReceive(opus, {});
                streams.back()->startRtpSend("127.0.0.1", 9, opus, opus, {}, {});
            }
        }
    });
    measure(state, kStreams);
    worker.run([&] {
        streams.clear();
        stack.reset();
    });
}
BENCHMARK(fiftyStreams)->Iterations(1)->Unit(benchmark::kSecond);

/// The yardstick: the same calls on the bare engine.
void fiftyChannels(benchmark::State& state) {
    constexpr int kChannels = 50;
    struct Wire final : webrtc::Transport {
        webrtc::VoENetwork* network = nullptr;
        int to = -1;
        int SendPacket(int, const void* data, std::size_t length) override {
            network->ReceivedRTPPacket(to, data, length);
            return 1;
        }
        int SendRTCPPacket(int, const void* data, std::size_t length) override {
            network->ReceivedRTCPPacket(to, data, length);
            return 1;
        }
    };
    std::vector<Wire> wires(kChannels);
    Worker worker;
    const webrtc::TestFolder folder;
    std::unique_ptr<EngineInterfaces> engine;
    worker.run([&] {
        engine = EngineInterfaces::own(
            {.layer = webrtc::AudioLayer::File, .inputFile = folder.tone(1000)});
        webrtc::CodecInst opus;
        for (const auto& codec : webrtc::VoECodec::codecs()) {
            if (std::string(codec.plname) == "opus") opus = codec;
        }
        opus.channels = 1;
        opus.dtx = true;  // as the streams agree
        for (int i = 0; i < kChannels; ++i) {
            wires[static_cast<std::size_t>(i)].network = engine->network;
            wires[static_cast<std::size_t>(i)].to = i ^ 1;
            engine->base->CreateChannel();
            engine->network->RegisterExternalTransport(i, wires[static_cast<std::size_t>(i)]);
            engine->codec->SetRecPayloadType(i, opus);
            engine->codec->SetSendCodec(i, opus);
            engine->codec->SetCodecFECStatus(i, true);
            engine->base->StartReceive(i);
            engine->base->StartPlayout(i);
            engine->base->StartSend(i);
        }
    });
    measure(state, kChannels);
    worker.run([&] { engine.reset(); });
}
BENCHMARK(fiftyChannels)->Iterations(1)->Unit(benchmark::kSecond);

/// The longest time that the worker does nothing else, while streams come and go or (0) do not.
void longestTurn(benchmark::State& state) {
    struct Pulse final : resip::DeadlineTimerHandler {
        explicit Pulse(resip::Reactor* reactor) : timer(reactor) { onTimer(0, nullptr); }
        void onTimer(unsigned short, void*) override {
            const auto now = Clock::now();
            longest = std::max(longest, now - last);
            last = now;
            timer.expires_from_now(1);
            timer.async_wait(this, 0, nullptr);
        }
        Clock::time_point last = Clock::now();
        Clock::duration longest{};
        resip::DeadlineTimer timer;
    };
    Worker worker;
    NoReactors transports;
    std::unique_ptr<MediaStackImpl> stack;
    std::unique_ptr<Pulse> pulse;
    recon::SdpCodecs codecs;
    worker.run([&] {
        stack = std::make_unique<MediaStackImpl>(*worker.reactor, transports);
        stack->config().audioLayer = webrtc::AudioLayer::Dummy;
        stack->initialize();
        stack->getCodecFactory()->getSdpCodecs(true, false, false, codecs);
        pulse = std::make_unique<Pulse>(worker.reactor);
    });
    std::vector<std::shared_ptr<recon::RtpStream>> streams(
        static_cast<std::size_t>(state.range(0)));
    for (auto _ : state) {
        for (int round = 0; round < 20; ++round) {
            for (auto& stream : streams) {
                worker.run([&] {
                    stream = stack->createRtpStream(-1, 0, std::make_shared<WireFlow>(), nullptr);
                    stream->startRtpReceive(codecs, {});
                    stream->startRtpSend("127.0.0.1", 9, codecs, codecs, {}, {});
                });
            }
            std::this_thread::sleep_for(20ms);
            for (auto& stream : streams) {
                worker.run([&] { stream.reset(); });
            }
        }
    }
    worker.run([&] {
        state.counters["ms"] = std::chrono::duration<double, std::milli>(pulse->longest).count();
        pulse.reset();
        stack.reset();
    });
}
BENCHMARK(longestTurn)
    ->ArgName("streams")
    ->Arg(0)
    ->Arg(20)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

/// From the wish to play a file to its first sample at the speaker: by a phone, or (0) by paplay.
void firstSample(benchmark::State& state) {
    if (!resip::SoundServer::isInstalled()) return state.SkipWithError("needs pulseaudio");
    resip::SoundServer server;
    const webrtc::TestFolder folder;
    const std::string file = folder.tone(500);
    Orvane::Phone* const phone = Orvane::Phone::create();
    phone->initialize(static_cast<Orvane::PhoneErrorHandler*>(nullptr), false);
    auto* const media = Orvane::Media::MediaManager::getInterface(phone);
    media->initializeMediaStack();
    auto* const audio = Orvane::Media::Audio::getInterface(media);

    FILE* const speaker = ::popen(
        "exec parec --device=speaker.monitor --latency-msec=5 --rate=48000 --channels=1 "
        "--format=s16le",
        "r");
    std::int16_t piece[48];
    const auto waitFor = [&](bool sound) {
        for (int quiet = 0; quiet < 500;) {
            if (std::fread(piece, sizeof piece, 1, speaker) != 1) return;
            const bool sounds = *std::max_element(piece, std::end(piece)) > 500;
            if (sounds && sound) return;
            quiet = sounds || sound ? 0 : quiet + 1;
        }
    };
    for (auto _ : state) {
        state.PauseTiming();
        waitFor(false);
        state.ResumeTiming();
        std::unique_ptr<resip::Program> paplay;
        unsigned int sound = 0;
        if (state.range(0)) {
            sound = audio->playSound(Orvane::Media::AudioDeviceRole_Headset, file.c_str(), true);
        } else {
            paplay = std::make_unique<resip::Program>(std::vector<std::string>{"paplay", file});
        }
        waitFor(true);
        state.PauseTiming();
        if (sound) audio->stopPlaySound(sound);
        paplay.reset();
        state.ResumeTiming();
    }
    Orvane::Phone::release(phone);
    ::pclose(speaker);
}
BENCHMARK(firstSample)
    ->ArgName("phone")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(10)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace webrtc_recon
