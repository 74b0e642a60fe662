/*
 * Reports a connection whose incoming media has stopped. Once a second it compares the RTP packet
 * count of each receiving stream with the one remembered, and fires an event when all of them have
 * stood still for the timeout. start() takes the first counts and sets the timer, each tick sets
 * it again, and stop() cancels it. The event repeats with every tick while the silence lasts.
 */
#include "InactivityMonitor.h"

#include "base/Clock.h"

namespace Orvane {
namespace PeerConnection {
namespace {

constexpr int kDefaultMs = 2000, kShortestMs = 1000;
constexpr std::uint32_t kTickMs = 1000;

bool receives(const Medium& medium) {
    // A stream that is gone or only sends would look silent for ever, so it must not count.
    return !medium.stream.expired() && (medium.info.mediaDirection == MediaDirection_SendRecv ||
                                        medium.info.mediaDirection == MediaDirection_RecvOnly);
}

}  // namespace

void InactivityMonitor::setTimeout(int ms) {
    // Too short a time gives the default, not the minimum: 500 becomes 2000, while 1000 stays.
    mTimeoutMs = static_cast<std::uint64_t>(ms < kShortestMs ? kDefaultMs : ms);
}

void InactivityMonitor::start() {
    LOG_AT(Debug, LogSubsystem::PEERCONNECTION,
           "PeerConnectionManagerImpl::startIncomingMediaInactivityMonitor(): peer connection: "
               << mConnection << " enabling media inactivity timeout: " << mTimeoutMs << " msecs");
    mSeen.clear();
    // Called for its side effect: it notes the present counts and time, so silence is measured
    // from here and not from an earlier run.
    for (const auto& [handle, medium] : mMedia) isSilent(handle, medium);
    wait();
}

void InactivityMonitor::stop() {
    LOG_AT(Debug, LogSubsystem::PEERCONNECTION,
           "PeerConnectionManagerImpl::stopIncomingMediaInactivityMonitor(): peer connection: "
               << mConnection << " disabling media inactivity timeout: " << mTimeoutMs << " msecs");
    mTimer.cancel();
}

void InactivityMonitor::wait() {
    mTimer.expires_from_now(kTickMs);
    mTimer.async_wait(this, 0, nullptr);
}

void InactivityMonitor::onTimer(unsigned short, void*) {
    // Set again before the event goes out, so that a stop() in answer to it cancels this wait.
    wait();
    std::size_t streams = 0, silent = 0;
    for (const auto& [handle, medium] : mMedia) {
        if (!receives(medium)) continue;
        ++streams;
        if (isSilent(handle, medium)) ++silent;
    }
    // One stream with traffic is enough to hold the event back, and so is having no receiving
    // stream at all.
    if (silent == 0 || silent != streams) return;
    LOG_AT(Info, LogSubsystem::PEERCONNECTION,
           "PeerConnectionManagerImpl::onTimer(): peer connection: "
               << mConnection << " media-stream count: " << streams
               << " streams with inactivity: " << silent);
    mEvents.fire("PeerConnectionHandler::onMediaInactivity",
                 &PeerConnectionHandler::onMediaInactivity, mConnection, MediaInactivityEvent());
}

bool InactivityMonitor::isSilent(MediaStreamHandle handle, const Medium& medium) {
    const auto stream = medium.stream.lock();
    if (!stream) return false;
    const std::uint64_t now = resip::Clock::monoMs();
    const std::uint32_t packets = stream->getReceivedPacketCounts().rtp;
    // A stream seen for the first time starts with the present time and so gets the full timeout.
    // An existing entry is left as it is.
    const auto [entry, isNew] = mSeen.try_emplace(handle, Seen{packets, now});
    // Any difference counts as traffic, even a lower count after a restart.
    if (entry->second.packets != packets) entry->second = {packets, now};
    // With a timeout of 2000 and the last change noted at 10000, a tick at 11000 gives false and
    // one at 12000 gives true.
    return now - entry->second.sinceMs >= mTimeoutMs;
}

}  // namespace PeerConnection
}  // namespace Orvane
