/*
 * Captures packets from one network interface into a file, through a libpcap that is loaded at run
 * time. After `open` has set up the handle, `start` runs a thread that opens the file, reports
 * that, and reads until a stop time is set or a problem turns up. It then collects late packets,
 * closes the file and reports the end. `stop` only sets the time and wakes the thread; `close`
 * joins it before it frees the handle and returns the first problem.
 */
#include "Capture.h"

#include <arpa/inet.h>
#include <dlfcn.h>
#include <pcap/pcap.h>

#include "base/LocalFile.h"
#include "base/LogSubsystem.h"
#include "phone/logs/ProcessLog.h"

namespace Orvane::Pcap {
namespace {

constexpr int kSnapshotLength = 65536;
constexpr int kReadTimeoutMs = 10;
constexpr int kBufferBytes = 16 << 20;  // a burst waits here while the disk is busy
constexpr std::size_t kFileBufferBytes = 1 << 16;
// To libpcap "ip" means IPv4, so ARP and IPv6 do not pass this filter.
constexpr const char* kFilter = "ip and not broadcast and not multicast";
// A packet is handed over one time-out after it came.
constexpr int kQuietReadsAtEnd = 3;
// Later than any packet's time, so `take` drops nothing until `stop` puts a real time here.
constexpr std::int64_t kNever = INT64_MAX;

// 2 s and 5 µs give 2000005. The factor is 64 bits wide so that the product does not overflow
// where time_t is narrower.
std::int64_t microseconds(const timeval& time) {
    return time.tv_sec * std::int64_t{1'000'000} + time.tv_usec;
}

/// libpcap's functions.
class Library {
    // Has to stay the first member, with mIsComplete second: the function pointers below are
    // initialized in order of declaration, and `load` uses both.
    void* const mHandle = ::dlopen("libpcap.so.0.8", RTLD_NOW | RTLD_LOCAL);
    bool mIsComplete = mHandle != nullptr;

