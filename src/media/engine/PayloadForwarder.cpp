/*
 * Hands received packets, still encoded, to the targets registered for their payload type. The
 * owner's thread edits the list while the playout thread walks it; one mutex covers both, so a
 * removal waits for a forward under way.
 */
#include "PayloadForwarder.h"

#include <algorithm>

#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {

void PayloadForwarder::add(Passthrough& target, int payloadType) {
    // The new list is built before locking and the old one freed after unlocking, so the playout
    // thread waits for a swap alone.
    auto targets = mTargets;
    std::erase_if(targets, [&](const Target& other) { return other.passthrough == &target; });
    targets.push_back({&target, payloadType});
    const std::lock_guard lock(mForwarding);
    mTargets.swap(targets);
}

void PayloadForwarder::remove(const Passthrough& target) {
    const std::lock_guard lock(mForwarding);
    std::erase_if(mTargets, [&](const Target& other) { return other.passthrough == &target; });
}

void PayloadForwarder::forward(const RtpPacket& packet) {
    const std::lock_guard lock(mForwarding);
    for (Target& target : mTargets) {
        if (target.payloadType == packet.payloadType) {
            target.passthrough->add(packet);
        } else if (!target.hasWarned) {
            // One warning per entry; adding the target again allows another.
            target.hasWarned = true;
            Trace::write(TraceKind::Warning, "VoiceEngine", -1,
                         "payload type %d is not passed through: the sending channel has another "
                         "codec",
                         packet.payloadType);
        }
    }
}

}  // namespace engine
}  // namespace webrtc
