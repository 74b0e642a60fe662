// Pairs of peer connections, beside pairs of aiortc (bench/aiortc_pair.py).
#include <benchmark/benchmark.h>
#include <orvane/MediaManager.h>
#include <orvane/PeerConnectionManager.h>
#include <orvane/Phone.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <string>
#include <thread>

namespace Orvane::PeerConnection {
namespace {

/// A phone whose connections call those of another one.
class Side final : public PeerConnectionHandler {
public:
    // The dummy audio layer lets this run on a machine without a sound device.
    Side() {
        phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        Media::MediaStackSettings media;
        media.audioLayer = Media::AudioLayers_Dummy;
        Media::MediaManager::getInterface(phone)->initializeMediaStack(media);
    }
    ~Side() { Phone::release(phone); }

    // Makes a connection ready to call or be called, but starts nothing; talk() does that. Media
    // stays on the loopback and must be encrypted with keys from DTLS, so each pair also pays for
    // that handshake.
    PeerConnectionHandle open() {
        const auto pc = peers->createPeerConnection();
        peers->setHandler(pc, this);
        PeerConnectionSettings settings;
        settings.localInterface = "127.0.0.1";
        settings.rtcpMux = true;
        settings.secureMediaMode = SecureMediaMode_DTLS;
        settings.secureMediaRequired = true;
        settings.mixContribution = 0;  // no conference of all pairs
        peers->setDefaultSettings(pc, settings);
        peers->configureMedia(pc, peers->createMediaStream(), {});
        return pc;
    }

    Phone* const phone = Phone::create();
    PeerConnectionManager* const peers = PeerConnectionManager::getInterface(phone);
    // Takes this side's finished description to the other one. talk() sets it before asking for an
    // offer, since calling an empty function would throw.
    std::function<void(const SessionDescription&)> carry;

private:
    int onCreateOfferResult(PeerConnectionHandle pc, const CreateOfferResult& offer) override {
        // The description is set here before the other side gets it, so this side is prepared when
        // the reply comes.
        peers->setLocalDescription(pc, offer);
        carry(offer);
        return 0;
    }
    int onCreateAnswerResult(PeerConnectionHandle pc, const CreateAnswerResult& answer) override {
        peers->setLocalDescription(pc, answer);
        carry(answer);
        return 0;
    }
    int onSignalingStateChange(PeerConnectionHandle, const SignalingStateChangeEvent&) override {
        return 0;
    }
    int onSetLocalSessionDescriptionResult(PeerConnectionHandle,
                                           const SetLocalSessionDescriptionResult&) override {
        return 0;
    }
    int onSetRemoteSessionDescriptionResult(PeerConnectionHandle,
                                            const SetRemoteSessionDescriptionResult&) override {
        return 0;
    }
    // Printed, so that a run in which no tone is heard shows a reason.
    int onError(PeerConnectionHandle, const ErrorEvent& event) override {
        std::fprintf(stderr, "%s\n", event.errorText.c_str());
        return 0;
    }
};

// Two phones share all pairs: alice's connections call and bob's answer. Descriptions pass by a
// direct call instead of a network, and process() drives both phones from the benchmark's thread.
class Pairs {
public:
    struct Pair {
        PeerConnectionHandle caller, callee;
    };

