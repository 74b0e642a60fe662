/*
 * Finds an even UDP port and the next one that are neither in the shared tables nor bound by
 * another program, and where it can keeps a bound socket on each, so that nobody gets in between.
 * The tables and their mutex serve the whole process, while the recent pairs belong to one
 * allocator. A pair goes from allocateRTPPort through takeSocket, which hands its sockets to the
 * stream, to freeRTPPortPair. Reserved ports are passed over in the search.
 */
#include "RTPPortAllocator.h"

#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <thread>
#include <utility>

#include "base/LogSubsystem.h"
#include "base/Random.h"
#include "base/Socket.h"

namespace recon {
namespace {

constexpr PortRange kDynamic{49152, 65535};
constexpr std::size_t kRecentPairs = 10;

/// The sockets of a stream close a moment after its ports have been given back.
constexpr std::chrono::milliseconds kClosingTime(20);
using Clock = std::chrono::steady_clock;

/// Shared by all allocators.
struct Ports {
    std::mutex mutex;  ///< guards the rest, and every allocator's recent pairs
    /// With the socket that keeps the port for its stream; -1 when that has it, or there is none.
    std::map<unsigned, int> allocated;
    std::set<unsigned> reserved;
    Clock::time_point lastFreed;

    bool isTaken(unsigned port) const {
        return allocated.contains(port) || reserved.contains(port);
    }
    // Needs the mutex. A port that is not in the table is ignored, and a socket that the stream
    // has already fetched (-1) is left for the stream to close.
    void release(unsigned port) {
        const auto entry = allocated.find(port);
        if (entry == allocated.end()) return;
        if (entry->second >= 0) resip::closeSocket(entry->second);
        allocated.erase(entry);
    }
};

Ports& ports() {
    static Ports instance;
    return instance;
}

/// A socket on this port, for which other programs look at the same moment. Nothing: one has it.
std::optional<int> bindPort(const resip::Data& address, unsigned port) {
    const resip::Tuple local(address, static_cast<int>(port), resip::TransportType::UDP);
    const int fd = resip::createSocketFor(local);
    // A negative descriptor is returned like a success: without a socket nothing can be said
    // against the port, so it is handed out unkept.
    if (fd < 0 || bind(fd, &local.getSockaddr(), local.length()) == 0) return fd;
    // Another error, as for an address that is not ours, says nothing about the port.
    const bool isTaken = errno == EADDRINUSE || errno == EACCES;
    // errno has been read before this, as closing may overwrite it.
    resip::closeSocket(fd);
    return isTaken ? std::nullopt : std::optional(-1);
}

/// Why pairs were passed over, for the log: because of their RTP port, or of the other one.
struct Refusals {
    unsigned allocated[2] = {}, unavailable[2] = {}, recentlyUsed = 0;
};

bool takePair(unsigned rtp, const resip::Data& address, Refusals& refusals) {
    for (const unsigned i : {0U, 1U}) {
        const bool isTaken = ports().isTaken(rtp + i);
        // bindPort runs only for ports that the tables leave free. A value of -1 still counts as a
        // port taken, just without a socket.
        if (const auto socket = isTaken ? std::nullopt : bindPort(address, rtp + i)) {
            ports().allocated[rtp + i] = *socket;
            continue;
        }
        ++(isTaken ? refusals.allocated : refusals.unavailable)[i];
        // The RTP port was entered in the first round, so a refused RTCP port has to give it back,
        // socket included.
        if (i == 1) ports().release(rtp);
        return false;
    }
    return true;
}

}  // namespace

bool RTPPortAllocator::allocateRTPPort(unsigned& rtp, unsigned& rtcp, PortRange range,
                                       const resip::Data& localAddress) {
    std::lock_guard lock(ports().mutex);
    // {0, 0} and a reversed range such as {6000, 5000} both mean the dynamic range, and then
    // neither the wait nor the second range below applies.
    const bool isDefault = range.highest == 0 || range.lowest > range.highest;
    rtp = allocateRTPPortFromRange(isDefault ? kDynamic : range, localAddress);
    // The lock stays held while sleeping, so lastFreed cannot move and the wait ends about 20 ms
    // after the last pair was freed.
    while (rtp == 0 && !isDefault && Clock::now() - ports().lastFreed < kClosingTime) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        rtp = allocateRTPPortFromRange(range, localAddress);
    }
    if (rtp == 0 && !isDefault) {
        LOG_AT(Warning, Orvane::LogSubsystem::MEDIA,
               "No match in specified range, trying dynamic range");
        rtp = allocateRTPPortFromRange(kDynamic, localAddress);
    }
    rtcp = rtp == 0 ? 0 : rtp + 1;
    return rtp != 0;
}

