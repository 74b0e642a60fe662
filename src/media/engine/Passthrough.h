#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <vector>

#include "rtp/RtpPacket.h"

namespace webrtc {
inline namespace engine {

/// Payloads of one channel on their way out through another, without being decoded. The playout
/// thread of the one writes, the thread that encodes for the other takes them at its own pace.
class Passthrough {
public:
    struct Payload {
        std::uint32_t timestamp = 0;
        bool marker = false;
        std::size_t size = 0;
        std::array<std::uint8_t, 1488> bytes;

        std::span<const std::uint8_t> view() const { return {bytes.data(), size}; }
    };

    Passthrough() : mPayloads(128) {}

    /// When it is full, the oldest gives way.
    void add(const RtpPacket& packet);

    /// How many payloads leave in these 10 ms. What waits at first decides how many stay waiting.
    std::size_t due();
    bool take(Payload& payload);

    /// Until then the channel sends its own voice.
    bool hasBegun() const;

private:
    mutable std::mutex mMutex;  // for as long as a payload is copied
    std::vector<Payload> mPayloads;
    std::size_t mAdded = 0, mTaken = 0;
    std::size_t mDepth = 0;
};

}  // namespace engine
}  // namespace webrtc
