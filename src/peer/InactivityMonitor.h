#pragma once

#include "MediaTable.h"
#include "PeerEvents.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane {
namespace PeerConnection {

/// Looks every second whether anything still comes, on the streams that receive. Phone's worker.
class InactivityMonitor final : private resip::DeadlineTimerHandler {
public:
    InactivityMonitor(PeerEvents& events, PeerConnectionHandle connection, const MediaTable& media)
        : mEvents(events), mConnection(connection), mMedia(media), mTimer(events.sdkReactor()) {}

    void setTimeout(int ms);
    void start();
    void stop();
    /// The streams may be others: each has the whole time again.
    void onStreams() { mSeen.clear(); }

private:
    struct Seen {
        std::uint32_t packets;
        std::uint64_t sinceMs;
    };

    void onTimer(unsigned short timerId, void* userData) override;
    void wait();
    bool isSilent(MediaStreamHandle handle, const Medium& medium);

    PeerEvents& mEvents;
    const PeerConnectionHandle mConnection;
    const MediaTable& mMedia;
    std::uint64_t mTimeoutMs = 2000;
    std::map<MediaStreamHandle, Seen> mSeen;
    resip::DeadlineTimer mTimer;
};

}  // namespace PeerConnection
}  // namespace Orvane