    template <typename Function>
    Function* load(const char* name) {
        // Without the check a null handle would make dlsym search the libraries already loaded. A
        // single missing function makes the library incomplete.
        void* const function = mHandle ? ::dlsym(mHandle, name) : nullptr;
        mIsComplete = mIsComplete && function;
        return reinterpret_cast<Function*>(function);
    }

public:
    bool isComplete() const { return mIsComplete; }

// The type comes from libpcap's header, so a pointer cannot differ from the declared signature.
// decltype does not evaluate the name, so nothing has to be linked.
#define ORVANE_PCAP(name) \
    decltype(pcap_##name)* const name = load<decltype(pcap_##name)>("pcap_" #name)
    ORVANE_PCAP(findalldevs);
    ORVANE_PCAP(freealldevs);
    ORVANE_PCAP(create);
    ORVANE_PCAP(set_snaplen);
    ORVANE_PCAP(set_timeout);
    ORVANE_PCAP(set_buffer_size);
    ORVANE_PCAP(activate);
    ORVANE_PCAP(statustostr);
    ORVANE_PCAP(geterr);
    ORVANE_PCAP(compile);
    ORVANE_PCAP(setfilter);
    ORVANE_PCAP(freecode);
    ORVANE_PCAP(setnonblock);
    ORVANE_PCAP(breakloop);
    ORVANE_PCAP(dispatch);
    ORVANE_PCAP(close);
    ORVANE_PCAP(dump_fopen);
    ORVANE_PCAP(dump_file);
    ORVANE_PCAP(dump_flush);
    ORVANE_PCAP(dump_close);
    ORVANE_PCAP(dump);
#undef ORVANE_PCAP
};

// Loaded at the first call and kept until the process ends. Unless `isComplete` holds, some
// pointers may be null and must not be called.
const Library& library() {
    static const Library library;
    return library;
}

// Gives "" for no address and for families other than IPv4 and IPv6. An IPv6 text has no "%" and
// interface name at its end.
std::string textOf(const sockaddr* address) {
    char text[INET6_ADDRSTRLEN] = "";
    if (address && address->sa_family == AF_INET) {
        ::inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in*>(address)->sin_addr, text,
                    sizeof text);
    } else if (address && address->sa_family == AF_INET6) {
        ::inet_ntop(AF_INET6, &reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr, text,
                    sizeof text);
    }
    return text;
}

Device describe(const pcap_if_t& found) {
    Device device;
    device.description.name = found.name;
    if (found.description) device.description.description = found.description;
    device.isLoopback = found.flags & PCAP_IF_LOOPBACK;
    for (const pcap_addr_t* address = found.addresses; address; address = address->next) {
        const std::string text = textOf(address->addr);
        if (text.empty()) continue;  // of the link, not of the network
        // Only the first network address decides, the same one that becomes ipAddress.
        if (device.addresses.empty()) device.hasBroadcast = address->broadaddr != nullptr;
        device.addresses.push_back(text);
    }
    if (!device.addresses.empty()) device.description.ipAddress = device.addresses.front();
    return device;
}

}  // namespace

bool Capture::isPossible() {
    return library().isComplete();
}

std::vector<Device> Capture::devices(std::string& problem) {
    char error[PCAP_ERRBUF_SIZE] = "";
    pcap_if_t* found = nullptr;
    // Success with no device leaves `found` null: the result is empty, but `problem` is too.
    // Callers tell failure by `problem`.
    if (library().findalldevs(&found, error) != 0) {
        problem = std::string("Could not retrieve list of devices. ") + error;
        return {};
    }
    std::vector<Device> devices;
    for (const pcap_if_t* each = found; each; each = each->next) {
        devices.push_back(describe(*each));
    }
    library().freealldevs(found);
    return devices;
}

std::string Capture::open(const Device& device) {
    const Library& pcap = library();
    char error[PCAP_ERRBUF_SIZE] = "";
    mHandle = pcap.create(device.description.name.c_str(), error);
    if (!mHandle) return std::string("Unable to open the adapter. ") + error;
    // These settings must come between create and activate; libpcap refuses them on an active
    // handle.
    pcap.set_snaplen(mHandle, kSnapshotLength);
    pcap.set_timeout(mHandle, kReadTimeoutMs);
    pcap.set_buffer_size(mHandle, kBufferBytes);
    const int status = pcap.activate(mHandle);
    // Positive values are warnings, and the handle works all the same. After a failure the handle
    // stays in mHandle until `close` frees it.
    if (status < 0) {
        const std::string detail = pcap.geterr(mHandle);
        return std::string("Unable to open the adapter. ") + pcap.statustostr(status) +
               (detail.empty() ? "" : " (" + detail + ")");
    }

    // libpcap does not compile "broadcast" for link types that have none. The last argument, a
    // netmask, matters only for "ip broadcast", so 0 will do.
    if (device.hasBroadcast) {
        bpf_program program{};
        if (pcap.compile(mHandle, &program, kFilter, 0, 0) != 0) {
            LOG_AT(Err, LogSubsystem::EXTERNAL, "capture filter: " << pcap.geterr(mHandle));
            return "Could not compile filter.";
        }
        const bool isSet = pcap.setfilter(mHandle, &program) == 0;
        pcap.freecode(&program);
        if (!isSet) return "Error setting the filter.";
    }
    return {};
}

std::string Capture::openFile() {
    makeFileFor(0600, mFileName.c_str());
    std::FILE* const file = std::fopen(mFileName.c_str(), "wbe");
    if (!file) return "Error opening output file.";
    // Must precede the first output to the stream, and dump_fopen already writes the file header.
    std::setvbuf(file, nullptr, _IOFBF, kFileBufferBytes);
    mFile = library().dump_fopen(mHandle, file);
    if (mFile) return {};
    std::fclose(file);
    return "Error opening output file.";
}

void Capture::closeFile() {
    // An earlier problem is kept, as it came first. The check has to be made here, since
    // dump_close returns no result.
    if (mProblem.empty()) mProblem = writeProblem();
    library().dump_close(std::exchange(mFile, nullptr));
}

void Capture::start(const orv::string& fileName, std::function<void(const std::string&)> onFile,
                    std::function<void()> onEnd) {
    mFileName = fileName;
    mOnFile = std::move(onFile);
    mOnEnd = std::move(onEnd);
    mLogOwner = LogOwner::current();
    // Set before the thread runs; later it could overwrite the time of a `stop`.
    mStoppedAt = kNever;
    run();
}

void Capture::stop() {
    timeval now{};
    ::gettimeofday(&now, nullptr);
    std::lock_guard lock(mStopMutex);
    // The time is stored before the thread is woken, so that its loop sees it and ends instead of
    // waiting for packets again.
    mStoppedAt = microseconds(now);
    library().breakloop(mHandle);
}

std::string Capture::close() {
    join();
    // A second call, such as the destructor's, finds no handle left to close.
    if (mHandle) library().close(std::exchange(mHandle, nullptr));
    return mProblem;
}

void Capture::thread() {
    resip::nameThisThread("Orvane_Capture");
    const LogOwner owner(mLogOwner);
    const std::string problem = openFile();
    mOnFile(problem);
    // Without a file there is no mOnEnd, so whoever hears the problem has to clean up.
    if (!problem.empty()) return;
    while (mProblem.empty() && mStoppedAt == kNever) read();
    drain();
    closeFile();
    mOnEnd();
}

/// Writes what has come, and before that waits for it, unless the capture has been stopped. How
/// many packets that were.
int Capture::read() {
    const int count = library().dispatch(
        mHandle, -1,
        [](unsigned char* self, const pcap_pkthdr* header, const unsigned char* packet) {
            reinterpret_cast<Capture*>(self)->take(*header, packet);
        },
        reinterpret_cast<unsigned char*>(this));
    // PCAP_ERROR_BREAK is negative too, so it must be caught before the test for errors. It only
    // means that `stop` has called.
    if (count == PCAP_ERROR_BREAK) return 0;
    // Each time the file gets all that there is: the application may crash before the end.
    mProblem = count < 0 ? library().geterr(mHandle) : writeProblem();
    return count;
}

void Capture::take(const pcap_pkthdr& header, const unsigned char* packet) {
    // With a stop at 5000000, a packet of 5000000 is written, while one of 5000001 is dropped and
    // ends `drain`.
    if (microseconds(header.ts) > mStoppedAt) {
        mIsOver = true;
        return;
    }
    // Counts the captured bytes of packets, without the headers that the file format adds.
    mBytes += header.caplen;
    library().dump(reinterpret_cast<unsigned char*>(mFile), &header, packet);
}

/// The last packets before the stop are still on their way. Under steady traffic something always
/// comes, until it is younger than the stop.
void Capture::drain() {
    char error[PCAP_ERRBUF_SIZE];
    std::unique_lock lock(mStopMutex);
    if (!mProblem.empty()) return;
    if (library().setnonblock(mHandle, 1, error) != 0) {
        LOG_AT(Err, LogSubsystem::EXTERNAL,
               "Error putting a capture handle into non-blocking mode. " << error);
        return;
    }
    // Released before the reading, so that `stop` does not wait for the disk.
    lock.unlock();
    for (int quietReads = 0; quietReads < kQuietReadsAtEnd && !mIsOver && mProblem.empty();) {
        // Reads of 5, 0, 0, 2, 0, 0, 0 packets count 0, 1, 2, 0, 1, 2, 3 and end the loop. The
        // handle no longer blocks, so the sleep below does the waiting.
        quietReads = read() == 0 ? quietReads + 1 : 0;
        std::this_thread::sleep_for(std::chrono::milliseconds(kReadTimeoutMs));
    }
}

std::string Capture::writeProblem() const {
    // The flush brings out what is still buffered; ferror also remembers a write that failed
    // earlier, which dump does not report.
    if (library().dump_flush(mFile) == 0 && !std::ferror(library().dump_file(mFile))) return {};
    return std::string("Could not write the capture: ") + std::strerror(errno);
}

}  // namespace Orvane::Pcap
