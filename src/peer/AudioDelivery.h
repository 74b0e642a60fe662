#pragma once

#include <memory>
#include <vector>

#include "reactor/Reactor.h"

namespace Orvane {
namespace PeerConnection {

/// The threads on which applications get received audio: two to four for all connections of a
/// phone, since a callback may take its time.
class AudioDelivery {
public:
    AudioDelivery();
    /// Returns when the last callback has.
    ~AudioDelivery() = default;

    /// In turn. Phone's worker.
    resip::Reactor& next() { return *mThreads[mNext++ % mThreads.size()]; }

private:
    std::vector<std::unique_ptr<resip::Reactor>> mThreads;
    std::size_t mNext = 0;
};

}  // namespace PeerConnection
}  // namespace Orvane
