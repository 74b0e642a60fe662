#pragma once

#include <mutex>
#include <vector>

#include "Passthrough.h"

namespace webrtc {
inline namespace engine {

/// Gives what a channel receives, still encoded, to other channels that send it on.
class PayloadForwarder {
public:
    // The owner's thread.

    /// Only payloads of `payloadType` pass, none with -1. A second call for the same target changes
    /// that.
    void add(Passthrough& target, int payloadType);

    /// Returns when nothing is being given to the target.
    void remove(const Passthrough& target);

    /// The playout thread.
    void forward(const RtpPacket& packet);

private:
    struct Target {
        Passthrough* passthrough;
        int payloadType;
        bool hasWarned = false;
    };

    std::mutex mForwarding;
    std::vector<Target> mTargets;
};

}  // namespace engine
}  // namespace webrtc
