#pragma once

#include <orvane/PcapManager.h>

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "base/ThreadIf.h"

struct pcap;
struct pcap_dumper;
struct pcap_pkthdr;

namespace Orvane::Pcap {

/// An interface that can be captured from.
struct Device {
    CaptureInterface description;
    std::vector<std::string> addresses;
    bool isLoopback = false;
    bool hasBroadcast = false;
};

/// One capture into one file, on a thread of its own, which alone waits for the disk. The owner
/// opens it, starts it and, once it has ended, closes it; libpcap's handles are never closed while
/// the thread may use them.
class Capture final : private resip::ThreadIf {
public:
    /// Whether the system has libpcap. It is loaded now: linked, it would bring seven more
    /// libraries into every application.
    static bool isPossible();
    /// Those of this machine. None, and the problem, when they cannot be had.
    static std::vector<Device> devices(std::string& problem);

    ~Capture() override { close(); }

    /// What the problem is, or "".
    std::string open(const Device& device);
    /// Both are called on the capture's thread, once. `onFile` hears what the problem is with the
    /// file, or "". `onEnd` comes if there is none: after `stop`, or when it cannot go on.
    void start(const orv::string& fileName, std::function<void(const std::string&)> onFile,
               std::function<void()> onEnd);
    /// Does not wait. What was on the way by now still comes into the file.
    void stop();
    /// After its end, or `stop`: waits for the end. Why the capture is not whole, or "".
    std::string close();

    std::uint64_t bytes() const { return mBytes; }

private:
    void thread() override;
    std::string openFile();
    void closeFile();
    int read();
    void take(const pcap_pkthdr& header, const unsigned char* packet);
    void drain();
    std::string writeProblem() const;

    pcap* mHandle = nullptr;
    pcap_dumper* mFile = nullptr;
    const void* mLogOwner = nullptr;
    orv::string mFileName;
    std::function<void(const std::string&)> mOnFile;
    std::function<void()> mOnEnd;
    std::atomic<std::uint64_t> mBytes{0};
    std::atomic<std::int64_t> mStoppedAt;  ///< microseconds, as packets count them

    std::mutex
        mStopMutex;  ///< `stop` wakes the thread by a descriptor that libpcap closes in `drain`

    // Of the thread.
    std::string mProblem;
    bool mIsOver = false;
};

}  // namespace Orvane::Pcap
