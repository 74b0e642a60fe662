// What the company directory costs, beside `ldapsearch`, and the capture of packets, beside
// `tcpdump`.

#include <benchmark/benchmark.h>
#include <orvane/LdapManager.h>
#include <orvane/PcapManager.h>
#include <orvane/Phone.h>
#include <sys/resource.h>

#include <ctime>

#include "OwnNetwork.h"
#include "services/directory/Slapd.h"

namespace {

using namespace Orvane;

constexpr int kPeople = 20'000, kPackets = 100'000, kPacketBytes = 1200;

/// Seconds that this process has worked, or this thread.
double workOf(clockid_t clock) {
    timespec time{};
    ::clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}
/// The same of the programs that it has waited for.
double programsWork() {
    rusage usage{};
    ::getrusage(RUSAGE_CHILDREN, &usage);
    return static_cast<double>(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
           static_cast<double>(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
}

class People final : public OpenLdap::LdapHandler {
public:
    explicit People(int port) {
        OpenLdap::LdapClientSettings settings;
        settings.serverUrl = "127.0.0.1:" + std::to_string(port);
        settings.encryption = OpenLdap::LdapEncryption_None;
        OpenLdap::LdapDataMap attributes;
        attributes.displayName = "cn";
        attributes.workPhone = "telephoneNumber";
        mDirectory->setHandler(mClient, this);
        mDirectory->applySettings(mClient, settings);
        mDirectory->setDataMap(mClient, attributes);
        mDirectory->connect(mClient);
    }
    ~People() override { Phone::release(mPhone); }

    std::size_t fetch() {
        mFound = 0;
        mIsDone = false;
        mDirectory->search(mClient, "(cn=ann*)", "dc=example,dc=org",
                           OpenLdap::LdapSearchScope_Subtree, 60, 0, false);
        while (!mIsDone) mDirectory->process(100);
        return mFound;
    }

private:
    int onSearchCompleted(OpenLdap::LdapClientHandle,
                          const OpenLdap::LdapDataEvent& event) override {
        mFound = event.entries.size();
        return 0;
    }
    int onError(OpenLdap::LdapClientHandle, const OpenLdap::ErrorEvent&) override {
        mIsDone = true;
        return 0;
    }

    Phone* const mPhone = Phone::create();
    OpenLdap::LdapManager* const mDirectory = OpenLdap::LdapManager::getInterface(mPhone);
    const OpenLdap::LdapClientHandle mClient = mDirectory->createClient();
    std::size_t mFound = 0;
    bool mIsDone = false;
};

void fetchPeople(benchmark::State& state) {
    if (!OpenLdap::Slapd::isInstalled()) return state.SkipWithError("needs slapd");
    const OpenLdap::Slapd server({.people = kPeople, .options = "sizelimit unlimited"});
    People people(server.port);
    people.fetch();
    double ours = 0, theirs = 0;
    for (auto _ : state) {
        const double before = workOf(CLOCK_PROCESS_CPUTIME_ID);
        if (people.fetch() != kPeople) return state.SkipWithError("people are missing");
        ours += workOf(CLOCK_PROCESS_CPUTIME_ID) - before;
        const double beforeThem = programsWork();
        resip::Program({"ldapsearch", "-x", "-LLL", "-H",
                        "ldap://127.0.0.1:" + std::to_string(server.port), "-b",
                        "dc=example,dc=org", "-E", "pr=500/noprompt", "(cn=ann*)", "cn",
                        "telephoneNumber"})
            .wait();
        theirs += programsWork() - beforeThem;
    }
    state.counters["ours_ms"] = ours * 1000 / static_cast<double>(state.iterations());
    state.counters["ldapsearch_ms"] = theirs * 1000 / static_cast<double>(state.iterations());
    state.counters["times"] = ours / theirs;
}
BENCHMARK(fetchPeople)->Iterations(5)->Unit(benchmark::kMillisecond);

class Recorder final : public Pcap::PcapHandler {
public:
    Recorder() {
        mCapture->setHandler(this);
        mCapture->setCaptureInterface("lo");
    }
    ~Recorder() override { Phone::release(mPhone); }

    void start(const std::string& file) {
        mCapture->startCapture(file);
        while (!mIsRunning) mCapture->process(100);
    }
    void stop() {
        mCapture->stopCapture();
        while (mIsRunning) mCapture->process(100);
    }

private:
    int onCaptureStarted(const Pcap::CaptureStartedEvent&) override {
        mIsRunning = true;
        return 0;
    }
    int onCaptureCompleted(const Pcap::CaptureCompletedEvent&) override {
        mIsRunning = false;
        return 0;
    }

    Phone* const mPhone = Phone::create();
    Pcap::PcapManager* const mCapture = Pcap::PcapManager::getInterface(mPhone);
    bool mIsRunning = false;
};

/// As fast as one thread can. Gives back what that took.
double sendPackets() {
    const double before = workOf(CLOCK_THREAD_CPUTIME_ID);
    const int fd = ::socket(AF_INET, SOCK_DGRAM, 0);
    const sockaddr_in address = resip::loopback(9);
    const std::string packet(kPacketBytes, 'x');
    for (int i = 0; i < kPackets; ++i) {
        ::sendto(fd, packet.data(), packet.size(), 0, reinterpret_cast<const sockaddr*>(&address),
                 sizeof address);
    }
    ::close(fd);
    return workOf(CLOCK_THREAD_CPUTIME_ID) - before;
}

/// Packets of that size in a capture file: a header of 24 bytes, then 16 before each packet.
int countPackets(const std::filesystem::path& file) {
    std::ifstream in(file, std::ios::binary);
    in.seekg(24);
    int count = 0;
    for (std::uint32_t header[4]; in.read(reinterpret_cast<char*>(header), sizeof header);) {
        count += header[3] > kPacketBytes;
        in.seekg(header[2], std::ios::cur);
    }
    return count;
}

void capturePackets(benchmark::State& state) {
    if (!resip::enterOwnNetwork()) return state.SkipWithError("needs a network of its own");
    if (!resip::Program::isInstalled("tcpdump")) return state.SkipWithError("needs tcpdump");
    const auto file =
        std::filesystem::temp_directory_path() / ("bench-capture-" + std::to_string(::getpid()));
    double ours = 0, theirs = 0;
    int missing = 0, theirMissing = 0;
    Recorder recorder;
    for (auto _ : state) {
        recorder.start(file);
        const double before = workOf(CLOCK_PROCESS_CPUTIME_ID);
        const double sending = sendPackets();
        recorder.stop();
        ours += workOf(CLOCK_PROCESS_CPUTIME_ID) - before - sending;
        missing += kPackets - countPackets(file);
        std::filesystem::remove(file);

        const double beforeThem = programsWork();
        resip::Program tcpdump({"tcpdump", "-i", "lo", "-Z", "root", "-w", file, "udp"});
        while (!std::filesystem::exists(file)) ::usleep(10'000);
        sendPackets();
        ::usleep(1'500'000);  // it looks once a second
        ::kill(tcpdump.process(), SIGINT);
        tcpdump.wait();
        theirs += programsWork() - beforeThem;
        theirMissing += kPackets - countPackets(file);
        std::filesystem::remove(file);
    }
    state.counters["ours_ms"] = ours * 1000 / static_cast<double>(state.iterations());
    state.counters["tcpdump_ms"] = theirs * 1000 / static_cast<double>(state.iterations());
    state.counters["times"] = ours / theirs;
    state.counters["missing"] = missing;
    state.counters["tcpdump_missing"] = theirMissing;
}
BENCHMARK(capturePackets)->Iterations(3)->Unit(benchmark::kMillisecond);

}  // namespace
