#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>

#include "rtcp/Report.h"

namespace webrtc {
inline namespace engine {

/// One outgoing RTP stream: its numbers and timestamps, the keepalive that fills its silence, and
/// the telephone events that take the place of its voice. Any thread; packets leave one at a time,
/// in the order of their numbers.
class RtpSender {
public:
    using Output = std::function<bool(std::span<const std::uint8_t>)>;

    struct Keepalive {
        bool on = false;
        std::uint8_t payloadType = 0;
        int intervalMs = 0;
    };

    explicit RtpSender(Output output);

    std::uint32_t ssrc() const { return mSsrc; }
    void setPayload(std::uint8_t type, int timestampRate);

    /// Where the stream's clock stands, also in silence. Timestamps begin at 0 here; on the wire
    /// they have a random offset.
    void setTimestamp(std::uint32_t timestamp, std::int64_t nowMs);

    /// Drops the voice while an event is on.
    bool send(std::uint8_t type, bool marker, std::uint32_t timestamp,
              std::span<const std::uint8_t> payload, std::int64_t nowMs);

    /// A digit as RFC 4733 has it, 8 s long at most. False while another is on.
    bool startEvent(std::uint8_t type, int event, int ms, int attenuationDb, std::int64_t nowMs);
    void stopEvent();
    bool hasEvent() const;

    /// False when the type is the voice's own.
    bool setKeepalive(const Keepalive& keepalive, std::int64_t nowMs);
    Keepalive keepalive() const;
    /// The peer may have a new address. Routers and relays on the way let nothing of it through
    /// until they have seen a packet of ours, so a silent sender keeps alive at once.
    void openPath();

    /// Sends what is due of events and keepalive.
    void process(std::int64_t nowMs);

    /// Null until a packet was sent.
    std::optional<SenderInfo> report(std::int64_t nowMs) const;

    std::uint32_t packets() const { return mPackets; }
    std::uint32_t octets() const { return mOctets; }

private:
    struct Event {
        std::uint8_t type, code, volume;
        std::uint32_t timestamp;
        int duration;  // all of it, 8000 a second
        std::int64_t beginMs;
        int updates = 0;  // sent so far
        int endings = 0;  // copies of the last packet among them
    };

    bool sendPacket(std::uint8_t type, bool marker, std::uint32_t timestamp,
                    std::span<const std::uint8_t> payload, std::int64_t nowMs);
    void sendEventUpdate(std::int64_t nowMs);
    void sendKeepalive(std::int64_t nowMs);
    bool isKeepaliveDue(std::int64_t nowMs) const;
    std::uint32_t timestampAt(std::int64_t nowMs) const;

    const Output mOutput;
    const std::uint32_t mSsrc;
    const std::uint32_t mFirstTimestamp;

    mutable std::mutex mMutex;
    std::uint16_t mNumber;
    std::uint8_t mPayloadType = 0;
    int mTimestampRate = 8000;

    std::uint32_t mTimestamp;  // at `mTimestampMs`, with the offset
    std::int64_t mTimestampMs = 0;

    std::atomic<std::uint32_t> mPackets{0}, mOctets{0};
    std::int64_t mSentMs = 0;

    std::optional<Event> mEvent;
    bool mIsAfterEvent = false;

    Keepalive mKeepalive;
    std::int64_t mKeepaliveMs = 0;
    bool mIsPathOpen = false;
    bool mHasKeptAlive = false;
};

}  // namespace engine
}  // namespace webrtc