    /// Returns when the callee hears the caller's tone.
    Pair talk() {
        const Pair pair{mAlice.open(), mBob.open()};
        // Atomic because the audio callback may come on a thread other than this one.
        std::atomic<bool> isHeard{false};
        // Holds the address of a variable on this stack, so the callback has to be removed before
        // talk() returns.
        const AudioCallbackConfig listener{48000, &Pairs::onAudio, &isHeard, 0};
        const unsigned callback = mBob.peers->addAudioCallback(pair.callee, listener);
        // Runs inside process(), when the offer is ready. It refers to locals of this call and is
        // replaced by the next talk(), so only one pair can be set up at a time. The offer must be
        // set on bob's side before he can create an answer to it.
        mAlice.carry = [&](const SessionDescription& offer) {
            mAlice.peers->playSound(pair.caller, "seq:tone=440,0,1000", true);
            mBob.peers->setRemoteDescription(pair.callee, offer);
            mBob.peers->createAnswer(pair.callee);
        };
        mBob.carry = [&](const SessionDescription& answer) {
            mAlice.peers->setRemoteDescription(pair.caller, answer);
            mBob.peers->playSound(pair.callee, "seq:tone=440,0,1000", true);
        };
        mAlice.peers->createOffer(pair.caller);
        while (!isHeard) process();
        isHeard = false;
        mBob.peers->removeAudioCallback(pair.callee, callback);
        while (!isHeard) process();  // the final call
        return pair;
    }
    void close(const Pair& pair) {
        mAlice.peers->close(pair.caller);
        mBob.peers->close(pair.callee);
    }
    void process() {
        mAlice.phone->process(-1);
        mBob.phone->process(-1);
        // Keeps the waiting loops from using a whole core, at the price of up to about 0.2 ms in
        // the time until a tone.
        std::this_thread::sleep_for(std::chrono::microseconds(200));
    }

private:
    // The samples have 16 bits, hence half as many as bytes. One above 300, about 1 % of full
    // scale, counts as a tone, so faint noise does not. The final call counts whatever it holds.
    static void onAudio(const AudioCallbackFrameInfo* info, unsigned bytes, const void* audio) {
        const auto* const samples = static_cast<const std::int16_t*>(audio);
        bool isLoud = info->isFinal;
        for (unsigned i = 0; i < bytes / 2; ++i) isLoud = isLoud || std::abs(samples[i]) > 300;
        if (isLoud) *static_cast<std::atomic<bool>*>(info->userData) = true;
    }

    Side mAlice, mBob;
};

/// Of this process, in bytes.
double memory() {
    // The second number is the resident size in pages, here taken as 4096 bytes each; the first is
    // read only to get past it.
    std::size_t pages = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> pages >> resident;
    return static_cast<double>(resident) * 4096;
}

void untilATone(benchmark::State& state) {
    Pairs pairs;
    pairs.close(pairs.talk());  // the first one makes keys and threads
    for (auto _ : state) {
        const auto pair = pairs.talk();
        // Closing the pair is left out of the time.
        state.PauseTiming();
        pairs.close(pair);
        state.ResumeTiming();
    }
}
BENCHMARK(untilATone)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(20);

/// CPU of one pair in percent of a core, and the memory of one more.
void talking(benchmark::State& state) {
    Pairs pairs;
    // The first pair makes what all of them share, so it stays out of the memory figure. The pairs
    // are never closed here and keep playing while the CPU is measured.
    pairs.talk();
    constexpr int kMore = 10;
    const double before = memory();
    for (int i = 0; i < kMore; ++i) pairs.talk();
    state.counters["bytes/pair"] = (memory() - before) / kMore;
    for (auto _ : state) {
        const std::clock_t begin = std::clock();
        std::this_thread::sleep_for(std::chrono::seconds(3));
        const double seconds = static_cast<double>(std::clock() - begin) / CLOCKS_PER_SEC;
        // clock() counts all threads of the process. With 11 pairs, 1.65 s of CPU in 3 s are 55 %
        // of a core, or 5 % for each pair.
        state.counters["CPU%/pair"] = seconds / 3 / (kMore + 1) * 100;
    }
}
BENCHMARK(talking)->UseRealTime()->Iterations(1);

void openedAndClosed(benchmark::State& state) {
    Pairs pairs;
    // Ten pairs first, so that what is made once and kept is already there. What grows after that
    // was left by the hundred pairs of the loop.
    for (int i = 0; i < 10; ++i) pairs.close(pairs.talk());
    const double before = memory();
    for (auto _ : state) pairs.close(pairs.talk());
    state.counters["bytes"] = memory() - before;
}
BENCHMARK(openedAndClosed)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(100);

/// The same of aiortc, which prints its figures.
void aiortc(benchmark::State& state) {
    for (auto _ : state) {
        // AIORTC_PAIR has to be a string literal, which the compiler joins to the one before it.
        // The time includes the start of Python.
        if (std::system("/usr/bin/python3 " AIORTC_PAIR) != 0) state.SkipWithError("no aiortc");
    }
}
BENCHMARK(aiortc)->UseRealTime()->Iterations(1);

}  // namespace
}  // namespace Orvane::PeerConnection
