// Our engine as a phone without a sound card.
//
//     voice_uas <port> <peer's port>   one Opus call over RTP that sends back what it hears
//     voice_uas <calls>                a conference of calls that each hear what they send; tells
//                                      after 5 s how it went

#include <poll.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <iostream>
#include <new>

#include "media/FarEnd.h"
#include "media/engine/Transport.h"
#include "media/engine/VoEBase.h"
#include "media/engine/VoECodec.h"
#include "media/engine/VoEConference.h"
#include "media/engine/VoENetwork.h"
#include "media/engine/VoiceEngine.h"
#include "media/engine/device/AudioDevice.h"
#include "media/engine/device/BlockClock.h"

using namespace webrtc;

namespace {

// Set only while a block is being exchanged, so that allocations of the set-up and of other
// threads are not counted.
thread_local bool isAudioThread = false;
// Raised on the audio thread and read by the main thread, hence atomic.
std::atomic<long> allocations{0};

}  // namespace

// Replaces the global operator for the whole program, the engine included, so whatever it
// allocates with new during a block is seen. Direct calls of malloc are not.
[[gnu::noinline]] void* operator new(std::size_t size) {
    if (isAudioThread) ++allocations;
    if (void* const memory = std::malloc(size)) return memory;
    throw std::bad_alloc();
}
// Memory from the operator above comes from malloc and so has to go back through free. Both forms
// of delete are replaced to keep the pair matched.
[[gnu::noinline]] void operator delete(void* memory) noexcept {
    std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept {
    std::free(memory);
}

namespace {

using Clock = std::chrono::steady_clock;

/// Hears what it has just played, or a voice.
class EchoDevice final : public AudioDevice {
public:
    // With a voice the device records that voice in a loop; without one it records what was just
    // played.
    explicit EchoDevice(std::vector<std::int16_t> voice = {}) : mVoice(std::move(voice)) {}
    // The clock's thread works on the members, so it is stopped before they go.
    ~EchoDevice() override { mClock.stop(); }

    // Called once for each direction, while one clock serves both. The client and the flag are set
    // before the clock starts, as its first block may need them at once.
    int start(Direction direction, Client& client) override {
        mClient = &client;
        mIsOn[direction] = true;
        if (!mClock.running()) mClock.start("Echo", [this] { exchange(); });
        return 0;
    }
    void stop(Direction direction) override {
        mIsOn[direction] = false;
        // The clock runs on until both directions are off, since the other one still depends on
        // it.
        if (!mIsOn[Record] && !mIsOn[Playout]) mClock.stop();
    }

    // Blocks that took longer than the 10 ms they last.
    std::atomic<int> late{0};

private:
    // Handles one block of 480 samples, 10 ms at 48 kHz. Playout fills the block before it is
    // recorded, which is what makes the echo. If playout is off and there is no voice, silence is
    // recorded.
    void exchange() {
        const auto begin = Clock::now();
        isAudioThread = true;
        std::array<std::int16_t, 480> block{};
        if (mIsOn[Playout]) mClient->playout(block, 0);
        // An empty voice ends the loop at once, which leaves the played sound in place and avoids
        // a remainder by zero. Of 60,000 samples, number 60,000 is the first again.
        for (std::size_t i = 0; i < block.size() && !mVoice.empty(); ++i) {
            block[i] = mVoice[mNext++ % mVoice.size()];
        }
        if (mIsOn[Record]) mClient->recorded(block, 0);
        isAudioThread = false;
        if (Clock::now() - begin > std::chrono::milliseconds(10)) ++late;
    }

    Client* mClient = nullptr;
    std::atomic<bool> mIsOn[2]{};
    const std::vector<std::int16_t> mVoice;
    std::size_t mNext = 0;
    BlockClock mClock;
};

CodecInst opus() {
    for (const CodecInst& codec : VoECodec::codecs()) {
        if (std::string(codec.plname) == "opus") return codec;
    }
    return {};
}

// Sets up one Opus channel in both directions. Transport and codecs come before the three starts,
// so the first packet already has a way out and a format. The transport is taken by reference and
// has to outlive the channel.
int call(VoiceEngine& engine, Transport& transport) {
    auto& base = *VoEBase::GetInterface(&engine);
    auto& codec = *VoECodec::GetInterface(&engine);
    const int channel = base.CreateChannel();
    VoENetwork::GetInterface(&engine)->RegisterExternalTransport(channel, transport);
    codec.SetRecPayloadType(channel, opus());
    codec.SetSendCodec(channel, opus());
    // With FEC a packet can carry a coarse copy of the one before, from which a lost one is
    // rebuilt.
    codec.SetCodecFECStatus(channel, true);
    base.StartReceive(channel);
    base.StartPlayout(channel);
    base.StartSend(channel);
    return channel;
}

// Sends on a connected UDP socket, so no address is given with a packet. The result is the number
// of bytes, or -1 on failure.
struct Socket final : Transport {
    int SendPacket(int, const void* data, std::size_t length) override {
        return static_cast<int>(::send(socket, data, length, 0));
    }
    // RTCP is dropped but reported as sent.
    int SendRTCPPacket(int, const void*, std::size_t) override { return 1; }
    const int socket = ::socket(AF_INET, SOCK_DGRAM, 0);
};

// Sound is handled on the engine's threads, while this one passes packets from the socket to the
// channel and does not return.
int talk(int port, int peerPort) {
    Socket transport;
    const sockaddr_in own = resip::loopback(port), peer = resip::loopback(peerPort);
    (void)::bind(transport.socket, reinterpret_cast<const sockaddr*>(&own), sizeof own);
    (void)::connect(transport.socket, reinterpret_cast<const sockaddr*>(&peer), sizeof peer);

    const auto engine = VoiceEngine::Create();
    VoEBase::GetInterface(engine.get())->Init(std::make_unique<EchoDevice>());
    const int channel = call(*engine, transport);
    auto& network = *VoENetwork::GetInterface(engine.get());
    for (std::uint8_t packet[1500];;) {
        const auto size = ::recv(transport.socket, packet, sizeof packet, 0);
        // Errors are passed over: as long as the peer's port is not open, recv() on a connected
        // UDP socket can fail with a refusal, and the loop must live on until the peer is there.
        if (size > 0) network.ReceivedRTPPacket(channel, packet, static_cast<std::size_t>(size));
    }
}

// Gives a packet back to the channel that sent it, within the call that sends it. No socket is
// involved, so the conference measures the engine and not the network.
struct Mirror final : Transport {
    explicit Mirror(VoENetwork& network) : network(network) {}
    int SendPacket(int channel, const void* data, std::size_t length) override {
        ++packets;
        network.ReceivedRTPPacket(channel, data, length);
        return 1;
    }
    int SendRTCPPacket(int, const void*, std::size_t) override { return 1; }
    VoENetwork& network;
    std::atomic<int> packets{0};
};

// User and system time of all threads of this process.
double cpuSeconds() {
    rusage usage;
    ::getrusage(RUSAGE_SELF, &usage);
    return static_cast<double>(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
           static_cast<double>(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
}

long residentKilobytes() {
    long total = 0, resident = 0;
    // The second number is the resident size in pages: 1000 pages of 4096 bytes are 4000 kB.
    std::ifstream("/proc/self/statm") >> total >> resident;
    return resident * ::sysconf(_SC_PAGESIZE) / 1024;
}

int confer(int calls) {
    std::ifstream file("/usr/share/sounds/alsa/Front_Center.wav", std::ios::binary);
    file.seekg(44);
    // 60,000 samples take the 120,000 bytes that are read. If the file is shorter or absent, the
    // rest stays zero, which is silence.
    std::vector<std::int16_t> voice(60'000);
    file.read(reinterpret_cast<char*>(voice.data()), 120'000);

    auto engine = VoiceEngine::Create({.encoderThreads = 4});
    auto device = std::make_unique<EchoDevice>(voice);
    // The engine takes over the device, but this reference remains valid until the engine is
    // reset.
    const EchoDevice& clock = *device;
    VoEBase::GetInterface(engine.get())->Init(std::move(device));
    Mirror transport(*VoENetwork::GetInterface(engine.get()));
    auto& conference = *VoEConference::GetInterface(engine.get());
    conference.AddToConference(call(*engine, transport), true);
    ::sleep(1);
    // Taken with one call up, so that the memory of the engine itself is not charged to the calls
    // that follow.
    const long oneCall = residentKilobytes();
    for (int i = 1; i < calls; ++i) conference.AddToConference(call(*engine, transport), true);
    ::sleep(1);

    constexpr int kSeconds = 5;
    // These counters have run since the start, so their values are noted now and only the
    // difference over the five seconds is told.
    const int late = clock.late, packets = transport.packets;
    const long allocated = allocations;
    const double cpu = cpuSeconds();
    ::sleep(kSeconds);
    // At 20 ms a packet a call sends 50 a second, so 50 calls should send 12,500 in 5 s; if 12,490
    // went out, 10 are told as lost. Memory is divided by the calls after the first, and by 1 if
    // there is no other.
    std::cout << 100 * (cpuSeconds() - cpu) / kSeconds << ' ' << clock.late - late << ' '
              << kSeconds * 50 * calls - (transport.packets - packets) << ' '
              << allocations - allocated << ' '
              << (residentKilobytes() - oneCall) / std::max(calls - 1, 1) << std::endl;
    engine.reset();  // before what it sends to
    return 0;
}

}  // namespace

// The number of arguments picks the role: two ports make a phone, one number a conference.
int main(int argc, char** argv) {
    if (argc == 3) return talk(std::atoi(argv[1]), std::atoi(argv[2]));
    if (argc == 2) return confer(std::atoi(argv[1]));
    std::cerr << "usage: " << argv[0] << " <port> <peer's port> | <calls>\n";
    return 2;
}