/// The RTP port, or 0.
unsigned RTPPortAllocator::allocateRTPPortFromRange(PortRange range,
                                                    const resip::Data& localAddress) {
    // Rounds up to an even port and stays above 0, which means failure. For 5001 to 5006, first is
    // 5002, end is 5007 and pairs is 2: 5002 and 5004. Port 5006 is left out because 5007 lies
    // outside.
    const unsigned first = std::max(range.lowest + range.lowest % 2, 2U);
    const unsigned end = std::min(range.highest, 65535U) + 1;  // a pair ends below
    const unsigned pairs = end > first ? (end - first) / 2 : 0;
    if (pairs == 0) return 0;

    const auto remember = [&](unsigned rtp) {
        // A reused port moves to the newest place instead of standing in the list twice.
        std::erase(mRecent, rtp);
        mRecent.push_back(rtp);
        if (mRecent.size() > kRecentPairs) mRecent.pop_front();
        return rtp;
    };
    const unsigned start = resip::Random::getCryptoRandom() % pairs;
    Refusals refusals;
    for (unsigned i = 0; i < pairs; ++i) {
        // Visits each pair once from a random start. With first 5002, 2 pairs and start 1, the
        // order is 5004, 5002.
        const unsigned rtp = first + (start + i) % pairs * 2;
        if (std::find(mRecent.begin(), mRecent.end(), rtp) != mRecent.end()) {
            ++refusals.recentlyUsed;
        } else if (takePair(rtp, localAddress, refusals)) {
            return remember(rtp);
        }
    }
    // Only now are recent pairs considered, oldest first. They may come from another range or
    // still be allocated, so both are checked again. Changing the list in remember is harmless
    // here, since rtp is a copy and the loop ends.
    for (const unsigned rtp : mRecent) {
        if (rtp < first || rtp + 1 >= end || !takePair(rtp, localAddress, refusals)) continue;
        LOG_AT(Info, Orvane::LogSubsystem::MEDIA,
               "RTPPortAllocator::allocateRTPPortFromRange(): reuse RTP port="
                   << rtp << " RTCP port=" << rtp + 1 << " for targetInterfaceIp=" << localAddress);
        return remember(rtp);
    }
    LOG_AT(
        Info, Orvane::LogSubsystem::MEDIA,
        "RTPPortAllocator::allocateRTPPortFromRange(): error allocating RTP/RTCP port from range "
            << first << " to " << end - 1 << " with " << refusals.allocated[0] << "/"
            << refusals.allocated[1] << " allocated, " << refusals.unavailable[0] << "/"
            << refusals.unavailable[1] << " unavailable, and " << refusals.recentlyUsed
            << "/0 recently used results for targetInterfaceIp: " << localAddress);
    return 0;
}

void RTPPortAllocator::freeRTPPortPair(unsigned& rtp) {
    std::lock_guard lock(ports().mutex);
    // A second call with the zeroed port releases nothing, as pairs start at 2, but it does renew
    // lastFreed.
    ports().release(rtp);
    ports().release(rtp + 1);
    ports().lastFreed = Clock::now();
    rtp = 0;
}

int RTPPortAllocator::takeSocket(unsigned port) {
    std::lock_guard lock(ports().mutex);
    const auto entry = ports().allocated.find(port);
    // The caller owns the socket from here on. The port stays allocated until the pair is freed,
    // and a second call gets -1.
    return entry == ports().allocated.end() ? -1 : std::exchange(entry->second, -1);
}

void RTPPortAllocator::reservePort(unsigned port) {
    std::lock_guard lock(ports().mutex);
    // A set keeps no count: one unreservePort undoes several reservations of a port.
    ports().reserved.insert(port);
}

void RTPPortAllocator::unreservePort(unsigned port) {
    std::lock_guard lock(ports().mutex);
    ports().reserved.erase(port);
}

}  // namespace recon
