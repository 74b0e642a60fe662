#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "../NetworkStatistics.h"
#include "../coding/AudioDecoder.h"
#include "../rtp/RtpPacket.h"

namespace webrtc {
inline namespace engine {

struct JitterReport {
    enum Kind { Missing, Discarded, FirstDecoded, Periodic };
    Kind kind = Missing;
    /// Blocks of 10 ms since the latest report of another kind than Periodic.
    int outputs = 0;
    int packets = 0;
};

/// Puts a channel's packets in order and gives 10 ms of sound whenever it is asked, whatever came.
class JitterBuffer {
public:
    JitterBuffer();
    ~JitterBuffer();

    /// Copies the packet. A type that is not bound, and a packet without payload, leave no hole.
    /// Any thread, one at a time.
    void insert(const RtpPacket& packet);

    /// On the owner's thread, also while sound is pulled.
    void bind(std::uint8_t payloadType, std::unique_ptr<AudioDecoder> decoder);
    void unbind(std::uint8_t payloadType);

    /// Drops what waits and begins anew: the next packet decoded is the first.
    void clear();

    void setMinimumDelay(int ms);

    /// The playout thread's.
    void pull(std::span<std::int16_t, 480> block);

    /// False when there is none. On the module thread.
    bool nextReport(JitterReport& report);

    NetworkStatistics statistics() const;

    /// Since it was made.
    unsigned discardedPackets() const;

    /// Of the packet decoded last; -1 before.
    int lastPayloadType() const;

    /// Sees each payload before it is decoded, in order, on the playout thread. Set before the
    /// first packet.
    std::function<void(const RtpPacket&)> onPayload;

private:
    struct Impl;
    std::unique_ptr<Impl> mImpl;
};

}  // namespace engine
}  // namespace webrtc
